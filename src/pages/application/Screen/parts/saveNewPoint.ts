/*
 * The first save of a new hazard point. The server creates the declaration and the record of the patrol in one call,
 * together with a task. So the record form saves within the save of the declaration form:
 *
 * 1. `savePatrol.ts` saves the declaration form with `storeOfNewDeclaration`.
 * 2. This store calls `createPoint`, which saves the record form.
 * 3. The store of the record form sends both records with `SaveEntity_XZ`. The server may replace their keys.
 *
 * Later saves update the declaration with the form's own store, and the record with `storeOfCreatedRecord`.
 *
 * After a lost response, the next save first searches the server for the declaration (`findCreatedDeclaration`):
 *
 * | the server has                                       | the next save                                             |
 * | ---------------------------------------------------- | --------------------------------------------------------- |
 * | neither the declaration nor the record               | sends the one call again                                  |
 * | both, under the keys that were sent                  | updates each with its own form                            |
 * | both, under other keys                               | finds them by the task of the new point, and updates each |
 * | a colleague's point with the same code and name      | stops: the user has to choose another code                |
 * | both, under the sent keys, but only since the search | stops before it sends anything; a retry updates each      |
 * | unknown: the search got no response                  | sends nothing                                             |
 */
import { isAccepted } from '@/common/script/request'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { Declaration, Patrol } from '@/core/records'
import { comparablePositionOf, stopIfCodeTaken } from '@/hazard/records'
import type { Row } from '@/platform/types'
import { findRowInPages } from '@/record/form/findSent'
import {
  outcomeOf,
  notSentOutcome,
  type FindSent,
  type FoundRecord,
  type Outcome,
  type SaveMethod,
  type SearchResult,
  type UnconfirmedRequest,
} from '@/record/form/store'
import { positionUpdateFromDegrees } from './declarationPosition'
import { declarationToSave } from './declarationStore'
import type { PatrolToSave } from './savePatrol'

/** A task in the task list, with the keys that the server has given the patrol's record and its declaration. */
interface ListedTask {
  XCRECORDGUID: string
  DECLAREGUID: string
}
/** Finds the task that the server created for a new point. */
async function findTaskOfNewPoint(
  declaration: Declaration,
  { PROJECTGUID }: NonNullable<PatrolToSave['newPointProject']>,
): Promise<SearchResult<ListedTask>> {
  const { UNIFIEDCODE, DISASTERUNITNAME: DISASTERNAME } = declaration
  const task = await findRowInPages<Row>(
    (page, size) => screenApi.getTaskList(page, size, hazardToken(), { PROJECTGUID, DISASTERNAME }),
    (row) => row.UNIFIEDCODE === UNIFIEDCODE && row.DISASTERNAME === DISASTERNAME,
  )
  return task as SearchResult<ListedTask>
}
/**
 * Returns who has saved the patrol of this task. Code, name and position can't answer this, because two users at one
 * landslide may save the same ones. `sentRecord`: the record as this user sends it.
 */
async function findAuthor(
  { XCRECORDGUID }: ListedTask,
  sentRecord: Patrol = {},
): Promise<'thisUser' | 'colleague' | 'noResponse'> {
  const reply = await user.GetDetail(hazardToken(), XCRECORDGUID)
  if (!reply) return 'noResponse'
  const serverRecord: Patrol = reply.Result ?? {}
  const people = String(serverRecord.XCPEOPLE ?? '')
  const { RealName, userName } = session.user()
  const isOwn = !people || people === sentRecord.XCPEOPLE || people.includes(RealName || userName || '')
  return isOwn ? 'thisUser' : 'colleague'
}
/**
 * Searches the server for the declaration that an earlier save of this new point has created. `findByKey`: searches for
 * a declaration by its key. Also notes the key of the patrol's record if the server has replaced the keys that were
 * sent.
 */
async function findCreatedDeclaration(
  { newPointProject, sentRecord, updateProgress }: PatrolToSave,
  findByKey: FindSent<Row>,
  sent: UnconfirmedRequest,
): Promise<SearchResult<FoundRecord>> {
  const foundBySentKey = await findByKey(sent)
  if (foundBySentKey !== 'absent') return foundBySentKey
  // The server may have replaced the keys that were sent: search for the task of the new point.
  const { data: sentDeclaration } = sent
  const task = await findTaskOfNewPoint(sentDeclaration, newPointProject!)
  if (typeof task === 'string') return task
  const foundByTask = await findByKey({ ...sent, data: { ...sentDeclaration, GUID: task.DECLAREGUID } })
  if (typeof foundByTask === 'string') return foundByTask
  // Compare the positions, too: until a point is approved, the server may give its code to another new point.
  const sentPosition = comparablePositionOf({ ...sentDeclaration, ...positionUpdateFromDegrees(sentDeclaration, true) })
  if (comparablePositionOf(foundByTask.record!) !== sentPosition) return 'absent'
  const author = await findAuthor(task, sentRecord)
  if (author === 'noResponse') return 'noResponse'
  if (author === 'colleague') return 'absent'
  updateProgress({ XC_RECORDGUID: task.XCRECORDGUID })
  return foundByTask
}

/**
 * Creates the declaration, the record and the task in one call. The record form makes this call as its own save, so that
 * both forms count as saved afterwards. In the outcome, `record.DECLAREGUID` is the key of the declaration.
 */
function createPoint(
  { recordForm, newPointProject, updateProgress }: PatrolToSave,
  declaration: Declaration,
): Promise<Outcome> {
  async function sendWithDeclaration(record: Patrol): Promise<Outcome> {
    const reply = await screenApi.SaveEntity_XZ(hazardToken(), {
      XCRecordDto: record,
      ...newPointProject!,
      DeclareDto: declaration,
    })
    const readKeys = ({ Result }: Row) => {
      const { XC_RECORDGUID, DECLAREGUID } = Result.resultdata
      updateProgress({ XC_RECORDGUID, DECLAREGUID })
      return { keys: [XC_RECORDGUID], record: { GUID: XC_RECORDGUID, DECLAREGUID } }
    }
    return outcomeOf(reply, readKeys, isAccepted(reply))
  }
  return recordForm.Savedata((recordStore) => ({
    ...recordStore,
    async save(record, { existingKey: existingRecordKey }) {
      // An earlier save has reached the server after `findCreatedDeclaration` had searched for it. Stop here; the next
      // save will update the record.
      return existingRecordKey ? notSentOutcome : sendWithDeclaration(record)
    },
  }))
}

/**
 * Returns the store with which the declaration form saves a new point. If an earlier save has already created the point,
 * each form updates its own part.
 */
export function storeOfNewDeclaration(patrol: PatrolToSave, declarationStore: SaveMethod): SaveMethod {
  const findDeclaration: FindSent<Row> = (sent) => findCreatedDeclaration(patrol, declarationStore.find!, sent)
  return {
    find: findDeclaration,
    async save(declaration, context) {
      // `savePatrol` then updates the record with `storeOfCreatedRecord`.
      if (context.existingKey) return declarationStore.save(declaration, context)
      const stopped = await stopIfCodeTaken(declaration.UNIFIEDCODE, async () => {
        // The server may have stored the point although it refused an earlier save.
        const ownPoint = await findDeclaration({ data: declaration, at: context.at })
        return ownPoint === 'noResponse' ? 'noResponse' : ownPoint !== 'absent'
      })
      if (stopped) return stopped
      const position = positionUpdateFromDegrees(declaration, true)
      await context.noteSentValues(position)
      const outcome = await createPoint(patrol, declarationToSave({ ...declaration, ...position }))
      if (!outcome.ok) return outcome
      const declarationKey = outcome.record!.DECLAREGUID
      return { ok: true, keys: [declarationKey], record: { GUID: declarationKey, ...position } }
    },
  }
}

/**
 * Returns the store with which the record form updates the record of a created point: under the server's key, with the
 * key of its declaration.
 */
export function storeOfCreatedRecord({ storedParts }: PatrolToSave, recordStore: SaveMethod): SaveMethod {
  return {
    ...recordStore,
    async find({ data, at }) {
      // The server may have given the record another key than the one that was sent.
      const found = await recordStore.find!({ data: { ...data, GUID: storedParts.XC_RECORDGUID || data.GUID }, at })
      if (typeof found === 'string') return found
      // Return the declaration's key as it was sent: the server's key would count as a change by a colleague.
      return { key: found.key, record: { ...found.record, DECLAREGUID: data.DECLAREGUID } }
    },
    save: (toSave, context) => recordStore.save({ ...toSave, DECLAREGUID: storedParts.DECLAREGUID }, context),
  }
}
