/*
 * Keeps the sign-in tokens of both sides in memory. A hazard token points to the training token it
 * was made from, not to an account, so looking it up also checks that the training session still
 * exists and hasn't expired. A training session has to be open before a hazard token can be made.
 */
import { randomBytes } from 'node:crypto'
import type { Account, Sessions } from './types'

const hours = 12
const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')

/**
 * Sessions of both sides. A token is valid only if it is stored here. The server doesn't trust the user id inside the
 * token.
 */
export class TokenSessions implements Sessions {
  /**
   * `until` is in seconds, like `exp` in the token, so `byBearer` multiplies it by 1000 before
   * comparing it with Date.now().
   */
  private training = new Map<string, { account: Account; until: number }>()
  private hazard = new Map<string, string>()

  open(account: Account): Record<string, unknown> {
    const until = Math.floor(Date.now() / 1000) + hours * 3600
    const token = [
      part({ alg: 'HS256', typ: 'JWT' }),
      part({ user_id: account.userId, exp: until }),
      randomBytes(32).toString('base64url'),
    ].join('.')
    this.training.set(token, { account, until })
    return {
      access_token: token,
      token_type: 'bearer',
      tenant_id: account.tenantId,
      user_id: account.userId,
      user_name: account.name,
      account: account.account,
      role_name: account.role,
      expires_in: hours * 3600,
    }
  }

  close(bearer: string): void {
    const token = bearer.replace(/^bearer /i, '')
    this.training.delete(token)
    for (const [key, owner] of this.hazard) if (owner === token) this.hazard.delete(key)
  }

  closeAll(account: Account): void {
    // Compares account objects by identity, so a copy with the same user id would match no
    // session.
    for (const [token, session] of [...this.training]) if (session.account === account) this.close(token)
  }

  hazardToken(accessToken: string): string | undefined {
    if (!this.byBearer(accessToken)?.hazard) return undefined
    const token = randomBytes(16).toString('hex')
    // The owner has to be the bare token, because `close` strips 'bearer ' before it compares
    // owners.
    this.hazard.set(token, accessToken)
    return token
  }

  byBearer(bearer: string): Account | undefined {
    const session = this.training.get(bearer.replace(/^bearer /i, ''))
    return session && session.until * 1000 > Date.now() ? session.account : undefined
  }

  byHazardToken(token: string): Account | undefined {
    const owner = this.hazard.get(token)
    return owner === undefined ? undefined : this.byBearer(owner)
  }

  clear(): void {
    this.training.clear()
    this.hazard.clear()
  }
}
