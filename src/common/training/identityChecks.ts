/* What stands against a person's data, in words for the person; nothing when all is well. */
import { register } from '@/common/script/register'
import { session } from '@/common/script/session'
import { NO_ANSWER } from '@/common/script/submit'
import { util } from '@/common/script/util'

/** Whether the picture, a data address, shows that person. */
export async function faceObjection(picture: string, fullName: string, idCard: string): Promise<string | undefined> {
  const reply = await register.faceAuth(session.training(), { imgBase64: picture, fullName, idCard })
  if (reply?.success && reply.data?.success) return undefined
  return reply?.data?.errorMessage || reply?.data?.msg || reply?.msg || NO_ANSWER
}

/** Whether name and number belong together. */
export async function identityObjection(fullName: string, idCard: string): Promise<string | undefined> {
  const reply = await register.verification(session.training(), { idCard, fullName })
  if (!reply?.success) return reply?.msg || NO_ANSWER
  return reply.data?.success ? undefined : '姓名和身份证号不匹配'
}

/** A new password, typed twice; blanks around it are not part of it. */
export function passwordObjection(password: string, again: string): string | undefined {
  if (util.checkPassword(password.trim())) return '密码长度大于8并且至少包含一个数字、字母、特殊字符!'
  return password.trim() === again.trim() ? undefined : '两次输入密码不一致'
}
