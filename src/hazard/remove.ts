import { reasonOf, saved } from '@/common/script/request'
import { tellNoAnswer } from '@/common/script/submit'
import type { Page } from '@/platform/types'

/** Deletes a record that the person wants gone, and loads its list anew. */
export async function removeFrom(list: { restart(): Promise<void> }, page: Page, send: () => Promise<unknown>) {
  if ((await page.dialog({ title: '提示', text: '确定删除？' })) !== 'ok') return
  const reply = await send()
  if (!reply) return tellNoAnswer(page)
  if (!saved(reply)) return page.toast(`删除失败！${reasonOf(reply)}`, { at: 'bottom' })
  page.toast('删除成功！', { at: 'bottom', icon: 'success' })
  await list.restart()
}
