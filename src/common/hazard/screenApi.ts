import { screenCalls } from '@/common/uncalled/hazardCalls'
import type { SaveResult } from '@/common/types'
import type { Declaration, Patrol } from '@/core/records'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardSortedPageCall, hazardPostCall } from './hazardCall'

/** A survey or patrol project. The projects form a tree, whose roots have the `parentId` '' or '0'. */
export interface ProjectNode {
  id: string
  value: string
  text: string
  count: number
  parentId: string
  /** State of a patrol project. '1': running; '2': ended. */
  AttributeValue?: string
}

const keyValue = (keyValue: string) => ({ keyValue })
const FILTER = [
  'TASKUSERNAME',
  'PROJECTGUID',
  'STATUS',
  'TASKDISASTERTYPE',
  'DISASTERNAME',
  'TASKSTARTTIME',
  'TASKENDTIME',
]

/** Calls for patrol projects, patrol records, and their declarations: requests to add, change or write off a point. */
export class screenApi extends screenCalls {
  /** Lists tasks, each with the keys of its patrol record and declaration. */
  static getTaskList = hazardSortedPageCall<[filter: Row]>('/api/TBL_TASK_ASSIGNMENTApi/GetPageListJson', (filter) => ({
    sidx: 'UNIFIEDCODE',
    queryJson: JSON.stringify(Object.fromEntries(FILTER.map((key) => [key, filter[key]]))),
  }))
  /**
   * Saves a declaration. In the response, `otherinfo` is the key of the survey record that belongs to the declaration.
   */
  static SaveByXPC = hazardPostCall<[declaration: Declaration, keyValue: string], SaveResult & { otherinfo: unknown }>(
    '/api/TBL_DECLAREApi/SaveBySH',
    (_, keyValue) => ({ keyValue }),
    (declaration) => declaration,
  )
  static GetFormData = hazardGetCall<[DECLAREID: string], Declaration | null>(
    '/api/TBL_DECLAREApi/GetFormJson',
    keyValue,
  )
  static GetProjectTree = hazardGetCall<[query: Row], SaveResult & { resultdata: { TreeNodes: ProjectNode[] } }>(
    '/api/JYGC_PROJECTBASEINFOApi/GetProjectTree',
    (queryJson) => ({ queryJson }),
  )
  /** Saves a new patrol record together with its declaration. In the response, `resultdata` holds the keys of both. */
  static SaveEntity_XZ = hazardPostCall<
    [body: { XCRecordDto: Patrol; PROJECTGUID: string; DeclareDto: Declaration }],
    SaveResult & { resultdata: { XC_RECORDGUID: string; DECLAREGUID: string } }
  >(
    '/api/TBL_XC_RECORDApi/SaveEntity_XZ',
    () => ({}),
    (body) => body,
  )
  static SubmitEntity = hazardPostCall<[key: string]>('/api/TBL_XC_RECORDApi/SubmitEntity', keyValue)
  static CommitSH = hazardPostCall<[key: string]>('/api/TBL_DECLAREApi/CommitSH', keyValue)
  /** Reads the current survey record of a point of any kind. */
  static GetYHDFormJson = hazardGetCall<[UNIFIEDCODE: string, tableCode: string], Row | null>(
    (_, table) => `/api/TBL_${table}Api/GetFormJson`,
    keyValue,
  )
}
