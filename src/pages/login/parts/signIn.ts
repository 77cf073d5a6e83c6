import { ref, watch, type Ref } from 'vue'
import { NO_ANSWER } from '@/common/script/submit'
import { versionManager } from '@/common/script/version-manager'
import { painted } from '@/core/painted'
import { usePage } from '@/platform/pages'
import { secret } from '@/platform/secret'
import { isStoreFull, storage, STORE_FULL } from '@/platform/storage'

/** The remembered form. Its password lies in the credential store. */
export interface Remembered {
  userName?: string
  phone?: string
  flagSelect?: boolean
}

export const remembered = (): Remembered => storage.get<Remembered>('userflag') || {}

/** `of`: the account that the password belongs to. */
export async function remember(form: Remembered, password?: string, of = form.userName): Promise<void> {
  storage.set('userflag', form)
  if (password === undefined) return
  // A store that refuses must not keep anybody out.
  await (form.flagSelect ? secret.keep(password, of) : secret.remove()).catch(() => undefined)
}

/** Fills in the remembered password and whose it is; for another account it goes again. */
export async function fillIn(account: Ref<string>, password: Ref<string>): Promise<void> {
  const { flagSelect, userName, phone } = remembered()
  // Somebody has signed in by SMS since.
  if (!flagSelect || phone) return
  const [text, of = userName] = await Promise.all([secret.read(), secret.owner()])
  if (!text || !of) return
  account.value ||= of
  const isHis = () => account.value.trim() === of
  if (!isHis() || password.value) return
  password.value = text
  watch(account, () => {
    if (!isHis() && password.value === text) password.value = ''
  })
}

/** What both sign-in pages do as they open, and what they say and open later. */
export function useSignInPage() {
  const page = usePage()
  const low = (text: string) => page.toast(text, { at: 'bottom', ms: 2000 })
  const middle = (text: string) => page.toast(text, { at: 'centre', ms: 2000 })
  /** The last call got no answer: the form names the network and offers to go on without it. */
  const unanswered = ref(false)
  page.expose({ FaceMessage: middle })
  void painted().then(() => versionManager.updateVersion({ fail: ({ message }) => low(message ?? '') }))
  return {
    low,
    middle,
    unanswered,
    /** Runs a sign-in under its indicator, which goes on every outcome. */
    async signingIn<T>(attempt: () => Promise<T>): Promise<T | undefined> {
      const done = page.loading('正在登录...')
      unanswered.value = false
      try {
        return await attempt()
      } catch (error) {
        if (!isStoreFull(error)) throw error
        low(STORE_FULL)
        return undefined
      } finally {
        done()
      }
    },
    /** Asks for the camera before a page that needs it; a refusal is told. */
    async withCamera(open: () => void): Promise<void> {
      const { device } = (await import('@/platform/device').catch(() => undefined)) ?? {}
      if (!device) return low(NO_ANSWER)
      if ((await device.allow('camera')) === 'granted') open()
      else low('请先授权相机权限！')
    },
    toRegister: () => page.push('pages/register/register'),
    toForgotten: () => page.push('pages/login/common/Forget'),
  }
}

/** A fresh position for later check-ins. It asks nobody: a refusal here would block them. */
export async function warmPosition(): Promise<void> {
  const permission = await navigator.permissions?.query({ name: 'geolocation' }).catch(() => undefined)
  if (permission?.state !== 'granted') return
  const { device } = await import('@/platform/device')
  await device.locate({ datum: 'wgs84', address: true })
}
