/* The cracks of a point in the form of a patrol: loads them, registers new ones, and sends their widths. */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason, isSaved } from '@/common/script/request'
import { readJsonText } from '@/hazard/watched/jsonTextStore'
import type { Row } from '@/platform/types'
import { refused, stopped, notSent, type FindSent, type Outcome, type SaveContext } from '@/record/form/store'
import type { SendPatrol } from './patrol'
import { slopeSigns } from './signs'

export const crackPositions = slopeSigns.crack.map(([name]) => ({ key: name!, value: name! }))
/** Initial code of a new crack. */
export const INITIAL_CODE = 'LF'

/** A crack on the server. */
export interface Crack {
  GUID: string
  MONITORPOINTCODE: string
  MONITORTYPE: string
}
/** A crack in the form. Its values are fields of the form's record, with names that end with this id. */
export interface CrackRow {
  id: string
  /** Key of the crack on the server. `undefined`: it was added on this patrol. */
  MONITORGUID?: string
}
export const codeField = ({ id }: CrackRow) => `code.${id}`
export const positionField = ({ id }: CrackRow) => `place.${id}`
export const widthField = ({ id }: CrackRow) => `width.${id}`
const KEY = 'key.'
/** Key of the crack on the server. `undefined`: it is not stored yet. */
export const serverKeyOf = ({ id, MONITORGUID }: CrackRow, record: Row): string | undefined =>
  MONITORGUID ?? record[KEY + id]

/** All cracks of the point. `undefined`: they could not be read. */
async function readCracks(UNIFIEDCODE: string): Promise<Crack[] | undefined> {
  const { found, refused } = await readJsonText<Crack[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return refused ? undefined : Array.isArray(found) ? found : []
}

/** Whether a width was ever stored for the crack. `undefined`: no response. */
async function isMeasured(crack: Crack): Promise<boolean | undefined> {
  const { success, data } = await monitorRecordApi.GetLineChartData(hazardToken(), { relationguids: crack.GUID })
  return success && data.Success ? !!data.Result?.length : undefined
}
const isSame = (one: Crack, sent: Row) =>
  one.MONITORPOINTCODE === sent.MONITORPOINTCODE && one.MONITORTYPE === sent.MONITORTYPE

/** The requests to register a crack that got no response. */
type UnansweredRequests = (step: string) => Row[]
const stepOf = ({ id }: CrackRow) => `crack ${id}`
/** Keys of the cracks that this form registered without getting a response. `undefined`: no response now. */
async function findArrived(found: Crack[], record: Row, unanswered: UnansweredRequests): Promise<string[] | undefined> {
  const cracks: CrackRow[] = record.cracks ?? []
  const arrived: string[] = []
  for (const crack of cracks.filter((one) => !serverKeyOf(one, record)))
    for (const one of found) {
      const isKnown = arrived.includes(one.GUID) || cracks.some(({ MONITORGUID }) => MONITORGUID === one.GUID)
      if (isKnown || !unanswered(stepOf(crack)).some((sent) => isSame(one, sent))) continue
      // A crack with a width is a colleague's with the same code: it stays in the form.
      const measured = await isMeasured(one)
      if (measured === undefined) return undefined
      if (measured) continue
      arrived.push(one.GUID)
      break
    }
  return arrived
}

/**
 * Form fields for the cracks of a point: those that the server has now, and those that the user added in `record`.
 * `undefined`: the cracks could not be read.
 */
export async function loadCrackFields(
  UNIFIEDCODE: string,
  record: Row = {},
  unanswered: UnansweredRequests = () => [],
): Promise<Row | undefined> {
  const found = UNIFIEDCODE ? await readCracks(UNIFIEDCODE) : []
  const arrived = found && (await findArrived(found, record, unanswered))
  if (!arrived) return undefined
  // Cracks that this form registered, including those that the user removed from the form again.
  const own = [...arrived, ...Object.keys(record).flatMap((field) => (field.startsWith(KEY) ? [record[field]] : []))]
  const known = found.filter(({ GUID }) => !own.includes(GUID))
  const added = ((record.cracks ?? []) as CrackRow[]).filter((crack) => {
    const key = serverKeyOf(crack, record)
    return !crack.MONITORGUID && (!key || found.some(({ GUID }) => GUID === key))
  })
  return {
    cracks: [...known.map(({ GUID }): CrackRow => ({ id: GUID, MONITORGUID: GUID })), ...added],
    cracksOf: UNIFIEDCODE,
    ...Object.fromEntries(
      known.flatMap((one) => [
        [codeField({ id: one.GUID }), one.MONITORPOINTCODE],
        [positionField({ id: one.GUID }), one.MONITORTYPE],
      ]),
    ),
  }
}
/** Message about cracks in the form that a colleague has deleted since. '': there are none. */
export function deletedCracksMessage(record: Row, { cracks }: Row): string {
  const deleted = ((record.cracks ?? []) as CrackRow[]).filter(
    ({ id }) => !cracks.some((one: CrackRow) => one.id === id),
  )
  return deleted.length ? `裂缝${deleted.map((one) => `“${record[codeField(one)]}”`).join('')}已被他人删除。` : ''
}

/**
 * Asks the user whether they registered a crack that still has the initial code. `undefined`: the user did not answer.
 */
type IsOwn = (crack: Crack) => Promise<boolean | undefined>

/** Registers the new cracks of a patrol one after the other, each only once. `undefined`: success. */
async function register(record: Row, { step, setFields }: SaveContext, isOwn: IsOwn): Promise<Outcome | undefined> {
  const { UNIFIEDCODE } = record
  const cracks: CrackRow[] = record.cracks ?? []
  const others = new Set<string>()
  for (const crack of cracks) {
    if (serverKeyOf(crack, record)) continue
    let failure: Outcome = notSent
    const wanted = {
      MONITORPOINTCODE: record[codeField(crack)],
      MONITORTYPE: record[positionField(crack)],
      UNIFIEDCODE,
    }
    /** Shows the crack in the form as the server has stored it. */
    function setStored({ GUID, MONITORPOINTCODE, MONITORTYPE }: Crack): string {
      const fields = {
        [KEY + crack.id]: GUID,
        [codeField(crack)]: MONITORPOINTCODE,
        [positionField(crack)]: MONITORTYPE,
      }
      Object.assign(record, fields)
      setFields(fields)
      return GUID
    }
    const find: FindSent<typeof wanted> = async ({ data: sent }) => {
      const onServer = await readCracks(UNIFIEDCODE)
      if (!onServer) return undefined
      const known = cracks.map((one) => serverKeyOf(one, record))
      for (const one of onServer) {
        if (!isSame(one, sent) || known.includes(one.GUID) || others.has(one.GUID)) continue
        // A crack with a width is a colleague's: this form sends widths only after it has registered its cracks.
        const measured = await isMeasured(one)
        if (measured === undefined) return undefined
        const own = !measured && (one.MONITORPOINTCODE !== INITIAL_CODE || (await isOwn(one)))
        if (own === undefined) failure = stopped('')
        if (own !== false) return own && setStored(one)
        others.add(one.GUID)
      }
      return false
    }
    const key = await step(
      stepOf(crack),
      wanted,
      async (before?: string) => {
        // The server has no call that changes a crack.
        if (before) return before
        const { success, data } = await monitorRecordApi.addLF(hazardToken(), wanted)
        if (success && !isSaved(data)) {
          failure = refused(refusalReason(data))
          return false
        }
        const GUID: string | undefined = success ? data.Result?.resultdata?.GUID : undefined
        return GUID && setStored({ ...wanted, GUID })
      },
      find,
    )
    if (!key) return failure
    if (!serverKeyOf(crack, record)) setStored({ ...wanted, GUID: key })
    const [code, place] = [record[codeField(crack)], record[positionField(crack)]]
    if (code !== wanted.MONITORPOINTCODE || place !== wanted.MONITORTYPE)
      return stopped(`这条裂缝已登记为“${code}”（${place}），编号和位置不能再改。请核对后再提交。`)
  }
  return undefined
}

/** The patrol as the server takes it: `values` with the width of each measured crack, instead of the form's fields. */
export function patrolToSend({ cracks = [], cracksOf: _, ...record }: Row): Row {
  // Leave out empty widths, such as of a crack under snow: a stored width can't be corrected. 0 is a width.
  const measured = (cracks as CrackRow[]).filter((crack) => String(record[widthField(crack)] ?? '').trim())
  // By key: a crack from a restored draft may be in the list of the server by now, too.
  const each = new Map(measured.map((crack) => [serverKeyOf(crack, record), crack]))
  const values = [...each].map(([GUID, crack]) => ({
    GUID,
    MONITORPOINTTYPE: record[positionField(crack)],
    MONITORPOINTCODE: record[codeField(crack)],
    MONITORVALUE: record[widthField(crack)],
  }))
  return { ...Object.fromEntries(Object.entries(record).filter(([field]) => !field.includes('.'))), values }
}

/** Registers the new cracks before it sends the patrol. After a refusal it loads the cracks again into the form. */
export const registerCracksFirst =
  (send: SendPatrol, isOwn: IsOwn): SendPatrol =>
  async (typed, saving) => {
    const record = { ...typed }
    const outcome = (await register(record, saving, isOwn)) ?? (await send(patrolToSend(record), saving))
    if (outcome.ok || outcome.noResponse || outcome.withoutPrefix) return outcome
    const now = await loadCrackFields(record.UNIFIEDCODE, record)
    if (!now) return outcome
    saving.setFields(now)
    const deletedMessage = deletedCracksMessage(record, now)
    return deletedMessage ? stopped(`${deletedMessage}其他内容都还在，请再提交一次。`) : outcome
  }
