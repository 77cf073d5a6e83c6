import { findUnfinishedInput } from '@/common/script/keepInput'
import { kept } from '@/platform/kept'
import { getOpenPages } from '@/platform/pages'
import type { Messages, Route } from '@/platform/types'
import type { DownloadItem } from './downloads'

const DOWNLOADS = 'pages/application/downLoad/downLoad'
let isOffered = false

/**
 * Offers to continue a download that was interrupted because the app was closed. Without this offer, the user would not
 * notice the missing data before working offline.
 */
export async function offerToResumeDownloads(messages: Messages, open: (route: Route) => unknown): Promise<void> {
  const [interrupted] = await findUnfinishedInput<{ rest?: DownloadItem[] }>(DOWNLOADS)
  const count = interrupted?.input.rest?.length
  // Don't ask if the download page is open: it continues the download without a question.
  if (!count || isOffered || getOpenPages().some(({ route }) => route === DOWNLOADS)) return
  isOffered = true
  const text = `上次的下载没有完成，还有 ${count} 项没有下载到手机上。`
  const answer = await messages.dialog({ title: '提示', text, ok: '继续下载', cancel: '不再下载' })
  if (answer === 'ok') open(DOWNLOADS)
  else if (answer === 'cancel') await kept.remove(interrupted.key)
}
