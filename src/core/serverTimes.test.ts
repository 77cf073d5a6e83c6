import { expect, test } from 'vitest'
import { convertTimes } from './serverTimes'

test.each([
  ['2024-03-05T08:09:10', '2024-03-05 08:09:10'],
  ['2024-03-05T08:09:10.1234567', '2024-03-05 08:09:10'],
  ['2024-03-05T00:00:00', '2024-03-05'],
  ['2024-03-05 00:00:00', '2024-03-05 00:00:00'],
  ['见 2024-03-05T08:09:10', '见 2024-03-05T08:09:10'],
  ['T', 'T'],
])('the time %s in a server response becomes %s', (sent, read) => {
  const answer = (text: string) => ({ Success: true, Result: { rows: [{ AT: text, N: 0, NONE: null }], records: 1 } })
  expect(convertTimes(answer(sent))).toEqual(answer(read))
  expect(convertTimes(sent)).toBe(read)
})
