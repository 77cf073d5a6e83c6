import { type Ref, ref } from 'vue'
import { usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'
import { isCutOff, tellCutOff } from './cutOff'

/** What a person is told when a call got no answer: nothing is known about it, so nothing else is said. */
export const NO_ANSWER = '网络异常，请稍后重试'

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
  /** The same for what only looks or fetches: nobody is told that he has submitted it. `doing` is shown meanwhile. */
  open<T>(action: () => Promise<T>, doing?: string): Promise<T | undefined>
} {
  const page = usePage()
  const busy = ref(false)
  /** What a second tap is told of the action that runs. */
  let told = ''
  async function once<T>(action: () => Promise<T> | T, tells: string): Promise<T | undefined> {
    if (busy.value) {
      page.toast(told)
      return undefined
    }
    busy.value = true
    told = tells
    try {
      return await action()
    } finally {
      busy.value = false
    }
  }
  return {
    busy,
    submit: (action) => once(action, '数据已提交，请勿频繁操作'),
    open: (action, doing = '正在打开') => once(() => action().finally(page.loading(`${doing}...`)), `${doing}，请稍候`),
  }
}
