/* Fields that two people have changed: how they are read, and whose value stays. */
import type { Row } from '@/platform/types'
import type { Together } from './merge'

/** How the fields of a record are read, when the person has to choose between two values. */
export interface FieldWords extends Together {
  /** Nothing: no screen shows it. */
  name(field: string): string | undefined
  show(field: string, value: unknown): string
  /** A value that holds what was added on both sides; nothing: only one can stay. */
  both?(field: string, own: Row, theirs: Row, came: Row): string | undefined
}

export interface Choice {
  name: string
  /** What this phone has, and what the server has by now. */
  mine: string
  theirs: string
  /** Nothing has to go: the fields with all that was added here and there. */
  both?: Row
}
/** Whose value stays. */
export type Stays = 'mine' | 'theirs' | 'both'

export function choiceOf(fields: string[], own: Row, theirs: Row, came: Row, { name, show, both }: FieldWords): Choice {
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
    name: names.join('、'),
    mine: values(own),
    theirs: values(theirs),
    both: fields.every((field) => joined[field] !== undefined) ? joined : undefined,
  }
}
