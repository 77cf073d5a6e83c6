import { mainHome } from '@/common/script/mainHome'
import type { ApiResult, TrainingPage } from '@/common/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'

/** One page for a list. A refusal and no answer alike leave its rows and let the person ask again. */
export async function rowsOf<T>(reply: Promise<ApiResult<TrainingPage<T>> | undefined>) {
  const body = await reply
  return body?.success ? { rows: body.data.records, total: body.data.total } : undefined
}

/** Notices are read with the client credential, which comes with the settings. */
export async function noticePage(page: number, size: number) {
  await settingsReady()
  return rowsOf(mainHome.getNotice(systemConfig.gdToken, page, size))
}
