/* Keeps the input of forms that pass their record to another page. Such a form has no draft: its input, except
   passwords, is stored with the page, and restored when the page is restored. */
import { nextTick, watch } from 'vue'
import { keepInput } from '@/common/script/keepInput'
import type { Row } from '@/platform/types'
import type { Form } from './engine'
import { allRows, type FormTable } from './table'

export function keepInputWithPage(table: FormTable, form: Form): void {
  const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
  keepInput({
    form: {
      get value() {
        return Object.fromEntries(Object.entries(form.unsavedFields()).filter(([field]) => !secret.includes(field)))
      },
      // Wait until the record has loaded, and restore the input only then, so that the input replaces the loaded
      // values.
      set value(typed) {
        const restore = () => {
          if (form.state.value !== 'ready') return
          void form.restore({ fields: typed as Row })
          void nextTick(() => stop())
        }
        const stop = watch(form.state, restore, { immediate: true })
      },
    },
  })
}
