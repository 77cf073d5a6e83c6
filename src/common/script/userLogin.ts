/* Calls for signing in and out, on both back-ends, and for the data that a new session needs. */
import type { ApiResult, Credentials, HazardResult } from '@/common/types'
import { storage } from '@/platform/storage'
import type { Row } from '@/platform/types'
import {
  responseBody,
  endpoint,
  toSuccessWithData,
  toSuccessReply,
  type SuccessReply,
  toResultWithMessage,
} from './request'

/**
 * Body of the response to a token request: `access_token`, `token_type`, `tenant_id`, `user_id`, `role_name` ...; or a
 * refusal.
 */
export type TokenReply = Row
export interface Captcha {
  key: string
  /** Value for the `src` of an image. */
  image: string
}
/** User record of the hazard side. `token` is the user's hazard token. */
export interface HazardUser {
  userId: string
  userName: string
  RealName: string
  token: string
  role: string
  xzqhcode: string
  phone: string
  OrganizeId: string
}
/** Dictionary code -> item value -> item name. */
export type Dictionaries = Record<string, Record<string, string>>
/** Outcome of a call: a message for the user, and the response body. */
export type ResultWithMessage<T = Row> = { success: boolean; message: string; data: T | undefined }

const caller = (credentials: Credentials) => credentials
const withToken = (token: string) => ({ token })
const storedToken = () => ({ token: storage.get('userInfo')?.token ?? '' })
const result = (b: Row) => b.Result

export class userLogin {
  /**
   * Signs in with an account name and a password. `password`: the encrypted hash. `captchaCode`: "1" if an SMS code
   * replaces the captcha.
   */
  static loginInner = endpoint<
    [
      username: string,
      password: string,
      tenantId: string,
      captchaCode: string,
      captchaKey: string | undefined,
      clientCredential: string,
      smsCode: string,
      roleId: string,
    ],
    ResultWithMessage<TokenReply>
  >({
    method: 'POST',
    path: '/blade-auth/oauth/token',
    query: (username, password, tenantId, _code, _key, _client, smsCode, roleId) => [
      ['tenantId', tenantId],
      ['username', username],
      ['password', password],
      ['grant_type', 'captcha'],
      ['scope', 'all'],
      ['type', 'account'],
      ['smsCode', smsCode],
      ['roleId', roleId],
    ],
    data: () => ({}),
    credentials: (_username, _password, tenantId, CaptchaCode, key, token) => ({ tenantId, CaptchaCode, key, token }),
    reply: toResultWithMessage({
      ok: (b) => Boolean(b.access_token) && !b.error_code,
      done: '用户登录成功！',
      failed: '登陆失败',
      why: (r) => r.data?.error_description,
    }),
  })

  static captcha = endpoint<[credentials: Credentials], { success: true; data: Captcha } | undefined>({
    method: 'GET',
    path: '/blade-auth/oauth/captcha',
    credentials: caller,
    reply: toSuccessWithData((b) => b),
  })

  /** Reads a server setting. The query of the request contains the key twice. */
  static getParamValue = endpoint<[paramkey: string], { success: true; data: ApiResult<string> } | undefined>({
    method: 'GET',
    path: '/api/home/getParamValue',
    query: (paramkey) => [['paramkey', paramkey]],
    data: (paramkey) => ({ paramkey }),
    credentials: () => ({}),
    reply: toSuccessWithData((b) => b),
  })

  /** Exchanges a value that proves the user's identity for a hazard token. */
  static getTokenMD5 = endpoint<[ignored: unknown, value: string], { success: true; data: string } | undefined>({
    method: 'GET',
    path: (_, value) => `/api/SSOAuth/MD5Helper/${encodeURIComponent(value)}`,
    credentials: () => ({}),
    reply: toSuccessWithData(result),
  })

  static loginout = endpoint<[credentials: Credentials], ResultWithMessage>({
    method: 'GET',
    path: '/blade-auth/oauth/logout',
    credentials: caller,
    reply: toResultWithMessage({ ok: (b) => b.success === true, done: '退出成功!', failed: '退出登录失败!' }),
  })

  static changepwd = endpoint<
    [credentials: Credentials, body: { account: string; newPassword: string; oldPassword: string }],
    ResultWithMessage
  >({
    method: 'POST',
    path: '/tbl_temuserinfo/temuserinfo/updatePassword2',
    data: (_, body) => body,
    credentials: caller,
    reply: toResultWithMessage({
      ok: (b) => b.data === true,
      done: '修改成功!',
      failed: '修改失败!',
      why: (r) => (r.statusCode === 200 ? r.data?.msg : undefined),
    }),
  })

  static getinfo = endpoint<[token: string], { success: true; data: Row } | undefined>({
    method: 'GET',
    path: '/api/UserApi/GetLoginUserInfo',
    credentials: withToken,
    reply: toSuccessWithData(result),
  })

  /** Requests the administrative division with this code. `F_AreaName` in the result is its name. */
  static getXZQHName = endpoint<[code: string, token: string], SuccessReply<Row[]>>({
    method: 'POST',
    path: '/api/AdministrativeApi/GetAreasByAreaCodes',
    data: (code) => [code],
    credentials: (_, token) => ({ token }),
    reply: toSuccessReply(result),
  })

  /** Requests an SMS code for `loginPhone`. The server sends the code to the phone number `phone`. */
  static getCode = endpoint<[credentials: Credentials, query: { phone: string }], ApiResult | undefined>({
    method: 'GET',
    path: '/tbl_temuserinfo/temuserinfo/verifyPhone',
    data: (_, query) => query,
    credentials: caller,
    reply: responseBody,
  })

  /** Requests an SMS code for `loginInner`. The server sends the code to the phone number of the account. */
  static SMSCodeAccount = endpoint<
    [credentials: Credentials, query: { account: string; password: string; roleId: string }],
    ApiResult | undefined
  >({
    method: 'GET',
    path: '/tbl_temuserinfo/temuserinfo/SMSCodeAccount',
    data: (_, query) => query,
    credentials: caller,
    reply: responseBody,
  })

  /**
   * Signs in with an SMS code. The query of the request contains the phone number and the code twice. After a success,
   * the response body is the token reply itself.
   */
  static loginPhone = endpoint<
    [credentials: Credentials, query: { phone: string; inCode: string; roleId: string }],
    TokenReply | undefined
  >({
    method: 'GET',
    path: '/tbl_temuserinfo/temuserinfo/loginPhone',
    query: (_, { phone, inCode }) => [
      ['phone', phone],
      ['inCode', inCode],
    ],
    data: (_, query) => query,
    credentials: caller,
    reply: responseBody,
  })

  /** Requests all dictionaries of the hazard side. */
  static getDataItem = endpoint<[token: string], SuccessReply<HazardResult<Dictionaries>>>({
    method: 'GET',
    path: '/api/DataItemApi/GetBusinessDataItemDic',
    query: () => [['businessCode', '']],
    credentials: withToken,
    reply: toSuccessReply((b) => b),
  })

  /** Requests the menu entries of the hazard applications, each with `F_FullName`. */
  static GetBusinessMenu = endpoint<[], SuccessReply<Row[]>>({
    method: 'GET',
    path: '/api/BusinessMenuApi/GetBusinessMenuFromSSO/GeoDZ',
    credentials: storedToken,
    reply: toSuccessReply(result),
  })

  // ---- calls that no page uses
  static getUserInfo = endpoint<[userName: string, token: string], { success: true; data: HazardUser } | undefined>({
    method: 'GET',
    path: '/api/UserApi/GetLoginUserInfo',
    credentials: (_, token) => ({ token }),
    reply: (r, userName, token) => toSuccessWithData((b) => toHazardUser(b.Result ?? {}, userName, token))(r),
  })

  static GetMenuByUser = endpoint<[ignored?: unknown], SuccessReply<Row[]>>({
    method: 'GET',
    path: '/api/BusinessMenuApi/GetMenuByBusinessCodeAndUserID/DisasterApp',
    credentials: storedToken,
    reply: toSuccessReply(result),
  })
}

/** Converts the hazard side's user record to the fields that pages read. */
export const toHazardUser = (given: Row, userName: string, token: string): HazardUser => ({
  userId: given.userId,
  userName,
  RealName: given.realName,
  token,
  role: 'user',
  xzqhcode: given.F_XZQHCODE,
  phone: given.telephone,
  OrganizeId: given.F_OrganizeId,
})
