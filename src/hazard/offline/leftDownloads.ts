import { typedOn } from '@/common/script/typed'
import { kept } from '@/platform/kept'
import { openPages } from '@/platform/pages'
import type { Messages, Route } from '@/platform/types'
import type { DownloadItem } from './downloads'

const DOWNLOADS = 'pages/application/downLoad/downLoad'
let offered = false

/** After a sudden end of the app in the middle of a download nobody would see what is missing on the hill. */
export async function offerDownloads(says: Messages, open: (route: Route) => unknown): Promise<void> {
  const [left] = await typedOn<{ rest?: DownloadItem[] }>(DOWNLOADS)
  const count = left?.typed.rest?.length
  // Its page goes on by itself.
  if (!count || offered || openPages().some(({ route }) => route === DOWNLOADS)) return
  offered = true
  const text = `上次的下载没有完成，还有 ${count} 项没有下载到手机上。`
  const answer = await says.dialog({ title: '提示', text, ok: '继续下载', cancel: '不再下载' })
  if (answer === 'ok') open(DOWNLOADS)
  else if (answer === 'cancel') await kept.remove(left.place)
}
