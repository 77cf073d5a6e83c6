/*
 * Checks the result of `keyInPages` and how many pages it reads, using 120 hourly rows in pages of
 * 50.
 */
import { expect, test, vi } from 'vitest'
import { keyInPages } from './search'

/** One row an hour, the newest first. */
const rows = Array.from({ length: 120 }, (_, n) => ({
  GUID: `row ${n}`,
  TIME: new Date(Date.UTC(2026, 2, 17) - n * 3_600_000).toISOString().slice(0, 19).replace('T', ' '),
}))
/**
 * Pages count from 1, so the default `lost = 0` loses none.
 */
const reading = (lost = 0) =>
  vi.fn(async (page: number, size: number) =>
    page === lost
      ? undefined
      : { Success: true, Result: { rows: rows.slice((page - 1) * size, page * size), records: 120, page, total: 3 } },
  )

// For 60 hours, page 1 ends at row 49, still newer than `sent`; page 2 ends at row 99, which is
// older, so page 3 is not read.
test.each([
  ['on the third page', 'row 110', 110, 0, 'row 110', 3],
  ['gone; what is older is not read', 'none', 60, 0, false, 2],
  ['gone, and all are newer', 'none', 400, 0, false, 3],
  ['behind a page that gets no answer', 'row 110', 110, 2, undefined, 2],
] as const)('a row that is %s', async (_, key, hours, lost, found, pages) => {
  const read = reading(lost)
  const sent = new Date(Date.UTC(2026, 2, 17) - hours * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
  // `toBe` tells `false` (not in the list) from `undefined` (no answer).
  expect(await keyInPages(read, ({ GUID }) => GUID === key, { by: ['TIME', sent] })).toBe(found)
  expect(read).toHaveBeenCalledTimes(pages)
})
