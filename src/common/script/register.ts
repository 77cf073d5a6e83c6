import { trainingCall } from '@/common/training/trainingCall'

/** What the identity and face checks found. */
export interface IdentityCheck {
  success: boolean
  errorMessage?: string
  msg?: string
}

/** Account services that need no signed-in user. */
export class register {
  static getSMSCode = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/SMSCode')
  static updatePassword = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updatePassword')
  static updateIdentityPassword = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updateIdentityPassword')
  /** true: no account has this number. */
  static CheckPhone = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckPhone')
  static CheckName = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckName')
  static CheckIdentityNumber = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckIdentityNumber')
  static verification = trainingCall<IdentityCheck>('POST', '/api/tbl/identityAuth/identityAuth')
  static temuserinfoSave = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/save')
  static faceLoginTimeUpdate = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/faceLoginTimeUpdate')
  static faceAuth = trainingCall<IdentityCheck>('POST', '/api/tbl/identityAuth/faceAuth')
}
