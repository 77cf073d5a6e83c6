/* The cracks that are measured at a point, as a patrol's form holds them. */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { saved } from '@/common/script/request'
import { session } from '@/common/script/session'
import { textOf } from '@/hazard/watched/textStore'
import type { Row } from '@/platform/types'
import { keyIn, type Saving } from '@/record/form/store'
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
  const { found, refused } = await textOf<Row[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return refused ? undefined : Array.isArray(found) ? found : []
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
export async function register(record: Row, { step }: Pick<Saving, 'step'>): Promise<Row | undefined> {
  const { UNIFIEDCODE } = record
  const cracks: CrackRow[] = record.cracks ?? []
  const keys: Record<string, string> = {}
  for (const crack of cracks) {
    if (crack.MONITORGUID) continue
    const wanted = { MONITORPOINTCODE: record[codeOf(crack)], MONITORTYPE: record[placeOf(crack)], UNIFIEDCODE }
    const key = await step(
      `crack ${crack.id}`,
      wanted,
      async () => {
        const { success, data } = await monitorRecordApi.addLF(session.hazard().token ?? '', wanted)
        const made: Row | undefined = success && saved(data) ? data.Result.resultdata : undefined
        return made?.GUID as string | undefined
      },
      async ({ data }) => {
        const there = await relationsOf(UNIFIEDCODE)
        const known = [...cracks.map(({ MONITORGUID }) => MONITORGUID), ...Object.values(keys)]
        const same = (one: Row) =>
          !known.includes(one.GUID) &&
          one.MONITORPOINTCODE === data.MONITORPOINTCODE &&
          one.MONITORTYPE === data.MONITORTYPE
        return keyIn(there, same)
      },
    )
    if (!key) return undefined
    keys[crack.id] = key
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
