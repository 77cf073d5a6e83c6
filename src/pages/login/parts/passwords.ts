/* Encryption and rules for passwords. This is a separate module, so that it can be loaded while the user types. */
import { util } from '@/common/script/util'

export { encryptPassword as sealed } from '@/common/script/digest'
export { hashPassword as passwordHash } from '@/common/script/passwordHash'
export const isTooSimple = util.checkPassword
