/* Converts downloaded records into rows of the local tables. */
import { toColumnText } from '@/common/script/db/db'
import { definitionOf } from '@/common/script/db/tableDefinitions'
import type { DownloadedRecords } from '@/common/hazard/downloadApi'
import type { Row } from '@/platform/types'
import { hazardKinds } from '../kinds'

/** Local table of each downloaded set, by the server's name of the set. */
const TABLES: Record<string, string> = {
  任务下达: 'tbl_task_assignment',
  巡查记录表: 'tbl_xc_record',
  基本信息: 'tbl_hazardbasicinfo_history',
  灾害点范围: 'tbl_spatialinfo_history',
  核查: 'tbl_hc',
  ...Object.fromEntries(hazardKinds.map(({ name, localTable }) => [name, localTable])),
}

export interface DownloadedRow {
  /** Server's name of the set, such as 任务下达. */
  set: string
  table: string
  /** Name of the point; '' if the record has none. */
  name: string
  /** The record with exactly the columns of the table, all as text. */
  row: Row
  /** Fields that the table has no column for. They are sent back to the server unchanged. */
  extra: Row
  /** Base version: the whole record as it was downloaded. Unlike `row`, it still contains numbers and `null`. */
  baseVersion: Row
}

const isMissing = (value: unknown) => value === null || value === undefined

export function localRowsFromServerData(dataSet: DownloadedRecords): DownloadedRow[] {
  return Object.entries(dataSet).flatMap(([set, rows]) => {
    const table = TABLES[set]
    return table && Array.isArray(rows) ? rows.map((row) => toDownloadedRow(set, table, row)) : []
  })
}

function toDownloadedRow(set: string, table: string, downloaded: Row): DownloadedRow {
  // Servers write column names in upper or lower case.
  const record: Row = Object.fromEntries(Object.entries(downloaded).map(([key, value]) => [key.toUpperCase(), value]))
  if (record.COUNTY) record.COUNTYCODE = record.COUNTY
  // The phone looks up a range by either of its two keys, so both have to be set.
  if ('BOUNDARY' in record) {
    record.GUID ||= record.SPATIALID
    record.SPATIALID ||= record.GUID
  }
  const columns = definitionOf(table)!.DTO
  return {
    set,
    table,
    name: toColumnText(record.DISASTERNAME || record.DISASTERUNITNAME || ''),
    row: Object.fromEntries(
      Object.keys(columns).map((key) => [key, isMissing(record[key]) ? '' : toColumnText(record[key])]),
    ),
    extra: Object.fromEntries(Object.entries(record).filter(([key]) => !(key in columns))),
    baseVersion: record,
  }
}
