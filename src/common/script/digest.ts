import { md5 as hash } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

import { util } from './util'

/** Lower-case hexadecimal MD5 of a text: the form in which the back-ends know passwords. */
export const md5 = (text: string): string => bytesToHex(hash(utf8ToBytes(text)))

/** A password as it goes to the back-ends. Blanks around it do not count, wherever it is typed. */
export const sealed = (password: string): string => util.encrypt(md5(password.trim()))
