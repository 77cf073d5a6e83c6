/*
 * Reads and saves the record of a survey form on the server. `surveyRecords.ts` decides which record the form reads
 * (`source`), and which one it saves (`target`):
 *
 * | survey                       | read                    | merged             | saved                               |
 * | ---------------------------- | ----------------------- | ------------------ | ----------------------------------- |
 * | existing                     | the record              | its server version | the same record                     |
 * | existing, added to a project | the record              | nothing            | a new record in the project         |
 * | new                          | nothing                 | nothing            | a new record                        |
 * | of a saved declaration       | its record              | its server version | the same record                     |
 * | of a new declaration         | the survey of the point | its server version | the record that the declaration got |
 *
 * If the form stays open, its next save changes the record that the first save has created.
 */
import type { Survey } from '@/core/records'
import { database } from '@/platform/db'
import { changedFieldValues } from '@/record/form/changedFields'
import { notSentOutcome, refusedOutcome, type FormStore, type OpenedForm } from '@/record/form/store'
import { moveRangesToNewCodeStatements } from '../offline/drawnRanges'
import { updateLocalSurvey } from '../offline/localCopies'
import { compareWithNewPoint, findNewPoint } from '../offline/samePoint'
import { findOwnSurveyOnServer, keyFieldOf, readSurveyFromServer, recordFamilyOf, saveSurveyOnServer } from '../records'
import { createNewSurvey } from './newSurvey'
import { keyOfRecordToChange, recordToSave, type HostKeys } from './recordToSave'
import { newSurveyDraftKeys, type SurveySourceAndTarget } from './surveyRecords'
import type { SurveyFormTable } from './table'

const text = (value: unknown) => String(value ?? '')

/** `hostKeys`: called at each save, because the host page may know these keys only then. */
export function createServerSurveyStore(
  formTable: SurveyFormTable,
  sourceAndTarget: SurveySourceAndTarget,
  hostKeys?: () => HostKeys,
): FormStore {
  const { kind } = formTable
  const { target, preset, patrolDraftKey } = sourceAndTarget
  let { source } = sourceAndTarget
  const family = recordFamilyOf(target.sjly)
  const keyField = keyFieldOf(family)
  const [draftKey = '', ...earlierDraftKeys] = newSurveyDraftKeys(family, sourceAndTarget)
  // The patrol may have been started offline. Then its draft has the key of `phoneSurveyStore`.
  if (patrolDraftKey && family === 'history') earlierDraftKeys.push(...newSurveyDraftKeys('base', sourceAndTarget))

  /**
   * The record as it was opened, but with the code and the key from its last save. `reread` does not replace it.
   * `undefined`: not saved yet.
   */
  let openedRecord: Survey | undefined
  /** Unified code that the point had on the server when it was last read. */
  let serverCode = ''

  async function read(newKey: string): Promise<OpenedForm | undefined> {
    if (!source) return createNewSurvey(formTable, sourceAndTarget, newKey)
    const found = await readSurveyFromServer(kind, source)
    if (!found) return undefined
    serverCode = text(found.record?.UNIFIEDCODE)
    if (found.refused) return { refused: found.refused }
    if (!found.record) return createNewSurvey(formTable, sourceAndTarget, newKey)
    return { record: { ...preset, ...found.record }, key: found.mediaKey }
  }

  return {
    draftKey,
    earlierDraftKeys,
    // If a new point on the phone has the same code, the draft belongs to the new point.
    ownsEarlierDraft: async () => !!patrolDraftKey || !(await findNewPoint(text(source?.UNIFIEDCODE))),
    async open(id) {
      const opened = await read(id)
      openedRecord = opened?.isNew ? undefined : opened?.record
      return opened
    },
    /**
     * Returns no record if the save changes another record than the form has read: then there is nothing to merge. But
     * for a new declaration, returns the survey of the point, because the form shows a copy of it. Also updates what
     * `save` needs: `serverCode`, and the key in `openedRecord`.
     */
    async reread({ record = {} }) {
      const key = openedRecord && keyOfRecordToChange(family, target, openedRecord, hostKeys?.())
      if (source) {
        const isSameRecord = recordFamilyOf(source.sjly) === family && key === text(openedRecord?.[keyField])
        if (isSameRecord) return read('')
        return family === 'history' ? readSurveyFromServer(kind, source) : {}
      }
      if (family === 'history') return {}
      // Read the record that the first save of this form has created: colleagues may have changed it since.
      const created = await findOwnSurveyOnServer(kind, record)
      if (!created) return undefined
      // Note the key now if the first save returned no key.
      if (!key && created.key) openedRecord = { ...openedRecord, [keyField]: created.key }
      return !key || created.key === key ? { record: created.record } : {}
    },
    async save(record, { existingKey, noteSentValues }) {
      const keys = { ...hostKeys?.() }
      const { DECLAREID, ZhdGuid } = keys
      if (family === 'history' && DECLAREID && !ZhdGuid && openedRecord?.SJLYID !== DECLAREID) {
        // Look up the survey that the server has created for a new declaration: the response to the save of a
        // declaration does not always contain the key of this survey.
        const surveyOfDeclaration = await readSurveyFromServer(kind, { sjly: '2', sjlyid: DECLAREID })
        if (!surveyOfDeclaration) return notSentOutcome
        if (surveyOfDeclaration.refused) return refusedOutcome(surveyOfDeclaration.refused)
        keys.ZhdGuid = text(surveyOfDeclaration.record?.GUID)
      }
      const key = keyOfRecordToChange(family, target, openedRecord, keys) || existingKey
      const body = recordToSave(record, target, keys)
      await noteSentValues(changedFieldValues(body, record))
      const outcome = await saveSurveyOnServer(kind, family, key, body, serverCode)
      if (!outcome.ok) return outcome
      const savedKey = outcome.keys[0] ? { [keyField]: outcome.keys[0] } : {}
      // Don't move the local ranges to a new code that comes from a quick report or a patrol: that code still needs
      // approval. `saveSurveyOnServer` takes care of the ranges on the server.
      const moveRanges = family === 'history' ? [] : moveRangesToNewCodeStatements(openedRecord ?? {}, record)
      // After the first save of a new survey, only the key from that save is known.
      const savedPoint = { GUID: openedRecord?.[keyField], ...openedRecord }
      if (moveRanges.length && (await compareWithNewPoint(savedPoint)) !== 'other') void database.batch(moveRanges)
      // Update the local copy in the background, so that the user doesn't wait for it.
      void updateLocalSurvey(kind, text(openedRecord?.UNIFIEDCODE), { ...body, ...savedKey })
      openedRecord = { ...openedRecord, UNIFIEDCODE: record.UNIFIEDCODE, ...savedKey }
      // From now on, the form shows the survey of the declaration, and no longer a copy of the point's survey.
      if (source && DECLAREID) source = { ...target, sjlyid: DECLAREID }
      return { ...outcome, record: savedKey }
    },
    async find({ data }) {
      const found = await findOwnSurveyOnServer(kind, data)
      return found && (found.record ? { key: found.key, record: found.record } : false)
    },
  }
}
