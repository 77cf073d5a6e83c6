import { versionManager } from '@/common/script/version-manager'
import { messages } from '@/platform/messages'
import { pages, usePage } from '@/platform/pages'
import { secret } from '@/platform/secret'
import { storage } from '@/platform/storage'

/** The remembered form. Its password lies in the credential store. */
export interface Remembered {
  userName?: string
  phone?: string
  flagSelect?: boolean
}

export const low = (text: string) => messages.toast(text, { at: 'bottom', ms: 2000 })
export const middle = (text: string) => messages.toast(text, { at: 'centre', ms: 2000 })

export const remembered = (): Remembered => storage.get<Remembered>('userflag') || {}

export async function remember(form: Remembered, password?: string): Promise<void> {
  storage.set('userflag', form)
  if (password === undefined) return
  // A store that refuses must not keep anybody out.
  await (form.flagSelect ? secret.keep(password) : secret.remove()).catch(() => undefined)
}

/** What both sign-in pages do as they open. */
export function useSignInPage(): void {
  usePage().expose({ FaceMessage: middle })
  void versionManager.updateVersion({ fail: ({ message }) => low(message ?? '') })
}

/** Runs a sign-in under its indicator, which goes on every outcome. */
export async function signingIn<T>(attempt: () => Promise<T>): Promise<T | undefined> {
  const done = messages.loading('正在登录...')
  try {
    return await attempt()
  } catch (error) {
    if (!(error instanceof DOMException && error.name === 'QuotaExceededError')) throw error
    low('手机存储空间不足，请清理后重试')
    return undefined
  } finally {
    done()
  }
}

/** A fresh position for later check-ins. It asks nobody: a refusal here would block them. */
export async function warmPosition(): Promise<void> {
  const permission = await navigator.permissions?.query({ name: 'geolocation' }).catch(() => undefined)
  if (permission?.state !== 'granted') return
  const { device } = await import('@/platform/device')
  await device.locate({ datum: 'wgs84', address: true })
}

/** Asks for the camera before a page that needs it; a refusal is told. */
export async function withCamera(open: () => void): Promise<void> {
  const { device } = await import('@/platform/device')
  if ((await device.allow('camera')) === 'granted') open()
  else low('请先授权相机权限！')
}

export const toRegister = () => pages.push('/pages/register/register')
export const toForgotten = () => pages.push('/pages/login/common/Forget')
