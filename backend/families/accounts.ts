/* Account services: registration, passwords, and the proof of a person's identity by name and face. They need no
   sign-in, with one exception: users who change their password by typing the old one have to be signed in. */
import { decrypt, hashDigest, matchesHash } from '../passwords'
import { apiRefusal, apiResult, requireApp, requireTrainingUser } from '../reply'
import { settings } from '../settings'
import type { Account, Family } from '../types'
import { isExaminer, acceptedSmsCode } from './signIn'

const accounts: Family = (server) => {
  const find = (test: (a: Account) => boolean) => server.accounts.find(test)
  const base = '/tbl_temuserinfo/temuserinfo'

  /**
   * Returns the reason why a picture does not prove the user's identity, or `undefined` if the face passes. Without an
   * account any face passes, because the user is still registering.
   */
  function faceRefusal(picture: string, person: Account | undefined): string | undefined {
    if (!/^data:image\/\w+;base64,.{100}/.test(picture)) return '未检测到人脸'
    return person && person.face !== true ? person.face : undefined
  }

  function setPassword(account: Account, digest: string) {
    account.password = hashDigest(digest)
    server.sessions.closeAll(account)
  }

  server.on('GET', `${base}/SMSCode`, (c) => {
    requireApp(c)
    return /^1[3-9]\d{9}$/.test(c.query('phone')) ? apiResult(true, '验证码已发送') : apiRefusal('手机号格式不正确')
  })
  server.on('GET', `${base}/CheckPhone`, (c) => {
    requireApp(c)
    return apiResult(!find((a) => a.phone === c.query('phone')))
  })
  server.on('GET', `${base}/CheckName`, (c) => {
    requireApp(c)
    return apiResult(!find((a) => a.account === c.query('name')))
  })
  server.on('GET', `${base}/CheckIdentityNumber`, (c) => {
    requireApp(c)
    return apiResult(!find((a) => a.idCard === c.query('identityNumber')))
  })

  server.on('POST', '/api/tbl/identityAuth/identityAuth', (c) => {
    requireApp(c)
    const { idCard, fullName } = c.body
    const person = find((a) => a.idCard === idCard)
    return apiResult({ success: Boolean(idCard && fullName) && (!person || person.name === fullName) })
  })
  server.on('POST', '/api/tbl/identityAuth/faceAuth', (c) => {
    requireApp(c)
    const { idCard, fullName, imgBase64 } = c.body
    const person = find((a) => a.idCard === idCard)
    const refusal =
      person && person.name !== fullName ? '姓名和身份证号不匹配' : faceRefusal(String(imgBase64 ?? ''), person)
    if (refusal) return apiResult({ success: false, errorMessage: refusal })
    // Remember which examiner has verified the face of this examinee. An examiner who has not done this can't save a
    // marking sheet for the examinee.
    if (c.account) server.store.rows('faceCheck').push({ by: c.account.userId, idCard })
    return apiResult({ success: true })
  })
  server.on('POST', `${base}/faceLoginTimeUpdate`, (c) => {
    requireApp(c)
    const { account, phone, roleId, imgBase64 } = c.body
    const person = account
      ? find((a) => a.account === account || a.phone === account)
      : find((a) => a.phone === phone && isExaminer(a) === (roleId === settings.KPYD))
    if (!person) return apiRefusal('账户不存在')
    const refusal = faceRefusal(decrypt(String(imgBase64 ?? '')), person)
    if (refusal) return apiRefusal(refusal)
    person.faceDemand = false
    return apiResult(true)
  })

  server.on('POST', `${base}/updatePassword`, (c) => {
    requireApp(c)
    const { phone, smscode, roleId } = c.body
    const digest = decrypt(c.body.password)
    if (smscode !== acceptedSmsCode) return apiRefusal('验证码不正确')
    if (!digest || digest !== decrypt(c.body.checkPass)) return apiRefusal('两次输入密码不一致')
    const person = find((a) => a.phone === phone && isExaminer(a) === (roleId === settings.KPYD))
    if (!person) return apiResult(false, '账户不存在')
    setPassword(person, digest)
    return apiResult(true, person.account)
  })
  server.on('POST', `${base}/updateIdentityPassword`, (c) => {
    requireApp(c)
    const { identity, realName, cellNumber } = c.body
    const digest = decrypt(c.body.newPassword)
    const person = find((a) => a.idCard === identity && a.name === realName)
    if (!person || !digest) return apiResult(false, '账户不存在')
    // Verify the face here, too. Otherwise a caller could skip the separate request that verifies the face.
    const refusal = faceRefusal(decrypt(String(c.body.pic ?? '')), person)
    if (refusal) return apiRefusal(refusal)
    if (find((a) => a.phone === cellNumber && a !== person)) return apiRefusal('此手机号已被其他账户使用')
    person.phone = cellNumber
    setPassword(person, digest)
    return apiResult(true, person.account)
  })
  server.on('POST', `${base}/updatePassword2`, (c) => {
    const person = requireTrainingUser(c)
    const digest = decrypt(c.body.newPassword)
    if (c.body.account !== person.account || !matchesHash(decrypt(c.body.oldPassword), person.password) || !digest)
      return apiResult(false, '原密码不正确')
    setPassword(person, digest)
    return apiResult(true)
  })

  server.on('POST', `${base}/save`, (c) => {
    requireApp(c)
    const person = c.body.temuserinfo ?? {}
    const digest = decrypt(String(person.password ?? ''))
    const { userNmae: account, cellNumber: phone, identityNumber: idCard, realName: name } = person
    if ((c.body.smsCode || person.smsCode) !== acceptedSmsCode) return apiRefusal('验证码不正确')
    if (!account || !phone || !idCard || !name || !digest) return apiRefusal('注册信息不完整')
    if (find((a) => a.account === account)) return apiRefusal('此用户名已被注册,请重新输入一个用户名')
    if (find((a) => a.phone === phone)) return apiRefusal('此手机号已被注册,请重新输入一个手机号')
    if (find((a) => a.idCard === idCard)) return apiRefusal('身份证号已注册')
    const userId = `13${String(Date.now()).padStart(17, '0')}`
    server.accounts.push({
      userId,
      account,
      password: hashDigest(digest),
      name,
      phone,
      idCard,
      role: 'xy',
      tenantId: '000000',
      face: true,
    })
    const profile = { ...person, userId, id: userId }
    for (const secret of ['password', 'checkPass', 'smsCode']) delete profile[secret]
    server.store.put('temuserinfo', 'userId', profile)
    return apiResult(true, '注册成功')
  })
}

export default accounts
