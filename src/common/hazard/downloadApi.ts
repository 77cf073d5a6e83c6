import { hazardPost, type HazardAnswer } from './hazardCall'
import { body200 } from '@/common/script/request'
import type { Reply, Row } from '@/platform/types'

/** Row lists of a download, by the name of their kind. */
export type DataSet = Record<string, Row[]>

/** Some servers have nothing in place of an empty list. */
function withLists(r: Reply | undefined): HazardAnswer<DataSet> {
  const answer = body200<HazardAnswer<DataSet>>(r)
  if (answer?.Success) for (const name in answer.Result) answer.Result[name] ??= []
  return answer
}
const dataSet = (path: string, filter: (key: string) => Row) =>
  hazardPost<[key: string], DataSet, HazardAnswer<DataSet>>(
    path,
    () => ({}),
    (key) => ({ queryJson: JSON.stringify(filter(key)) }),
    withLists,
  )

/** What a phone takes along into the field. */
export const downloadApi = {
  getTaskDataSet: dataSet('/api/TBL_TASK_ASSIGNMENTApi/GetTaskDataSet', (GUID) => ({
    ISFILTER: 'true',
    STATUS: '待巡查',
    GUID,
  })),
  getHCDataSet: dataSet('/api/TBL_HCApi/GetHCDataSet', (GUID) => ({ HCZT: '待核查', GUID })),
  getZXDataSet: dataSet('/api/TBL_HAZARDBASICINFOApi/GetDataSet', (UNIFIEDCODES) => ({ UNIFIEDCODES })),
}
