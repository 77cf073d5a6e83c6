import { reasonOf, saved } from '@/common/script/request'
import { tellNoAnswer } from '@/common/script/submit'
import type { Page, Row } from '@/platform/types'
import type { TableList } from '@/record/list/useList'

/** Of a record that is nowhere else. `author`: somebody else who wrote it. */
export const onlyHere = (author?: string) => `这条数据${author ? `由${author}填写，` : ''}还没有上传，删除后无法恢复。`

/** Deletes a record that the person wants gone, and reads its list again. `first`: what he has to know before. */
export async function removeFrom<Q extends object>(
  { list, table }: TableList<Row, Q>,
  page: Page,
  row: Row,
  send: () => Promise<unknown>,
  first = '',
) {
  // Another one may have come under the finger.
  const title = String(table.card?.(row).title || '提示')
  if ((await page.dialog({ title, text: `${first}确定删除？` })) !== 'ok') return
  const reply = await send()
  // Unheard or refused, it may be gone all the same. The next one need not wait for that.
  void list.refresh(saved(reply) ? row : undefined)
  if (!reply) return tellNoAnswer(page)
  if (!saved(reply)) return page.toast(`删除失败！${reasonOf(reply)}`, { at: 'bottom' })
  page.toast('删除成功！', { at: 'bottom', icon: 'success' })
}
