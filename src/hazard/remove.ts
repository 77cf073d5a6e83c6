import { reasonOf, saved } from '@/common/script/request'
import { tellNoAnswer } from '@/common/script/submit'
import type { Page } from '@/platform/types'

/** Of a record that is nowhere else. `author`: somebody else who wrote it. */
export const onlyHere = (author?: string) => `这条数据${author ? `由${author}填写，` : ''}还没有上传，删除后无法恢复。`

/** Deletes a record that the person wants gone, and reads its list again. `first`: what he has to know before. */
export async function removeFrom(
  { list }: { list: { refresh(): Promise<void> } },
  page: Page,
  send: () => Promise<unknown>,
  first = '',
) {
  if ((await page.dialog({ title: '提示', text: `${first}确定删除？` })) !== 'ok') return
  const reply = await send()
  if (!reply) return tellNoAnswer(page)
  if (!saved(reply)) return page.toast(`删除失败！${reasonOf(reply)}`, { at: 'bottom' })
  page.toast('删除成功！', { at: 'bottom', icon: 'success' })
  await list.refresh()
}
