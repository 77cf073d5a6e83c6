/*
 * Saves the patrol of a watched point with the widths of its cracks. The server stores a width only for a crack that it
 * has. So each crack in the form gets its key first: `assignKnownCracks` finds the cracks that the point already has,
 * then `registerNewCracks` registers all others. `patrolToSend` adds the widths.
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
 * the same code, the added one becomes this crack. This changes only `cracks`, and not the form, where the user may
 * still correct the code. Returns why the patrol can't be sent. `false`: success.
 */
async function assignKnownCracks(cracks: CrackInput[], UNIFIEDCODE: string): Promise<Outcome | false> {
  const unclear = cracks.filter(({ row, key }) => row.mayBeKnown && !key)
  const onServer = unclear.length ? await readCracks(UNIFIEDCODE) : []
  if (!onServer) return notSentOutcome
  const hasWidth = (known: Crack) => cracks.some(({ key, width }) => key === known.key && width)
  for (const crack of unclear) {
    const code = comparableCodeOf(crack.code)
    const sameCode = onServer.filter((known) => comparableCodeOf(known.code) === code)
    if (!sameCode.length || ['', NEW_CRACK_CODE].includes(code)) continue
    // If several known cracks have the same code, the position decides. Each crack can have only one width.
    const samePosition =
      sameCode.length === 1 ? sameCode : sameCode.filter((known) => known.position === crack.position)
    const known = crack.width ? samePosition.find((one) => !hasWidth(one)) : sameCode[0]
    if (!known) return stoppedOutcome(`裂缝“${code}”有重复，请核对编号和位置，或删除多余的一条。`)
    Object.assign(crack, known)
  }
  return false
}

/** Asks the user whether they have registered the crack, and not a colleague. `undefined`: the user did not answer. */
type AskIsOwn = (crack: Crack) => Promise<boolean | undefined>
/** Registers the new cracks one after the other, each only once. Returns the same as `assignKnownCracks`. */
async function registerNewCracks(cracks: CrackInput[], record: Row, saving: SaveContext, askIsOwn: AskIsOwn) {
  /** The user has said that these cracks are not their own. So they are not asked again. */
  const colleaguesCracks: Crack[] = []
  for (const crack of cracks.filter(({ key }) => !key)) {
    const newCrack = { MONITORPOINTCODE: crack.code, MONITORTYPE: crack.position, UNIFIEDCODE: record.UNIFIEDCODE }
    /** The reason if the step fails: `runStep` does not return it. */
    let failure: Outcome = notSentOutcome
    /**
     * Copies the crack into the form, as the server has it. Call this within the step, because `runStep` then stores
     * the draft. If the draft had no key, the user would see the crack twice after a restart.
     */
    function setRegistered({ key, code, position }: Crack): string {
      Object.assign(crack, { code, position })
      const fields = { [fieldOfCrackKey(crack.row)]: key, ...fieldsOfServerCrack(crack.row, crack) }
      Object.assign(record, fields)
      saving.setFields(fields)
      return key
    }
    async function send(earlierKey?: string) {
      // An earlier request has arrived with another code or position. The server has no call that changes a crack.
      if (earlierKey) return earlierKey
      const { success, data } = await monitorRecordApi.addLF(hazardToken(), newCrack)
      if (success && !isSaved(data)) {
        failure = refusedOutcome(refusalReason(data))
        return false
      }
      const GUID: string | undefined = success ? data.Result?.resultdata?.GUID : undefined
      return GUID && setRegistered(crackFromServer({ ...newCrack, GUID }))
    }
    async function find({ data: request }: { data: Row }) {
      const onServer = await readCracks(record.UNIFIEDCODE)
      const found = onServer && (await findUnconfirmedCracks(onServer, [request], [...cracks, ...colleaguesCracks]))
      if (!found) return 'noResponse'
      for (const one of found) {
        // A colleague may also have left the initial code.
        const isOwn = one.code !== NEW_CRACK_CODE || (await askIsOwn(one))
        if (isOwn) return { result: setRegistered(one) }
        if (isOwn === undefined) {
          failure = stoppedOutcome('')
          return 'noResponse'
        }
        colleaguesCracks.push(one)
      }
      return 'absent'
    }
    const key = await saving.runStep(stepOfCrack(crack.row), newCrack, send, find)
    if (!key) return failure
    // Set the key here: if an earlier save has finished the step, `runStep` calls neither `send` nor `find`.
    crack.key = key
    const { code, position } = crack
    if (code !== newCrack.MONITORPOINTCODE || position !== newCrack.MONITORTYPE)
      return stoppedOutcome(`这条裂缝已登记为“${code}”（${position}），编号和位置不能再改。请核对后再提交。`)
  }
  return false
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

/** Returns a function that saves a patrol with its cracks. `send`: sends the patrol itself. */
export const registerCracksBeforeSending =
  (send: SendPatrol, askIsOwn: AskIsOwn): SendPatrol =>
  async (input, saving) => {
    // `registerNewCracks` changes this copy together with the form, so that `loadCrackFields` finds the new keys.
    const record = { ...input }
    const cracks = readCrackInputs(record)
    const outcome =
      (await assignKnownCracks(cracks, record.UNIFIEDCODE)) ||
      (await registerNewCracks(cracks, record, saving, askIsOwn)) ||
      (await send(patrolToSend(record, cracks), saving))
    // After a refusal, load what colleagues have changed. Don't do this after a stopped save (`withoutPrefix`): a crack
    // whose request is still unconfirmed would look like a colleague's, and the next save would register it again.
    if (outcome.ok || outcome.noResponse || outcome.withoutPrefix) return outcome
    const latestFields = await loadCrackFields(record.UNIFIEDCODE, record)
    if (!latestFields) return outcome
    saving.setFields(latestFields)
    const deletedMessage = deletedCracksMessage(record, latestFields)
    return deletedMessage ? stoppedOutcome(`${deletedMessage}其他内容都还在，请再提交一次。`) : outcome
  }
