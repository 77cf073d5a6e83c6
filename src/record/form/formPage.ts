import { askBeforeLeaving } from '@/common/script/leaving'
import { goOnOffline } from '@/common/script/network'
import { NO_ANSWER } from '@/common/script/submit'
import { usePage } from '@/platform/pages'
import type { Outcome } from './store'
import type { RecordForm } from './useForm'

export type Saved = Extract<Outcome, { ok: true }>
export interface FormPageSettings {
  /** So many pages back after a save. */
  back?: (saved: Saved) => number
  /** It can be saved on the phone: without an answer the person may go on there. */
  offline?: true
  /** In place of leaving the page. */
  then?: (saved: Saved) => unknown
}

/** A form that has a page for itself: saved once, left by itself, and not by mistake. */
export function useFormPage(
  form: RecordForm,
  complete: () => boolean,
  { back = () => 1, offline, then }: FormPageSettings = {},
) {
  const page = usePage()
  const { words } = form
  let done = false
  // A list that opened it follows what was saved.
  page.expose({ isSaved: () => done })

  async function save(): Promise<void> {
    if (done || form.state.value !== 'ready') return
    if (!form.isSaving() && !complete()) return
    const again = form.isSaving()
    const outcome = await form.Savedata()
    if (again) return
    if (!outcome.ok) {
      if (outcome.alone) return page.toast(outcome.message, { at: 'centre' })
      if (offline && !outcome.message && !form.onPhone() && (await goOnOffline()) && (await form.moved())) return save()
      const told = `${words.failed ?? '保存失败！'}${outcome.message}` || NO_ANSWER
      return page.toast(told, { at: words.failedAt ?? 'bottom' })
    }
    if (words.done) page.toast(words.done, { at: words.doneAt, icon: words.marked && 'success' })
    if (words.tells) page.bus.emit(words.tells, words.told ?? { msg: '页面更新' })
    if (then) return void (await then(outcome))
    done = true
    if (words.leaveAfter) await new Promise((over) => setTimeout(over, words.leaveAfter))
    page.back(back(outcome))
  }

  const leave =
    form.table.drafts === 'returned'
      ? () => page.back()
      : askBeforeLeaving(
          () => !done && form.unsaved(),
          // A save that is under way may still be refused.
          () => form.isSaving() || form.forget(),
        )
  return { save, leave }
}
