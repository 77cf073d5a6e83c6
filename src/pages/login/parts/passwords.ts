/* Ciphers and rules for passwords: fetched while somebody types one. */
import { util } from '@/common/script/util'

export { sealed } from '@/common/script/digest'
export { passwordHash } from '@/common/script/passwordHash'
export const tooSimple = util.checkPassword
