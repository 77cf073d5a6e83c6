/* Encryption and rules for passwords. A module of its own, which loads while the user types. */
import { util } from '@/common/script/util'

export { sealed } from '@/common/script/digest'
export { passwordHash } from '@/common/script/passwordHash'
export const tooSimple = util.checkPassword
