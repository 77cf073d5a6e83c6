/* Loads the cracks of a watched point for its patrol form (群测群防巡查), registers new ones, and sends the widths. */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason, isSaved } from '@/common/script/request'
import { readRecordSentAsJsonText } from '@/hazard/watched/jsonTextStore'
import type { Row } from '@/platform/types'
import {
  refusedOutcome,
  stoppedOutcome,
  notSentOutcome,
  type FindSent,
  type Outcome,
  type SaveContext,
} from '@/record/form/store'
import type { SendPatrol } from './patrol'
import { slopeSigns } from './signs'

export const crackPositionOptions = slopeSigns.crack.map(([name]) => ({ key: name!, value: name! }))
/** Initial code of a new crack. */
export const NEW_CRACK_CODE = 'LF'

/** A crack on the server. */
export interface Crack {
  GUID: string
  MONITORPOINTCODE: string
  MONITORTYPE: string
}
/**
 * A crack in the form. The crack's code, position and width are fields of the form's record. The names of these fields
 * end with `id`.
 */
export interface CrackRow {
  id: string
  /** Key of the crack on the server. `undefined`: the user has added the crack in this form. */
  MONITORGUID?: string
  /** The user has added the crack before the cracks of the point were loaded. So the point may already have it. */
  mayBeKnown?: boolean
}
export const fieldOfCrackCode = ({ id }: CrackRow) => `code.${id}`
export const fieldOfCrackPosition = ({ id }: CrackRow) => `place.${id}`
export const fieldOfCrackWidth = ({ id }: CrackRow) => `width.${id}`
const KEY_PREFIX = 'key.'
/** Returns the key of the crack on the server. `undefined`: the server does not have the crack yet. */
export const serverKeyOfCrack = ({ id, MONITORGUID }: CrackRow, record: Row): string | undefined =>
  MONITORGUID ?? record[KEY_PREFIX + id]
/** Returns the width that the user has typed. '': they have not measured the crack. */
const widthOf = (crack: CrackRow, record: Row) => String(record[fieldOfCrackWidth(crack)] ?? '').trim()

/** Reads all cracks of the point. `undefined`: the cracks could not be read. */
async function readCracks(UNIFIEDCODE: string): Promise<Crack[] | undefined> {
  const { found, refused } = await readRecordSentAsJsonText<Crack[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return refused ? undefined : Array.isArray(found) ? found : []
}

/** Returns whether the server has a width of the crack. `undefined`: the widths could not be read. */
async function isMeasured(crack: Crack): Promise<boolean | undefined> {
  const { success, data } = await monitorRecordApi.GetLineChartData(hazardToken(), { relationguids: crack.GUID })
  return success && data.Success ? !!data.Result?.length : undefined
}
const isSame = (one: Crack, sent: Row) =>
  one.MONITORPOINTCODE === sent.MONITORPOINTCODE && one.MONITORTYPE === sent.MONITORTYPE

/** Returns the data of those requests to register a crack that got no response. `step`: identifies the crack. */
type UnconfirmedRequests = (step: string) => Row[]
const stepOf = ({ id }: CrackRow) => `crack ${id}`
/**
 * Returns the keys of cracks that this form has registered, although the requests got no response. `undefined`: this
 * could not be found out.
 */
async function findArrived(
  found: Crack[],
  record: Row,
  unconfirmed: UnconfirmedRequests,
): Promise<string[] | undefined> {
  const cracks: CrackRow[] = record.cracks ?? []
  const arrived: string[] = []
  for (const crack of cracks.filter((one) => !serverKeyOfCrack(one, record)))
    for (const one of found) {
      const isKnown = arrived.includes(one.GUID) || cracks.some((other) => serverKeyOfCrack(other, record) === one.GUID)
      if (isKnown || !unconfirmed(stepOf(crack)).some((sent) => isSame(one, sent))) continue
      // Skip a crack that already has a width: it is a colleague's crack with the same code.
      const measured = await isMeasured(one)
      if (measured === undefined) return undefined
      if (measured) continue
      arrived.push(one.GUID)
      break
    }
  return arrived
}

/**
 * Returns the form fields for the cracks of a point: the cracks that the server has now, and those that the user has
 * added in `record`. `undefined`: the cracks could not be read.
 */
export async function loadCrackFields(
  UNIFIEDCODE: string,
  record: Row = {},
  unconfirmed: UnconfirmedRequests = () => [],
): Promise<Row | undefined> {
  const found = UNIFIEDCODE ? await readCracks(UNIFIEDCODE) : []
  const arrived = found && (await findArrived(found, record, unconfirmed))
  if (!arrived) return undefined
  // Keys of the cracks that this form has registered, even if the user has removed a crack from the form again.
  const registeredKeys = [
    ...arrived,
    ...Object.keys(record).flatMap((field) => (field.startsWith(KEY_PREFIX) ? [record[field]] : [])),
  ]
  const otherCracks = found.filter(({ GUID }) => !registeredKeys.includes(GUID))
  const added = ((record.cracks ?? []) as CrackRow[]).filter((crack) => {
    const key = serverKeyOfCrack(crack, record)
    return !crack.MONITORGUID && (!key || found.some(({ GUID }) => GUID === key))
  })
  return {
    cracks: [...otherCracks.map(({ GUID }): CrackRow => ({ id: GUID, MONITORGUID: GUID })), ...added],
    cracksOf: UNIFIEDCODE,
    ...Object.fromEntries(
      otherCracks.flatMap((one) => [
        [fieldOfCrackCode({ id: one.GUID }), one.MONITORPOINTCODE],
        [fieldOfCrackPosition({ id: one.GUID }), one.MONITORTYPE],
      ]),
    ),
  }
}
/**
 * Returns a message about cracks that are in the form, but that a colleague has deleted on the server. '': there are
 * none.
 */
export function deletedCracksMessage(record: Row, { cracks }: Row): string {
  const deleted = ((record.cracks ?? []) as CrackRow[]).filter(
    ({ id }) => !cracks.some((one: CrackRow) => one.id === id),
  )
  return deleted.length
    ? `裂缝${deleted.map((one) => `“${record[fieldOfCrackCode(one)]}”`).join('')}已被他人删除。`
    : ''
}

/** Returns the code without case and blanks. A Chinese keyboard may also type wide letters and digits. */
const comparableCodeOf = (code: unknown) =>
  String(code ?? '')
    .normalize('NFKC')
    .replace(/\s/g, '')
    .toUpperCase()
/**
 * Before the cracks of the point are loaded, the user may add a crack that the point already has. If a known crack has
 * the same code, the added one becomes this crack. This changes only `record`, and not the form, where the user may
 * still correct the code. Returns why the patrol can't be sent. `undefined`: success.
 */
async function assignKnownCracks(record: Row): Promise<Outcome | undefined> {
  const cracks: CrackRow[] = record.cracks ?? []
  const unclear = cracks.filter((crack) => crack.mayBeKnown && !serverKeyOfCrack(crack, record))
  const onServer = unclear.length ? await readCracks(record.UNIFIEDCODE) : []
  if (!onServer) return notSentOutcome
  const hasWidth = ({ GUID }: Crack) =>
    record.cracks.some((one: CrackRow) => serverKeyOfCrack(one, record) === GUID && widthOf(one, record))
  for (const crack of unclear) {
    const code = comparableCodeOf(record[fieldOfCrackCode(crack)])
    const sameCode = onServer.filter((one) => comparableCodeOf(one.MONITORPOINTCODE) === code)
    // Different cracks can have the initial code, because the user need not change it.
    if (!sameCode.length || ['', NEW_CRACK_CODE].includes(code)) continue
    // If several known cracks have the same code, the position decides. Each crack can have only one width.
    const isPossible = (one: Crack) =>
      !hasWidth(one) && (sameCode.length === 1 || one.MONITORTYPE === record[fieldOfCrackPosition(crack)])
    const known = widthOf(crack, record) ? sameCode.find(isPossible) : sameCode[0]
    if (!known) return stoppedOutcome(`裂缝“${code}”有重复，请核对编号和位置，或删除多余的一条。`)
    record.cracks = record.cracks.map((one: CrackRow) => (one === crack ? { ...one, MONITORGUID: known.GUID } : one))
    record[fieldOfCrackCode(crack)] = known.MONITORPOINTCODE
    record[fieldOfCrackPosition(crack)] = known.MONITORTYPE
  }
  return undefined
}

/**
 * Asks the user whether they registered a crack that still has the initial code. `undefined`: the user did not answer.
 */
type IsOwn = (crack: Crack) => Promise<boolean | undefined>

/** Registers the new cracks of a watched point one after the other, each only once. `undefined`: success. */
async function registerCracks(
  record: Row,
  { runStep, setFields }: SaveContext,
  isOwn: IsOwn,
): Promise<Outcome | undefined> {
  const { UNIFIEDCODE } = record
  const cracks: CrackRow[] = record.cracks ?? []
  const colleaguesCracks = new Set<string>()
  for (const crack of cracks) {
    if (serverKeyOfCrack(crack, record)) continue
    let failure: Outcome = notSentOutcome
    const newCrack = {
      MONITORPOINTCODE: record[fieldOfCrackCode(crack)],
      MONITORTYPE: record[fieldOfCrackPosition(crack)],
      UNIFIEDCODE,
    }
    /** Copies the key, code and position of the crack on the server into the form. Returns the key. */
    function setStored({ GUID, MONITORPOINTCODE, MONITORTYPE }: Crack): string {
      const fields = {
        [KEY_PREFIX + crack.id]: GUID,
        [fieldOfCrackCode(crack)]: MONITORPOINTCODE,
        [fieldOfCrackPosition(crack)]: MONITORTYPE,
      }
      Object.assign(record, fields)
      setFields(fields)
      return GUID
    }
    const find: FindSent<typeof newCrack> = async ({ data: sent }) => {
      const onServer = await readCracks(UNIFIEDCODE)
      if (!onServer) return undefined
      const registeredKeys = cracks.map((one) => serverKeyOfCrack(one, record))
      for (const one of onServer) {
        if (!isSame(one, sent) || registeredKeys.includes(one.GUID) || colleaguesCracks.has(one.GUID)) continue
        // If the crack on the server has a width, a colleague has registered it: this form sends no widths before it
        // has registered all its own cracks.
        const measured = await isMeasured(one)
        if (measured === undefined) return undefined
        const isFromThisForm = !measured && (one.MONITORPOINTCODE !== NEW_CRACK_CODE || (await isOwn(one)))
        if (isFromThisForm === undefined) failure = stoppedOutcome('')
        if (isFromThisForm !== false) return isFromThisForm && setStored(one)
        colleaguesCracks.add(one.GUID)
      }
      return false
    }
    const key = await runStep(
      stepOf(crack),
      newCrack,
      async (before?: string) => {
        // Don't send a crack that is already registered: the server has no call that changes a crack.
        if (before) return before
        const { success, data } = await monitorRecordApi.addLF(hazardToken(), newCrack)
        if (success && !isSaved(data)) {
          failure = refusedOutcome(refusalReason(data))
          return false
        }
        const GUID: string | undefined = success ? data.Result?.resultdata?.GUID : undefined
        return GUID && setStored({ ...newCrack, GUID })
      },
      find,
    )
    if (!key) return failure
    if (!serverKeyOfCrack(crack, record)) setStored({ ...newCrack, GUID: key })
    const [code, position] = [record[fieldOfCrackCode(crack)], record[fieldOfCrackPosition(crack)]]
    if (code !== newCrack.MONITORPOINTCODE || position !== newCrack.MONITORTYPE)
      return stoppedOutcome(`这条裂缝已登记为“${code}”（${position}），编号和位置不能再改。请核对后再提交。`)
  }
  return undefined
}

/**
 * Returns the patrol of a watched point as the server expects it: without the form's fields for cracks, but with a list
 * `values` of the measured widths.
 */
export function patrolToSend({ cracks = [], cracksOf: _, ...record }: Row): Row {
  // Leave out cracks without a width, for example because they are under snow: a stored width can't be corrected. 0 is
  // a width.
  const measured = (cracks as CrackRow[]).filter((crack) => widthOf(crack, record))
  // Send each crack once: a crack of a restored draft may by now also be in the server's list.
  const crackByKey = new Map(measured.map((crack) => [serverKeyOfCrack(crack, record), crack]))
  const values = [...crackByKey].map(([GUID, crack]) => ({
    GUID,
    MONITORPOINTTYPE: record[fieldOfCrackPosition(crack)],
    MONITORPOINTCODE: record[fieldOfCrackCode(crack)],
    MONITORVALUE: record[fieldOfCrackWidth(crack)],
  }))
  return { ...Object.fromEntries(Object.entries(record).filter(([field]) => !field.includes('.'))), values }
}

/**
 * Registers the new cracks of a watched point, except those that it already has, then sends the patrol. If the server
 * refuses one of these requests, the cracks are loaded into the form again.
 */
export const registerCracksBeforeSending =
  (send: SendPatrol, isOwn: IsOwn): SendPatrol =>
  async (input, saving) => {
    const record = { ...input }
    const outcome =
      (await assignKnownCracks(record)) ??
      (await registerCracks(record, saving, isOwn)) ??
      (await send(patrolToSend(record), saving))
    if (outcome.ok || outcome.noResponse || outcome.withoutPrefix) return outcome
    const latestFields = await loadCrackFields(record.UNIFIEDCODE, { ...record, cracks: input.cracks })
    if (!latestFields) return outcome
    saving.setFields(latestFields)
    const deletedMessage = deletedCracksMessage(record, latestFields)
    return deletedMessage ? stoppedOutcome(`${deletedMessage}其他内容都还在，请再提交一次。`) : outcome
  }
