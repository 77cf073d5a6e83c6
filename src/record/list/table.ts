/*
 * The vocabulary for list tables: where the rows come from, how they are searched, filtered and drawn, and what the
 * user can do with them. A page needs `useList(table)` and `<ListPage :list="list" />`.
 */
import type { ListSource } from '@/common/types'
import type { FilterMenu } from '@/components/list/DropdownBar.vue'
import type { CardButton, CardLine } from '@/components/list/RowCard.vue'
import type { Option } from '@/core/options'

/**
 * `field`: where the list's filter stores the choice. For a region, `fields` gives the names if the list has other ones
 * than usual, and `town` is the label of the last level.
 */
export type FilterSection = { title: string } & (
  | { kind: 'region'; depth: 3 | 4; fields?: string[]; town?: string }
  | { kind: 'options'; field: string; options: Option[] }
  | { kind: 'text'; field: string; placeholder: string }
  /** A day. The current time is added, unless `stamp` is 'day'. */
  | { kind: 'time'; field: string; stamp?: 'day'; placeholder?: string }
  | { kind: 'range'; fields: [from: string, to: string]; placeholder: string }
)

/** One row of the list, as it is drawn. */
export interface Card {
  title: unknown
  /** URL of a picture. */
  icon?: string
  badge?: string
  badgeColour?: string
  /** Makes the badge a button. */
  onBadge?: () => void
  lines?: (CardLine | false | undefined)[]
  buttons?: (CardButton | false | undefined)[]
}

export interface ListTable<T, Q> extends ListSource<Q, T> {
  /** The filter at first. Menus, search and drawer write into it. */
  filter?: Q
  search?: {
    field: keyof Q & string
    placeholder: string
    /** Loads the list when the user empties the field. */ reloads?: boolean
  }
  menus?: FilterMenu[]
  /** Sections of the drawer behind the button "筛选". The button is part of the search row, so it needs `search`. */
  drawer?: FilterSection[]
  /** Further fields that "重置" sets, besides those of the drawer. */
  resets?: Partial<Q>
  /** A filter for the days from and to. With `button`, the list loads only after a tap on that button. */
  days?: { fields: [from: keyof Q & string, to: keyof Q & string]; placeholder?: string; button?: string }
  tabs?: { field: keyof Q & string; options: Option[] }
  /** Title of the page, set whenever rows have loaded. */
  title?: (total: number) => string
  pullDown?: boolean
  empty?: string

  card?: (row: T) => Card
  tap?: (row: T) => unknown
  /** Lets the user select rows. The button in the title bar returns them. */
  choose?: {
    key: (row: T) => unknown
    hand: (rows: T[]) => unknown
    /** Only one row can be selected. */
    one?: boolean
    /** Keeps the selection after another search. Otherwise only visible rows can be selected. */
    lasting?: boolean
  }
}

/** Adds an option for "no filter" to a menu or drawer. */
export const orAll = (options: Option[], all = '全选'): Option[] => [{ key: '', value: all }, ...options]
