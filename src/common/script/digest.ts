import { md5 as hash } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

import { util } from './util'

/** Returns the MD5 hash of a text as lower-case hexadecimal digits. */
export const md5 = (text: string): string => bytesToHex(hash(utf8ToBytes(text)))

/** Returns a password as the back-ends expect it: without spaces at its ends, hashed, then encrypted. */
export const encryptPassword = (password: string): string => util.encrypt(md5(password.trim()))
