/* Encryption and rules for passwords. This is a separate module, so that it can be loaded while the user types. */
import { util } from '@/common/script/util'

export { encryptPassword } from '@/common/script/digest'
export { hashPassword } from '@/common/script/passwordHash'
export const isTooSimple = util.checkPassword
