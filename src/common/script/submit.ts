import { type Ref, ref } from 'vue'
import { usePage } from '@/platform/pages'
import type { Page } from '@/platform/types'
import { isSessionExpired, notifySessionExpired } from './sessionExpired'

/**
 * Message for a call that got no response. It doesn't say that the action has failed, because the result is unknown.
 */
export const NETWORK_ERROR_MESSAGE = '网络异常，请稍后重试'

/**
 * Shows `NETWORK_ERROR_MESSAGE` on the page. If the session has expired, the sign-in page would cover this message, so
 * the user gets another message after signing in.
 */
export function showNetworkError(page: Page): void {
  if (isSessionExpired()) return void notifySessionExpired()
  page.toast(NETWORK_ERROR_MESSAGE)
}

/**
 * Returns functions that run one action at a time. If the user taps again while an action runs, they only see a
 * message.
 */
export function useSubmit(): {
  busy: Readonly<Ref<boolean>>
  /**
   * Runs `action` and resolves with its result. If another action is still running, resolves with `undefined`.
   * `secondTapText`: message for a second tap, if `action` first does something else than sending data.
   */
  submit<T>(action: () => Promise<T> | T, secondTapText?: string): Promise<T | undefined>
  /**
   * Like `submit`, but for actions that only read data. `doing`: text of the loading indicator and of the message for a
   * second tap.
   */
  open<T>(action: () => Promise<T>, doing?: string): Promise<T | undefined>
} {
  const page = usePage()
  const busy = ref(false)
  /** Message for a second tap while the current action runs. */
  let busyText = ''
  async function once<T>(action: () => Promise<T> | T, text: string): Promise<T | undefined> {
    if (busy.value) {
      page.toast(busyText)
      return undefined
    }
    busy.value = true
    busyText = text
    try {
      return await action()
    } finally {
      busy.value = false
    }
  }
  return {
    busy,
    submit: (action, secondTapText = '数据已提交，请勿频繁操作') => once(action, secondTapText),
    open: (action, doing = '正在打开') => once(() => action().finally(page.loading(`${doing}...`)), `${doing}，请稍候`),
  }
}
