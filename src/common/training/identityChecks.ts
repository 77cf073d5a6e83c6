/*
 * Validates personal data and new passwords. Each function returns a message for the user; `undefined`: the data is
 * valid.
 */
import { register } from '@/common/script/register'
import { session } from '@/common/script/session'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { util } from '@/common/script/util'

/** Asks the server whether a picture shows this person. `picture`: a data URL. */
export async function findFaceError(picture: string, fullName: string, idCard: string): Promise<string | undefined> {
  const reply = await register.faceAuth(session.trainingCredentials(), { imgBase64: picture, fullName, idCard })
  if (reply?.success && reply.data?.success) return undefined
  return reply?.data?.errorMessage || reply?.data?.msg || reply?.msg || NETWORK_ERROR_MESSAGE
}

/** Asks the server whether the name and the identity number belong to the same person. */
export async function findIdentityMismatch(fullName: string, idCard: string): Promise<string | undefined> {
  const reply = await register.verification(session.trainingCredentials(), { idCard, fullName })
  if (!reply?.success) return reply?.msg || NETWORK_ERROR_MESSAGE
  return reply.data?.success ? undefined : '姓名和身份证号不匹配'
}

export const WEAK_PASSWORD_MESSAGE = '密码长度大于8并且至少包含一个数字、字母、特殊字符!'
export const DIFFERENT_PASSWORDS_MESSAGE = '两次输入密码不一致'

/** Validates a new password, which the user typed twice. Ignores spaces at the start and the end. */
export function findPasswordError(password: string, again: string): string | undefined {
  if (util.checkPassword(password.trim())) return WEAK_PASSWORD_MESSAGE
  return password.trim() === again.trim() ? undefined : DIFFERENT_PASSWORDS_MESSAGE
}
