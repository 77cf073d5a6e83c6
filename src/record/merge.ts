/* Merges a record that was changed on the phone with the server version, field by field. */
import { textOf } from '@/common/script/db/db'
import { isSameTime } from '@/core/dates'
import type { Row } from '@/platform/types'

/** Servers write times in different formats. */
export const isSameValue = (a: unknown, b: unknown) => textOf(a ?? '') === textOf(b ?? '') || isSameTime(a, b)

/** Columns that describe the row in the phone's table, not the record. */
const PHONE_COLUMNS = ['id', 'GUID', 'ISUPLOAD', 'DATASTATUS']
/** Stamps of the last change: its user and time. They are sent with a change, but are no change themselves. */
const STAMPS = ['UPDATEUSERID', 'UPDATETIME']
/** User and time of the creation. The server's values count once it has them. */
const CREATION = ['CREATORUSERID', 'CREATORTIME']

/** Fields that have to come from the same person. A function returns them where they depend on the two records. */
export type FieldGroup = string[] | ((own: Row, theirs: Row) => string[])
export interface FieldGroups {
  always?: FieldGroup[]
  /** Repeated rows: two users may have added different ones at the same position. */
  ifNew?: string[][]
}

export interface Merged {
  /** The whole record as it should be on the server. Where there is a conflict, it has the server's value. */
  record: Row
  /**
   * The server version as far as the phone knows it. Fields of `record` that differ from it were changed on the phone.
   */
  knownServerVersion: Row
  /** Conflicts: for each one, the fields that differ. */
  clashes: string[][]
}

/** Whether the merge leaves the field out: record keys and stamps are saved as they are. */
export const isNotMerged = (field: string): boolean => [...PHONE_COLUMNS, ...STAMPS, ...CREATION].includes(field)
/** Returns the fields in which a record differs from its base version, except for record keys and stamps. */
export const changesIn = (record: Row, base: Row): string[] =>
  Object.keys(record).filter((field) => !isNotMerged(field) && !isSameValue(record[field], base[field]))

const unitsOf = (
  { always = [], ifNew = [] }: FieldGroups,
  baseVersion: Row,
  own: Row,
  serverVersion: Row,
): string[][] => [
  ...always.map((unit) => (Array.isArray(unit) ? unit : unit(own, serverVersion))),
  ...ifNew.filter((fields) => fields.every((field) => isSameValue(baseVersion[field], ''))),
]

/** Returns these fields with their values, and all fields that have to come from the same person. */
export function withFieldGroups(fields: string[], record: Row, baseVersion: Row, together: FieldGroups): Row {
  const whole = unitsOf(together, baseVersion, record, {}).filter((unit) => unit.some((one) => fields.includes(one)))
  return Object.fromEntries([...new Set([...fields, ...whole.flat()])].map((one) => [one, record[one]]))
}

/**
 * `own` is the record on the phone, `baseVersion` the record as the phone last read it, `attempts` the changes of each
 * save without a response. Where the server has a value from an attempt, it is the user's own, so a later value of the
 * user overwrites it.
 */
export function merge(
  own: Row,
  baseVersion: Row,
  serverVersion: Row,
  together: FieldGroups = {},
  attempts: Row[] = [],
): Merged {
  const record = { ...serverVersion }
  const knownServerVersion = { ...serverVersion }
  const clashes: string[][] = []
  const units = unitsOf(together, baseVersion, own, serverVersion)

  const changed = changesIn(own, baseVersion)
  const handled = new Set<string>()
  for (const field of [...changed, ...attempts.flatMap((one) => changesIn(one, baseVersion))]) {
    if (handled.has(field)) continue
    const unit = units.find((fields) => fields.includes(field)) ?? [field]
    unit.forEach((one) => handled.add(one))
    const differing = unit.filter((one) => one in own && !isSameValue(own[one], serverVersion[one]))
    const serverEquals = (row: Row) =>
      unit.every((one) => isSameValue(serverVersion[one], one in row ? row[one] : baseVersion[one]))
    // The server has the user's own values in some fields of the unit, and the others have always been empty.
    const addsNothing = unit.every(
      (one) =>
        isSameValue(serverVersion[one], own[one]) ||
        (isSameValue(serverVersion[one], '') && isSameValue(baseVersion[one], '')),
    )
    const isFromColleague = !serverEquals(baseVersion) && !addsNothing && !attempts.some(serverEquals)
    if (!isFromColleague) for (const one of differing) record[one] = own[one]
    else if (differing.length && unit.some((one) => changed.includes(one))) clashes.push(differing)
    // An earlier upload may have arrived without a response: the fields still count as changed on the phone.
    if (!differing.length) for (const one of unit) knownServerVersion[one] = baseVersion[one]
  }
  if (changed.length)
    for (const stamp of STAMPS) if (!isSameValue(own[stamp], baseVersion[stamp])) record[stamp] = own[stamp]
  return { record, knownServerVersion, clashes }
}

/**
 * Merges for a save online: keeps what colleagues have changed meanwhile. Where both changed a field, the user's value
 * wins.
 */
export function mergeForSave(
  own: Row,
  baseVersion: Row,
  serverVersion: Row,
  together: FieldGroups,
  attempts: Row[] = [],
): Row {
  const { record, clashes } = merge(own, baseVersion, { ...baseVersion, ...serverVersion }, together, attempts)
  const ownFields = [...PHONE_COLUMNS, ...STAMPS, ...clashes.flat()].filter((field) => field in own)
  return { ...own, ...record, ...Object.fromEntries(ownFields.map((field) => [field, own[field]])) }
}
