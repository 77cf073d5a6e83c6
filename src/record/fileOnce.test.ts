import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { fileOnce, unheard } from './fileOnce'
import { answered, refused, type Outcome } from './form/store'

let person = 'a'
vi.mock('@/common/script/session', () => ({ session: { isOpen: () => Boolean(person), userId: () => person || 'a' } }))

/** Whether the server has the record. It accepts only one. */
let there = false
const way = (reply: () => Outcome) => ({
  save: async () => reply(),
  find: async () => there && 'key',
})
const silent = () => answered(undefined)
const arrivesUnheard = () => ((there = true), silent())
const secondIsRefused = () => ((there = true), refused('已报名'))
const never = () => expect.unreachable()

beforeEach(() => {
  there = false
  person = 'a'
})

test.each([
  ['the first request had arrived', arrivesUnheard, never],
  ['the first request arrives just before the next one', silent, secondIsRefused],
])('after a lost response the next tap succeeds when %s', async (_, first, next) => {
  expect(await fileOnce('exam', { id: 1 }, way(first))).toMatchObject({ silence: 'sent' })
  expect(await unheard('exam')).toMatchObject({ data: { id: 1 } })
  expect(await fileOnce('exam', { id: 1 }, way(next))).toMatchObject({ ok: true })
  expect(await unheard('exam')).toBeUndefined()
  // A refusal without an earlier attempt means that somebody else has sent the record.
  expect(await fileOnce('exam', { id: 1 }, way(secondIsRefused))).toMatchObject({ ok: false, message: '已报名' })
})

test('an unconfirmed request belongs to its user, and one that was sent signed out belongs to the phone', async () => {
  await fileOnce('exam', {}, way(silent))
  person = 'b'
  expect(await unheard('exam')).toBeUndefined()
  person = ''
  await fileOnce('registration', {}, way(silent))
  expect(await unheard('registration')).toBeDefined()
})
