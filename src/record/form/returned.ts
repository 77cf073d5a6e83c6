/* Forms that hand their record to the next page have no draft: what was typed comes back with the page. */
import { nextTick, watch } from 'vue'
import { keepTyped } from '@/common/script/typed'
import type { Row } from '@/platform/types'
import type { Form } from './engine'
import { allRows, type FormTable } from './table'

export function keepReturned(table: FormTable, form: Form): void {
  const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
  keepTyped({
    form: {
      get value() {
        return Object.fromEntries(Object.entries(form.changed()).filter(([field]) => !secret.includes(field)))
      },
      // The server may answer before or after this: what was typed goes over its answer in either case.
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
