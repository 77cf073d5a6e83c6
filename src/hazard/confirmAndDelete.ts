import { refusalReason, isSaved } from '@/common/script/request'
import { showNetworkError } from '@/common/script/submit'
import type { Page, Row } from '@/platform/types'
import type { TableList } from '@/record/list/useList'

/**
 * Returns a warning for the user who wants to delete a record from the phone; '' if the server has everything.
 * `pending`: the record has a pending upload, with the name of its author if another user wrote it. `fileNames`: files
 * that only the phone has.
 */
export const notUploadedWarning = (pending: { author?: string } | undefined, fileNames = '') =>
  (pending ? `这条数据${pending.author ? `由${pending.author}填写，` : ''}还没有上传，删除后无法恢复。` : '') +
  (fileNames && `服务器上没有这些文件，删除后无法恢复：${fileNames}。`)

/** Question before a local copy is deleted: otherwise the user thinks that the server deletes its record, too. */
export const DELETE_LOCAL_COPY_QUESTION = '确定从手机上删除？服务器上的数据不受影响。'

/**
 * Asks the user whether to delete a record, deletes it and reloads the list. `warning`: text that is shown before the
 * question.
 */
export async function confirmAndDelete<Q extends object>(
  { list, table }: TableList<Row, Q>,
  page: Page,
  row: Row,
  deleteRecord: () => Promise<unknown>,
  warning = '',
  question = '确定删除？',
) {
  // Name the record in the question: the user may have tapped the wrong record because the list was moving.
  const title = String(table.card?.(row).title || '提示')
  if ((await page.dialog({ title, text: warning + question })) !== 'ok') return
  const reply = await deleteRecord().finally(page.loading('删除中...'))
  // Reload the list even if there was no response: the server may have deleted the record. Don't wait for the list, so
  // that the user can delete another record immediately.
  void list.refresh(isSaved(reply) ? row : undefined)
  if (!reply) return showNetworkError(page)
  if (!isSaved(reply)) return page.toast(`删除失败！${refusalReason(reply)}`, { at: 'bottom' })
  page.toast('删除成功！', { at: 'bottom', icon: 'success' })
}
