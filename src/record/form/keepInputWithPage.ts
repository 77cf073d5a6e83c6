/* Keeps the input of forms that hand their record to the next page. They have no draft: the input is restored with
   the page. */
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
        return Object.fromEntries(Object.entries(form.changed()).filter(([field]) => !secret.includes(field)))
      },
      // The record may load before or after this. In both cases the input has to replace what was loaded.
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
