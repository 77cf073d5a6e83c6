import { type Ref, ref } from 'vue'
import { usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'
import { isCutOff, tellCutOff } from './leaving'

/** What a person is told when a call got no answer: nothing is known about it, so nothing else is said. */
export const NO_ANSWER = '网络异常，请稍后重试'

export const STORE_FULL = '手机存储空间不足，请清理后重试'

/** Says so on the page that asked. A lost session puts the sign-in on top, which closes that page. */
export function tellNoAnswer(page: Page): void {
  if (isCutOff()) return void tellCutOff()
  page.toast(NO_ANSWER)
}

/** One action runs once: a second tap while it runs only says so. Free again on every outcome. */
export function useSubmit(): {
  busy: Readonly<Ref<boolean>>
  /** undefined when an earlier one is still running. */
  submit<T>(action: () => Promise<T> | T): Promise<T | undefined>
} {
  const page = usePage()
  const busy = ref(false)
  return {
    busy,
    async submit(action) {
      if (busy.value) {
        page.toast('数据已提交，请勿频繁操作')
        return undefined
      }
      busy.value = true
      try {
        return await action()
      } finally {
        busy.value = false
      }
    },
  }
}
