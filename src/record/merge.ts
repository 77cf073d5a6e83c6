/* Merges a record that was changed on the phone with the server version, field by field. */
import { toColumnText } from '@/common/script/db/db'
import { isSameTime } from '@/core/dates'
import type { Row } from '@/platform/types'

/** Whether two values are equal. Times are compared as times, because servers write them in different formats. */
export const isSameValue = (a: unknown, b: unknown) =>
  toColumnText(a ?? '') === toColumnText(b ?? '') || isSameTime(a, b)

/**
 * Whether the server has stored the value that was sent to it. Numeric columns store "1.50" as 1.5. But an added zero is
 * a colleague's change, for example the correction of "2026.1" to "2026.10".
 */
const isStoredValue = (stored: unknown, sent: unknown) =>
  isSameValue(stored, sent) ||
  isSameValue(stored, toColumnText(sent ?? '').replace(/^(-?\d+(\.\d*[1-9])?)\.?0*$/, '$1'))

/** Columns that describe the row in the local table, not the record. */
const PHONE_COLUMNS = ['id', 'GUID', 'ISUPLOAD', 'DATASTATUS']
/** User and time of the last change. They are sent with a change, but don't count as a change themselves. */
const STAMPS = ['UPDATEUSERID', 'UPDATETIME']
/** User and time of the creation. The merge keeps the server's values. */
const CREATION = ['CREATORUSERID', 'CREATORTIME']

/**
 * Fields whose values must come from the same user, such as longitude and latitude. If the fields depend on the two
 * records, a function returns them.
 */
export type FieldGroup = string[] | ((own: Row, theirs: Row) => string[])
export interface FieldGroups {
  always?: FieldGroup[]
  /**
   * The fields of each repeated block. They form a group only if the block is new (empty in the base version), because
   * two users may have added different blocks at the same position.
   */
  ifNew?: string[][]
}

export interface Merged {
  /** The merged record, as it should be saved on the server. Fields with a conflict have the server's value. */
  record: Row
  /**
   * Compare `record` with this version: the fields that differ have to be uploaded. It contains the server's values.
   * But if the server already has a change of the user, it contains the base value of that field, so that the field is
   * uploaded again.
   */
  knownServerVersion: Row
  /** For each conflict, the fields that differ. */
  clashes: string[][]
}

/**
 * Whether the merge ignores a field: the record key, the upload status, and the user and time of a change or creation.
 */
export const isIgnoredByMerge = (field: string): boolean => [...PHONE_COLUMNS, ...STAMPS, ...CREATION].includes(field)
/** Returns the fields in which a record differs from its base version. Fields that the merge ignores are left out. */
export const changedFieldNames = (record: Row, base: Row): string[] =>
  Object.keys(record).filter((field) => !isIgnoredByMerge(field) && !isSameValue(record[field], base[field]))

const groupsOf = (
  { always = [], ifNew = [] }: FieldGroups,
  baseVersion: Row,
  own: Row,
  serverVersion: Row,
): string[][] => [
  ...always.map((group) => (Array.isArray(group) ? group : group(own, serverVersion))),
  ...ifNew.filter((fields) => fields.every((field) => isSameValue(baseVersion[field], ''))),
]

/** Returns the given fields with their values, and also all other fields of their groups. */
export function pickFieldsWithGroups(fields: string[], record: Row, baseVersion: Row, fieldGroups: FieldGroups): Row {
  const whole = groupsOf(fieldGroups, baseVersion, record, {}).filter((group) =>
    group.some((one) => fields.includes(one)),
  )
  return Object.fromEntries([...new Set([...fields, ...whole.flat()])].map((one) => [one, record[one]]))
}

interface Versions {
  /** The record on the phone. */
  own: Row
  /** The record as the phone last read it. */
  baseVersion: Row
  serverVersion: Row
  /**
   * For each save that got no response, the fields that it changed. A server value that equals a value from an attempt
   * is the user's own, so overwriting it is no conflict.
   */
  attempts: Row[]
}
/** Whether saving the user's values of these fields would overwrite a change by a colleague. */
function wouldOverwriteColleague(group: string[], { own, baseVersion, serverVersion, attempts }: Versions): boolean {
  const serverEquals = (row: Row) =>
    group.every((field) => isStoredValue(serverVersion[field], field in row ? row[field] : baseVersion[field]))
  if (serverEquals(baseVersion) || attempts.some(serverEquals)) return false
  // In every field, the server has the same value as the user, or is empty as before: nothing is overwritten.
  const addsNothing = group.every(
    (field) =>
      isSameValue(serverVersion[field], own[field]) ||
      (isSameValue(serverVersion[field], '') && isSameValue(baseVersion[field], '')),
  )
  return !addsNothing
}

/** Merges the record on the phone with the server version. `Versions` describes the records and `attempts`. */
export function merge(
  own: Row,
  baseVersion: Row,
  serverVersion: Row,
  fieldGroups: FieldGroups = {},
  attempts: Row[] = [],
): Merged {
  const record = { ...serverVersion }
  const knownServerVersion = { ...serverVersion }
  const clashes: string[][] = []
  const groups = groupsOf(fieldGroups, baseVersion, own, serverVersion)

  const changed = changedFieldNames(own, baseVersion)
  const handled = new Set<string>()
  for (const field of [...changed, ...attempts.flatMap((one) => changedFieldNames(one, baseVersion))]) {
    if (handled.has(field)) continue
    const group = groups.find((fields) => fields.includes(field)) ?? [field]
    group.forEach((one) => handled.add(one))
    const differing = group.filter((one) => one in own && !isSameValue(own[one], serverVersion[one]))
    if (!differing.length) {
      // The server already has the user's values, perhaps from an upload that got no response. Count the fields as
      // changed all the same, so that the upload is repeated and gets its response.
      for (const one of group) knownServerVersion[one] = baseVersion[one]
    } else if (!wouldOverwriteColleague(group, { own, baseVersion, serverVersion, attempts })) {
      for (const one of differing) record[one] = own[one]
    } else if (group.some((one) => changed.includes(one))) {
      clashes.push(differing)
    }
    // Otherwise only an attempt has changed the group, and the user has undone that change: keep the colleague's values.
  }
  if (changed.length)
    for (const stamp of STAMPS) if (!isSameValue(own[stamp], baseVersion[stamp])) record[stamp] = own[stamp]
  return { record, knownServerVersion, clashes }
}

/**
 * Merges a record for an online save. Changes by colleagues are kept. But if there is a conflict, the user's values are
 * saved.
 */
export function mergeForSave(
  own: Row,
  baseVersion: Row,
  serverVersion: Row,
  fieldGroups: FieldGroups,
  attempts: Row[] = [],
): Row {
  const { record, clashes } = merge(own, baseVersion, { ...baseVersion, ...serverVersion }, fieldGroups, attempts)
  const ownFields = [...PHONE_COLUMNS, ...STAMPS, ...clashes.flat()].filter((field) => field in own)
  return { ...own, ...record, ...Object.fromEntries(ownFields.map((field) => [field, own[field]])) }
}
