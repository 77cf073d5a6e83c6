/*
 * The first save of a new hazard point. The server creates the declaration and the record of the patrol in one call,
 * together with a task. So `savePatrol.ts` changes how the two forms save: `wrapStoreOfNewDeclaration` is for the
 * declaration form, `wrapStoreOfCreatedRecord` for the record form. The first saves the record form within its own
 * save, so that both forms count as saved afterwards.
 *
 * After a lost response, the next save first asks what the server has (`find` of the declaration form):
 *
 * | the server has                                   | the next save                                               |
 * | ------------------------------------------------ | ----------------------------------------------------------- |
 * | neither the declaration nor the record           | sends the one call again                                    |
 * | both, under the keys that were sent              | updates each with its own form                              |
 * | both, under other keys                           | finds them by the task of the new point, and updates each   |
 * | a colleague's point with the same code and name  | stops: the user has to choose another code                  |
 * | both, under the sent keys, but only since `find` | stops before it sends anything; a retry updates each        |
 * | unknown: `find` got no response                  | sends nothing                                               |
 */
import { isAccepted } from '@/common/script/request'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { Declaration, Patrol } from '@/core/records'
import { comparablePositionOf, stopIfCodeTaken } from '@/hazard/records'
import type { Row } from '@/platform/types'
import { findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, notSentOutcome, type SaveMethod, type SearchResult } from '@/record/form/store'
import { declarationToSave, positionUpdateFromDegrees } from './declarationStore'
import type { PatrolToSave } from './savePatrol'

/** Finds the task that the server created for a new point. */
async function findTaskOfNewPoint(declaration: Declaration, { PROJECTGUID }: Row): Promise<SearchResult<Row>> {
  const { UNIFIEDCODE, DISASTERUNITNAME: DISASTERNAME } = declaration
  let task: Row = {}
  const found = await findKeyInPages<Row>(
    (page, size) => screenApi.getTaskList(page, size, hazardToken(), { PROJECTGUID, DISASTERNAME }),
    (row) => {
      const isTaskOfPoint = row.UNIFIEDCODE === UNIFIEDCODE && row.DISASTERNAME === DISASTERNAME
      if (isTaskOfPoint) task = row
      return isTaskOfPoint
    },
  )
  return typeof found === 'object' ? task : found
}
/**
 * Returns whether a colleague has saved the patrol of this task. Code, name and position can't answer this, because two
 * users at one landslide may save the same ones. `undefined`: no response.
 */
async function isRecordOfColleague({ XCRECORDGUID }: Row, sentRecord: Patrol = {}): Promise<boolean | undefined> {
  const reply = await user.GetDetail(hazardToken(), XCRECORDGUID)
  const serverRecord: Patrol = reply?.Result ?? {}
  const people = String(serverRecord.XCPEOPLE ?? '')
  const { RealName, userName } = session.user()
  return reply && !!people && people !== sentRecord.XCPEOPLE && !people.includes(RealName || userName || '')
}
/**
 * For the declaration form of a new point: creates the declaration and the record in one call. If an earlier save has
 * already created them, each form updates its own part.
 */
export const wrapStoreOfNewDeclaration =
  ({ recordForm, newPointProject, storedParts, updateProgress }: PatrolToSave) =>
  (declarationStore: SaveMethod): SaveMethod => ({
    async find(sent) {
      const { data } = sent
      const arrivedDeclaration = await declarationStore.find!(sent)
      if (arrivedDeclaration !== 'absent') return arrivedDeclaration
      // The server may have replaced the keys that were sent: search for the task of the new point.
      const task = await findTaskOfNewPoint(data, newPointProject!)
      if (typeof task === 'string') return task
      const found = await declarationStore.find!({ ...sent, data: { ...data, GUID: task.DECLAREGUID } })
      if (typeof found === 'string') return found
      // Compare the positions, too: until a point is approved, the server may give its code to another new point.
      if (
        comparablePositionOf(found.record!) !==
        comparablePositionOf({ ...data, ...positionUpdateFromDegrees(data, true) })
      )
        return 'absent'
      const isFromColleague = await isRecordOfColleague(task, storedParts.record)
      if (isFromColleague === undefined) return 'noResponse'
      if (isFromColleague) return 'absent'
      updateProgress({ XC_RECORDGUID: task.XCRECORDGUID })
      return found
    },
    async save(declaration, context) {
      // An earlier save has created the declaration: update it. `savePatrol` then saves the record form with
      // `wrapStoreOfCreatedRecord`.
      if (context.existingKey) return declarationStore.save(declaration, context)
      // The server may have stored the point although it refused an earlier save.
      const findOwnPoint = () => this.find!({ data: declaration, at: context.at })
      const stopped = await stopIfCodeTaken(declaration.UNIFIEDCODE, findOwnPoint)
      if (stopped) return stopped
      const position = positionUpdateFromDegrees(declaration, true)
      await context.noteSentValues(position)
      let DECLAREGUID = ''
      const outcome = await recordForm.Savedata((recordStore) => ({
        ...recordStore,
        async save(patrolRecord, { existingKey }) {
          // An earlier save of the record reached the server after `find` had searched for it. Stop here; the next save
          // will update the record.
          if (existingKey) return notSentOutcome
          const body = {
            XCRecordDto: patrolRecord,
            ...newPointProject!,
            DeclareDto: declarationToSave({ ...declaration, ...position }),
          }
          const reply = await screenApi.SaveEntity_XZ(hazardToken(), body)
          return outcomeOf(
            reply,
            ({ Result }) => {
              const { XC_RECORDGUID } = Result.resultdata
              DECLAREGUID = Result.resultdata.DECLAREGUID
              updateProgress({ XC_RECORDGUID, DECLAREGUID })
              return { keys: [XC_RECORDGUID], record: { GUID: XC_RECORDGUID, DECLAREGUID } }
            },
            isAccepted(reply),
          )
        },
      }))
      return outcome.ok ? { ok: true, keys: [DECLAREGUID], record: { GUID: DECLAREGUID, ...position } } : outcome
    },
  })

/** For the record form of a new point: saves the record under the server's key, with the key of its declaration. */
export const wrapStoreOfCreatedRecord =
  ({ storedParts }: PatrolToSave) =>
  (recordStore: SaveMethod): SaveMethod => ({
    ...recordStore,
    async find({ data, at }) {
      // The server may have given the record another key than the one that was sent.
      const found = await recordStore.find!({ data: { ...data, GUID: storedParts.XC_RECORDGUID || data.GUID }, at })
      if (typeof found === 'string') return found
      // The user has not changed the key of the declaration. With the sent key, it does not count as a change.
      return { key: found.key, record: { ...found.record, DECLAREGUID: data.DECLAREGUID } }
    },
    save: (toSave, context) => recordStore.save({ ...toSave, DECLAREGUID: storedParts.DECLAREGUID }, context),
  })
