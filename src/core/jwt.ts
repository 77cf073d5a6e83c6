function fromBase64url(text: string): string {
  const plain = text.replaceAll('-', '+').replaceAll('_', '/')
  if (plain.length % 4 === 1) throw new Error('base64 string is not of the correct length')
  const characters = atob(plain.padEnd(Math.ceil(plain.length / 4) * 4, '='))
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(characters, (c) => c.charCodeAt(0)))
  } catch {
    return characters
  }
}

/** The payload of a token, or its header. Throws on anything that is no token. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each server puts its own fields in
export function jwtDecode(token: string, options?: { header?: boolean }): Record<string, any> {
  const segment = token.split('.')[options?.header === true ? 0 : 1]
  if (segment === undefined) throw new Error('token has no such segment')
  return JSON.parse(fromBase64url(segment))
}
