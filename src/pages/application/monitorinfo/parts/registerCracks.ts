/*
 * Saves the patrol of a watched point with the widths of its cracks. The server stores a width only for a crack that it
 * has, so each crack gets its key first. During a save, the cracks are in three places: in the form, in `record` (its
 * fields when the save began), and in `cracks` (read from `record`). The first step that fails ends the save:
 *
 * | step                | does                                         | changes                         |
 * | ------------------- | -------------------------------------------- | ------------------------------- |
 * | `assignKnownCracks` | finds the cracks that the point already has  | `cracks`                        |
 * | `registerNewCracks` | registers all others, one after the other    | `cracks`, `record` and the form |
 * | `sendPatrol`        | sends the patrol with the widths in `cracks` | nothing                         |
 *
 * If the server has refused a step, the form then gets the cracks as the server has them now (`loadCrackFields`).
 */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason, isSaved } from '@/common/script/request'
import type { Row } from '@/platform/types'
import { refusedOutcome, stoppedOutcome, notSentOutcome, type Outcome, type SaveContext } from '@/record/form/store'
import {
  crackFromServer,
  deletedCracksMessage,
  fieldOfCrackKey,
  fieldsOfServerCrack,
  findUnconfirmedCracks,
  loadCrackFields,
  NEW_CRACK_CODE,
  readCrackInputs,
  readCracks,
  stepOfCrack,
} from './cracks'
import type { Crack, CrackInput } from './cracks'
import type { SendPatrol } from './patrol'

/** Returns the code without case and blanks. A Chinese keyboard may also type wide letters and digits. */
const comparableCodeOf = (code: unknown) =>
  String(code ?? '')
    .normalize('NFKC')
    .replace(/\s/g, '')
    .toUpperCase()
/**
 * Before the cracks of the point are loaded, the user may add a crack that the point already has. If a known crack has
 * the same code, the added one becomes this crack. The form stays as it is, because the user may still correct the
 * code. Returns why the patrol can't be sent. `undefined`: success.
 */
async function assignKnownCracks(cracks: CrackInput[], UNIFIEDCODE: string): Promise<Outcome | undefined> {
  const unclear = cracks.filter(({ row, key }) => row.mayBeKnown && !key)
  const onServer = unclear.length ? await readCracks(UNIFIEDCODE) : []
  if (!onServer) return notSentOutcome
  const hasWidthInForm = (known: Crack) => cracks.some(({ key, width }) => key === known.key && width)
  for (const crack of unclear) {
    const code = comparableCodeOf(crack.code)
    const sameCode = onServer.filter((known) => comparableCodeOf(known.code) === code)
    if (!sameCode.length || ['', NEW_CRACK_CODE].includes(code)) continue
    // If several known cracks have the same code, the position decides. Each crack can have only one width.
    const candidates = sameCode.length === 1 ? sameCode : sameCode.filter((known) => known.position === crack.position)
    const known = crack.width ? candidates.find((one) => !hasWidthInForm(one)) : sameCode[0]
    if (!known) return stoppedOutcome(`裂缝“${code}”有重复，请核对编号和位置，或删除多余的一条。`)
    Object.assign(crack, known)
  }
  return undefined
}

/** Asks the user who has registered the crack. 'unanswered': the user has closed the question. */
export type AskWhoseCrack = (crack: Crack) => Promise<'own' | 'colleagues' | 'unanswered'>
/** A save that is registering the new cracks of its patrol. */
interface PatrolSave {
  record: Row
  cracks: CrackInput[]
  /** Changes the form, and runs each registration as a step. */
  saving: SaveContext
  askWhoseCrack: AskWhoseCrack
  /** The user has said that these cracks are a colleague's. So they are not asked again. */
  colleaguesCracks: Crack[]
}

/** Looks on the server for the crack that `earlierRequest` may have registered. This request got no response. */
async function findOwnCrack(
  earlierRequest: Row,
  { record, cracks, askWhoseCrack, colleaguesCracks }: PatrolSave,
): Promise<Crack | 'absent' | 'noResponse' | 'unanswered'> {
  const onServer = await readCracks(record.UNIFIEDCODE)
  const found = onServer && (await findUnconfirmedCracks(onServer, [earlierRequest], [...cracks, ...colleaguesCracks]))
  if (!found) return 'noResponse'
  for (const crack of found) {
    // A colleague may also have left the initial code.
    const whose = crack.code === NEW_CRACK_CODE ? await askWhoseCrack(crack) : 'own'
    if (whose === 'own') return crack
    if (whose === 'unanswered') return 'unanswered'
    colleaguesCracks.push(crack)
  }
  return 'absent'
}

/**
 * Registers a new crack only once, even if it takes several saves. Returns the same as `assignKnownCracks`. `runStep`
 * calls `send` and `find`, depending on the requests of earlier saves for this crack:
 *
 * | earlier requests                                          | `runStep` calls                 |
 * | --------------------------------------------------------- | ------------------------------- |
 * | none, or only refused ones                                | `send()`                        |
 * | one without a response, which did not arrive              | `find`, then `send()`           |
 * | one without a response, which has arrived                 | `find`                          |
 * | the same, but the user has changed code or position since | `find`, then `send(earlierKey)` |
 */
async function registerCrack(crack: CrackInput, patrolSave: PatrolSave): Promise<Outcome | undefined> {
  const { record, saving } = patrolSave
  const request = { MONITORPOINTCODE: crack.code, MONITORTYPE: crack.position, UNIFIEDCODE: record.UNIFIEDCODE }
  /** Why the step fails. `send` and `find` set this, because `runStep` does not return a reason. */
  let failure: Outcome = notSentOutcome
  /**
   * Copies the crack, as the server has it, into `cracks`, `record` and the form. Call this within the step, because
   * `runStep` then stores the draft. If the draft had no key, the user would see the crack twice after a restart.
   */
  function setRegistered({ key, code, position }: Crack): string {
    Object.assign(crack, { code, position })
    const fields = { [fieldOfCrackKey(crack.row)]: key, ...fieldsOfServerCrack(crack.row, crack) }
    Object.assign(record, fields)
    saving.setFields(fields)
    return key
  }
  async function send(earlierKey?: string) {
    // The server has no call that changes a crack.
    if (earlierKey) return earlierKey
    const { success, data } = await monitorRecordApi.addLF(hazardToken(), request)
    if (success && !isSaved(data)) {
      failure = refusedOutcome(refusalReason(data))
      return false
    }
    const GUID: string | undefined = success ? data.Result?.resultdata?.GUID : undefined
    return GUID && setRegistered(crackFromServer({ ...request, GUID }))
  }
  async function find({ data: earlierRequest }: { data: Row }) {
    const found = await findOwnCrack(earlierRequest, patrolSave)
    if (found === 'unanswered') {
      failure = stoppedOutcome('')
      return 'noResponse'
    }
    return typeof found === 'string' ? found : { result: setRegistered(found) }
  }
  const key = await saving.runStep(stepOfCrack(crack.row), request, send, find)
  if (!key) return failure
  // Set the key here: if an earlier save has finished the step, `runStep` calls neither `send` nor `find`.
  crack.key = key
  const { code, position } = crack
  if (code === request.MONITORPOINTCODE && position === request.MONITORTYPE) return undefined
  return stoppedOutcome(`这条裂缝已登记为“${code}”（${position}），编号和位置不能再改。请核对后再提交。`)
}
/** Registers the new cracks one after the other. Returns the same as `assignKnownCracks`. */
async function registerNewCracks(patrolSave: PatrolSave): Promise<Outcome | undefined> {
  for (const crack of patrolSave.cracks.filter(({ key }) => !key)) {
    const failure = await registerCrack(crack, patrolSave)
    if (failure) return failure
  }
  return undefined
}

/** Returns the patrol with a list `values` of the measured widths, and without the form's fields for cracks. */
function patrolToSend({ cracks: _, cracksOf: __, ...record }: Row, cracks: CrackInput[]): Row {
  // Leave out cracks without a width, for example because they are under snow: a stored width can't be corrected.
  const measured = cracks.filter(({ width }) => width)
  // Send each crack once: a crack of a restored draft may by now also be in the server's list.
  const crackByKey = new Map(measured.map((crack) => [crack.key, crack]))
  const values = [...crackByKey.values()].map(({ key, code, position, width }) => ({
    GUID: key,
    MONITORPOINTTYPE: position,
    MONITORPOINTCODE: code,
    MONITORVALUE: width,
  }))
  // Of the form's fields, only those for cracks have a dot in their name.
  return { ...Object.fromEntries(Object.entries(record).filter(([field]) => !field.includes('.'))), values }
}

/** Returns a function that saves a patrol with its cracks. `sendPatrol`: sends the patrol itself. */
export const registerCracksBeforeSending =
  (sendPatrol: SendPatrol, askWhoseCrack: AskWhoseCrack): SendPatrol =>
  async (input, saving) => {
    // `registerCrack` also changes this copy, so that `loadCrackFields` finds the new keys.
    const record = { ...input }
    const cracks = readCrackInputs(record)
    const failure =
      (await assignKnownCracks(cracks, record.UNIFIEDCODE)) ??
      (await registerNewCracks({ record, cracks, saving, askWhoseCrack, colleaguesCracks: [] }))
    const outcome = failure ?? (await sendPatrol(patrolToSend(record, cracks), saving))
    // Don't load the cracks after a stopped save (`withoutPrefix`): a crack whose request is still unconfirmed would
    // look like a colleague's, and the next save would register it again.
    if (outcome.ok || outcome.noResponse || outcome.withoutPrefix) return outcome
    const latestFields = await loadCrackFields(record.UNIFIEDCODE, record)
    if (!latestFields) return outcome
    saving.setFields(latestFields)
    const deletedMessage = deletedCracksMessage(record, latestFields)
    return deletedMessage ? stoppedOutcome(`${deletedMessage}其他内容都还在，请再提交一次。`) : outcome
  }
