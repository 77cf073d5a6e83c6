/* What the registration form leaves for the face check that ends it. */
import { forgetRegistration, REGISTRATION } from '@/common/script/halfDone'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'

/** `registerData` is sent as it is. */
export interface Registration {
  registerData: { smsCode: string; temuserinfo: Row }
  idCard: string
  fullName: string
}

export const REGISTERED = '注册成功'

/** Reading it back is for a phone that has closed the app meanwhile. */
let inHand: Registration | undefined

export function keepRegistration(registration: Registration): void {
  inHand = registration
  void kept.set(REGISTRATION, registration)
}
export const keptRegistration = async () => inHand ?? (await kept.get<Registration>(REGISTRATION))
/** Identity data and password digest do not stay on the phone. */
export function dropRegistration(): void {
  inHand = undefined
  void forgetRegistration()
}
