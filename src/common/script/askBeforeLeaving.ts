import { usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'

const STILL_SAVING = '正在保存，请稍候。再按一次返回将离开，保存会继续。'

/**
 * Asks the user whether to leave the page without saving. Resolves with `true` if the user wants to leave. `photos`:
 * whether photos would be lost, too.
 */
export async function askWhetherToLeave(page: Page, photos: boolean): Promise<boolean> {
  const text = `填写的内容${photos ? '和照片' : ''}还没有保存，确定要离开吗？`
  return (await page.dialog({ title: '提示', text, ok: '离开', cancel: '继续填写', danger: true })) === 'ok'
}

interface PageInput {
  /** Whether leaving the page would lose input. */
  hasUnsavedInput: () => boolean
  /** Deletes the input with its draft and photos, after the user has agreed. */
  discardInput?: () => unknown
  /** Returns the save that is running. `undefined`: no save is running. */
  runningSave?: () => Promise<unknown> | undefined
  /** Whether leaving the page would lose photos. */
  hasUnsavedPhotos?: () => boolean
}
/**
 * Asks the user before a back press discards unsaved input. While a save runs, the first back press only shows a
 * message, and the second back press leaves the page. Returns a function that does the same as a back press, for
 * buttons on the page.
 */
export function askBeforeLeaving(input: PageInput): (pages?: number) => void {
  const page = usePage()
  async function ask(pages: number) {
    if (!(await askWhetherToLeave(page, !!input.hasUnsavedPhotos?.()))) return
    await input.discardInput?.()
    page.back(pages)
  }
  let announcedSave: Promise<unknown> | undefined
  /** Whether the page stays open for now, because the user is being asked or a save is running. */
  function staysOpen(pages: number): boolean {
    const save = input.runningSave?.()
    if (save) {
      if (announcedSave === save) return false
      announcedSave = save
      // Until the save ends, show this message in place of the save's own loading indicator.
      void save.finally(page.loading(STILL_SAVING))
      return true
    }
    if (!input.hasUnsavedInput()) return false
    void ask(pages)
    return true
  }
  page.onBack(() => staysOpen(1))
  return (pages = 1) => {
    if (!staysOpen(pages)) page.back(pages)
  }
}
