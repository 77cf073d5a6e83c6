import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { md5 } from '@/common/script/digest'
import { REGISTRATION_KEY } from '@/common/script/unfinishedInput'
import { submitOnce } from '@/record/submitOnce'
import { createForm } from '@/record/form/engine'
import { outcomeOf } from '@/record/form/store'
import { createProfileStore } from '@/training/profile/profileForm'
import { checksBeforeFaceCheck, emptyRegistration, registerForm } from './registerForm'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/common/script/session', () => ({ session: { isOpen: () => false, trainingCredentials: () => ({}) } }))
vi.mock('@/common/script/register', () => ({
  register: { CheckIdentityNumber: async () => ({ success: true, data: false }) },
}))
const dictionarynew = vi.hoisted(() => vi.fn())
vi.mock('@/common/script/user', () => ({ user: { dictionarynew } }))

test('a registration needs the type of the identity document, unless the server refuses the list of types', async () => {
  const filled = {
    ...emptyRegistration,
    userNmae: 'xinxueyuan',
    cellNumber: '13912345678',
    smsCode: '123456',
    password: 'Xin&2024ab',
    checkPass: 'Xin&2024ab',
    realName: '新学员',
    identityNumber: '51018120010203451X',
  }
  const form = createForm(registerForm, createProfileStore({ load: async () => filled, send: async () => undefined }))
  await form.load('')
  expect(form.findInputProblem()).toMatchObject({ field: 'idType', message: '请选择证件类型' })
  // A server that refuses the list must not prevent registrations.
  dictionarynew.mockResolvedValue({ success: false })
  await form.load('')
  expect(form.findInputProblem()).toBeUndefined()
})

test('if the response to a successful registration was lost, the retry says that the user is registered', async () => {
  const messageFor = (identityNumber: string) => checksBeforeFaceCheck[0]!({ ...emptyRegistration, identityNumber })
  const number = md5('51018120010203451X')
  await submitOnce(REGISTRATION_KEY, { number }, { save: async () => outcomeOf(undefined), find: async () => 'absent' })
  expect(await messageFor('51018120010203451X')).toContain('您已注册成功')
  expect(await messageFor('510181199203154328')).toBe('身份证号已注册')
})
