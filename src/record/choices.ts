/* Fields that two people have changed: how they are read, and whose value stays. */
import { textOf } from '@/common/script/db/db'
import type { Row } from '@/platform/types'
import type { Together } from './merge'

/** How the fields of a record are read, when the person has to choose between two values. */
export interface FieldWords extends Together {
  /** Nothing: no screen shows it. */
  name(field: string): string | undefined
  show(field: string, value: unknown): string
  /** What stands under which title on its screen, in that order. */
  sections?: { title: string; fields: string[] }[]
  /** A value that holds what was added on both sides; nothing: only one can stay. */
  both?(field: string, own: Row, theirs: Row, came: Row): string | undefined
}

export interface Choice {
  /** The fields with both values: it is another choice when one of them has changed. */
  id: string
  fields: string[]
  section?: string
  name: string
  /** What this phone has, and what the server has by now. */
  mine: string
  theirs: string
  /** Nothing has to go: the fields with all that was added here and there. */
  both?: Row
}
/** Whose value stays. */
export type Stays = 'mine' | 'theirs' | 'both'
/** What was chosen, by the `id` of the choice. */
export type Chosen = Record<string, Stays>

/** In the order of the screen. `clashes`: each time the fields that differ. */
export function choicesOf(clashes: string[][], own: Row, theirs: Row, came: Row, words: FieldWords): Choice[] {
  const order = words.sections?.flatMap(({ fields }) => fields) ?? []
  const placeOf = ({ fields }: Choice) =>
    Math.min(...fields.map((field) => order.indexOf(field) + 1 || order.length + 1))
  return clashes
    .map((fields) => choiceOf(fields, own, theirs, came, words))
    .sort((one, other) => placeOf(one) - placeOf(other))
}

function choiceOf(
  fields: string[],
  own: Row,
  theirs: Row,
  came: Row,
  { name, show, both, sections }: FieldWords,
): Choice {
  // A code goes with its name, which is what people know.
  const named = fields.filter(name)
  const shown = named.length ? named : fields
  const values = (of: Row) =>
    shown.length === 1
      ? show(shown[0]!, of[shown[0]!])
      : shown.map((field) => `${name(field) ?? field}：${show(field, of[field]) || '（空）'}`).join('\n')
  const names = [...new Set(shown.map((field) => name(field) ?? field))]
  const joined = Object.fromEntries(fields.map((field) => [field, both?.(field, own, theirs, came)]))
  return {
    id: JSON.stringify(fields.map((field) => [field, textOf(own[field] ?? ''), textOf(theirs[field] ?? '')])),
    fields,
    section: sections?.find((section) => fields.some((field) => section.fields.includes(field)))?.title,
    name: names.join('、'),
    mine: values(own),
    theirs: values(theirs),
    both: fields.every((field) => joined[field] !== undefined) ? joined : undefined,
  }
}
