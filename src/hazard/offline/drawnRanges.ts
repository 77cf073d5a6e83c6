/* Ranges that were drawn on this phone and have not gone up. */
import { rangesFollow } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { notInStep } from './beside'
import { isUntouched, watchChanges } from './downloaded'

const RANGES = 'tbl_spatialinfo_history'
/** For a condition on the table, named `t`. */
const isDrawn = `${notInStep} and not ${isUntouched(RANGES)}`

export interface DrawnRange {
  SPATIALNAME: string
  /** Code, name and kind of the point. */
  SUBCODE: string
  DESCRIBE: string
  SUBTYPE: string
  SJLY: string
  SJLYID: string
  /** Where the point lies, as far as it is known. */
  place: { LONGITUDE?: string; LATITUDE?: string }
  /** The point is on the phone too. */
  listed: boolean
  /** Drawn by who is signed in. */
  isOwn: boolean
}

/** Of one point, or of all. */
export async function drawnRanges(code = ''): Promise<DrawnRange[]> {
  await database.batch(watchChanges(RANGES))
  const found = await database.run({
    sql: `select t.*, (select json from local_extra where tbl = 'place' and guid = t.GUID) as place,
        exists (select 1 from tbl_hazardbasicinfo_history p where p.UNIFIEDCODE = t.SUBCODE) as listed
      from ${RANGES} t where ? in ('', t.SUBCODE) and ${isDrawn} order by t.id desc`,
    values: [code],
  })
  return (found.ok ? found.rows : []).map((row: Row) => ({
    ...(row as DrawnRange),
    place: JSON.parse(row.place ?? '{}'),
    listed: Boolean(row.listed),
    isOwn: !row.UPDATEUSER || row.UPDATEUSER === session.userId(),
  }))
}

/** The phone learns that a point has another code on the server: its ranges have it too. What was drawn here still waits. */
export const rangesMoved = ({ UNIFIEDCODE: from }: Row, { UNIFIEDCODE: to }: Row): Statement[] =>
  !from || !to || from === to
    ? []
    : [
        ...watchChanges(RANGES),
        // The others are in step with the server.
        {
          sql: `update ${RANGES} as t set ISUPLOAD = '2' where ? in (t.SUBCODE, t.SJLYID) and not (${isDrawn})`,
          values: [from],
        },
        ...rangesFollow(from, to),
      ]
