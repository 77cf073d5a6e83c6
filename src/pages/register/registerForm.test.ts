import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { md5 } from '@/common/script/digest'
import { REGISTRATION } from '@/common/script/halfDone'
import { fileOnce } from '@/record/fileOnce'
import { answered } from '@/record/form/store'
import { askFirst, blank } from './registerForm'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/common/script/session', () => ({ session: { isOpen: () => false, training: () => ({}) } }))
vi.mock('@/common/script/register', () => ({
  register: { CheckIdentityNumber: async () => ({ success: true, data: false }) },
}))

test('whose registration got no answer is told that he is registered, and nobody else', async () => {
  const told = (identityNumber: string) => askFirst[1]!({ ...blank, identityNumber })
  const number = md5('51018120010203451X')
  await fileOnce(REGISTRATION, { number }, { save: async () => answered(undefined), find: async () => false })
  expect(await told('51018120010203451X')).toContain('您已注册成功')
  expect(await told('510181199203154328')).toBe('身份证号已注册')
})
