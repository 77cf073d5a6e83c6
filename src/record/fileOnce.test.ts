import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { fileOnce, unheard } from './fileOnce'
import { answered, refused, type Outcome } from './form/store'

let person = 'a'
vi.mock('@/common/script/session', () => ({ session: { isOpen: () => Boolean(person), userId: () => person || 'a' } }))

/** What the server holds; it takes one. */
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
  ['it had arrived', arrivesUnheard, never],
  ['it arrives just before the next one', silent, secondIsRefused],
])('after a lost answer the next tap succeeds when %s', async (_, first, next) => {
  expect(await fileOnce('exam', { id: 1 }, way(first))).toMatchObject({ silence: 'sent' })
  expect(await unheard('exam')).toMatchObject({ data: { id: 1 } })
  expect(await fileOnce('exam', { id: 1 }, way(next))).toMatchObject({ ok: true })
  expect(await unheard('exam')).toBeUndefined()
  // Refused without an earlier try, it is somebody else's.
  expect(await fileOnce('exam', { id: 1 }, way(secondIsRefused))).toMatchObject({ ok: false, message: '已报名' })
})

test('what one person has sent is nothing to the next; what nobody has sent stays with the phone', async () => {
  await fileOnce('exam', {}, way(silent))
  person = 'b'
  expect(await unheard('exam')).toBeUndefined()
  person = ''
  await fileOnce('registration', {}, way(silent))
  expect(await unheard('registration')).toBeDefined()
})
