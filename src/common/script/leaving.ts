import { usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'

const STILL_SAVING = '正在保存，请稍候。再按一次返回将离开，保存会继续。'

/** `photos`: some go with the words. */
export async function mayLeave(page: Page, photos: boolean): Promise<boolean> {
  const text = `填写的内容${photos ? '和照片' : ''}还没有保存，确定要离开吗？`
  return (await page.dialog({ title: '提示', text, ok: '离开', cancel: '继续填写' })) === 'ok'
}

/**
 * A back press that would drop what was filled in asks first. `drop` clears what is kept of it, with its `photos`. During a
 * save, `saving`, it says so, and only the next one leaves. The result leaves the page in the same way, for a button of its
 * own.
 */
export function askBeforeLeaving(
  unsaved: () => boolean,
  drop?: () => unknown,
  saving: () => Promise<unknown> | undefined = () => undefined,
  photos = () => false,
): (pages?: number) => void {
  const page = usePage()
  async function ask(pages: number) {
    if (!(await mayLeave(page, photos()))) return
    await drop?.()
    page.back(pages)
  }
  let told: Promise<unknown> | undefined
  /** true: the page stays for now, because the person is being asked or a save is running. */
  function holds(pages: number): boolean {
    const save = saving()
    if (save) {
      if (told === save) return false
      told = save
      // Covers the save's own indicator.
      void save.finally(page.loading(STILL_SAVING))
      return true
    }
    if (!unsaved()) return false
    void ask(pages)
    return true
  }
  page.onBack(() => holds(1))
  return (pages = 1) => void (holds(pages) || page.back(pages))
}
