/*
 * Which local rows came from the server and were not touched since. Their status columns do not tell: a downloaded row
 * looks like one that was added here.
 */
import { nameOf } from '@/common/script/db/db'
import type { Statement } from '@/platform/types'

/** Any change of a row is noted by the database itself, whoever makes it. */
export const watchChanges = (table: string): Statement[] => [
  {
    sql: `create table if not exists local_downloads (tbl text, guid text, changed integer, primary key (tbl, guid))`,
  },
  {
    sql: `create trigger if not exists ${nameOf(table)}_changed after update on ${table} begin
      update local_downloads set changed = 1 where tbl = '${table}' and guid = old.GUID; end`,
  },
]

/** The last statement of a download: what it wrote itself is no change. */
export const markDownloaded = (table: string, guid: string): Statement => ({
  sql: 'insert or replace into local_downloads values (?, ?, 0)',
  values: [table, guid],
})

/** For a condition on a table named `t`. */
export const isUntouched = (table: string): string =>
  `exists (select 1 from local_downloads d where d.tbl = '${nameOf(table)}' and d.guid = t.GUID and d.changed = 0)`
