/* Detects an expired session, and tells users the result of a save after they have left the page. */
import { watch } from 'vue'
import { messages } from '@/platform/messages'
import { getOpenPages } from '@/platform/pages'
import { storage } from '@/platform/storage'
import { isPublicRoute } from './publicRoutes'
import { session } from './session'

/**
 * Id of the signed-in user. The stored `user_id` comes first, because the hazard side may add its own id later, and the
 * result must stay the same while a page is open.
 */
export const signedInUserId = () => String(storage.get('user_id') || session.userId())

/**
 * Whether the server has ended the session. The sign-in page then covers the open pages, and signing in closes them.
 */
export const isSessionExpired = () => session.mode === 'online' && !session.isOpen()

/**
 * Whether a sign-in or registration page is open. Signing in closes the pages below this page, unless their session is
 * still valid.
 */
export const isSignInOpen = () => getOpenPages().some(({ route }) => isPublicRoute(route))
/** Resolves when no sign-in or registration page is open any more. */
export const waitUntilSignInCloses = (): Promise<void> =>
  new Promise((resolve) => {
    const stop = watch(isSignInOpen, (isOpen) => {
      if (isOpen) return
      stop()
      resolve()
    })
  })

/**
 * Returns a function that shows the current user the result of a save, on the page that is open by then. If the session
 * has expired, the function waits for the next sign-in. If this user is not signed in by then, it shows nothing and
 * resolves with `false`. `insists`: shows a dialog that stays until the user closes it.
 */
export function createUserNotifier(): (text: string, insists?: boolean) => Promise<boolean> {
  const userId = signedInUserId()
  return async (text, insists) => {
    if (isSessionExpired()) await waitUntilSignInCloses()
    if (session.mode === 'out' || signedInUserId() !== userId) return false
    if (insists) await messages.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    else messages.toast(text, { ms: 4000 })
    return true
  }
}

/**
 * Tells the user that their last action may have failed, because the session had expired. Use this for single taps: a
 * tap has no draft from which the user could see that it must be repeated.
 */
export const notifySessionExpired = () =>
  createUserNotifier()('登录已失效，刚才的操作可能没有完成，请查看后重新操作。', true)

/**
 * Bus event: the user has left a form whose save got no response, or whose save has ended since. Lists reload, because
 * the record may have been saved.
 */
export const LEFT_UNCONFIRMED_FORM_EVENT = 'perhapsSaved'
