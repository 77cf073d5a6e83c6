/* The definition of a list of open work on a map, and helpers for such definitions. */
import { hazardMarker, type MapOption } from '@/core/mapSymbols'
import { checkStates } from '@/core/review'
import type { PlainRoute, QueryIn, Row } from '@/platform/types'
import type { RowLook } from '../list/MapRow.vue'
import type { LoadRegions } from '../list/regions'
import type { RowsPage } from '../list/rows'
import type { LocalDb } from '../web/db'

export const PAGE_SIZE = 10
export type FilterValues = Record<string, string>

/** Action of a button or a badge. */
export type RowAction =
  | { open: PlainRoute; query: QueryIn }
  /** Only shows this message. */
  | { refuse: string }
  /** Submits the patrol record with this key. */
  | { submit: unknown; ok: string }

export interface WorkRow extends RowLook {
  buttons: [text: string, does: RowAction][]
  onBadge?: RowAction
}

export interface FilterField {
  title: string
  field: string
  options: MapOption[]
}

export interface WorkList {
  /** Title of the web-view; the number of rows is added to it. */
  title: string
  /** Filter fields with their initial values. */
  state: FilterValues
  /** Filter field that holds the search text. */
  search: string
  /** Selection lists in the header of the sheet. */
  selects: FilterField[]
  /** Filters in the drawer, after the dates. */
  filters: FilterField[]
  hasRegions: boolean
  /** Filter fields that the button "重置" does not reset. */
  keptOnReset: string[]
  /** Request for one page of the server's list. */
  serverRequest: (
    state: FilterValues,
    ask: { page: number; user: Row; extras: Row },
  ) => { path: string; body: Row | string }
  /** Reads the list from the phone. A list without this works only online. */
  offline?: {
    rows: (db: LocalDb, state: FilterValues, page: number) => Promise<RowsPage | undefined>
    regions?: (db: LocalDb) => LoadRegions
  }
  row: (row: Row, user: Row) => WorkRow
  /** Hazard type and position of a row. */
  markerData: (row: Row) => { type: unknown; longitude: unknown; latitude: unknown }
}

/** Body of a request for one page, as all list requests of the server need it. */
export const listRequestBody = (page: number, rows: number, sidx: string, filter: Row) => ({
  page,
  queryJson: JSON.stringify(filter),
  records: 0,
  rows,
  sidx,
  sord: 'desc',
  total: 0,
})

const names = (codes: Record<string, string>) => (code: unknown) => codes[String(code)] ?? String(code ?? '')
export const sourceName = names({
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
export const changeName = names({ A: '新增', D: '核销', I: '批量导入', U: '变更' })
export const checkName = names(Object.fromEntries(checkStates.map(({ key, value }) => [key, value])))
const TINTS: Record<string, string> = { 待核查: '#a85504', 核查通过: '#0b7a46', 核查不通过: '#c62f2f' }
/** Colour for the state of a check. */
export const checkColour = (HCZT: unknown): string | undefined => TINTS[checkName(HCZT)]

export const CHANGES: MapOption[] = [
  { name: '批量导入', value: 'I' },
  { name: '新增', value: 'A' },
  { name: '变更', value: 'U' },
  { name: '核销', value: 'D' },
]
export const withAllOption = (options: MapOption[], name = '全部', value = ''): MapOption[] => [
  { name, value },
  ...options,
]

/** An action that opens a page. Missing values become ''. */
export const openPage = (route: PlainRoute, query: Row): RowAction => ({
  open: route,
  query: Object.fromEntries(Object.entries(query).map(([key, value]) => [key, value ?? ''])),
})
/** Returns the buttons whose condition is true. */
export const visibleButtons = (...list: [when: unknown, text: string, does: RowAction][]): WorkRow['buttons'] =>
  list.filter(([when]) => when).map(([, text, does]) => [text, does])

export const markerIcon = (type: unknown): string | undefined => {
  const icon = hazardMarker(type)
  return icon && `../../img/map-icons/disaster/${icon}`
}

/** SQL conditions for a local list; a condition with an empty value is left out. */
export function sqlConditions(list: [sql: string, value: string | undefined][]): { where: string; values: string[] } {
  const used = list.filter(([, value]) => value)
  return {
    where: used.map(([sql]) => `AND ${sql}`).join(' '),
    values: used.flatMap(([sql, value]) => [...sql.matchAll(/\?/g)].map(() => value!)),
  }
}
