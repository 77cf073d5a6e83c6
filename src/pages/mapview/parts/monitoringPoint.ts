import { mapview } from '@/common/script/mapview'
import type { Row } from '@/platform/types'

/** `moduleId` under which the media server stores the files of monitoring points. */
export const POINT_FILES_MODULE_ID = '86343CDB-BCA2-4083-87A6-6E6AD38CCC5E'

/** Reads a monitoring point. Servers respond in one of two formats: the monitoring platform's or the hazard side's. */
export async function readMonitoringPoint(token: string, code: string): Promise<Row | undefined> {
  const reply = await mapview.getJCDdetail(token, code)
  if (!reply) return undefined
  return ('resultdata' in reply ? reply.resultdata : reply.Success && reply.Result) || undefined
}

/**
 * Reads the text of the newest warning. If there is no warning, the text says so. `undefined`: the warnings could not
 * be read.
 */
export async function readNewestWarningText(token: string, of: { MonitorPointCode: string } | { DeviceCode: string }) {
  const page = { PageIndex: 1, PageSize: 10 }
  const reply = await mapview.getWarnNotice(token, { EndTime: '', ...of, ...page, StartTime: '', WarningLevel: '' })
  if (!reply?.resultdata) return undefined
  return String(reply.resultdata.rows?.[0]?.WarningDescription || '暂无数据')
}
