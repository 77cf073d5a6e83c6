/*
 * Runs the sign-up profile form from loading to sending. `edit` passes sample data through
 * `profileWithInitialValues` into a real form engine and store, while settings, session and option
 * lists are mocked. The tests then read derived values and check messages from the loaded form, or
 * hand its record to `signupProfileToSend`.
 */
import { expect, it, vi } from 'vitest'
import type { SignupProfile } from '@/common/training/trainingRecords'
import { createForm } from '@/record/form/engine'
import { createProfileStore } from '@/training/profile/profileForm'
import {
  blankProfile,
  signupProfileToSend,
  createSignupProfileForm,
  profileWithInitialValues,
  toWholeYears,
} from './signupProfile'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { baseUrl: 'http://app/', miniOUrl: 'http://store/' } }))
vi.mock('@/common/script/session', () => ({ session: { trainingCredentials: () => ({}) } }))
vi.mock('@/common/script/user', () => ({
  user: { dictionary: async () => undefined, dictionarynew: async () => undefined },
}))

const certificate = { certId: 'C1', firstCertDate: 'a', nextReplyTime: 'b', beginTime: 'c', endTime: 'd' }
/**
 * Passes all checks once loaded: gender, birthday and age are blank here and get derived from
 * `identity`. A case therefore lists only what it changes.
 */
const received = {
  ...blankProfile,
  name: '李晓雨',
  identity: '510181199203154328',
  idType: '1',
  phone: '13800000001',
  workMajor: '3',
  major: '3',
  technicalTitle: '1',
  post: '1',
  qualification: '2',
  personalAvatar: 'upload/a.png',
  firstCertificateDate: '2020-01-01',
  certificateList: [certificate],
  unknownToTheForm: { kept: true },
}

async function edit(profile: Partial<SignupProfile>, initial = false) {
  const load = async () => profileWithInitialValues({ ...received, ...profile })
  const form = createForm(createSignupProfileForm(initial), createProfileStore({ load, send: async () => undefined }))
  await form.load('')
  return { record: form.record as SignupProfile, objection: () => form.findInputProblem()?.message }
}

it('the sign-up form derives gender, birthday and age from the number of an identity card', async () => {
  // Only `Date` is faked, which fixes the ages while timers and promises run as usual.
  vi.useFakeTimers({ now: new Date('2024-03-15T08:00:00'), toFake: ['Date'] })
  const card = await edit({ gender: 0, birthday: '' })
  expect(card.record).toMatchObject({ gender: 1, birthday: '1992-03-15', age: 32 })
  card.record.birthday = '1992-03-16'
  expect(card.record.age).toBe(31)
  // `identity` still holds the card number, but `idType` 2 keeps it from being read, so the given
  // birthday stays. That birthday is one day ahead, hence 23 and not 24.
  const passport = await edit({ idType: 2, gender: 1, birthday: '2000-03-16' })
  expect(passport.record).toMatchObject({ gender: 1, birthday: '2000-03-16', age: 23 })
  vi.useRealTimers()
})

it('if the profile has fields that the form does not know, a sign-up sends them back unchanged', async () => {
  const { record } = await edit({ positionYears: '150' })
  expect(signupProfileToSend(record)).toMatchObject({
    unknownToTheForm: { kept: true },
    personalAvatar: 'http://app/upload/a.png',
    countryCertificateId: 'C1',
    firstCertificateDate: 'a',
    renewalTypeYear: '',
    positionYears: 99,
  })
  const without = await edit({ certificateList: [] })
  expect(signupProfileToSend(without.record)).toMatchObject({
    countryCertificateId: '',
    firstCertificateDate: '2020-01-01',
  })
})

// Gender cases need `idType` 2, since a card number would fill the empty gender again. With both
// majors empty, the message for `workMajor` wins because its check comes first. Gender 0 counts as
// chosen.
it.each([
  [{}, undefined],
  [{ name: '' }, '请填写姓名'],
  [{ idType: 2, gender: '' }, '请选择性别'],
  [{ workMajor: '', major: '' }, '请选择从事专业'],
  [{ idType: 2, gender: 0, birthday: '', age: 30 }, '请选择出生日期'],
  [{ phone: '12800000001' }, '手机号码有误，请重填'],
])('a profile with %o gets the message %s', async (change, message) => {
  expect((await edit(change)).objection()).toBe(message)
})

// The empty string must be kept explicitly: `Number('')` is 0, so an empty field would otherwise
// turn into "0".
it.each([
  ['2.5', '2'],
  ['25', '25'],
  ['', ''],
])('the sign-up form turns "%s" years in the current post into "%s"', (typed, shown) => {
  expect(toWholeYears(typed)).toBe(shown)
})
