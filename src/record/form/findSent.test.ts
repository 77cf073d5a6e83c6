import { expect, test, vi } from 'vitest'
import { matchesSent, findKeyInPages } from './findSent'

/** One row for each hour, the newest first. */
const rows = Array.from({ length: 120 }, (_, n) => ({
  GUID: `row ${n}`,
  TIME: new Date(Date.UTC(2026, 2, 17) - n * 3_600_000).toISOString().slice(0, 19).replace('T', ' '),
}))
const readerOf = (lost = 0) =>
  vi.fn(async (page: number, size: number) =>
    page === lost
      ? undefined
      : { Success: true, Result: { rows: rows.slice((page - 1) * size, page * size), records: 120, page, total: 3 } },
  )

test.each([
  ['finds a row on the third page', 'row 110', 110, 0, { key: 'row 110' }, 3],
  ['does not read pages that are older than the record', 'none', 60, 0, 'absent', 2],
  ['reads all pages if none of them is older than the record', 'none', 400, 0, 'absent', 3],
  ['stops at a page without a response', 'row 110', 110, 2, 'noResponse', 2],
] as const)('`findKeyInPages` %s', async (_, key, hours, lost, found, pages) => {
  const read = readerOf(lost)
  const sent = new Date(Date.UTC(2026, 2, 17) - hours * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
  expect(await findKeyInPages(read, ({ GUID }) => GUID === key, { sortedBy: ['TIME', sent] })).toEqual(found)
  expect(read).toHaveBeenCalledTimes(pages)
})

test.each([
  ['2026-03-16T08:00:07', true],
  ['2026/3/16 8:00:07', true],
  ['2026-03-16T08:00:07.000', true],
  ['2026-03-16 08:00', true],
  ['2026-03-16 08:01', false],
  ['2026-03-16 08:00:00', false],
  ['2026-03-16', false],
  ['2026-03-16 08:00:07 (裂缝加宽)', false],
  [null, false],
])('a server record with the time %j matches a record that was sent with the time 08:00:07: %s', (TIME, isThere) => {
  expect(
    matchesSent({ TIME, NAME: ' 一号 ', MORE: 'x' }, { TIME: '2026-03-16 08:00:07', NAME: '一号', NONE: '' }),
  ).toBe(isThere)
})
