/*
 * Reads and saves the record of a survey form on the server. `surveyRecords.ts` decides which record the form reads
 * (`source`), and which one it saves (`target`). `versionToMerge` in `recordToSave.ts` decides which version a save
 * merges, so that it keeps the changes of colleagues:
 *
 * | survey                       | read               | merged                       | saved                    |
 * | ---------------------------- | ------------------ | ---------------------------- | ------------------------ |
 * | existing                     | the record         | sameRecord                   | the same record          |
 * | existing, added to a project | the record         | nothing                      | a record in the project  |
 * | new                          | nothing            | nothing, then createdRecord  | a new record             |
 * | of a saved declaration       | its record         | sameRecord                   | the same record          |
 * | of a new declaration         | the point's survey | pointSurvey, then sameRecord | the declaration's record |
 * | new, of a new declaration    | nothing            | nothing                      | the declaration's record |
 *
 * "Then": if the form stays open, its next save changes the record that the first save has created. So a save updates
 * `currentSource` and `openedRecord`. The target never changes.
 */
import type { Survey } from '@/core/records'
import { database } from '@/platform/db'
import { changedFieldValues } from '@/record/form/changedFields'
import { notSentOutcome, refusedOutcome, type FormStore, type OpenedForm, type Outcome } from '@/record/form/store'
import { moveRangesToNewCodeStatements } from '../offline/drawnRanges'
import { updateLocalSurvey } from '../offline/localCopies'
import { compareWithNewPoint, findNewPoint } from '../offline/samePoint'
import { findOwnSurveyOnServer, keyFieldOf, readSurveyFromServer, recordFamilyOf, saveSurveyOnServer } from '../records'
import { createNewSurvey } from './newSurvey'
import { keyOfRecordToChange, recordToSave, versionToMerge, type HostKeys } from './recordToSave'
import { newSurveyDraftKeys, PATROL_SOURCE, type SurveySourceAndTarget } from './surveyRecords'
import type { SurveyFormTable } from './table'

const text = (value: unknown) => String(value ?? '')
/** Returns the record that was read from the server. Empty: the survey is new, or the server did not return it. */
const recordOnServer = (opened?: OpenedForm): Survey => (!opened?.isNew && opened?.record) || {}

/** `readHostKeys`: called at each save, because the host page may know these keys only then. */
export function createServerSurveyStore(
  formTable: SurveyFormTable,
  sourceAndTarget: SurveySourceAndTarget,
  readHostKeys: () => HostKeys = () => ({}),
): FormStore {
  const { kind } = formTable
  const { target, preset, patrolDraftKey } = sourceAndTarget
  const family = recordFamilyOf(target.sjly)
  const keyField = keyFieldOf(family)
  /** Whether the survey belongs to a patrol or a quick report, and not to the point itself. */
  const isDeclared = family === 'history'
  const [draftKey = '', ...earlierDraftKeys] = newSurveyDraftKeys(family, sourceAndTarget)
  // The patrol may have been started offline. Then its draft has the key of `phoneSurveyStore`.
  if (patrolDraftKey && isDeclared) earlierDraftKeys.push(...newSurveyDraftKeys('base', sourceAndTarget))

  // ---- what the store remembers for the next save. Only `open`, `reread` and `save` change it.
  /** Where the server has the survey that the form shows. `undefined`: the survey was new when the form opened. */
  let { source: currentSource } = sourceAndTarget
  /** The record as it was opened, but with the code and the key from its last save. Empty: not saved yet. */
  let openedRecord: Survey = {}
  /** Unified code of the point on the server when it was last read. Colleagues may change it while the form is open. */
  let serverCode = ''

  async function read(newKey: string): Promise<OpenedForm | undefined> {
    if (!currentSource) return createNewSurvey(formTable, sourceAndTarget, newKey)
    const found = await readSurveyFromServer(kind, currentSource)
    if (!found) return undefined
    if (found.refused) return { refused: found.refused }
    if (!found.record) return createNewSurvey(formTable, sourceAndTarget, newKey)
    return { record: { ...preset, ...found.record }, key: found.mediaKey }
  }

  /**
   * Returns the keys from the host page. The response to the save of a declaration does not always contain the key of
   * the survey that the server has created for it. Then looks for this survey. `blocker`: why the save has to stop.
   */
  async function completeHostKeys(): Promise<{ keys: HostKeys; blocker?: Outcome }> {
    const keys = readHostKeys()
    const { DECLAREID, ZhdGuid } = keys
    const isNewDeclaration = isDeclared && !!DECLAREID && openedRecord.SJLYID !== DECLAREID
    if (!isNewDeclaration || ZhdGuid) return { keys }
    const declared = await readSurveyFromServer(kind, { sjly: PATROL_SOURCE, sjlyid: DECLAREID })
    if (!declared) return { keys, blocker: notSentOutcome }
    if (declared.refused) return { keys, blocker: refusedOutcome(declared.refused) }
    return { keys: { ...keys, ZhdGuid: text(declared.record?.GUID) } }
  }
  /** Updates what the phone has of the point. `saved`: the record as the server has stored it. */
  async function updatePhone(record: Survey, saved: Survey): Promise<void> {
    // Don't move the local ranges to a new code that comes from a quick report or a patrol: that code still needs
    // approval. `saveSurveyOnServer` takes care of the ranges on the server.
    const moveStatements = isDeclared ? [] : moveRangesToNewCodeStatements(openedRecord, record)
    // After the first save of a new survey, only the key from that save is known.
    const pointOnServer = { GUID: openedRecord[keyField], ...openedRecord }
    if (moveStatements.length && (await compareWithNewPoint(pointOnServer)) !== 'other')
      void database.batch(moveStatements)
    // Update the local copy in the background, so that the user doesn't wait for it.
    void updateLocalSurvey(kind, text(openedRecord.UNIFIEDCODE), saved)
  }

  return {
    draftKey,
    earlierDraftKeys,
    // If a new point on the phone has the same code, the draft belongs to the new point.
    ownsEarlierDraft: async () => !!patrolDraftKey || !(await findNewPoint(text(currentSource?.UNIFIEDCODE))),
    async open(id) {
      const opened = await read(id)
      openedRecord = recordOnServer(opened)
      serverCode = text(openedRecord.UNIFIEDCODE)
      return opened
    },
    async reread({ record = {} }) {
      switch (versionToMerge(currentSource, target, openedRecord, readHostKeys())) {
        case 'nothing':
          return {}
        case 'pointSurvey':
          return readSurveyFromServer(kind, currentSource!)
        case 'sameRecord': {
          const current = await read('')
          if (current) serverCode = text(recordOnServer(current).UNIFIEDCODE)
          return current
        }
        case 'createdRecord': {
          const created = await findOwnSurveyOnServer(kind, record)
          if (created === 'noResponse') return undefined
          const key = keyOfRecordToChange(family, target, openedRecord)
          // By now, the server may list the point with another record.
          if (typeof created === 'string' || (key && key !== created.key)) return {}
          // The save that has created the record may have returned no key.
          if (created.key) openedRecord = { ...openedRecord, [keyField]: created.key }
          return { record: created.record }
        }
      }
    },
    async save(record, { existingKey, noteSentValues }) {
      const { keys: hostKeys, blocker } = await completeHostKeys()
      if (blocker) return blocker
      const key = keyOfRecordToChange(family, target, openedRecord, hostKeys) || existingKey
      const body = recordToSave(record, target, hostKeys)
      await noteSentValues(changedFieldValues(body, record))
      const outcome = await saveSurveyOnServer(kind, family, key, body, serverCode)
      if (!outcome.ok) return outcome
      const savedKey = outcome.keys[0] ? { [keyField]: outcome.keys[0] } : {}
      await updatePhone(record, { ...body, ...savedKey })
      openedRecord = { ...openedRecord, UNIFIEDCODE: record.UNIFIEDCODE, ...savedKey }
      // From now on, the form shows the survey of the declaration, and no longer a copy of the point's survey.
      if (currentSource && hostKeys.DECLAREID) currentSource = { ...target, sjlyid: hostKeys.DECLAREID }
      return { ...outcome, record: savedKey }
    },
    async find({ data }) {
      const found = await findOwnSurveyOnServer(kind, data)
      return found === 'codeTaken' ? 'absent' : found
    },
  }
}
