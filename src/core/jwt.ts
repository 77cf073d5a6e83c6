function fromBase64url(text: string): string {
  const base64 = text.replaceAll('-', '+').replaceAll('_', '/')
  if (base64.length % 4 === 1) throw new Error('base64 string is not of the correct length')
  const binary = atob(base64.padEnd(Math.ceil(base64.length / 4) * 4, '='))
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(binary, (c) => c.charCodeAt(0)))
  } catch {
    return binary
  }
}

/** Returns the payload of a token, or its header. Throws if the token is invalid. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each server puts its own fields in
export function jwtDecode(token: string, options?: { header?: boolean }): Record<string, any> {
  const segment = token.split('.')[options?.header === true ? 0 : 1]
  if (segment === undefined) throw new Error('token has no such segment')
  return JSON.parse(fromBase64url(segment))
}
