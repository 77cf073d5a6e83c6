/*
 * Tests sending a record that the server accepts only once, with a fake server whose whole state
 * is one flag. Each test makes a first request lose its response, then checks what the phone has
 * stored or what the next call does. The flag and the user are reset before each test, but stored
 * requests are not, so a request left unconfirmed can affect a later test with the same user and
 * name.
 */
import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { fillPhone } from '@/platform/kept.full'
import { failureText, type Failure } from './form/outcomeMessages'
import { findKeyInRows, outcomeOf, refusedOutcome, type Outcome } from './form/store'
import { submitOnce, readUnconfirmedRequest } from './submitOnce'

/**
 * '' means that no session is open. The mock reads this variable at each call, so a test can
 * switch users halfway.
 */
let userId = 'a'
vi.mock('@/common/script/session', () => ({ session: { isOpen: () => Boolean(userId), userId: () => userId || 'a' } }))

/** Whether the server has the record. It accepts only one record. */
let isStored = false
/**
 * `find` reads the flag when it is called, so a `reply` that sets the flag changes the result of
 * the next search.
 */
const way = (reply: () => Outcome) => ({
  save: async () => reply(),
  find: async () => (isStored ? { key: 'key' } : 'absent'),
})
const loseResponse = () => outcomeOf(undefined)
const arriveWithoutResponse = () => ((isStored = true), loseResponse())
/**
 * The record appears during the save itself: a search before it finds nothing, and a search after
 * it finds the key.
 */
const refuseSecond = () => ((isStored = true), refusedOutcome('已报名'))
const mustNotSend = () => expect.unreachable()

beforeEach(() => {
  isStored = false
  userId = 'a'
})

test.each([
  ['the first request had arrived', arriveWithoutResponse, mustNotSend],
  ['the first request arrives just before the second request', loseResponse, refuseSecond],
])('if the response was lost and %s, the next attempt succeeds', async (_, first, next) => {
  expect(await submitOnce('exam', { id: 1 }, way(first))).toMatchObject({ noResponse: 'sent' })
  expect(await readUnconfirmedRequest('exam')).toMatchObject({ data: { id: 1 } })
  expect(await submitOnce('exam', { id: 1 }, way(next))).toMatchObject({ ok: true })
  expect(await readUnconfirmedRequest('exam')).toBeUndefined()
  // Now no request is unconfirmed. So the refusal does not come from a lost response, and the user has to read it.
  expect(await submitOnce('exam', { id: 1 }, way(refuseSecond))).toMatchObject({ ok: false, message: '已报名' })
})

test('if the response was lost and the server sends `null` for its empty list, the next attempt is sent', async () => {
  // A `null` list has to count as a list without the record. Otherwise the second call could not
  // send the request.
  const find = async () => findKeyInRows(null, () => true)
  await submitOnce('exam', {}, { save: async () => loseResponse(), find })
  expect(await submitOnce('exam', {}, { save: async () => outcomeOf({}), find })).toMatchObject({ ok: true })
})

test('if the phone has no room for a request that got no response, the app does not promise to send it only once', async () => {
  const textOf = async () => failureText((await submitOnce('full', {}, way(loseResponse))) as Failure)
  expect(await textOf()).toContain('不会重复提交')
  const makeRoom = fillPhone(true)
  // The lookahead rejects the promise anywhere after the first sentence, so a text with both
  // sentences fails.
  expect(await textOf()).toMatch(/不确定是否成功。(?!.*不会重复提交)/)
  makeRoom()
})

test('an unconfirmed request is stored only for the user who sent it', async () => {
  await submitOnce('exam', {}, way(loseResponse))
  userId = 'b'
  expect(await readUnconfirmedRequest('exam')).toBeUndefined()
  userId = ''
  await submitOnce('registration', {}, way(loseResponse))
  expect(await readUnconfirmedRequest('registration')).toBeDefined()
})
