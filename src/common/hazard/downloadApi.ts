import { hazardPost } from './hazardCall'
import type { Row } from '@/platform/types'

/** Row lists of a download, by the name of their kind. */
export type DataSet = Record<string, Row[]>

const dataSet = (path: string, filter: (key: string) => Row) =>
  hazardPost<[key: string], DataSet>(
    path,
    () => ({}),
    (key) => ({ queryJson: JSON.stringify(filter(key)) }),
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
