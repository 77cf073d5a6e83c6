import { hazardPostCall, type HazardResponse } from './hazardCall'
import { responseBody200 } from '@/common/script/request'
import type { Reply, Row } from '@/platform/types'

/** Downloaded records. Each property is a list, named after the type of its records, such as 任务下达 (tasks). */
export type DownloadedRecords = Record<string, Row[]>

/** Replaces each `null` in the downloaded data with an empty list. Some servers send `null` if there are no records. */
function emptyForNull(r: Reply | undefined): HazardResponse<DownloadedRecords> {
  const result = responseBody200<HazardResponse<DownloadedRecords>>(r)
  if (result?.Success) for (const name in result.Result) result.Result[name] ??= []
  return result
}
const dataSet = (path: string, filter: (key: string) => Row) =>
  hazardPostCall<[key: string], DownloadedRecords, HazardResponse<DownloadedRecords>>(
    path,
    () => ({}),
    (key) => ({ queryJson: JSON.stringify(filter(key)) }),
    emptyForNull,
  )

/** Downloads of the records that field staff need offline. */
export const downloadApi = {
  getTaskDataSet: dataSet('/api/TBL_TASK_ASSIGNMENTApi/GetTaskDataSet', (GUID) => ({
    ISFILTER: 'true',
    STATUS: '待巡查',
    GUID,
  })),
  getHCDataSet: dataSet('/api/TBL_HCApi/GetHCDataSet', (GUID) => ({ HCZT: '待核查', GUID })),
  getZXDataSet: dataSet('/api/TBL_HAZARDBASICINFOApi/GetDataSet', (UNIFIEDCODES) => ({ UNIFIEDCODES })),
}
