/*
 * The words in which a list is told: where its rows come from, how they are searched, filtered and drawn, and what can
 * be done with them. A page is `useList(table)` and `<ListPage :list="list" />`.
 */
import type { ListSource } from '@/common/types'
import type { Menu } from '@/components/list/DropdownBar.vue'
import type { CardButton, CardLine } from '@/components/list/RowCard.vue'
import type { Option } from '@/core/options'

/**
 * `field`: where the list's filter keeps what was chosen. Of a region `fields` do, when the list spells them otherwise,
 * and `town` is what the last level is called.
 */
export type FilterSection = { title: string } & (
  | { kind: 'region'; depth: 3 | 4; fields?: string[]; town?: string }
  | { kind: 'options'; field: string; options: Option[] }
  | { kind: 'text'; field: string; placeholder: string }
  /** The day that was picked, with the time of the picking unless only the day is asked for. */
  | { kind: 'time'; field: string; stamp?: 'day'; placeholder?: string }
  | { kind: 'range'; fields: [from: string, to: string]; placeholder: string }
)

/** A row as it is drawn. */
export interface Card {
  title: unknown
  /** Address of a picture. */
  icon?: string
  badge?: string
  badgeColour?: string
  /** The badge is a button. */
  onBadge?: () => void
  lines?: (CardLine | false | undefined)[]
  buttons?: (CardButton | false | undefined)[]
}

export interface ListTable<T, Q> extends ListSource<Q, T> {
  /** As it is sent at first; menus, search and drawer write into it. */
  filter?: Q
  search?: { field: keyof Q & string; placeholder: string; /** Emptying it searches at once. */ reloads?: boolean }
  menus?: Menu[]
  /** Behind the button "筛选", which stands in the row of `search`: without one it is not there. */
  drawer?: FilterSection[]
  /** What its "重置" sets besides the fields of the drawer. */
  resets?: Partial<Q>
  /** Days from and to; with `button` they are asked for by it, otherwise at once. */
  days?: { fields: [from: keyof Q & string, to: keyof Q & string]; placeholder?: string; button?: string }
  tabs?: { field: keyof Q & string; options: Option[] }
  /** Of the page, whenever rows have come. */
  title?: (total: number) => string
  pullDown?: boolean
  empty?: string

  card?: (row: T) => Card
  tap?: (row: T) => unknown
  /** Rows are marked, and the title bar's button hands them over. */
  choose?: {
    key: (row: T) => unknown
    hand: (rows: T[]) => unknown
    /** A mark takes away the one before. */
    one?: boolean
    /** Marks outlive another search; else only what is shown can be marked. */
    lasting?: boolean
  }
}

/** What a menu or a drawer offers when it need not choose. */
export const orAll = (options: Option[], all = '全选'): Option[] => [{ key: '', value: all }, ...options]
