import { type Ref, ref } from 'vue'
import { messages } from '@/platform/messages'

/** What a person is told when a call got no answer: nothing is known about it, so nothing else is said. */
export const NO_ANSWER = '网络异常，请稍后重试'

/** One action runs once: a second tap while it runs only says so. Free again on every outcome. */
export function useSubmit(): {
  busy: Readonly<Ref<boolean>>
  /** undefined when an earlier one is still running. */
  submit<T>(action: () => Promise<T> | T): Promise<T | undefined>
} {
  const busy = ref(false)
  return {
    busy,
    async submit(action) {
      if (busy.value) {
        messages.toast('数据已提交，请勿频繁操作')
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
