import { expect, test } from 'vitest'
import type { ImMessage } from '@/common/script/Im'
import { addressOf, messageKindOf, news, silences, timeLine, withNewest, withOlder } from './chat'

const at = (time: number, payload: ImMessage['payload'] = { text: 'a' }, ID = String(time)): ImMessage => ({
  ID,
  from: '1',
  to: 'g',
  nick: '',
  time,
  payload,
})

test.each<[ImMessage['payload'], string | undefined]>([
  [{ imageInfoArray: [{ url: 'a' }], text: 'b' }, 'picture'],
  [{ imageInfoArray: [], fileUrl: 'a', text: 'b' }, 'file'],
  [{ text: ' ' }, 'text'],
  [{ text: '' }, undefined],
  [{}, undefined],
])('%o is drawn as %s', (payload, kind) => expect(messageKindOf(at(1, payload))).toBe(kind))

test('a line tells the time after more than three minutes', () => {
  const morning = new Date(2021, 2, 5, 9, 7).getTime() / 1000
  expect(timeLine(at(morning))).toBe('2021-3-5 09:07')
  expect(timeLine(at(morning), at(morning - 180))).toBeUndefined()
  expect(timeLine(at(morning), at(morning - 181))).toBe('2021-3-5 09:07')
  expect(timeLine(at(0))).toBe('')
})

test.each([
  ['刘芳(7)被禁言', true],
  ['刘芳(7)被解除禁言', false],
  ['刘芳(8)被禁言', undefined],
  ['刘芳被禁言', undefined],
  ['(7)', undefined],
])('"%s" silences person 7: %s', (text, silent) => expect(silences(at(1, { text }), '7')).toBe(silent))

test('only web addresses are opened', () => {
  expect(addressOf('https://files.example/a.pdf')).toBe('https://files.example/a.pdf')
  for (const address of ['javascript:alert("http")', 'data:text/html,http', 'file:///http', undefined])
    expect(addressOf(address)).toBe('')
})

test('the newest page joins what is known', () => {
  const times = (list: ImMessage[]) => list.map(({ time }) => time)
  const joined = (known: number[], page: number[]) => {
    const { list, gap } = withNewest(
      known.map((time) => at(time)),
      page.map((time) => at(time)),
    )
    return [times(list), gap]
  }
  expect(joined([], [1, 2])).toEqual([[1, 2], true])
  expect(joined([1, 2, 3], [2, 3, 4])).toEqual([[1, 2, 3, 4], false])
  // Heard while the page was on its way.
  expect(joined([3], [1, 2])).toEqual([[1, 2, 3], true])
  expect(joined([1, 2, 4], [2, 3])).toEqual([[1, 2, 3, 4], false])
  // More was said than a page holds.
  expect(joined([1, 2], [5, 6])).toEqual([[5, 6], true])
  expect(joined([1], [])).toEqual([[1], true])
  expect(times(news([at(1)], [at(1), at(2)]))).toEqual([2])
})

test.each([
  ['within', [1, 2, 5, 6], [2, 3, 5], [1, 2, 3, 5, 6]],
  ['before those of its page', [1, 5, 6], [3, 4, 5], [1, 3, 4, 5, 6]],
  ['where nothing of its page is known', [1, 5, 6], [2, 3], [1, 2, 3, 5, 6]],
  ['behind all', [1], [2], [1, 2]],
])('an older page brings what was missing: %s', (_, known, page, all) => {
  const list = withOlder(
    known.map((time) => at(time)),
    page.map((time) => at(time)),
  )
  expect(list.map(({ time }) => time)).toEqual(all)
})
