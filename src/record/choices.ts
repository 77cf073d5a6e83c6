/* Prepares conflicts for the user to decide: fields that were changed both on the phone and on the server, with their
   names and values. */
import { toColumnText } from '@/common/script/db/db'
import type { Row } from '@/platform/types'
import type { FieldGroups } from './merge'

/**
 * How the conflict dialog names and shows the fields of a record, and which fields a merge treats as a group.
 */
export interface FieldRules extends FieldGroups {
  /** Returns the label of a field. `undefined`: no screen shows the field. */
  name(field: string): string | undefined
  show(field: string, value: unknown): string
  /** The sections of the screen: the title of each section, and the fields in it. */
  sections?: { title: string; fields: string[] }[]
  /**
   * Returns a value that contains what the user and the colleague have added. `undefined`: the values can't be
   * combined.
   */
  combine?(field: string, own: Row, serverVersion: Row, baseVersion: Row): string | undefined
}

export interface ConflictChoice {
  /**
   * Contains the fields and both values. If a value changes later, the `id` changes too, and an earlier decision no
   * longer applies.
   */
  id: string
  fields: string[]
  section?: string
  name: string
  /** `mine`: the value on the phone. `theirs`: the current value on the server. */
  mine: string
  theirs: string
  /** The fields with what the user and the colleague have added. `undefined`: the two values can't be combined. */
  combined?: Row
}
/** The value that the user decides to keep. */
export type KeptValue = 'mine' | 'theirs' | 'both'
/** The user's decisions, by the `id` of the choice. */
export type Decisions = Record<string, KeptValue>

/**
 * Returns one choice for each conflict, in the order of the fields on the screen. `clashes`: for each conflict, the
 * fields that differ.
 */
export function conflictChoicesOf(
  clashes: string[][],
  own: Row,
  serverVersion: Row,
  baseVersion: Row,
  fieldRules: FieldRules,
): ConflictChoice[] {
  const order = fieldRules.sections?.flatMap(({ fields }) => fields) ?? []
  const positionOf = ({ fields }: ConflictChoice) =>
    Math.min(...fields.map((field) => order.indexOf(field) + 1 || order.length + 1))
  return clashes
    .map((fields) => choiceOf(fields, own, serverVersion, baseVersion, fieldRules))
    .sort((one, other) => positionOf(one) - positionOf(other))
}

function choiceOf(
  fields: string[],
  own: Row,
  serverVersion: Row,
  baseVersion: Row,
  { name, show, combine, sections }: FieldRules,
): ConflictChoice {
  // Leave out fields without a label, such as the code of a region: users don't know the codes, and the name of the
  // region is another field. If no field has a label, show all fields.
  const fieldsWithName = fields.filter(name)
  const shown = fieldsWithName.length ? fieldsWithName : fields
  const values = (of: Row) =>
    shown.length === 1
      ? show(shown[0]!, of[shown[0]!])
      : shown.map((field) => `${name(field) ?? field}：${show(field, of[field]) || '（空）'}`).join('\n')
  const names = [...new Set(shown.map((field) => name(field) ?? field))]
  const combined = Object.fromEntries(fields.map((field) => [field, combine?.(field, own, serverVersion, baseVersion)]))
  return {
    id: JSON.stringify(
      fields.map((field) => [field, toColumnText(own[field] ?? ''), toColumnText(serverVersion[field] ?? '')]),
    ),
    fields,
    section: sections?.find((section) => fields.some((field) => section.fields.includes(field)))?.title,
    name: names.join('、'),
    mine: values(own),
    theirs: values(serverVersion),
    combined: fields.every((field) => combined[field] !== undefined) ? combined : undefined,
  }
}
