/* Filters and sorts the lists of the hazard side. The same rules apply to all tables. */
import type { Rec } from './store'

/**
 * Reads the filter of a query, which is JSON text or an object. Some callers send the text {txt_Key:''}. That is not
 * valid JSON, and means that nothing is filtered.
 */
export const parseFilter = (text: unknown): Rec => {
  if (typeof text !== 'string') return (text as Rec) ?? {}
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}
export const newestFirst = (rows: Rec[], field: string): Rec[] =>
  [...rows].sort((a, b) => String(b[field] ?? '').localeCompare(String(a[field] ?? '')))

/** The columns to search, for query keys that are not the name of a column or stand for several columns. */
const aliases: Record<string, string[]> = {
  PROVINC: ['PROVINCE'],
  PROVICE: ['PROVINCE'],
  AREACODE: ['PROVINCE', 'CITY', 'COUNTY', 'TOWN'],
  DISASTRETYPE: ['DISASTRETYPE', 'DISASTERTYPE'],
  DISASTERTYPE: ['DISASTERTYPE', 'DISASTRETYPE'],
  LEVEL: ['FORACASTLEVEL'],
  TASKDISASTERTYPE: ['DISASTERTYPE'],
  PROJECTGUID: ['PROJECTGUID', 'F_PROJECTID'],
  CATEGORY: ['category'],
  // The app always sends these keys with the same value. They filter nothing.
  ISHXGS: [],
  ISFILTERXH: [],
}
/** Query keys that search for a part of a text, with the columns to search. */
const textColumns: Record<string, string[]> = {
  TXT_KEY: ['DISASTERNAME', 'DISASTERUNITNAME', 'UNIFIEDCODE', 'LOCATION'],
  ZXQMC: ['DANGECASETITLE'],
  DISASTERNAME: ['DISASTERNAME', 'DISASTERUNITNAME'],
  DISASTERUNITNAME: ['DISASTERUNITNAME', 'DISASTERNAME'],
  DANGECASETITLE: ['DANGECASETITLE'],
  PROJECTNAME: ['PROJECTNAME', 'name'],
  KEYWORD: ['DANGECASETITLE', 'HAPPENPLACE'],
  STATIONMH: ['NAME'],
  MONITORPOINTNAME: ['MONITORPOINTNAME'],
}
/** Endings of query keys that set a lower (1) or an upper (-1) limit, such as THREATENPEOPLEBEGIN. */
const bounds: [end: RegExp, sign: 1 | -1][] = [
  [/(BEGIN|START|STARTTIME)$/, 1],
  [/(END|ENDTIME)$/, -1],
]
const times = ['MODIFYTIME', 'CREATETIME', 'SBSJ', 'TASKTIME', 'OCCURTIME', 'CREATORTIME']

const get = (row: Rec, column: string) => row[column] ?? row[column.toLowerCase()]
const compare = (a: unknown, b: unknown) => {
  const [x, y] = [a, b].map((v) => (v === '' || v === null || v === undefined ? NaN : Number(v)))
  return Number.isNaN(x) || Number.isNaN(y) ? String(a ?? '').localeCompare(String(b ?? '')) : x - y
}

function test(key: string, value: string, rows: Rec[]): ((row: Rec) => boolean) | undefined {
  const name = key.toUpperCase()
  if (textColumns[name])
    return (row) => textColumns[name].some((column) => String(get(row, column) ?? '').includes(value))
  for (const [end, sign] of bounds) {
    if (!end.test(name)) continue
    const column = name.replace(end, '')
    const columns = column && !/TIME$/.test(name) ? [column] : times
    return (row) => {
      const found = columns.map((c) => get(row, c)).find((v) => v !== undefined && v !== '')
      if (found === undefined) return columns === times
      // If the upper limit is a date without a time, include that whole day.
      const upTo = sign < 0 && value.length === 10 && columns === times ? `${value} 23:59:59` : value
      return compare(found, upTo) * sign >= 0
    }
  }
  const columns = aliases[name] ?? [name]
  const isKnown = !columns.length || !rows.length || rows.some((row) => columns.some((c) => get(row, c) !== undefined))
  if (!isKnown) console.warn(`The filter "${key}" has no effect: no row has this field.`)
  const allowed = value.split(',')
  // Old reports store the level as a letter and new reports as a digit, so match both.
  if (name === 'ALARMLEVEL') allowed.push(...allowed.map((level) => 'DCBA'[Number(level) - 1]))
  return (row) => {
    const held = columns.map((c) => get(row, c)).filter((v) => v !== undefined)
    return !held.length || held.some((v) => allowed.includes(String(v)))
  }
}

/** Rows that match the query. Keys whose value is empty or means "all" are ignored. */
export function filterRows(rows: Rec[], query: Rec): Rec[] {
  const tests = Object.entries(query)
    .filter(
      ([key, value]) => !/^(sidx|sord)$/i.test(key) && !['', '全部', 'null', 'undefined'].includes(String(value ?? '')),
    )
    .flatMap(([key, value]) => test(key, String(value), rows) ?? [])
  return rows.filter((row) => tests.every((passes) => passes(row)))
}

export function sortRows(rows: Rec[], column: string, direction: string): Rec[] {
  if (!column || !rows.some((row) => get(row, column.toUpperCase()) !== undefined)) return rows
  const sign = direction.toLowerCase() === 'asc' ? 1 : -1
  return [...rows].sort((a, b) => compare(get(a, column.toUpperCase()), get(b, column.toUpperCase())) * sign)
}
