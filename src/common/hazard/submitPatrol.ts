/*
 * Submits a patrol and then sends its declaration (申请表) to the approval. A declaration asks to add, change or write off
 * a point. Once a patrol is submitted, the list of tasks shows it as read-only, and the user can't send its declaration
 * from there. So the phone stores a `PendingSubmission` before it submits the patrol, and `retry` tries to send the
 * declaration until the server has responded.
 *
 * The steps of a submission with a declaration, which ends where no next step is given. `submit` recognises the states
 * with * only if an earlier attempt has left a pending submission:
 *
 * | step        | state or response     | next step                   | pending submission | the user reads         |
 * | ----------- | --------------------- | --------------------------- | ------------------ | ---------------------- |
 * | state       | 'noResponse'          | `retry`                     | stays              | a network error        |
 * |             | 'open'                | patrol                      | is stored          |                        |
 * |             | 'declarationUnsent' * | declaration                 | stays              |                        |
 * |             | 'over'                |                             | is deleted         | success                |
 * |             | 'returned' *          |                             | is deleted         | `APPROVAL_REFUSED`     |
 * | patrol      | accepted, or arrived  | declaration                 | stays              |                        |
 * |             | refused               |                             | is deleted         | the reason             |
 * |             | no response           | `retry`                     | stays              | the outcome is unknown |
 * | declaration | accepted              |                             | is deleted         | success                |
 * |             | refused               | declaration, if user agrees | gets `refused`     | the reason             |
 * |             | no response           | `retry`                     | stays              | success, `SENT_LATER`  |
 */
import { runInWriteQueue } from '@/common/script/db/localRecords'
import { toastWhenFree } from '@/common/script/backgroundMessages'
import { hazardToken } from '@/common/script/hazardToken'
import type { Declaration, Patrol } from '@/core/records'
import {
  resultNeedsDeclaration,
  POINT_UNCHANGED,
  DECLARATION_MISSING_TEXT,
  PATROLS_PLACE,
  POINT_WRITTEN_OFF,
} from '@/core/review'
import { declaresNewPoint, whyPatrolReadOnly } from './approval'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import { makeQueue } from '@/platform/queue'
import { STORAGE_FULL_MESSAGE } from '@/platform/storage'
import { hazardApi } from './hazardApi'
import { isAccepted, refusalReason } from '@/common/script/request'
import { screenApi } from './screenApi'
import { session } from '@/common/script/session'
import { createRetrier } from '@/common/script/retryUntilDone'
import { user } from '@/common/script/user'

/**
 * A submission whose declaration the approval may not have yet, as `kept` stores it. So the names of the fields can't
 * change.
 */
export interface PendingSubmission {
  /** Key of the patrol's record. */
  record: string
  /** Key of the declaration. */
  declaration: string
  /** Time of the submission. */
  at: number
  /** The decisions that `decisionsOn` returned just before the app last sent the declaration. */
  decided?: string
  /** Reason why the server refused the declaration. The app asks the user before it sends the declaration again. */
  refused?: string
}

export type SubmitResult =
  | { ok: true; /** Message to show after the success message. */ todo?: string }
  | {
      ok: false
      message: string
      noResponse?: 'unsent' | 'sent'
      /** Show only `message`, without "提交失败！" in front of it. */ withoutPrefix?: true
    }

const SENT_LATER = '申请表会在有网络时自动送审。'
const APPROVAL_REFUSED = `申请表已经送审，但没有通过，请查看审批意见，在${PATROLS_PLACE}中修改后再提交`
const MISMATCH = `申请表与巡查结果不一致，请在${PATROLS_PLACE}中编辑这条任务，核对后再提交`
const UNSENT: SubmitResult = { ok: false, message: '', noResponse: 'unsent' }
const UNCONFIRMED: SubmitResult = { ok: false, message: '', noResponse: 'sent' }
/** `AUDITSTATUS` of a declaration that an approval or a check on site has refused. */
const REFUSED_STATUSES = ['2', '6']
/** If the submission of a patrol got no response, the request can still reach the server within this time. */
const ARRIVAL_LIMIT_MS = 10 * 60_000

const storageKeyOf = (patrolKey: string) => `owed:${session.userId()}:${patrolKey}`

/** Runs submissions one after the other, so that a retry never repeats a submission that is still running. */
const inTurn = makeQueue()

type SubmissionState =
  /** The patrol is not submitted. */
  | 'open'
  /** The patrol is submitted, but its declaration is not sent yet. */
  | 'declarationUnsent'
  /** Nothing has to be sent any more. */
  | 'over'
  /** The server has received the declaration, although the response was lost, and the approval has refused it since. */
  | 'returned'
  /** Also if the server refused a request. */
  | 'noResponse'
interface SubmissionStatus {
  state: SubmissionState
  /** Name of the point in the declaration. */
  name?: string
  patrol?: Patrol
  declared?: Declaration | null
}
/**
 * Returns the decisions on a declaration as text: the first ten from all its approvals. '': the server refused the
 * request. `undefined`: no response.
 */
async function decisionsOn(declarationKey: string, token: string): Promise<string | undefined> {
  const query = JSON.stringify({ BUSINESSID: declarationKey, MODIFYTYPE: '' })
  const reply = await hazardApi.GetFlowList(query, 1, token)
  if (typeof reply?.Success !== 'boolean') return undefined
  return reply.Success ? JSON.stringify(reply.Result?.rows ?? []) : ''
}

/**
 * Copies the approval status of a declaration to the phone's list of hazard points. A user who edits the point offline
 * can then be warned that the server may refuse the upload.
 */
function updateListedStatus(declared?: Declaration | null): void {
  const sql = 'update tbl_hazardbasicinfo_history set AUDITSTATUS = ? where UNIFIEDCODE = ?'
  if (declared?.UNIFIEDCODE) void database.run({ sql, values: [declared.AUDITSTATUS, declared.UNIFIEDCODE] })
}

/** Reads the status of a pending submission from the server. */
async function findStatus(
  { record: patrolKey, declaration: declarationKey, decided: decisionsBeforeSending }: PendingSubmission,
  token: string,
): Promise<SubmissionStatus> {
  const patrol = await user.GetDetail(token, patrolKey)
  if (!patrol?.Success) return { state: 'noResponse' }
  // Don't send this declaration if the patrol now has another declaration or none. The user has edited the patrol
  // meanwhile.
  if (patrol.Result?.DECLAREGUID !== declarationKey) return { state: 'over' }
  const [tasks, declared, flow] = await Promise.all([
    user.getTaskDataSet(token, patrol.Result.TASKGUID),
    screenApi.GetFormData(token, declarationKey),
    hazardApi.getBuzinesGuid(token, { SJLYID: declarationKey, SJLY: '2', AUDITSTATUS: '' }),
  ])
  if (!tasks?.Success || !declared?.Success || typeof flow?.Success !== 'boolean') return { state: 'noResponse' }
  // If the task is still open, the patrol is not submitted. Some servers also return finished tasks, so look at the
  // status.
  if (tasks.Result?.任务下达?.some(({ STATUS }) => STATUS !== '已巡查')) return { state: 'open' }
  const { AUDITSTATUS, DISASTERUNITNAME: name } = declared.Result ?? {}
  if (!isAccepted(flow)) return { state: 'declarationUnsent', name, patrol: patrol.Result, declared: declared.Result }
  updateListedStatus(declared.Result)
  if (!REFUSED_STATUSES.includes(String(AUDITSTATUS))) return { state: 'over', name }
  // The refusal may be older than the last attempt to send the declaration. If there are no new decisions since that
  // attempt, the declaration did not reach the server and has to be sent again.
  if (!decisionsBeforeSending) return { state: 'declarationUnsent', name }
  const decisionsNow = await decisionsOn(declarationKey, token)
  if (!decisionsNow) return { state: 'noResponse' }
  return { state: decisionsNow === decisionsBeforeSending ? 'declarationUnsent' : 'returned', name }
}

/** `recentDecisions`: the decisions on the declaration, if the app has just read them. */
async function sendDeclaration(
  storageKey: string,
  pending: PendingSubmission,
  token: string,
  recentDecisions?: string,
): Promise<SubmitResult> {
  const decided = recentDecisions ?? (await decisionsOn(pending.declaration, token))
  if (decided === undefined) return { ok: true, todo: SENT_LATER }
  await kept.setShort(storageKey, { ...pending, decided } satisfies PendingSubmission)
  const reply = await screenApi.CommitSH(token, pending.declaration)
  if (!reply) return { ok: true, todo: SENT_LATER }
  if (isAccepted(reply)) {
    void screenApi.GetFormData(token, pending.declaration).then((found) => updateListedStatus(found?.Result))
    await kept.remove(storageKey)
    return { ok: true }
  }
  const refused = refusalReason(reply)
  await kept.setShort(storageKey, { ...pending, decided, refused } satisfies PendingSubmission)
  return { ok: false, message: refused }
}

type StateIfNotPending = 'open' | 'over' | 'noResponse'
/**
 * Returns the state of a patrol without a pending submission on the phone. A colleague may have submitted the patrol.
 */
async function findStateIfNotPending(declarationKey: string, token: string): Promise<StateIfNotPending> {
  const readOnlyReason = await whyPatrolReadOnly(token, declarationKey)
  if (readOnlyReason === undefined) return 'noResponse'
  return readOnlyReason ? 'over' : 'open'
}

/** What `submitPatrol` needs to know, read before the patrol was completely saved. */
interface EarlyReading {
  /** Time at which the app began to read. */
  at: number
  state: StateIfNotPending
  /** Result of `decisionsOn`. */
  decisions?: string
}
/**
 * After this time, an early reading no longer counts, and `submitPatrol` reads again: the save of the last part can take
 * minutes, and a colleague may have submitted the patrol meanwhile.
 */
const EARLY_READING_LIMIT_MS = 10_000

/**
 * Reads what `submitPatrol` needs to know. Call this function while the last part of the patrol is being saved, so that
 * the user waits for fewer calls after that save. `undefined`: the phone has a pending submission of the patrol, so a
 * retry may change its state at any moment.
 */
export async function readForSubmission(patrolKey: string, declarationKey: string): Promise<EarlyReading | undefined> {
  const [at, token] = [Date.now(), hazardToken()]
  if (await kept.get(storageKeyOf(patrolKey))) return undefined
  const [state, decisions] = await Promise.all([
    findStateIfNotPending(declarationKey, token),
    decisionsOn(declarationKey, token),
  ])
  return { at, state, decisions }
}

/** Submits the patrol without its declaration. Returns 'arrived', or the result with which the submission ends. */
async function sendPatrol(
  storageKey: string,
  pending: PendingSubmission,
  token: string,
): Promise<'arrived' | SubmitResult> {
  const { record: patrolKey, declaration: declarationKey } = pending
  // If the phone can't store the pending submission, don't submit the patrol: after a lost response, its declaration
  // would stay unsent.
  if (declarationKey && !(await kept.setShort(storageKey, pending))) return { ok: false, message: STORAGE_FULL_MESSAGE }
  const reply = await screenApi.SubmitEntity(token, patrolKey)
  if (!reply) {
    const hasArrived = declarationKey && (await findStatus(pending, token)).state === 'declarationUnsent'
    return hasArrived ? 'arrived' : UNCONFIRMED
  }
  if (isAccepted(reply)) return 'arrived'
  await kept.remove(storageKey)
  return { ok: false, message: refusalReason(reply) }
}

/** Submits a patrol, and sends its declaration. The table at the top of this file lists the steps. */
async function submit(patrolKey: string, declarationKey: string, earlyReading?: EarlyReading): Promise<SubmitResult> {
  const [storageKey, token] = [storageKeyOf(patrolKey), hazardToken()]
  const pending: PendingSubmission = { record: patrolKey, declaration: declarationKey, at: Date.now() }
  const earlierPending = declarationKey ? await kept.get<PendingSubmission>(storageKey) : undefined
  const isRecent = !!earlyReading && Date.now() - earlyReading.at < EARLY_READING_LIMIT_MS
  const validReading = isRecent && !earlierPending ? earlyReading : undefined

  async function findState(): Promise<SubmissionState> {
    if (earlierPending) return (await findStatus({ ...earlierPending, ...pending }, token)).state
    if (validReading && validReading.state !== 'noResponse') return validReading.state
    return findStateIfNotPending(declarationKey, token)
  }

  async function finish(): Promise<SubmitResult> {
    await kept.remove(storageKey)
    return { ok: true }
  }

  switch (await findState()) {
    case 'noResponse':
      return UNSENT
    case 'over':
      return finish()
    case 'returned':
      await kept.remove(storageKey)
      return { ok: false, message: APPROVAL_REFUSED, withoutPrefix: true }
    case 'declarationUnsent':
      // The user submits a refused declaration again. Remove the refusal: otherwise `retry` would not send the
      // declaration.
      if (earlierPending?.refused !== undefined)
        await kept.setShort(storageKey, {
          ...earlierPending,
          ...pending,
          refused: undefined,
        } satisfies PendingSubmission)
      return sendDeclaration(storageKey, pending, token)
    case 'open': {
      const sent = await sendPatrol(storageKey, pending, token)
      if (sent !== 'arrived') return sent
      return declarationKey ? sendDeclaration(storageKey, pending, token, validReading?.decisions) : finish()
    }
  }
}

/**
 * Marks the patrol's task as done in the phone database. Otherwise the phone's task list would ask for a second patrol.
 * The queue makes this wait until the save of the patrol has updated the local copy, which resets the task's status.
 */
const markTaskDone = (patrolKey: string) =>
  runInWriteQueue(() =>
    database.run({
      sql: `update tbl_task_assignment set STATUS = '已巡查', ISUPLOAD = '2'
        where GUID in (select TASKGUID from tbl_xc_record where GUID = ?)`,
      values: [patrolKey],
    }),
  )

/**
 * Submits a patrol. `declarationKey`: '' if the patrol has no declaration. `earlyReading`: the result of
 * `readForSubmission`, if the app has called it.
 */
export async function submitPatrol(
  patrolKey: string,
  declarationKey: string,
  earlyReading?: EarlyReading,
): Promise<SubmitResult> {
  const outcome = await inTurn(() => submit(patrolKey, declarationKey, earlyReading))
  if (outcome.ok) void markTaskDone(patrolKey)
  if (outcome.ok ? outcome.todo : outcome.noResponse) void retrying.runAgain()
  return outcome
}

/**
 * Submits a patrol of which only the key is known. `additionalCheck`: returns a message if the patrol must not be
 * submitted.
 */
export async function submitPatrolByKey(
  patrolKey: string,
  additionalCheck?: (patrol: Patrol, declared?: Declaration | null) => Promise<string | undefined>,
): Promise<SubmitResult> {
  const patrol = await user.GetDetail(hazardToken(), patrolKey)
  if (!patrol) return UNSENT
  if (!patrol.Success || !patrol.Result) return { ok: false, message: refusalReason(patrol) }
  const { ISYHDCHANGE, DECLAREGUID } = patrol.Result
  // Read the declaration even if the patrol found no change: the declaration of a new point has to be sent anyway.
  const declarationKey = String(DECLAREGUID ?? '')
  const declared = declarationKey ? await screenApi.GetFormData(hazardToken(), declarationKey) : undefined
  if (declarationKey && !declared) return UNSENT
  const message = await additionalCheck?.(patrol.Result, declared?.Result)
  if (message) return { ok: false, message, withoutPrefix: true }
  // Don't submit a patrol whose declaration is missing: that would finish its task, and the user could no longer add
  // the declaration.
  if (resultNeedsDeclaration(ISYHDCHANGE) && !declarationKey)
    return { ok: false, message: DECLARATION_MISSING_TEXT, withoutPrefix: true }
  if (String(ISYHDCHANGE) === POINT_UNCHANGED) {
    const isNew = await declaresNewPoint(hazardToken(), declared?.Result)
    if (isNew === undefined) return UNSENT
    if (!isNew) return submitPatrol(patrolKey, '')
  }
  // Don't submit a patrol that contradicts its declaration. That happens if the user changes the result of the patrol
  // and then saves only one of the two records.
  const writesOff = declared?.Result?.STATETYPE === 'D'
  if (declared?.Result && writesOff !== (String(ISYHDCHANGE) === POINT_WRITTEN_OFF))
    return { ok: false, message: MISMATCH, withoutPrefix: true }
  return submitPatrol(patrolKey, declarationKey)
}

// ---- retries
/**
 * Sends the declaration of one pending submission if the server has received the patrol. Returns whether to retry
 * later.
 */
async function retry(storageKey: string): Promise<boolean> {
  const pending = storageKey.startsWith(storageKeyOf('')) ? await kept.get<PendingSubmission>(storageKey) : undefined
  if (!pending || pending.refused !== undefined) return false
  const token = hazardToken()
  const { state, name = '' } = await findStatus(pending, token)
  switch (state) {
    case 'noResponse':
      return true
    case 'declarationUnsent': {
      void markTaskDone(pending.record)
      const outcome = await sendDeclaration(storageKey, pending, token)
      if (!outcome.ok) toastWhenFree(`“${name}”的申请表没有送审成功！${outcome.message}`)
      return outcome.ok && !!outcome.todo
    }
    case 'open':
      // If the patrol has not reached the server within the time limit, forget the submission. The user can submit the
      // patrol again.
      if (Date.now() - pending.at <= ARRIVAL_LIMIT_MS) return true
      break
    case 'returned':
      toastWhenFree(`“${name}”的${APPROVAL_REFUSED}`)
  }
  await kept.remove(storageKey)
  return false
}

const retrying = createRetrier(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  let needsRetry = false
  for (const storageKey of await kept.keys(storageKeyOf('')))
    needsRetry = (await inTurn(() => retry(storageKey))) || needsRetry
  return needsRetry ? 'left' : 'done'
})
export const retryPendingSubmissions = retrying.runNow
/** Returns the number of declarations that the current user has submitted and that the approval may not have yet. */
export const countPendingSubmissions = async (): Promise<number> => (await kept.keys(storageKeyOf(''))).length

/**
 * Lists the declarations that the server refused and that can be sent again. Deletes the pending submissions of the
 * others.
 */
export async function findRefusedDeclarations() {
  const refused: (PendingSubmission & SubmissionStatus)[] = []
  if (session.mode !== 'online') return refused
  for (const storageKey of await kept.keys(storageKeyOf('')))
    await inTurn(async () => {
      const pending = await kept.get<PendingSubmission>(storageKey)
      if (pending?.refused === undefined) return
      const status = await findStatus(pending, hazardToken())
      if (status.state === 'declarationUnsent') refused.push({ ...pending, ...status })
      else if (status.state !== 'noResponse') await kept.remove(storageKey)
    })
  return refused
}
