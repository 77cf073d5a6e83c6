import { refusalReason, isSaved } from '@/common/script/request'
import { showNetworkError } from '@/common/script/submit'
import type { Page, Row } from '@/platform/types'
import type { TableList } from '@/record/list/useList'

/** Warning before a record is deleted that exists only on this phone. `author`: another user who wrote it. */
export const notUploadedWarning = (author?: string) =>
  `这条数据${author ? `由${author}填写，` : ''}还没有上传，删除后无法恢复。`

/** Deletes a record after asking the user, and reloads its list. `warning`: text before the question. */
export async function confirmAndDelete<Q extends object>(
  { list, table }: TableList<Row, Q>,
  page: Page,
  row: Row,
  deleteRecord: () => Promise<unknown>,
  warning = '',
) {
  // Name the record in the question: the list may have moved under the user's finger, and they tapped the wrong one.
  const title = String(table.card?.(row).title || '提示')
  if ((await page.dialog({ title, text: `${warning}确定删除？` })) !== 'ok') return
  const reply = await deleteRecord()
  // Reload the list after a failure, too: the record may be gone all the same. Don't wait for the list, so that the
  // user can delete the next one.
  void list.refresh(isSaved(reply) ? row : undefined)
  if (!reply) return showNetworkError(page)
  if (!isSaved(reply)) return page.toast(`删除失败！${refusalReason(reply)}`, { at: 'bottom' })
  page.toast('删除成功！', { at: 'bottom', icon: 'success' })
}
