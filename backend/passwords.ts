/* Passwords in the stand-in. The client sends an encrypted digest of the password, and the server stores a salted hash
   of that digest. */
import { createDecipheriv, createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { settings } from './settings'

const hash = (digest: string, salt: string) => scryptSync(digest, salt, 32, { N: 2048 }).toString('hex')

/** Decrypts a text from the client; '' if it can't be decrypted. */
export function decrypt(text: string): string {
  try {
    const aes = createDecipheriv('aes-128-cbc', settings.cipherKey, settings.cipherKey)
    return Buffer.concat([aes.update(text, 'base64'), aes.final()]).toString('utf8')
  } catch {
    return ''
  }
}

export const digestOf = (password: string) => createHash('md5').update(password).digest('hex')

export function hashDigest(digest: string): string {
  const salt = randomBytes(12).toString('hex')
  return `${salt}$${hash(digest, salt)}`
}

export function matchesHash(digest: string, stored: string): boolean {
  const [salt = '', expected = ''] = stored.split('$')
  return /^[0-9a-f]{32}$/.test(digest) && timingSafeEqual(Buffer.from(hash(digest, salt)), Buffer.from(expected))
}
