/* Types and helper functions to define a list of tasks that is shown on a map. */
import { hazardMarkerIcon, type MapOption } from '@/core/mapSymbols'
import { checkStateOptions } from '@/core/review'
import type { RouteWithAnyQuery, QueryInput, Row } from '@/platform/types'
import type { RowLook } from '../list/MapRow.vue'
import type { LoadRegions } from '../list/regions'
import type { RowsPage } from '../list/rows'
import type { ListFilter } from '../list/SelectRow.vue'
import type { LocalDb } from '../web/db'

export const PAGE_SIZE = 10
export type FilterValues = Record<string, string>

/** Action of a button or a badge. */
export type RowAction =
  | { open: RouteWithAnyQuery; query: QueryInput }
  /** Shows this message and does nothing else. */
  | { refuse: string }
  /** Submits the patrol record with this key, after the user has confirmed it. `ok`: text of the button to confirm. */
  | { submit: unknown; ok: string }

export interface TaskRow extends RowLook {
  buttons: [text: string, does: RowAction][]
  onBadge?: RowAction
}

/** Defines one list of tasks, such as the patrols: its filters, its requests and its rows. */
export interface TaskList {
  /** Title of the web-view. Online, the app adds the number of tasks to this title. */
  title: string
  /** Initial values of the filters, by field. */
  initialFilters: FilterValues
  /** Name of the filter field for the search text. */
  search: string
  /** Filters in the header of the bottom sheet. */
  selects: ListFilter[]
  /** Filters in the drawer, after the dates. */
  filters: ListFilter[]
  hasRegions: boolean
  /** Names of the filter fields that the button "重置" does not reset. */
  keptOnReset: string[]
  /** Returns the request for one page of the list from the server. */
  serverRequest: (
    filterValues: FilterValues,
    context: { page: number; user: Row; extras: Row },
  ) => { path: string; body: Row | string }
  /** Reads the list from the phone database. Missing if the list works only online. */
  offline?: {
    rows: (db: LocalDb, filterValues: FilterValues, page: number) => Promise<RowsPage | undefined>
    regions?: (db: LocalDb) => LoadRegions
  }
  row: (row: Row, user: Row) => TaskRow
  /** Returns the kind of hazard, which selects the icon of the marker, and the position. */
  markerData: (row: Row) => { type: unknown; longitude: unknown; latitude: unknown }
}

/**
 * Returns the body of a request for one page of a task list. `sidx` is the field by which the server sorts the list.
 */
export const createListRequestBody = (page: number, rows: number, sidx: string, filter: Row) => ({
  page,
  queryJson: JSON.stringify(filter),
  records: 0,
  rows,
  sidx,
  sord: 'desc',
  total: 0,
})

const nameLookup = (codes: Record<string, string>) => (code: unknown) => codes[String(code)] ?? String(code ?? '')
export const toDataSourceName = nameLookup({
  1: '速报',
  2: '巡排查',
  3: '地灾调查项目',
  4: '日常管理',
  5: '搬迁避让',
  6: '治理工程',
  7: '风险调查',
  8: '隐患点管理',
  9: '核销管理',
  11: '早期识别',
})
export const toChangeKindName = nameLookup({ A: '新增', D: '核销', I: '批量导入', U: '变更' })
export const toCheckStateName = nameLookup(Object.fromEntries(checkStateOptions.map(({ key, value }) => [key, value])))
const TINTS: Record<string, string> = { 待核查: '#a85504', 核查通过: '#0b7a46', 核查不通过: '#c62f2f' }
/** Returns the colour for the state of a check, such as red for a failed check. */
export const toCheckStateColour = (HCZT: unknown): string | undefined => TINTS[toCheckStateName(HCZT)]

export const CHANGE_KIND_OPTIONS: MapOption[] = [
  { name: '批量导入', value: 'I' },
  { name: '新增', value: 'A' },
  { name: '变更', value: 'U' },
  { name: '核销', value: 'D' },
]
export const withAllOption = (options: MapOption[], name = '全部', value = ''): MapOption[] => [
  { name, value },
  ...options,
]

/** Returns an action that opens a page with this query. Missing values become ''. */
export const openPageAction = (route: RouteWithAnyQuery, query: Row): RowAction => ({
  open: route,
  query: Object.fromEntries(Object.entries(query).map(([key, value]) => [key, value ?? ''])),
})

export const pickButtons = (...list: [condition: unknown, text: string, action: RowAction][]): TaskRow['buttons'] =>
  list.filter(([condition]) => condition).map(([, text, action]) => [text, action])

export const markerIcon = (type: unknown): string | undefined => {
  const icon = hazardMarkerIcon(type)
  return icon && `../../img/map-icons/disaster/${icon}`
}

/** Joins the SQL conditions of the filters. Leaves out a condition if its filter is empty. */
export function joinConditions(list: [sql: string, value: string | undefined][]): { where: string; values: string[] } {
  const used = list.filter(([, value]) => value)
  return {
    where: used.map(([sql]) => `AND ${sql}`).join(' '),
    values: used.flatMap(([sql, value]) => [...sql.matchAll(/\?/g)].map(() => value!)),
  }
}
