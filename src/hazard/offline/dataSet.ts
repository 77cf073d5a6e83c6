/* What a download brings, sorted into the local tables. */
import { textOf } from '@/common/script/db/db'
import { definitionOf } from '@/common/script/db/tableDefinitions'
import type { DataSet } from '@/common/hazard/downloadApi'
import type { Row } from '@/platform/types'
import { hazardKinds } from '../kinds'

/** The table of each set; the server names the sets. */
const TABLES: Record<string, string> = {
  任务下达: 'tbl_task_assignment',
  巡查记录表: 'tbl_xc_record',
  基本信息: 'tbl_hazardbasicinfo_history',
  灾害点范围: 'tbl_spatialinfo_history',
  核查: 'tbl_hc',
  ...Object.fromEntries(hazardKinds.map(({ name, localTable }) => [name, localTable])),
}

export interface PlannedRow {
  /** Name of the set. */
  set: string
  table: string
  /** What it is called; '' when the record does not say. */
  name: string
  /** Exactly the table's columns, as texts. */
  row: Row
  /** Fields without a column; they go back to the server as they came. */
  extra: Row
  /** The whole record, with numbers, gaps and nulls, which texts do not tell. */
  came: Row
}

const nothing = (value: unknown) => value === null || value === undefined

export function plan(dataSet: DataSet): PlannedRow[] {
  return Object.entries(dataSet).flatMap(([set, rows]) => {
    const table = TABLES[set]
    return table && Array.isArray(rows) ? rows.map((row) => fit(set, table, row)) : []
  })
}

function fit(set: string, table: string, sent: Row): PlannedRow {
  // Servers write the names of their columns in either case.
  const all: Row = Object.fromEntries(Object.entries(sent).map(([key, value]) => [key.toUpperCase(), value]))
  if (all.COUNTY) all.COUNTYCODE = all.COUNTY
  // The phone finds a range by either key.
  if ('BOUNDARY' in all) {
    all.GUID ||= all.SPATIALID
    all.SPATIALID ||= all.GUID
  }
  const columns = definitionOf(table)!.DTO
  return {
    set,
    table,
    name: textOf(all.DISASTERNAME || all.DISASTERUNITNAME || ''),
    row: Object.fromEntries(Object.keys(columns).map((key) => [key, nothing(all[key]) ? '' : textOf(all[key])])),
    extra: Object.fromEntries(Object.entries(all).filter(([key]) => !(key in columns))),
    came: all,
  }
}
