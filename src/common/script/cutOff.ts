/* Whoever has left a page before its answer came, or has to sign in first, hears of it all the same. */
import { watch } from 'vue'
import { messages } from '@/platform/messages'
import { openPages } from '@/platform/pages'
import { storage } from '@/platform/storage'
import { isOutside } from './outside'
import { session } from './session'

/** Known from the sign-in on: the hazard side may tell its own id when a page is already open. */
export const account = () => String(storage.get('user_id') || session.userId())

/** The server has ended the session. The open pages lie beneath the sign-in, which closes them. */
export const isCutOff = () => session.mode === 'online' && !session.isOpen()

/** A sign-in lies over the open pages, and closes them. */
export const isCovered = () => openPages().some(({ route }) => isOutside(route))
export const afterSignIn = (): Promise<void> =>
  new Promise((over) => {
    const stop = watch(isCovered, (covers) => {
      if (covers) return
      stop()
      over()
    })
  })

/**
 * A save goes on after its page was left. How it ended is told to its person wherever he is by then, and to nobody who
 * has signed in since. `insists`: it stands there until he has read it. false: nothing was said.
 */
export function tellsAnywhere(): (text: string, insists?: boolean) => Promise<boolean> {
  const who = account()
  return async (text, insists) => {
    if (isCutOff()) await afterSignIn()
    if (session.mode === 'out' || account() !== who) return false
    if (insists) await messages.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    else messages.toast(text, { ms: 4000 })
    return true
  }
}

/** What was done by one tap has no draft that would remind of it. */
export const tellCutOff = () => tellsAnywhere()('登录已失效，刚才的操作可能没有完成，请查看后重新操作。', true)

/** Told to the lists when a page is left whose save got no answer: what it sent may be there. */
export const PERHAPS_SAVED = 'perhapsSaved'
