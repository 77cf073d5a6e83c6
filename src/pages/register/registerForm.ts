/* Registration form of a new trainee, and the rules for its input that are tested before the face check. */
import {
  DIFFERENT_PASSWORDS_MESSAGE,
  WEAK_PASSWORD_MESSAGE,
  findIdentityMismatch,
} from '@/common/training/identityChecks'
import { md5 } from '@/common/script/digest'
import { REGISTRATION_KEY } from '@/common/script/unfinishedInput'
import { register } from '@/common/script/register'
import { isSameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { util } from '@/common/script/util'
import type { Row } from '@/platform/types'
import { readUnconfirmedRequest } from '@/record/submitOnce'
import { code, date, password, phone, pick, text } from '@/record/form/table'
import { ageFieldFromBirthday, fieldsFromIdentityNumber, genderOptions } from '@/training/profile/personalFields'
import {
  CHECKING_MESSAGE,
  serverOptionsFromFlatCodeList,
  createProfileFormTable,
  smsCodeRow,
} from '@/training/profile/profileForm'

export const emptyRegistration = {
  /** The misspelt name `userNmae` is the server's. */
  userNmae: '',
  cellNumber: '',
  smsCode: '',
  password: '',
  checkPass: '',
  companyName: '',
  idType: '1',
  identityNumber: '',
  realName: '',
  gender: '',
  birthday: '',
  age: '',
  nation: '',
}
export type NewTrainee = typeof emptyRegistration

export const idTypeOptions = serverOptionsFromFlatCodeList('idType')
const hasIdentityCard = (r: Row) => isSameCode(r.idType, 1)

async function sendCode({ cellNumber: phone }: NewTrainee): Promise<string | undefined> {
  if (!util.isPoneAvailable(phone)) return '请先输入正确的手机号'
  const free = await register.CheckPhone(session.trainingCredentials(), { phone })
  if (!free?.success) return free?.msg || NETWORK_ERROR_MESSAGE
  if (!free.data) return '此手机号已被注册,请重新输入一个手机号'
  const sent = await register.getSMSCode(session.trainingCredentials(), { phone })
  if (!sent?.success || !sent.data) return sent?.msg || NETWORK_ERROR_MESSAGE
  return undefined
}

/**
 * Waits for the server to say whether a name or number is free (`data: true`). Returns an error message if the name or
 * number is taken or the request fails, otherwise `undefined`.
 */
const takenMessage = async (request: ReturnType<typeof register.CheckName>, taken: string) => {
  const reply = await request
  if (!reply?.success) return reply?.msg || NETWORK_ERROR_MESSAGE
  return reply.data ? undefined : taken
}

const star = true

export const registerForm = createProfileFormTable(
  [
    text('用户名', 'userNmae', { star, placeholder: '请输入用户名' }),
    phone('手机号', 'cellNumber', { star, maxlength: 11, placeholder: '请输入手机号' }),
    smsCodeRow('smsCode', (r) => sendCode(r as NewTrainee), { star, placeholder: '请输入' }),
    password('设置密码', 'password', { star, placeholder: '请输入设置密码' }),
    password('确认密码', 'checkPass', { star, placeholder: '请输入确认密码' }),
    text('姓名', 'realName', { star, placeholder: '请输入姓名' }),
    pick('证件类型', 'idType', idTypeOptions, { star }),
    code('证件号码', 'identityNumber', {
      star,
      placeholder: '请输入证件号码',
      correctInput: (number) => String(number ?? '').toUpperCase(),
    }),
    pick('性别', 'gender', genderOptions, { when: ({ record }) => !hasIdentityCard(record) }),
    date('出生日期', 'birthday', { always: true, when: ({ record }) => !hasIdentityCard(record) }),
    pick('民族', 'nation', serverOptionsFromFlatCodeList('Nation')),
    text('所在企业名称', 'companyName'),
  ],
  {
    again: CHECKING_MESSAGE,
    derive: [
      {
        from: ['identityNumber', 'idType'],
        apply: (r) => (hasIdentityCard(r) ? fieldsFromIdentityNumber(r.identityNumber, 'birthday') : {}),
      },
      { from: ['birthday'], apply: (r) => ageFieldFromBirthday(r.birthday) },
    ],
    checks: [
      { field: 'userNmae', refuse: (r) => !r.userNmae.trim(), message: '请输入用户名' },
      { field: 'cellNumber', refuse: (r) => !util.isPoneAvailable(r.cellNumber), message: '请输入正确的手机号' },
      { field: 'smsCode', refuse: (r) => !r.smsCode.trim(), message: '请输入短信验证码' },
      { field: 'password', refuse: (r) => !r.password, message: '请输入设置密码' },
      { field: 'realName', refuse: (r) => !r.realName.trim(), message: '请输入姓名' },
      // The request also contains the name of the document type, which only this list has. So refuse the registration
      // if the request for this list got no response. If the server refused the list, send the registration without the
      // name.
      { field: 'idType', refuse: (_, form) => form.isListMissing(idTypeOptions), message: '请选择证件类型' },
      {
        field: 'identityNumber',
        refuse: (r) => hasIdentityCard(r) && !util.checkSFZ(r.identityNumber),
        message: '请输入正确格式的身份证号',
      },
      { field: 'identityNumber', refuse: (r) => !r.identityNumber.trim(), message: '请输入证件号码' },
      { field: 'password', refuse: (r) => util.checkPassword(r.password.trim()), message: WEAK_PASSWORD_MESSAGE },
      {
        field: 'checkPass',
        refuse: (r) => r.password.trim() !== r.checkPass.trim(),
        message: DIFFERENT_PASSWORDS_MESSAGE,
      },
    ],
  },
)

/**
 * Checks that ask the server before the face check. Each returns an error message, or `undefined` if the input is
 * valid.
 */
export const checksBeforeFaceCheck: ((r: NewTrainee) => Promise<string | undefined>)[] = [
  async ({ identityNumber }) => {
    const isOwnRequest = (await readUnconfirmedRequest(REGISTRATION_KEY))?.data.number === md5(identityNumber)
    // If a registration from this phone got no response, the user does not know yet that it succeeded.
    const takenText = isOwnRequest ? '您已注册成功，请返回登录，密码是上次注册时设置的' : '身份证号已注册'
    return takenMessage(
      register.CheckIdentityNumber(session.trainingCredentials(), { identityNumber, isGZD: '1' }),
      takenText,
    )
  },
  async (r) => (hasIdentityCard(r) ? findIdentityMismatch(r.realName.trim(), r.identityNumber) : undefined),
  (r) =>
    takenMessage(
      register.CheckName(session.trainingCredentials(), { name: r.userNmae.trim() }),
      '此用户名已被注册,请重新输入一个用户名',
    ),
]
