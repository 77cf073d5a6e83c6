/* A record that was changed on the phone, laid over what the server has by now. */
import { textOf } from '@/common/script/db/db'
import { isSameTime } from '@/core/dates'
import type { Row } from '@/platform/types'

/** Servers write times in their own way. */
export const same = (a: unknown, b: unknown) => textOf(a ?? '') === textOf(b ?? '') || isSameTime(a, b)

/** They tell of the row on the phone, not of the record. */
const OF_THE_ROW = ['id', 'GUID', 'ISUPLOAD', 'DATASTATUS']
/** Who changed it last, and when: they go with a change and are none. */
const STAMPS = ['UPDATEUSERID', 'UPDATETIME']
/** Who made it, and when: as the server has it, once it has it. */
const MADE = ['CREATORUSERID', 'CREATORTIME']

/** Fields that only make sense in one hand; some do so only in certain pairs of records. */
export type Unit = string[] | ((own: Row, theirs: Row) => string[])
export interface Together {
  always?: Unit[]
  /** Rows that repeat: two people may both have added one in the same place. */
  ifNew?: string[][]
}

export interface Merged {
  /** The whole record as it should be on the server, with the server's side of every clash. */
  record: Row
  /** The server's record as far as this phone has taken note of it: what differs was changed here. */
  base: Row
  /** Changed on both sides, each time the fields that differ. */
  clashes: string[][]
}

/** Keys and stamps: a save takes them as they stand. */
export const isLeftOut = (field: string): boolean => [...OF_THE_ROW, ...STAMPS, ...MADE].includes(field)
/** Fields in which a record differs, other than by its stamps. */
export const changesIn = (record: Row, base: Row): string[] =>
  Object.keys(record).filter((field) => !isLeftOut(field) && !same(record[field], base[field]))

const unitsOf = ({ always = [], ifNew = [] }: Together, came: Row, own: Row, theirs: Row): string[][] => [
  ...always.map((unit) => (Array.isArray(unit) ? unit : unit(own, theirs))),
  ...ifNew.filter((fields) => fields.every((field) => same(came[field], ''))),
]

/** These fields and all that may go with them, whatever others write, as they stand in a record. */
export function withUnits(fields: string[], of: Row, came: Row, together: Together): Row {
  const whole = unitsOf(together, came, of, {}).filter((unit) => unit.some((one) => fields.includes(one)))
  return Object.fromEntries([...new Set([...fields, ...whole.flat()])].map((one) => [one, of[one]]))
}

/**
 * `own`: as it lies on the phone; `came`: as it was when the phone last heard of it; `tried`: what was changed with each
 * save that got no answer. What the server has of these is no colleague's word: the last one from here goes over it.
 */
export function merge(own: Row, came: Row, theirs: Row, together: Together = {}, tried: Row[] = []): Merged {
  const record = { ...theirs }
  const base = { ...theirs }
  const clashes: string[][] = []
  const units = unitsOf(together, came, own, theirs)

  const changed = changesIn(own, came)
  const done = new Set<string>()
  for (const field of [...changed, ...tried.flatMap((one) => changesIn(one, came))]) {
    if (done.has(field)) continue
    const unit = units.find((fields) => fields.includes(field)) ?? [field]
    unit.forEach((one) => done.add(one))
    const differing = unit.filter((one) => one in own && !same(own[one], theirs[one]))
    const isAsIn = (row: Row) => unit.every((one) => same(theirs[one], one in row ? row[one] : came[one]))
    // What stands there of a unit was written here too, and the rest has always been empty.
    const saysNoMore = unit.every(
      (one) => same(theirs[one], own[one]) || (same(theirs[one], '') && same(came[one], '')),
    )
    const isTheirs = !isAsIn(came) && !saysNoMore && !tried.some(isAsIn)
    if (!isTheirs) for (const one of differing) record[one] = own[one]
    else if (differing.length && unit.some((one) => changed.includes(one))) clashes.push(differing)
    // An earlier upload may have got there without an answer: it still counts as a change of this phone.
    if (!differing.length) for (const one of unit) base[one] = came[one]
  }
  if (changed.length) for (const stamp of STAMPS) if (!same(own[stamp], came[stamp])) record[stamp] = own[stamp]
  return { record, base, clashes }
}

/** What is saved with a network: it keeps what others changed meanwhile, and where both did, this person's word stands. */
export function overTheirs(own: Row, came: Row, theirs: Row, together: Together, tried: Row[] = []): Row {
  const { record, clashes } = merge(own, came, { ...came, ...theirs }, together, tried)
  const ours = [...OF_THE_ROW, ...STAMPS, ...clashes.flat()].filter((field) => field in own)
  return { ...own, ...record, ...Object.fromEntries(ours.map((field) => [field, own[field]])) }
}
