import { trainingCall } from '@/common/training/trainingCall'

/**
 * Result of an identity check. `verification` checks whether a name belongs to an identity number. `faceAuth` checks
 * whether a picture shows the person with this name and number.
 */
export interface IdentityCheck {
  success: boolean
  errorMessage?: string
  msg?: string
}

/** Account calls that work without a sign-in. */
export class register {
  static getSMSCode = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/SMSCode')
  static updatePassword = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updatePassword')
  static updateIdentityPassword = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/updateIdentityPassword')
  /** `data` in the response is `true` if no account has this phone number yet. */
  static CheckPhone = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckPhone')
  static CheckName = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckName')
  static CheckIdentityNumber = trainingCall<boolean>('GET', '/tbl_temuserinfo/temuserinfo/CheckIdentityNumber')
  static verification = trainingCall<IdentityCheck>('POST', '/api/tbl/identityAuth/identityAuth')
  static temuserinfoSave = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/save')
  static faceLoginTimeUpdate = trainingCall<boolean>('POST', '/tbl_temuserinfo/temuserinfo/faceLoginTimeUpdate')
  static faceAuth = trainingCall<IdentityCheck>('POST', '/api/tbl/identityAuth/faceAuth')
}
