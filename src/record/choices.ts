/* Conflicts as the user decides them: the names and values of fields that were changed both on the phone and on the
   server. */
import { textOf } from '@/common/script/db/db'
import type { Row } from '@/platform/types'
import type { FieldGroups } from './merge'

/** How the conflict dialog names and shows the fields of a record. */
export interface FieldLabels extends FieldGroups {
  /** `undefined`: the field is on no screen. */
  name(field: string): string | undefined
  show(field: string, value: unknown): string
  /** The titles of the screen with the fields below them, in their order. */
  sections?: { title: string; fields: string[] }[]
  /** Combines the additions of both sides in one value. `undefined`: only one of the two can stay. */
  both?(field: string, own: Row, theirs: Row, came: Row): string | undefined
}

export interface Choice {
  /** The fields with both values, so that a choice is no longer valid after one of them has changed. */
  id: string
  fields: string[]
  section?: string
  name: string
  /** `mine` is the value on the phone, `theirs` the current one on the server. */
  mine: string
  theirs: string
  /** The fields with the additions of both sides, if nothing has to be dropped. */
  both?: Row
}
/** Which value stays. */
export type Stays = 'mine' | 'theirs' | 'both'
/** The user's decisions, by the `id` of the choice. */
export type Chosen = Record<string, Stays>

/** Returns the choices in the order of the screen. `clashes`: for each conflict, the fields that differ. */
export function choicesOf(
  clashes: string[][],
  own: Row,
  serverVersion: Row,
  baseVersion: Row,
  words: FieldLabels,
): Choice[] {
  const order = words.sections?.flatMap(({ fields }) => fields) ?? []
  const positionOf = ({ fields }: Choice) =>
    Math.min(...fields.map((field) => order.indexOf(field) + 1 || order.length + 1))
  return clashes
    .map((fields) => choiceOf(fields, own, serverVersion, baseVersion, words))
    .sort((one, other) => positionOf(one) - positionOf(other))
}

function choiceOf(
  fields: string[],
  own: Row,
  serverVersion: Row,
  baseVersion: Row,
  { name, show, both, sections }: FieldLabels,
): Choice {
  // Show only the name that belongs to a code, because users don't know the codes.
  const fieldsWithName = fields.filter(name)
  const shown = fieldsWithName.length ? fieldsWithName : fields
  const values = (of: Row) =>
    shown.length === 1
      ? show(shown[0]!, of[shown[0]!])
      : shown.map((field) => `${name(field) ?? field}：${show(field, of[field]) || '（空）'}`).join('\n')
  const names = [...new Set(shown.map((field) => name(field) ?? field))]
  const combined = Object.fromEntries(fields.map((field) => [field, both?.(field, own, serverVersion, baseVersion)]))
  return {
    id: JSON.stringify(fields.map((field) => [field, textOf(own[field] ?? ''), textOf(serverVersion[field] ?? '')])),
    fields,
    section: sections?.find((section) => fields.some((field) => section.fields.includes(field)))?.title,
    name: names.join('、'),
    mine: values(own),
    theirs: values(serverVersion),
    both: fields.every((field) => combined[field] !== undefined) ? combined : undefined,
  }
}
