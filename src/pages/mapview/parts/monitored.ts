import { mapview } from '@/common/script/mapview'
import type { Row } from '@/platform/types'

/** Files of monitoring points are kept under this module of the media server. */
export const POINT_FILES = '86343CDB-BCA2-4083-87A6-6E6AD38CCC5E'

/** A monitoring point. Servers give it as the platform does, or as the rest of the hazard side. */
export async function readPoint(token: string, code: string): Promise<Row | undefined> {
  const reply = await mapview.getJCDdetail(token, code)
  if (!reply) return undefined
  return ('resultdata' in reply ? reply.resultdata : reply.Success && reply.Result) || undefined
}

/** The text of the newest warning; nothing when the server did not answer. */
export async function newestWarning(token: string, of: { MonitorPointCode: string } | { DeviceCode: string }) {
  const page = { PageIndex: 1, PageSize: 10 }
  const reply = await mapview.getWarnNotice(token, { EndTime: '', ...of, ...page, StartTime: '', WarningLevel: '' })
  if (!reply?.resultdata) return undefined
  return String(reply.resultdata.rows?.[0]?.WarningDescription || '暂无数据')
}
