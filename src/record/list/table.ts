/*
 * Types for list tables. A list table describes where the rows come from, how they are searched, filtered and shown,
 * and what the user can do with them. A page needs `useList(table)` and `<ListPage :list="list" />`.
 */
import type { ListSource } from '@/common/types'
import type { FilterMenu } from '@/components/list/DropdownBar.vue'
import type { CardButton, CardLine } from '@/components/list/RowCard.vue'
import type { Option } from '@/core/options'

/**
 * `field`: the field of the list's filter that stores the choice. For a region, `fields` is only needed if the filter
 * has unusual field names, and `town` is the label of the last level.
 */
export type FilterSection = { title: string } & (
  | { kind: 'region'; depth: 3 | 4; fields?: string[]; town?: string }
  | { kind: 'options'; field: string; options: Option[] }
  | { kind: 'text'; field: string; placeholder: string }
  /** A day. The current time is added, unless `stamp` is 'day'. */
  | { kind: 'time'; field: string; stamp?: 'day'; placeholder?: string }
  | { kind: 'range'; fields: [from: string, to: string]; placeholder: string }
)

/** Content of one row in the list. */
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
  /** Initial filter. Menus, search and drawer write into it. */
  filter?: Q
  search?: {
    field: keyof Q & string
    placeholder: string
    /** Loads the list again when the user empties the search field. */
    reloadsWhenEmptied?: boolean
  }
  menus?: FilterMenu[]
  /**
   * Sections of the drawer that the button "筛选" (filter) opens. The button is part of the search row, so `search` is
   * needed, too.
   */
  drawer?: FilterSection[]
  /** Values that the button "重置" (reset) sets in the filter, in addition to emptying the fields of the drawer. */
  resets?: Partial<Q>
  /**
   * Filters the list by a range of days. `button`: label of a button that loads the list after the user has chosen the
   * days. Without this button, the list loads at once.
   */
  days?: { fields: [from: keyof Q & string, to: keyof Q & string]; placeholder?: string; button?: string }
  tabs?: { field: keyof Q & string; options: Option[] }
  /** Returns the title of the page. The title is updated each time rows have loaded. */
  title?: (total: number) => string
  pullDown?: boolean
  empty?: string

  card?: (row: T) => Card
  tap?: (row: T) => unknown
  /** Lets the user select rows. The button in the title bar passes them to `onSelected`. */
  selection?: {
    key: (row: T) => unknown
    onSelected: (rows: T[]) => unknown
    /** Only one row can be selected. */
    onlyOne?: boolean
    /** Keeps the selection when the list is loaded again, as after a search. By default, the selection is cleared. */
    staysAfterReload?: boolean
  }
}

/** Returns the options of a menu or drawer, with a first option that shows all rows. */
export const withAllOption = (options: Option[], all = '全选'): Option[] => [{ key: '', value: all }, ...options]
