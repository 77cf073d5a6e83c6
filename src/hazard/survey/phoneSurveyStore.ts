/* Reads and saves the record of a survey form on the phone. The user uploads the record later. */
import { localRecords } from '@/common/script/db/localRecords'
import { mergeForSave } from '@/record/merge'
import { refusedOutcome, type FormStore } from '@/record/form/store'
import { saveOnPhone } from '../offline/saveOnPhone'
import { readSurveyFromPhone, recordFamilyOf } from '../records'
import { createNewSurvey } from './newSurvey'
import { PLACE_FIELD_GROUPS } from './placeFields'
import { recordToSave } from './recordToSave'
import { newSurveyDraftKeys, type SurveySourceAndTarget } from './surveyRecords'
import type { SurveyFormTable } from './table'

const NOT_ON_PHONE = '这个灾害点的调查表不在手机上，请联网下载后再编辑'
const text = (value: unknown) => String(value ?? '')

export function createPhoneSurveyStore(formTable: SurveyFormTable, sourceAndTarget: SurveySourceAndTarget): FormStore {
  const { source, target, preset, patrolDraftKey } = sourceAndTarget
  const { localTable } = formTable.kind
  // Within a patrol, the draft of the local copy has another key than the draft for the patrol's declaration.
  const family = patrolDraftKey ? 'base' : recordFamilyOf(target.sjly)
  const [draftKey = '', ...earlierDraftKeys] = newSurveyDraftKeys(family, sourceAndTarget)
  // The patrol of a new point may have been started online. Then its draft has the key of `serverSurveyStore`.
  if (patrolDraftKey && !source) earlierDraftKeys.push(...newSurveyDraftKeys('history', sourceAndTarget))
  return {
    onPhone: true,
    draftKey,
    earlierDraftKeys,
    async open(id) {
      if (!source) return createNewSurvey(formTable, sourceAndTarget, id)
      const found = await readSurveyFromPhone(formTable.kind, text(source.UNIFIEDCODE))
      if (!found) return undefined
      // Don't open an empty form for an existing point: its save would create the point a second time.
      if (!found.record) return { refused: NOT_ON_PHONE }
      return { record: { ...preset, ...found.record }, key: found.mediaKey }
    },
    async save(record, { opened, unconfirmedRecords }) {
      const loaded = opened.isNew ? undefined : opened.record
      // Merge with the current local copy: an upload may have added changes by colleagues since the form was opened.
      const local = loaded && (await localRecords.find(localTable, 'GUID', text(loaded.GUID)))
      const merged = local ? mergeForSave(record, loaded, local, { always: PLACE_FIELD_GROUPS }) : record
      // Keep the source of the local survey, even if the form would save to another source online: the phone has only
      // one survey for each point.
      const localTarget = local ? { sjly: text(local.SJLY), sjlyid: text(local.SJLYID) } : target
      const saved = await saveOnPhone(
        localTable,
        recordToSave(merged, localTarget),
        local ?? loaded,
        unconfirmedRecords,
      )
      return saved ? { ok: true, keys: [], record: saved } : refusedOutcome()
    },
  }
}
