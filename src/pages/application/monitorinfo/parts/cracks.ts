/* The cracks that are measured at a point, as a patrol's form holds them. */
import { monitorRecordApi } from '@/common/script/monitorRecordApi'
import { saved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { textOf } from '@/hazard/watched/textStore'
import type { Row } from '@/platform/types'
import type { Saving } from '@/record/form/store'
import { slopeSigns } from './signs'

export const positions = slopeSigns.crack.map(([name]) => ({ key: name!, value: name! }))

/** What is typed for a crack stands in the form's record, under names that end with this id. */
export interface CrackRow {
  id: string
  /** Key of the crack on the server; none for one that was found on this patrol. */
  MONITORGUID?: string
}
export const codeOf = ({ id }: CrackRow) => `code.${id}`
export const placeOf = ({ id }: CrackRow) => `place.${id}`
export const widthOf = ({ id }: CrackRow) => `width.${id}`

const relationsOf = async (UNIFIEDCODE: string) => {
  const answer = await textOf<Row[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return answer && (Array.isArray(answer.found) ? answer.found : [])
}

/** Fields of a form about this point; nothing: its cracks could not be read. */
export async function cracksOf(UNIFIEDCODE: string): Promise<Row | undefined> {
  const found = UNIFIEDCODE ? await relationsOf(UNIFIEDCODE) : []
  if (!found) return undefined
  const cracks = found.map(({ GUID }): CrackRow => ({ id: GUID, MONITORGUID: GUID }))
  return {
    cracks,
    cracksOf: UNIFIEDCODE,
    ...Object.fromEntries(
      cracks.flatMap((crack, n) => [
        [codeOf(crack), found[n]!.MONITORPOINTCODE],
        [placeOf(crack), found[n]!.MONITORTYPE],
      ]),
    ),
  }
}

/** Registers the cracks that were found on this patrol, one after the other, each once. Nothing: one was not taken. */
export async function register(record: Row, { note, noted }: Saving): Promise<Row | undefined> {
  const { UNIFIEDCODE } = record
  const cracks: CrackRow[] = record.cracks ?? []
  let keys: Record<string, string> = noted('keys') ?? {}
  for (const crack of cracks) {
    if (crack.MONITORGUID || keys[crack.id]) continue
    const wanted = { MONITORPOINTCODE: record[codeOf(crack)], MONITORTYPE: record[placeOf(crack)], UNIFIEDCODE }
    // An earlier try may have made it although its answer was lost.
    let made: Row | undefined
    if (noted('asked') === crack.id) {
      const there = await relationsOf(UNIFIEDCODE)
      if (!there) return undefined
      const known = [...cracks.map(({ MONITORGUID }) => MONITORGUID), ...Object.values(keys)]
      made = there.find(
        ({ GUID, MONITORPOINTCODE, MONITORTYPE }) =>
          !known.includes(GUID) && MONITORPOINTCODE === wanted.MONITORPOINTCODE && MONITORTYPE === wanted.MONITORTYPE,
      )
    }
    if (!made) {
      await note('asked', crack.id)
      const { success, data } = await monitorRecordApi.addLF(session.hazard().token ?? '', wanted)
      made = success && saved(data) ? data.Result.resultdata : undefined
    }
    if (!made?.GUID) return undefined
    keys = { ...keys, [crack.id]: made.GUID }
    void note('keys', keys)
  }
  return keys
}

/** The patrol with one reading for each crack, measured or not, in place of what the form holds of them. */
export function withReadings({ cracks = [], cracksOf: _, ...record }: Row, keys: Row): Row {
  const values = (cracks as CrackRow[]).map((crack) => ({
    GUID: crack.MONITORGUID ?? keys[crack.id],
    MONITORPOINTTYPE: record[placeOf(crack)],
    MONITORPOINTCODE: record[codeOf(crack)],
    MONITORVALUE: record[widthOf(crack)] || 0,
  }))
  return { ...Object.fromEntries(Object.entries(record).filter(([field]) => !field.includes('.'))), values }
}
