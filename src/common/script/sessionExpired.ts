/* Detects an expired session, and tells users how a save ended after they have left its page. */
import { watch } from 'vue'
import { messages } from '@/platform/messages'
import { openPages } from '@/platform/pages'
import { storage } from '@/platform/storage'
import { isPublicRoute } from './publicRoutes'
import { session } from './session'

/**
 * Id of the signed-in user. Read from the sign-in reply first: the hazard side may add its own id only after a page has
 * opened.
 */
export const signedInUserId = () => String(storage.get('user_id') || session.userId())

/**
 * Whether the server has ended the session. The sign-in page lies over the open pages then, and signing in closes them.
 */
export const isSessionExpired = () => session.mode === 'online' && !session.isOpen()

/** Whether a sign-in or registration page is open. Signing in closes the pages below it. */
export const isSignInOpen = () => openPages().some(({ route }) => isPublicRoute(route))
/** Resolves when no sign-in or registration page is open any more. */
export const afterSignIn = (): Promise<void> =>
  new Promise((resolve) => {
    const stop = watch(isSignInOpen, (isOpen) => {
      if (isOpen) return
      stop()
      resolve()
    })
  })

/**
 * Returns a function that tells the current user how a save ended, on whatever page they are by then. It shows nothing
 * after another user has signed in, and resolves with `false` then. `insists`: a dialog that stays until the user
 * closes it.
 */
export function createNotifier(): (text: string, insists?: boolean) => Promise<boolean> {
  const userId = signedInUserId()
  return async (text, insists) => {
    if (isSessionExpired()) await afterSignIn()
    if (session.mode === 'out' || signedInUserId() !== userId) return false
    if (insists) await messages.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    else messages.toast(text, { ms: 4000 })
    return true
  }
}

/** For a single tap whose session expired: it has no draft that would remind the user to repeat it. */
export const notifySessionExpired = () =>
  createNotifier()('登录已失效，刚才的操作可能没有完成，请查看后重新操作。', true)

/** Bus event: a page was left whose save got no response. Lists reload, because the record may have been saved. */
export const SAVE_UNCONFIRMED = 'perhapsSaved'
