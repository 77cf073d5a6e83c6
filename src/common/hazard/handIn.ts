/*
 * A patrol goes in, and then what it declares of its point goes to its approval. Nobody can send the second once the
 * first is in, so the phone notes what it owes before it begins, and sends it by itself until the server has answered.
 */
import { hazardToken } from '@/common/script/hazardToken'
import type { DeclarationRecord, PatrolRecord } from '@/core/records'
import { isDeclared, UNCHANGED, UNDECLARED, WRITTEN_OFF } from '@/core/review'
import { isOfNew, patrolHeldBy } from './approval'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { makeQueue } from '@/platform/queue'
import type { Statement } from '@/platform/types'
import { hazardApi } from './hazardApi'
import { accepted, reasonOf } from '@/common/script/request'
import { screenApi } from './screenApi'
import { session } from '@/common/script/session'
import { untilDone } from '@/common/script/untilDone'
import { user } from '@/common/script/user'

interface Owed {
  /** Key of the patrol's record. */
  record: string
  declaration: string
  at: number
  /** What the levels had decided when the declaration was last sent to them. */
  decided?: string
  /** The server has refused the declaration, with this reason: its person is asked before it is sent again. */
  refused?: string
}

export type HandedIn =
  | { ok: true; /** Said with the success. */ left?: string }
  | { ok: false; message: string; silence?: 'unsent' | 'sent'; /** Said by itself. */ alone?: true }

const FOLLOWS = '申请表会在有网络时自动送审。'
const RETURNED = '申请表已经送审，但没有通过，请查看审批意见，修改后再提交'
const DIFFERS = '申请表与巡查结果不一致，请打开这条任务核对后再提交'
const UNSENT: HandedIn = { ok: false, message: '', silence: 'unsent' }
const UNKNOWN: HandedIn = { ok: false, message: '', silence: 'sent' }
/** `AUDITSTATUS` of what an approval or a check on site has refused. */
const REFUSED = ['2', '6']
/** A record that was sent without an answer may still arrive for so long. */
const LATE = 10 * 60_000

const placeOf = (record: string) => `owed:${session.userId()}:${record}`

/** One after the other: what is under way is not taken up a second time. */
const inTurn = makeQueue()

interface Stand {
  /**
   * 'open': the record is not in; 'taken': it is, and its declaration is owed; 'over': nothing is; 'returned': the
   * declaration went in without an answer, and its approval has refused it since.
   */
  stand: 'open' | 'taken' | 'over' | 'returned'
  /** The point, as it was declared. */
  name?: string
  patrol?: PatrolRecord
  declared?: DeclarationRecord | null
}
/** What was decided on a declaration, in all its approvals, as text; '': the server doesn't say. Nothing: no answer. */
async function decisionsOn(declaration: string, as: string): Promise<string | undefined> {
  const query = JSON.stringify({ BUSINESSID: declaration, MODIFYTYPE: '' })
  const found = await hazardApi.GetFlowList(query, 1, as)
  return found && (found.Success ? JSON.stringify(found.Result?.rows ?? []) : '')
}

/** The phone lists the point as the approval has it: whoever edits that on the hill hears first that it may not go up. */
function listAs(declared?: DeclarationRecord | null): void {
  const sql = 'update tbl_hazardbasicinfo_history set AUDITSTATUS = ? where UNIFIEDCODE = ?'
  if (declared?.UNIFIEDCODE) void database.run({ sql, values: [declared.AUDITSTATUS, declared.UNIFIEDCODE] })
}

/** How far it has come. Nothing: no answer. */
async function standOf({ record, declaration, decided }: Owed, as: string): Promise<Stand | undefined> {
  const found = await user.GetDetail(as, record)
  if (!found?.Success) return undefined
  // Corrected since then: it declares something else, or nothing.
  if (found.Result?.DECLAREGUID !== declaration) return { stand: 'over' }
  const [tasks, declared, flow] = await Promise.all([
    user.getTaskDataSet(as, found.Result.TASKGUID),
    screenApi.GetFormData(as, declaration),
    hazardApi.getBuzinesGuid(as, { SJLYID: declaration, SJLY: '2', AUDITSTATUS: '' }),
  ])
  if (!tasks?.Success || !declared?.Success || typeof flow?.Success !== 'boolean') return undefined
  // The set holds open tasks; some servers put the others in as well.
  if (tasks.Result?.任务下达?.some(({ STATUS }) => STATUS !== '已巡查')) return { stand: 'open' }
  const { AUDITSTATUS, DISASTERUNITNAME: name } = declared.Result ?? {}
  if (!accepted(flow)) return { stand: 'taken', name, patrol: found.Result, declared: declared.Result }
  listAs(declared.Result)
  if (!REFUSED.includes(String(AUDITSTATUS))) return { stand: 'over', name }
  // The approval before has refused it, or the one that it was sent to: then something was decided since.
  const now = decided && (await decisionsOn(declaration, as))
  if (decided && !now) return undefined
  return { stand: now === decided ? 'taken' : 'returned', name }
}

async function commit(place: string, owed: Owed, as: string): Promise<HandedIn> {
  const decided = await decisionsOn(owed.declaration, as)
  if (decided === undefined) return { ok: true, left: FOLLOWS }
  await kept.set(place, { ...owed, decided } satisfies Owed)
  const reply = await screenApi.CommitSH(as, owed.declaration)
  if (!reply) return { ok: true, left: FOLLOWS }
  if (accepted(reply)) {
    void screenApi.GetFormData(as, owed.declaration).then((found) => listAs(found?.Result))
    await kept.remove(place)
    return { ok: true }
  }
  const refused = reasonOf(reply)
  await kept.set(place, { ...owed, refused } satisfies Owed)
  return { ok: false, message: refused }
}

/** Of one that nothing is noted of: a colleague may have handed it in. */
async function unheard(declaration: string, as: string): Promise<'open' | 'over' | undefined> {
  const held = await patrolHeldBy(as, declaration)
  return held === undefined ? undefined : held ? 'over' : 'open'
}

async function send(record: string, declaration: string): Promise<HandedIn> {
  const [place, as] = [placeOf(record), hazardToken()]
  const owed: Owed = { record, declaration, at: Date.now() }
  const before = declaration ? await kept.get<Owed>(place) : undefined
  const stand = before ? (await standOf({ ...before, ...owed }, as))?.stand : await unheard(declaration, as)
  if (!stand) return UNSENT
  if (stand === 'returned') {
    await kept.remove(place)
    return { ok: false, message: RETURNED, alone: true }
  }
  if (stand === 'open') {
    if (declaration) await kept.set(place, owed)
    const sent = await screenApi.SubmitEntity(as, record)
    if (sent && !accepted(sent)) {
      await kept.remove(place)
      return { ok: false, message: reasonOf(sent) }
    }
    if (!sent && (!declaration || (await standOf(owed, as))?.stand !== 'taken')) return UNKNOWN
  }
  if (declaration && stand !== 'over') return commit(place, owed, as)
  await kept.remove(place)
  return { ok: true }
}

/** The phone lists the task as the server does, and asks for no second patrol. */
const taskDone = (record: string): Statement => ({
  sql: `update tbl_task_assignment set STATUS = '已巡查', ISUPLOAD = '2'
    where GUID in (select TASKGUID from tbl_xc_record where GUID = ?)`,
  values: [record],
})

/** `declaration`: what was filed with the record, if anything. */
export async function handIn(record: string, declaration: string): Promise<HandedIn> {
  const outcome = await inTurn(() => send(record, declaration))
  if (outcome.ok) void database.run(taskDone(record))
  if (outcome.ok ? outcome.left : outcome.silence) void owing.next()
  return outcome
}

/** For whoever knows the record only by its key. `against`: what else speaks against it, and what it declares. */
export async function handInRecord(
  record: string,
  against?: (patrol: PatrolRecord, declared?: DeclarationRecord | null) => Promise<string | undefined>,
): Promise<HandedIn> {
  const found = await user.GetDetail(hazardToken(), record)
  if (!found) return UNSENT
  if (!found.Success || !found.Result) return { ok: false, message: reasonOf(found) }
  const { ISYHDCHANGE, DECLAREGUID } = found.Result
  // The patrol of a new point declares it without such an answer.
  const declaration = String(DECLAREGUID ?? '')
  const declared = declaration ? await screenApi.GetFormData(hazardToken(), declaration) : undefined
  if (declaration && !declared) return UNSENT
  const message = await against?.(found.Result, declared?.Result)
  if (message) return { ok: false, message, alone: true }
  // Its task would be done, and nobody could declare anything for it any more.
  if (isDeclared(ISYHDCHANGE) && !declaration) return { ok: false, message: UNDECLARED, alone: true }
  if (String(ISYHDCHANGE) === UNCHANGED) {
    const isNew = await isOfNew(hazardToken(), declared?.Result)
    if (!isNew) return isNew === undefined ? UNSENT : handIn(record, '')
  }
  // Another answer was given, and only one of the two saves has arrived.
  const writesOff = declared?.Result?.STATETYPE === 'D'
  if (declared?.Result && writesOff !== (String(ISYHDCHANGE) === WRITTEN_OFF))
    return { ok: false, message: DIFFERS, alone: true }
  return handIn(record, declaration)
}

// ---- what is left from earlier
/** true: it still waits. */
async function takeUp(place: string): Promise<boolean> {
  const owed = place.startsWith(placeOf('')) ? await kept.get<Owed>(place) : undefined
  if (!owed || owed.refused !== undefined) return false
  const as = hazardToken()
  const { stand, name = '' } = (await standOf(owed, as)) ?? {}
  if (stand === 'taken') {
    const outcome = await commit(place, owed, as)
    if (!outcome.ok) messages.toast(`“${name}”的申请表没有送审成功！${outcome.message}`)
    return outcome.ok && !!outcome.left
  }
  if (stand === 'returned') messages.toast(`“${name}”的${RETURNED}`)
  // One that has not arrived can be handed in again by its person.
  const isOver = stand === 'over' || stand === 'returned' || (stand === 'open' && Date.now() - owed.at > LATE)
  if (isOver) await kept.remove(place)
  return !isOver
}

const owing = untilDone(async () => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  let left = false
  for (const place of await kept.keys(placeOf(''))) left = (await inTurn(() => takeUp(place))) || left
  return left ? 'left' : 'done'
})
export const sendOwed = owing.now

/** Declarations that were refused and can still be sent again. */
export async function refusedOnes() {
  const found: (Owed & Stand)[] = []
  if (session.mode !== 'online') return found
  for (const place of await kept.keys(placeOf('')))
    await inTurn(async () => {
      const owed = await kept.get<Owed>(place)
      const at = owed?.refused === undefined ? undefined : await standOf(owed, hazardToken())
      if (at?.stand === 'taken') found.push({ ...owed!, ...at })
      else if (at) await kept.remove(place)
    })
  return found
}
