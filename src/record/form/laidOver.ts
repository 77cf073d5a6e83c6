/* What was typed at another time, laid over what the record is by now. */
import type { Row } from '@/platform/types'
import { isLeftOut, merge, type Together } from '../merge'
import { copy, isBlank } from './filling'
import { changedBy, type Achieved } from './saving'

/** What was typed and not saved, as it outlives the form. */
export interface Typed {
  /** What differs from the record that was opened, and what stood there. */
  fields: Row
  before?: Row
  /** Of a new record what the form had set by itself: the time of the first opening is the one that counts. */
  first?: Row
  achieved?: Achieved
  /** It was typed over a copy of another record: only what has a `before` was typed against a wording of this one. */
  copied?: true
  /** Its record is there no more. */
  gone?: boolean
}
/** Whose word stands where somebody else has changed the same fields: those that do not stay as they are there. */
export type Choose = (clashes: string[][], mine: Row, theirs: Row, came: Row) => Promise<Row | undefined>

/** `record`: as it is there. */
export function laidOver({ fields, before: known = {}, first, achieved }: Typed, record: Row, together: Together) {
  const there = copy(record)
  function stoodOf(field: string) {
    if (field in known) return known[field]
    // The server may have made a new record by itself: nobody has emptied what it does not know.
    return first && !isBlank(there[field]) ? first[field] : there[field]
  }
  const before = Object.fromEntries(Object.keys(fields).map((field) => [field, stoodOf(field)]))
  const [mine, came] = [fields, before].map((of) => ({ ...there, ...of })) as [Row, Row]
  const tried = (achieved?.tries ?? []).map(changedBy)
  const { record: merged, clashes } = merge(mine, came, there, together, tried)
  // The merge leaves keys and stamps to the save.
  const rest = Object.keys(fields).filter(isLeftOut)
  for (const field of rest) merged[field] = mine[field]
  return { merged, clashes, ask: (choose: Choose) => choose(clashes, mine, there, came) }
}
