/* Signs users in by calling the server as the app does. Tests use this code, and so does the tool that checks a
   deployment. */
import { createCipheriv } from 'node:crypto'
import { digestOf } from './passwords'
import { settings } from './settings'

export function encrypt(text: string): string {
  const aes = createCipheriv('aes-128-cbc', settings.cipherKey, settings.cipherKey)
  return aes.update(text, 'utf8', 'base64') + aes.final('base64')
}

export const clientHeader = { authorization: settings.gdToken }

// eslint-disable-next-line @typescript-eslint/no-explicit-any
async function call(url: string, init?: RequestInit): Promise<any> {
  return (await fetch(url, init)).json()
}

/** Requests a session token. Returns the response of the server, which holds the token or the reason of a refusal. */
export async function requestToken(
  origin: string,
  username: string,
  password: string,
  { roleId = settings.XYD, captcha = '1234' } = {},
) {
  const { key } = await call(`${origin}/blade-auth/oauth/captcha`, { headers: clientHeader })
  const query = new URLSearchParams({
    tenantId: '000000',
    username,
    password: encrypt(digestOf(password)),
    grant_type: 'captcha',
    scope: 'all',
    type: 'account',
    smsCode: '',
    roleId,
  })
  return call(`${origin}/blade-auth/oauth/token?${query}`, {
    method: 'POST',
    body: '{}',
    headers: { ...clientHeader, 'content-type': 'application/json', 'captcha-key': key, 'captcha-code': captcha },
  })
}

/** Signs a user in. Returns everything that the app stores after a sign-in, by storage key. */
export async function openSession(origin: string, username: string, password: string, roleId?: string) {
  const reply = await requestToken(origin, username, password, { roleId })
  if (!reply.access_token) throw new Error(`sign-in of ${username} refused: ${reply.error_description}`)
  const session: Record<string, unknown> = { ...reply, userInfo: { ...reply }, isOnline: 1 }

  const { Success, Result: token } = await call(`${origin}/api/SSOAuth/MD5Helper/${reply.access_token}`)
  if (!Success) return session
  const headers = { authorization: token as string }
  const { Result: user } = await call(`${origin}/api/UserApi/GetLoginUserInfo`, { headers })
  const { Result: areas } = await call(`${origin}/api/AdministrativeApi/GetAreasByAreaCodes`, {
    method: 'POST',
    body: JSON.stringify([user.F_XZQHCODE]),
    headers: { ...headers, 'content-type': 'application/json' },
  })
  session.userInfo = {
    ...reply,
    userId: user.userId,
    userName: username,
    RealName: user.realName,
    token,
    role: 'user',
    xzqhcode: user.F_XZQHCODE,
    xzqhname: areas?.[0]?.F_AreaName ?? '',
    phone: user.telephone,
    OrganizeId: user.F_OrganizeId,
    wkt: user.wkt,
    areaExtend: user.areaExtend,
  }
  session.dataItem = await call(`${origin}/api/DataItemApi/GetBusinessDataItemDic?businessCode=`, { headers })
  return session
}
