/* Reads and saves the record of a survey form, on the server or on the phone. */
import { definitionOf } from '@/common/script/db/tableDefinitions'
import { localRecords } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { changedFieldValues } from '@/record/form/changedFields'
import { mergeForSave } from '@/record/merge'
import {
  refusedOutcome,
  notSentOutcome,
  type FindSent,
  type Found,
  type FormStore,
  type OpenedForm,
  type Outcome,
  type SaveContext,
} from '@/record/form/store'
import { allRows, fieldsOf } from '@/record/form/table'
import { moveRangesToNewCodeStatements } from '../offline/drawnRanges'
import { updateLocalSurvey } from '../offline/localCopies'
import { saveOnPhone } from '../offline/saveOnPhone'
import {
  recordFamilyOf,
  findUnconfirmedSurveyOnServer,
  keyFieldOf,
  readSurveyFromPhone,
  readSurveyFromServer,
  saveSurveyOnServer,
} from '../records'
import type { SurveyRecords } from './surveyRecords'
import { PLACE_FIELD_GROUPS } from './placeFields'
import { keyOfRecordToChange, recordToSave, type HostKeys } from './recordToSave'
import type { SurveyTable } from './table'

const NOT_ON_PHONE = '这个灾害点的调查表不在手机上，请联网下载后再编辑'
const text = (value: unknown) => String(value ?? '')

/** Returns a record with an empty value for the columns of the local table and the fields of the form. */
function emptyRecord(form: SurveyTable): Row {
  const columns = [...Object.keys(definitionOf(form.kind.localTable)?.DTO ?? {}), ...allRows(form).flatMap(fieldsOf)]
  const empty = Object.fromEntries(columns.map((column) => [column, '']))
  for (const excluded of ['ISUPLOAD', 'DATASTATUS', 'ZHDADDREASON']) delete empty[excluded]
  return empty
}

/** Creates the store of one survey. `host`: values from the host page, read again at each save. */
export function surveyStore(
  form: SurveyTable,
  { source, target, preset }: SurveyRecords,
  online: boolean,
  host: () => HostKeys = () => ({}),
): FormStore {
  const { kind } = form
  const family = recordFamilyOf(target.sjly)
  const project = text(preset.F_PROJECTID)
  const draftName = host().patrolDraftKey || target.sjlyid || target.UNIFIEDCODE || `new ${project}`

  /** The record as it was read, but with the code and the key from its last save. */
  let baseVersion: Row | undefined
  /** Unified code of the point when it was last read. */
  let code = ''
  async function saveOnline(record: Row, { existingKey, noteSentValues }: SaveContext): Promise<Outcome> {
    const keys = { ...host() }
    const { DECLAREID, ZhdGuid } = keys
    if (family === 'history' && DECLAREID && !ZhdGuid && baseVersion?.SJLYID !== DECLAREID) {
      // Look up the survey that the server has created for a new declaration: the response to the save of a declaration
      // does not always contain the key of this survey.
      const surveyOfDeclaration = await readSurveyFromServer(kind, { sjly: '2', sjlyid: DECLAREID })
      if (!surveyOfDeclaration) return notSentOutcome
      if (surveyOfDeclaration.refused) return refusedOutcome(surveyOfDeclaration.refused)
      keys.ZhdGuid = text(surveyOfDeclaration.record?.GUID)
    }
    const key = keyOfRecordToChange(family, target, baseVersion, keys) || existingKey
    const body = recordToSave(record, target, keys)
    await noteSentValues(changedFieldValues(body, record))
    const outcome = await saveSurveyOnServer(kind, family, key, body, code)
    if (!outcome.ok) return outcome
    const named = outcome.keys[0] ? { [keyFieldOf(family)]: outcome.keys[0] } : {}
    // Don't move the ranges to a new code that comes from a quick report or a patrol: that code still needs approval.
    const moveRanges = family === 'history' ? [] : moveRangesToNewCodeStatements(baseVersion ?? {}, record)
    if (moveRanges.length) void database.batch(moveRanges)
    // Update the local copy in the background, so that the user doesn't wait for it.
    void updateLocalSurvey(kind, text(baseVersion?.UNIFIEDCODE), { ...body, ...named })
    baseVersion = { ...baseVersion, UNIFIEDCODE: record.UNIFIEDCODE, ...named }
    return { ...outcome, record: named }
  }
  const find: FindSent<Row, Found> = async ({ data }) => {
    const made = await findUnconfirmedSurveyOnServer(kind, data)
    return made && (made.record ? { key: made.key, record: made.record } : false)
  }

  async function saveLocally(record: Row, { opened, unconfirmed }: SaveContext): Promise<Outcome> {
    const loaded = opened.isNew ? undefined : opened.record
    // Merge with the current local copy: an upload may have added changes by colleagues since the form was opened.
    const local = loaded && (await localRecords.find(kind.localTable, 'GUID', text(loaded.GUID)))
    const merged = local ? mergeForSave(record, loaded, local, { always: PLACE_FIELD_GROUPS }) : record
    // Keep the source of the local survey, even if the form would save to another source online: the phone has only one
    // survey for each point.
    const source = local ? { sjly: text(local.SJLY), sjlyid: text(local.SJLYID) } : target
    const saved = await saveOnPhone(kind.localTable, recordToSave(merged, source), local ?? loaded, unconfirmed)
    return saved ? { ok: true, keys: [], record: saved } : refusedOutcome()
  }

  async function open(GUID: string): Promise<OpenedForm | undefined> {
    const found =
      source &&
      (await (online ? readSurveyFromServer(kind, source) : readSurveyFromPhone(kind, text(source.UNIFIEDCODE))))
    if (source && !found) return undefined
    code = text(found?.record?.UNIFIEDCODE)
    if (found?.refused) return { refused: found.refused }
    if (found?.record) return { record: { ...preset, ...found.record }, key: found.mediaKey }
    // Refuse to open an empty form for an existing point: its save would create the point a second time.
    if (source && !online) return { refused: NOT_ON_PHONE }
    return {
      record: { ...emptyRecord(form), ...form.initialValues, ...preset, UNIFIEDCODE: text(target.UNIFIEDCODE), GUID },
      isNew: true,
    }
  }
  /**
   * Draft key of a survey that is filled in offline within a patrol. The draft for the patrol's declaration has another
   * key.
   */
  const offlineDraftKey = host().patrolDraftKey && `${recordFamilyOf('')}:${draftName}`
  const earlierDraftKeys: string[] = []
  // The user may have begun the new point without a project. Then the key of its draft contains no project.
  if (project && draftName === `new ${project}`) earlierDraftKeys.push(`${family}:new `)
  if (online && family === 'history' && offlineDraftKey) earlierDraftKeys.push(offlineDraftKey)
  return {
    draftKey: (!online && offlineDraftKey) || `${family}:${draftName}`,
    earlierDraftKeys,
    async open(id) {
      const opened = await open(id)
      baseVersion = opened?.isNew ? undefined : opened?.record
      return opened
    },
    /**
     * Reads the record again before a save, so that the changes of colleagues can be merged. Returns no record if the
     * form saves another record than it has read, because then there is nothing to merge.
     */
    async reread({ record = {} }) {
      const key = baseVersion && keyOfRecordToChange(family, target, baseVersion, host())
      if (!source && online && family !== 'history') {
        // Read the record that the first save of this form has created: colleagues may have changed it since.
        const created = await findUnconfirmedSurveyOnServer(kind, record)
        // Note the key now if the first save returned no key.
        if (created?.key && !key) baseVersion = { ...baseVersion, [keyFieldOf(family)]: created.key }
        return created && (!key || created.key === key ? { record: created.record } : {})
      }
      const isSameRecord =
        source && recordFamilyOf(source.sjly) === family && key === text(baseVersion?.[keyFieldOf(family)])
      return isSameRecord ? open('') : {}
    },
    ...(online ? { save: saveOnline, find } : { save: saveLocally, onPhone: true }),
  }
}
