/* Signing in and out, and the data about the user that the app requests after the sign-in. */
import { randomUUID } from 'node:crypto'
import { decrypt, matchesHash } from '../passwords'
import { apiRefusal, apiResult, hazardRefusal, hazardResult, requireApp, requireHazardUser } from '../reply'
import { settings } from '../settings'
import type { Account, Answer, Family } from '../types'

export const acceptedSmsCode = '123456'
const captchaText = '1234'

const refusal = (error_description: string): Answer => ({
  status: 400,
  json: { error_code: '400', error: 'invalid_grant', error_description },
})

export const isExaminer = (a: Account) => a.role === 'pky' || a.role === '考评员'
/** Whether the account may sign in with the role that was chosen on the sign-in page. */
function roleFits(account: Account, roleId: string): boolean {
  if (roleId === settings.KPYD) return isExaminer(account)
  if (roleId === settings.roleId) return Boolean(account.hazard) && !isExaminer(account)
  return !isExaminer(account)
}
const wrongRoleMessage = (account: Account) =>
  isExaminer(account) ? '请选择“考评员账户”登录' : '账户类型不符，请重新选择'

/** The captcha picture: an SVG of the text with a line across it. */
const captchaImage = (text: string) =>
  `data:image/svg+xml;base64,${Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="44" viewBox="0 0 120 44">
<rect width="120" height="44" fill="#eef3fa"/><path d="M4 34C30 4 60 44 116 10" stroke="#9db7dc" fill="none" stroke-width="2"/>
${[...text].map((c, i) => `<text x="${16 + i * 24}" y="32" font-size="28" font-family="sans-serif" font-weight="700" fill="#27507f" transform="rotate(${i % 2 ? 9 : -8} ${20 + i * 24} 26)">${c}</text>`).join('')}</svg>`,
  ).toString('base64')}`

const signIn: Family = (server) => {
  const byName = (name: string) => server.accounts.find((a) => a.account === name || a.phone === name)
  const parameter = (key: string) => server.store.find('parameter', 'key', key)?.value ?? 'false'

  server.seed((store) => {
    store.put('parameter', 'key', { key: 'accountLogin.smsCodeEnable', value: 'false' })
    store.put('parameter', 'key', { key: 'BJYQM', value: 'false' })
  })

  server.on('GET', '/blade-auth/oauth/captcha', (c) => {
    requireApp(c)
    const key = randomUUID()
    const pending = server.store.rows('captcha')
    pending.push({ key })
    pending.splice(0, pending.length - 1000)
    return { json: { key, image: captchaImage(captchaText) } }
  })

  server.on('POST', '/blade-auth/oauth/token', (c) => {
    requireApp(c)
    const bySms = parameter('accountLogin.smsCodeEnable') !== 'false'
    if (bySms) {
      if (c.query('smsCode') !== acceptedSmsCode) return refusal('手机验证码不正确')
    } else {
      // Each captcha is valid for only one sign-in attempt.
      const known = server.store.drop('captcha', 'key', c.header('captcha-key'))
      if (!known || c.header('captcha-code').toLowerCase() !== captchaText) return refusal('验证码不正确')
    }
    const account = byName(c.query('username'))
    if (!account || !matchesHash(decrypt(c.query('password')), account.password)) return refusal('用户名或密码错误')
    if (!roleFits(account, c.query('roleId'))) return refusal(wrongRoleMessage(account))
    if (account.faceDemand)
      return { json: { faceLogin: true, error_code: '400', error_description: '请先进行人脸识别' } }
    return { json: server.sessions.open(account) }
  })

  server.on('GET', '/blade-auth/oauth/logout', (c) => {
    requireApp(c)
    server.sessions.close(c.header('blade-auth') || c.header('token'))
    return apiResult(null)
  })

  server.on('GET', '/tbl_temuserinfo/temuserinfo/SMSCodeAccount', (c) => {
    requireApp(c)
    const account = byName(c.query('account'))
    if (!account || !matchesHash(decrypt(c.query('password')), account.password)) return apiRefusal('用户名或密码错误')
    return apiResult(true, '验证码已发送')
  })

  server.on('GET', '/tbl_temuserinfo/temuserinfo/verifyPhone', (c) => {
    requireApp(c)
    if (!server.accounts.some((a) => a.phone === c.query('phone'))) return apiRefusal('此手机号未注册')
    return apiResult('验证码已发送')
  })

  server.on('GET', '/tbl_temuserinfo/temuserinfo/loginPhone', (c) => {
    requireApp(c)
    const accounts = server.accounts.filter((a) => a.phone === c.query('phone'))
    if (!accounts.length || c.query('inCode') !== acceptedSmsCode) return apiRefusal('手机号或验证码不正确')
    const account = accounts.find((a) => roleFits(a, c.query('roleId')))
    if (!account) return apiRefusal(wrongRoleMessage(accounts[0]))
    if (account.faceDemand) return { json: { success: false, faceLogin: true, msg: '请先进行人脸识别' } }
    return { json: { success: true, ...server.sessions.open(account) } }
  })

  server.on('GET', '/api/home/getParamValue', (c) => apiResult(parameter(c.query('paramkey'))))

  // ---- hazard side
  server.on('GET', '/api/SSOAuth/MD5Helper/:token', (c) => {
    const token = server.sessions.hazardToken(c.param.token)
    return token ? hazardResult(token) : hazardRefusal('没有地质灾害系统的账户')
  })

  server.on('GET', '/api/UserApi/GetLoginUserInfo', (c) => {
    const { userId, account, name, phone, hazard } = requireHazardUser(c)
    return hazardResult({
      userId,
      account,
      realName: name,
      telephone: phone,
      F_XZQHCODE: hazard.code,
      F_OrganizeId: hazard.organizeId,
      wkt: hazard.wkt,
      areaExtend: hazard.areaExtend,
    })
  })
}

export default signIn
