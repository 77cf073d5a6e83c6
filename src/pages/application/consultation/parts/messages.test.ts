import { expect, test } from 'vitest'
import type { ImMessage } from '@/common/script/Im'
import {
  webAddressOrEmpty,
  messageKindOf,
  findNewMessages,
  muteStateFromNotice,
  timeAboveMessage,
  mergeNewestPage,
  mergeOlderPage,
} from './messages'

const messageAt = (time: number, payload: ImMessage['payload'] = { text: 'a' }, ID = String(time)): ImMessage => ({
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
])('a message with the content %o is drawn as %s', (payload, kind) =>
  expect(messageKindOf(messageAt(1, payload))).toBe(kind),
)

test('a message shows its time if the previous message is more than three minutes older', () => {
  const morning = new Date(2021, 2, 5, 9, 7).getTime() / 1000
  expect(timeAboveMessage(messageAt(morning))).toBe('2021-3-5 09:07')
  expect(timeAboveMessage(messageAt(morning), messageAt(morning - 180))).toBeUndefined()
  expect(timeAboveMessage(messageAt(morning), messageAt(morning - 181))).toBe('2021-3-5 09:07')
  expect(timeAboveMessage(messageAt(0))).toBe('')
})

test.each([
  ['刘芳(7)被禁言', true],
  ['刘芳(7)被解除禁言', false],
  ['刘芳(8)被禁言', undefined],
  ['刘芳被禁言', undefined],
  ['(7)', undefined],
])('the notice "%s" mutes the user with the id 7: %s', (text, silent) =>
  expect(muteStateFromNotice(messageAt(1, { text }), '7')).toBe(silent),
)

test('the file of a message can be opened only if it has a web address', () => {
  expect(webAddressOrEmpty('https://files.example/a.pdf')).toBe('https://files.example/a.pdf')
  for (const address of ['javascript:alert("http")', 'data:text/html,http', 'file:///http', undefined])
    expect(webAddressOrEmpty(address)).toBe('')
})

test('the newest page of messages is merged into the messages that are already loaded', () => {
  const times = (list: ImMessage[]) => list.map(({ time }) => time)
  const joined = (known: number[], page: number[]) => {
    const { list, gap } = mergeNewestPage(
      known.map((time) => messageAt(time)),
      page.map((time) => messageAt(time)),
    )
    return [times(list), gap]
  }
  expect(joined([], [1, 2])).toEqual([[1, 2], true])
  expect(joined([1, 2, 3], [2, 3, 4])).toEqual([[1, 2, 3, 4], false])
  // Message 3 or 4 was received while the page was being loaded.
  expect(joined([3], [1, 2])).toEqual([[1, 2, 3], true])
  expect(joined([1, 2, 4], [2, 3])).toEqual([[1, 2, 3, 4], false])
  // There are more new messages than one page holds.
  expect(joined([1, 2], [5, 6])).toEqual([[5, 6], true])
  expect(joined([1], [])).toEqual([[1], true])
  expect(times(findNewMessages([messageAt(1)], [messageAt(1), messageAt(2)]))).toEqual([2])
})

test.each([
  ['between known messages', [1, 2, 5, 6], [2, 3, 5], [1, 2, 3, 5, 6]],
  ['before a known message of the same page', [1, 5, 6], [3, 4, 5], [1, 3, 4, 5, 6]],
  ['in order of time if none of them is known', [1, 5, 6], [2, 3], [1, 2, 3, 5, 6]],
  ['after all known messages', [1], [2], [1, 2]],
])('missing messages of an older page are inserted %s', (_, known, page, all) => {
  const list = mergeOlderPage(
    known.map((time) => messageAt(time)),
    page.map((time) => messageAt(time)),
  )
  expect(list.map(({ time }) => time)).toEqual(all)
})
