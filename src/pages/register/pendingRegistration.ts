/* Passes the input of the registration form to the face check, the last step of a registration. */
import { clearRegistration, REGISTRATION_KEY } from '@/common/script/unfinishedInput'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'

/** A checked registration that waits for the face check. `registerData` is the request body. */
export interface PendingRegistration {
  registerData: { smsCode: string; temuserinfo: Row }
  idCard: string
  fullName: string
}

/** Functions that the registration form offers to the face check. */
export interface RegistrationFormApi {
  /** Reports the success, and opens the sign-in page. */
  registered(account: string): void
  /** Tells the user why the server has refused the registration. */
  showRefusal(reason: string): void
}

export const REGISTERED_MESSAGE = '注册成功'

/** The registration in memory. The copy on the phone is only read if the phone has closed the app meanwhile. */
let current: PendingRegistration | undefined

export function storeRegistration(registration: PendingRegistration): void {
  current = registration
  void kept.set(REGISTRATION_KEY, registration)
}
export const readStoredRegistration = async () => current ?? (await kept.get<PendingRegistration>(REGISTRATION_KEY))
/** Deletes the registration: identity data and encrypted password must not stay on the phone. */
export function deleteRegistration(): void {
  current = undefined
  void clearRegistration()
}
