/* Keeps the input of forms that pass their record to another page. Such a form has no draft: its input, except
   passwords, is stored with the page, and restored when the page is restored. */
import { nextTick, shallowRef, watch } from 'vue'
import { keepInput } from '@/common/script/keepInput'
import type { Page, Row } from '@/platform/types'
import { changedFieldValues } from './changedFields'
import type { Form } from './engine'
import { allRows, type FormTable } from './table'

export function keepInputWithPage(page: Page, table: FormTable, form: Form): void {
  const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
  /** Stored input that waits until the record has loaded. It stays stored even if the user leaves before that. */
  const waiting = shallowRef<Row>()
  /**
   * Tells the user about restored input, because it may be days old, and below the visible part of the form. If another
   * app is open, the message waits until the user returns.
   */
  function showRestored(): void {
    if (document.hidden) document.addEventListener('visibilitychange', showRestored, { once: true })
    else page.toast('已恢复上次填写的内容，还没有保存', { ms: 4000 })
  }
  const input = {
    get value() {
      const typed = Object.entries(form.unsavedFields()).filter(([field]) => !secret.includes(field))
      return waiting.value ?? Object.fromEntries(typed)
    },
    // Restore the input only when the record has loaded, so that the input replaces the loaded values.
    set value(typed) {
      waiting.value = typed
      const restore = () => {
        if (form.state.value !== 'ready') return
        if (Object.keys(changedFieldValues(typed, form.record)).length) showRestored()
        void form.restore({ fields: typed })
        waiting.value = undefined
        void nextTick(() => stop())
      }
      const stop = watch(form.state, restore, { immediate: true })
    },
  }
  keepInput({ form: input }, { stays: () => !!waiting.value })
}
