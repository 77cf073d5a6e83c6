import { md5 as hash } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

import { util } from './util'

/** Lower-case hexadecimal MD5 of a text. The back-ends expect passwords in this form. */
export const md5 = (text: string): string => bytesToHex(hash(utf8ToBytes(text)))

/** Returns a password in the form that the back-ends expect. Spaces before and after the password are ignored. */
export const encryptPassword = (password: string): string => util.encrypt(md5(password.trim()))
