import { messages, visibleToast } from '@/platform/messages'
import type { Messages } from '@/platform/types'

/**
 * Shows a message of background work, but only when the visible message has disappeared. Otherwise the user could not
 * read, for example, that a record is saved.
 */
export const toastWhenFree: Messages['toast'] = (text, options) =>
  visibleToast.value ? void setTimeout(toastWhenFree, 500, text, options) : messages.toast(text, options)
