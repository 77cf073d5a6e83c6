import { md5 as hash } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

/** Lower-case hexadecimal MD5 of a text: the form in which the back-ends know passwords. */
export const md5 = (text: string): string => bytesToHex(hash(utf8ToBytes(text)))
