/* Ranges that were drawn on this phone and are not uploaded yet. */
import { rangeCodeStatements } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { BASE_VERSION_TYPE, notUploadedCondition } from './rowMetadata'
import { unchangedCondition, changeTrackingStatements } from './downloadMarks'

const RANGES = 'tbl_spatialinfo_history'
/** SQL condition on the ranges table, named `t`: the range is not uploaded yet. */
const isPending = `${notUploadedCondition} and not ${unchangedCondition(RANGES)}`

export interface DrawnRange {
  SPATIALID: string
  SPATIALNAME: string
  /** Code, name and kind of the point. */
  SUBCODE: string
  DESCRIBE: string
  SUBTYPE: string
  SJLY: string
  SJLYID: string
  /** Key of the record that has the range on the server. `SJLYID` differs after a change for another record. */
  downloadedFor?: string
  /** Position of the point, if it is known. */
  place: { LONGITUDE?: string; LATITUDE?: string }
  /** The point is on the phone too. */
  listed: boolean
  /** The current user has drawn the range, or the phone does not know who has drawn it. */
  isOwn: boolean
}

/** Returns the pending ranges of one point, or of all points if `code` is empty. */
export async function findPendingRanges(code = ''): Promise<DrawnRange[]> {
  await database.batch(changeTrackingStatements(RANGES))
  const found = await database.run({
    sql: `select t.*, (select json from local_extra where tbl = 'place' and guid = t.GUID) as place,
        (select coalesce(nullif(json ->> 'SJLYID', ''), t.SUBCODE) from local_extra
          where tbl = '${BASE_VERSION_TYPE}' and guid = t.GUID) as downloadedFor,
        exists (select 1 from tbl_hazardbasicinfo_history p where p.UNIFIEDCODE = t.SUBCODE) as listed
      from ${RANGES} t where ? in ('', t.SUBCODE) and ${isPending} order by t.id desc`,
    values: [code],
  })
  return (found.ok ? found.rows : []).map((row: Row) => ({
    ...(row as DrawnRange),
    place: JSON.parse(row.place ?? '{}'),
    listed: Boolean(row.listed),
    isOwn: !row.UPDATEUSER || row.UPDATEUSER === session.userId(),
  }))
}

/**
 * Returns statements that move the local ranges of a point to the new code of the point. Ranges that were drawn on the
 * phone stay pending.
 */
export const moveRangesToNewCodeStatements = (
  { UNIFIEDCODE: oldCode }: Row,
  { UNIFIEDCODE: newCode }: Row,
): Statement[] =>
  !oldCode || !newCode || oldCode === newCode
    ? []
    : [
        ...changeTrackingStatements(RANGES),
        // Mark the ranges without pending changes as uploaded: the server has already moved them to the new code.
        {
          sql: `update ${RANGES} as t set ISUPLOAD = '2' where ? in (t.SUBCODE, t.SJLYID) and not (${isPending})`,
          values: [oldCode],
        },
        ...rangeCodeStatements(oldCode, newCode),
      ]
