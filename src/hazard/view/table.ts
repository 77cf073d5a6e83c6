/* The words in which a read-only record is told. Its labels and lists are its own: they differ from those of the form. */
import { dictionary } from '@/common/script/dictionary'
import type { Row } from '@/platform/types'
import type { Source } from '../form/table'
import type { HazardKind } from '../kinds'

export interface ViewRow {
  label: string
  show(record: Row): string
  /** Left out while this field is empty. */
  ifSet?: string
}
export interface ViewHeading {
  heading: string
}
export interface ViewSection {
  title: string
  rows: (ViewRow | ViewHeading)[] | 'media'
}
export interface ViewTable {
  kind: HazardKind
  sections: ViewSection[]
}

const text = (value: unknown) => String(value ?? '')

/** One code, or several joined by ","; what the list lacks leaves its place empty. */
export function namesOf(from: Source, codes: unknown): string {
  const name = (code: string) =>
    Array.isArray(from) ? (from.find(({ key }) => key === code)?.value ?? '') : dictionary.name(from.dict, code)
  const whole = text(codes).trim()
  return name(whole) || (whole.includes(',') ? whole.split(',').map(name).join(',') : '')
}

/** A server that never had the field says null; an emptied one is '' or 0. */
export const isSet = (value: unknown): boolean => value !== '' && value !== 0

export const plain = (label: string, field: string, ifSet?: string): ViewRow => ({
  ...{ label, ifSet },
  show: (record) => text(record[field]),
})
/** With several fields the first that holds something. */
export const named = (label: string, field: string | string[], from: Source, ifSet?: string): ViewRow => ({
  ...{ label, ifSet },
  show: (record) =>
    namesOf(
      from,
      [field]
        .flat()
        .map((f) => record[f])
        .find(Boolean),
    ),
})
/** Direction and angle. */
export const attitude = (label: string, direction: string, angle: string, ifSet?: string): ViewRow => ({
  ...{ label, ifSet },
  show: (record) => [record[direction], record[angle]].map(text).join('∠'),
})
export const counts = (label: string, fields: [string, string], units: [string, string]): ViewRow => ({
  label,
  show: (record) => fields.map((field, at) => text(record[field]) + units[at]).join(''),
})
export const heading = (heading: string): ViewHeading => ({ heading })
/** The rows of each number, one after the other. */
export const each = (count: number, rows: (n: number) => ViewRow[]): ViewRow[] =>
  Array.from({ length: count }, (_, at) => rows(at + 1)).flat()
