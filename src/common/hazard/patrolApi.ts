import { hazardGetCall, hazardSortedPageCall, hazardPostCall } from './hazardCall'
import type { Patrol } from '@/core/records'
import type { Row } from '@/platform/types'

/**
 * Builds a call that reads one page of the user's approvals, checks and tasks. The call takes three arguments after the
 * token, but uses only the second one, the filter.
 */
export const createWorkListCall = (filter: (f: Row) => Row) =>
  hazardSortedPageCall<[ignored: unknown, filter: Row, alsoIgnored?: unknown]>(
    '/api/TBL_HAZARDBASICINFOApi/WorkProgressList',
    (_, f) => ({ sidx: f.sidx, queryJson: JSON.stringify(filter(f)) }),
  )
const workFilter = (ISCL: '' | '1', f: Row): Row => ({
  ISCL,
  DISASTERUNITNAME: f.DISASTERUNITNAME,
  DISASTERTYPE: f.DISASTERTYPE,
  CATEGORY: f.CATEGORY,
  PROVINCE: f.PROVINCE,
  CITY: f.CITY,
  COUNTY: f.COUNTY,
  TOWN: f.TOWN,
  STARTTIME: f.STARTTIME,
  ENDTIME: f.ENDTIME,
  UPDATETYPE: f.UPDATETYPE,
})
const saveRecord = hazardPostCall<[key: string, patrol: Patrol]>(
  '/api/TBL_XC_RECORDApi/SaveEntity',
  (keyValue) => ({ keyValue }),
  (_, patrol) => patrol,
)

/** Calls for lists of approvals, checks and tasks, open or finished, and for the records of patrols. */
export const patrolApi = {
  WorkProgressCount: hazardPostCall<[], unknown>(
    '/api/TBL_HAZARDBASICINFOApi/WorkProgressCount',
    () => ({ queryJson: '{}' }),
    () => undefined,
  ),
  getToDoList: createWorkListCall((f) => workFilter('', f)),
  /** Lists finished approvals, checks and tasks. */
  getDoneList: createWorkListCall((f) => workFilter('1', f)),
  GetEntityByTASKGUID: hazardGetCall<[taskKey: string], Patrol | null>(
    '/api/TBL_XC_RECORDApi/GetEntityByTASKGUID',
    (TASKGUID) => ({ TASKGUID }),
  ),
  GetDetail: hazardGetCall<[key: string], Patrol | null>('/api/TBL_XC_RECORDApi/GetFormJson', (keyValue) => ({
    keyValue,
  })),
  /** Saves the record of a patrol. If the key is empty, the server creates a new record. */
  SaveEntityXC: (key: string, token: string, patrol: Patrol) => saveRecord(token, key, patrol),
}
