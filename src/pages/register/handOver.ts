/* What the registration form leaves for the face check that ends it. */
import { storage } from '@/platform/storage'
import type { Row } from '@/platform/types'

const KEYS = ['registerData', 'idCard', 'fullName']

/** `registerData` is sent as it is. */
export interface Registration {
  registerData: { smsCode: string; temuserinfo: Row }
  idCard: string
  fullName: string
}

export function keepRegistration(registration: Registration): void {
  for (const [key, value] of Object.entries(registration)) storage.set(key, value)
}
export function keptRegistration(): Registration | undefined {
  const [registerData, idCard, fullName] = KEYS.map((key) => storage.get(key))
  return registerData ? { registerData, idCard, fullName } : undefined
}
/** Identity data and password digest do not stay on the phone. */
export const dropRegistration = () => KEYS.forEach((key) => storage.remove(key))
