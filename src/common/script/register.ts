import type { ApiResult, Credentials } from '@/common/types'
import type { Row } from '@/platform/types'
import { body, endpoint } from './request'

/** Account services that need no signed-in user; all take the caller's credentials and answer with the body. */
function call<T>(method: 'GET' | 'POST', path: string) {
  return endpoint<[as: Credentials, data: Row], ApiResult<T> | undefined>({
    method,
    path,
    data: (_, data) => data,
    as: (as) => as,
    reply: body,
  })
}

/** What the identity and face checks found. */
export interface IdentityCheck {
  success: boolean
  errorMessage?: string
  msg?: string
}

export class register {
  static getSMSCode = call<boolean>('GET', '/tbl_temuserinfo/temuserinfo/SMSCode')
  static updatePassword = call<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updatePassword')
  static updateIdentityPassword = call<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updateIdentityPassword')
  /** true: no account has this number. */
  static CheckPhone = call<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckPhone')
  static CheckName = call<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckName')
  static CheckIdentityNumber = call<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckIdentityNumber')
  static verification = call<IdentityCheck>('POST', '/api/tbl/identityAuth/identityAuth')
  static temuserinfoSave = call<boolean>('POST', '/tbl_temuserinfo/temuserinfo/save')
  static faceLoginTimeUpdate = call<boolean>('POST', '/tbl_temuserinfo/temuserinfo/faceLoginTimeUpdate')
  static faceAuth = call<IdentityCheck>('POST', '/api/tbl/identityAuth/faceAuth')
}
