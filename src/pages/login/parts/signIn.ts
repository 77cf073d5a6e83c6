import { ref, watch, type Ref } from 'vue'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { versionManager } from '@/common/script/version-manager'
import { waitForPaint } from '@/core/waitForPaint'
import { usePage } from '@/platform/pages'
import { secret } from '@/platform/secret'
import { isStorageFull, storage, STORAGE_FULL_MESSAGE } from '@/platform/storage'

/** The input of the sign-in form that the phone remembers. The password is in the credential store. */
export interface RememberedInput {
  userName?: string
  phone?: string
  flagSelect?: boolean
}

export const readRememberedInput = (): RememberedInput => storage.get<RememberedInput>('userflag') || {}

export const rememberInput = (input: RememberedInput): void => storage.set('userflag', input)
/**
 * Stores the password of this account on the phone. If the user does not want this (`isWanted`), deletes the stored
 * password instead, whatever account it belongs to.
 */
export async function rememberPassword(isWanted: boolean, account: string, password: string): Promise<void> {
  // Ignore errors: a failing credential store must not prevent the sign-in.
  await (isWanted ? secret.keep(password, account) : secret.remove()).catch(() => undefined)
}

/** Fills in the remembered account and password. Clears the password when the user enters another account. */
export async function fillInRememberedSignIn(account: Ref<string>, password: Ref<string>): Promise<void> {
  const { flagSelect, userName, phone } = readRememberedInput()
  // `phone` is set: the last sign-in was by SMS code, so the password may belong to another user.
  if (!flagSelect || phone) return
  const [text, of = userName] = await Promise.all([secret.read(), secret.owner()])
  if (!text || !of) return
  account.value ||= of
  const isOwner = () => account.value.trim() === of
  if (!isOwner() || password.value) return
  password.value = text
  watch(account, () => {
    if (!isOwner() && password.value === text) password.value = ''
  })
}

/** Functions that both sign-in pages use: the version check, messages, and links to other pages. */
export function useSignInPage() {
  const page = usePage()
  const toastAtBottom = (text: string) => page.toast(text, { at: 'bottom', ms: 2000 })
  const toastAtCentre = (text: string) => page.toast(text, { at: 'centre', ms: 2000 })
  /** Whether the last request of the sign-in page got no response: the form then offers an offline sign-in. */
  const unanswered = ref(false)
  page.expose({ FaceMessage: toastAtCentre })
  void waitForPaint().then(() => versionManager.updateVersion({ fail: ({ message }) => toastAtBottom(message ?? '') }))
  return {
    toastAtBottom,
    toastAtCentre,
    unanswered,
    /** Runs a sign-in with a loading indicator. If the storage of the phone is full, shows a message. */
    async runSignIn<T>(attempt: () => Promise<T>): Promise<T | undefined> {
      const done = page.loading('正在登录...')
      unanswered.value = false
      try {
        return await attempt()
      } catch (error) {
        if (!isStorageFull(error)) throw error
        toastAtBottom(STORAGE_FULL_MESSAGE)
        return undefined
      } finally {
        done()
      }
    },
    /**
     * Asks for permission to use the camera. Then runs `open`, which opens a page that needs the camera, or shows a
     * message if the user has refused.
     */
    async withCamera(open: () => void): Promise<void> {
      const { device } = (await import('@/platform/device').catch(() => undefined)) ?? {}
      if (!device) return toastAtBottom(NETWORK_ERROR_MESSAGE)
      if ((await device.requestPermission('camera')) === 'granted') open()
      else toastAtBottom('请先授权相机权限！')
    },
    toRegister: () => page.push('pages/register/register'),
    toPasswordReset: () => page.push('pages/login/common/Forget'),
  }
}

/**
 * Locates the phone early, for later check-ins. This page does not ask for the permission: if the user refused it here,
 * the check-ins would not work either.
 */
export async function locateForCheckIns(): Promise<void> {
  const permission = await navigator.permissions?.query({ name: 'geolocation' }).catch(() => undefined)
  if (permission?.state !== 'granted') return
  const { device } = await import('@/platform/device')
  await device.locate({ datum: 'wgs84', address: true })
}
