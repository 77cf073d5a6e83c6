/* Hashes passwords for an offline sign-in, because the phone must not store the password itself. */

const ROUNDS = 600_000

const base64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
const fromBase64 = (text: string) => Uint8Array.from(atob(text), (c) => c.charCodeAt(0))

async function hash(password: string, salt: Uint8Array<ArrayBuffer>, rounds: number): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits'])
  const bits = await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations: rounds }, key, 256)
  return base64(new Uint8Array(bits))
}

/** Returns the hash with the values that a later comparison needs, as "rounds$salt$hash". */
export async function hashPassword(password: string, rounds = ROUNDS): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  return [rounds, base64(salt), await hash(password, salt, rounds)].join('$')
}

export async function passwordMatches(password: string, storedHash: unknown): Promise<boolean> {
  const [rounds, salt, result] = String(storedHash ?? '').split('$')
  if (!result) return false
  return (await hash(password, fromBase64(salt), Number(rounds))) === result
}
