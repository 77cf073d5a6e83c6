/* The cracks that are measured at a point, as a patrol's form holds them. */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { reasonOf, saved } from '@/common/script/request'
import { askText } from '@/hazard/watched/textStore'
import type { Row } from '@/platform/types'
import { refused, stopped, unsent, type Find, type Outcome, type Saving } from '@/record/form/store'
import type { Send } from './patrol'
import { slopeSigns } from './signs'

export const positions = slopeSigns.crack.map(([name]) => ({ key: name!, value: name! }))
/** The code of a crack that nobody has given one yet. */
export const NO_CODE = 'LF'

/** As the server knows it. */
export interface Crack {
  GUID: string
  MONITORPOINTCODE: string
  MONITORTYPE: string
}
/** What is typed for a crack stands in the form's record, under names that end with this id. */
export interface CrackRow {
  id: string
  /** Key of the crack on the server; none for one that was found on this patrol. */
  MONITORGUID?: string
}
export const codeOf = ({ id }: CrackRow) => `code.${id}`
export const placeOf = ({ id }: CrackRow) => `place.${id}`
export const widthOf = ({ id }: CrackRow) => `width.${id}`
const KEY = 'key.'
/** What the server calls it; nothing: it knows none yet. */
export const keyOf = ({ id, MONITORGUID }: CrackRow, record: Row): string | undefined => MONITORGUID ?? record[KEY + id]

async function relationsOf(UNIFIEDCODE: string): Promise<Crack[] | undefined> {
  const { found, refused } = await askText<Crack[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return refused ? undefined : Array.isArray(found) ? found : []
}

/** Nothing: no answer. */
async function isMeasured(crack: Crack): Promise<boolean | undefined> {
  const { success, data } = await monitorRecordApi.GetLineChartData(hazardToken(), { relationguids: crack.GUID })
  return success && data.Success ? !!data.Result?.length : undefined
}
const isSame = (one: Crack, sent: Row) =>
  one.MONITORPOINTCODE === sent.MONITORPOINTCODE && one.MONITORTYPE === sent.MONITORTYPE

/** What was sent to register a crack, and never answered. */
type Unheard = (step: string) => Row[]
const stepOf = ({ id }: CrackRow) => `crack ${id}`
/** Keys of cracks that have arrived from this form though nobody has heard of it. Nothing: no answer. */
async function arrivedOf(found: Crack[], record: Row, unheard: Unheard): Promise<string[] | undefined> {
  const cracks: CrackRow[] = record.cracks ?? []
  const arrived: string[] = []
  for (const crack of cracks.filter((one) => !keyOf(one, record)))
    for (const one of found) {
      const isKnown = arrived.includes(one.GUID) || cracks.some(({ MONITORGUID }) => MONITORGUID === one.GUID)
      if (isKnown || !unheard(stepOf(crack)).some((sent) => isSame(one, sent))) continue
      // A colleague's of the same name stays in sight.
      const measured = await isMeasured(one)
      if (measured === undefined) return undefined
      if (measured) continue
      arrived.push(one.GUID)
      break
    }
  return arrived
}

/**
 * Fields of a form about this point, with the cracks of now and those that were added in `record`; nothing: they could
 * not be read.
 */
export async function cracksOf(
  UNIFIEDCODE: string,
  record: Row = {},
  unheard: Unheard = () => [],
): Promise<Row | undefined> {
  const found = UNIFIEDCODE ? await relationsOf(UNIFIEDCODE) : []
  const arrived = found && (await arrivedOf(found, record, unheard))
  if (!arrived) return undefined
  // Also those that were taken off the form again.
  const own = [...arrived, ...Object.keys(record).flatMap((field) => (field.startsWith(KEY) ? [record[field]] : []))]
  const known = found.filter(({ GUID }) => !own.includes(GUID))
  const added = ((record.cracks ?? []) as CrackRow[]).filter((crack) => {
    const key = keyOf(crack, record)
    return !crack.MONITORGUID && (!key || found.some(({ GUID }) => GUID === key))
  })
  return {
    cracks: [...known.map(({ GUID }): CrackRow => ({ id: GUID, MONITORGUID: GUID })), ...added],
    cracksOf: UNIFIEDCODE,
    ...Object.fromEntries(
      known.flatMap((one) => [
        [codeOf({ id: one.GUID }), one.MONITORPOINTCODE],
        [placeOf({ id: one.GUID }), one.MONITORTYPE],
      ]),
    ),
  }
}
/** What is said of cracks that stood in the form and are not there any more; '': all are. */
export function goneFrom(record: Row, { cracks }: Row): string {
  const gone = ((record.cracks ?? []) as CrackRow[]).filter(({ id }) => !cracks.some((one: CrackRow) => one.id === id))
  return gone.length ? `裂缝${gone.map((one) => `“${record[codeOf(one)]}”`).join('')}已被他人删除。` : ''
}

/** Whether a crack without a code of its own was registered from here. Nothing: the person has not said. */
type IsOwn = (crack: Crack) => Promise<boolean | undefined>

/** Registers the cracks that were found on this patrol, one after the other, each once. Nothing: all are there. */
async function register(record: Row, { step, take }: Saving, isOwn: IsOwn): Promise<Outcome | undefined> {
  const { UNIFIEDCODE } = record
  const cracks: CrackRow[] = record.cracks ?? []
  const others = new Set<string>()
  for (const crack of cracks) {
    if (keyOf(crack, record)) continue
    let failure: Outcome = unsent
    const wanted = { MONITORPOINTCODE: record[codeOf(crack)], MONITORTYPE: record[placeOf(crack)], UNIFIEDCODE }
    /** The form shows it as it was registered. */
    function made({ GUID, MONITORPOINTCODE, MONITORTYPE }: Crack): string {
      const fields = { [KEY + crack.id]: GUID, [codeOf(crack)]: MONITORPOINTCODE, [placeOf(crack)]: MONITORTYPE }
      Object.assign(record, fields)
      take(fields)
      return GUID
    }
    const find: Find<typeof wanted> = async ({ data: sent }) => {
      const there = await relationsOf(UNIFIEDCODE)
      if (!there) return undefined
      const known = cracks.map((one) => keyOf(one, record))
      for (const one of there) {
        if (!isSame(one, sent) || known.includes(one.GUID) || others.has(one.GUID)) continue
        // Nobody has measured what was registered from here.
        const measured = await isMeasured(one)
        if (measured === undefined) return undefined
        const own = !measured && (one.MONITORPOINTCODE !== NO_CODE || (await isOwn(one)))
        if (own === undefined) failure = stopped('')
        if (own !== false) return own && made(one)
        others.add(one.GUID)
      }
      return false
    }
    const key = await step(
      stepOf(crack),
      wanted,
      async (before?: string) => {
        // No call changes a crack.
        if (before) return before
        const { success, data } = await monitorRecordApi.addLF(hazardToken(), wanted)
        if (success && !saved(data)) {
          failure = refused(reasonOf(data))
          return false
        }
        const GUID: string | undefined = success ? data.Result?.resultdata?.GUID : undefined
        return GUID && made({ ...wanted, GUID })
      },
      find,
    )
    if (!key) return failure
    if (!keyOf(crack, record)) made({ ...wanted, GUID: key })
    const [code, place] = [record[codeOf(crack)], record[placeOf(crack)]]
    if (code !== wanted.MONITORPOINTCODE || place !== wanted.MONITORTYPE)
      return stopped(`这条裂缝已登记为“${code}”（${place}），编号和位置不能再改。请核对后再提交。`)
  }
  return undefined
}

/** The patrol with a reading for each crack that was measured, in place of what the form holds of them. */
export function withReadings({ cracks = [], cracksOf: _, ...record }: Row): Row {
  // Nobody can correct a reading: a crack under snow has none, and its curve a gap. 0 is one.
  const measured = (cracks as CrackRow[]).filter((crack) => String(record[widthOf(crack)] ?? '').trim())
  // A draft may have brought back one that the server has told of since.
  const each = new Map(measured.map((crack) => [keyOf(crack, record), crack]))
  const values = [...each].map(([GUID, crack]) => ({
    GUID,
    MONITORPOINTTYPE: record[placeOf(crack)],
    MONITORPOINTCODE: record[codeOf(crack)],
    MONITORVALUE: record[widthOf(crack)],
  }))
  return { ...Object.fromEntries(Object.entries(record).filter(([field]) => !field.includes('.'))), values }
}

/** A patrol is sent once its new cracks are there. After a refusal the form shows the cracks of now. */
export const withCracks =
  (send: Send, isOwn: IsOwn): Send =>
  async (typed, saving) => {
    const record = { ...typed }
    const outcome = (await register(record, saving, isOwn)) ?? (await send(withReadings(record), saving))
    if (outcome.ok || outcome.silence || outcome.alone) return outcome
    const now = await cracksOf(record.UNIFIEDCODE, record)
    if (!now) return outcome
    saving.take(now)
    const gone = goneFrom(record, now)
    return gone ? stopped(`${gone}其他内容都还在，请再提交一次。`) : outcome
  }
