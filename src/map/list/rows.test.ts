/*
 * Tests the paging of a list against a fake `loadPage`, whose answers are queued, held back or
 * computed from the page number. The checks cover which pages are requested, which rows remain
 * after a failure, and what `onRows` receives.
 */
import { expect, it, vi } from 'vitest'
import { createPagedRows, type RowsPage } from './rows'

/**
 * `n` is the index of the row in the whole list, so `page(10, 10)` holds rows 10 to 19.
 */
const page = (from: number, count: number, total = 25): RowsPage => ({
  rows: Array.from({ length: count }, (_, i) => ({ n: from + i })),
  total,
})

it('if a list could not load a page, it requests the same page again', async () => {
  const loadPage = vi.fn()
  const onRows = vi.fn()
  const list = createPagedRows(10, loadPage, onRows)
  loadPage.mockResolvedValueOnce(page(0, 10)).mockResolvedValueOnce(undefined).mockResolvedValueOnce(page(10, 10))
  await list.reload()
  await list.next()
  expect([list.state, list.rows.length]).toEqual(['failed', 10])
  // The failure left `loadedPages` at 1, so this requests page 2 again.
  await list.next()
  loadPage.mockResolvedValueOnce(page(20, 5))
  await list.next()
  expect(loadPage.mock.calls.flat()).toEqual([1, 2, 2, 3])
  expect(onRows.mock.calls.map(([, from]) => from)).toEqual([0, 10, 20])
  expect([list.state, list.rows.at(-1)]).toEqual(['end', { n: 24 }])
})

it('if two requests are running, the list ignores the response to the earlier request', async () => {
  const responses: ((page: RowsPage) => void)[] = []
  const list = createPagedRows<RowsPage>(10, () => new Promise((done) => responses.push(done)), vi.fn())
  const first = list.reload()
  const second = list.reload()
  // Answer the second request first: the late answer to the first one must not replace its rows.
  responses[1]!(page(50, 3))
  responses[0]!(page(0, 10))
  await Promise.all([first, second])
  expect(list.rows).toEqual([{ n: 50 }, { n: 51 }, { n: 52 }])
})

it('if a refresh with the same filters fails, the list keeps its rows', async () => {
  const loadPage = vi.fn().mockResolvedValueOnce(page(0, 3)).mockResolvedValue(undefined)
  const list = createPagedRows(10, loadPage, vi.fn())
  await list.reload()
  await list.reload(true)
  expect(list.rows).toHaveLength(3)
  // The failed refresh left `loadedPages` at 0, so `next` repeats page 1 and still keeps the rows.
  await list.next()
  expect([loadPage.mock.lastCall, list.rows.length]).toEqual([[1], 3])
  await list.reload()
  expect([list.state, list.rows]).toEqual(['failed', []])
})

it('during a refresh the list keeps its old rows until the same number of new rows is loaded', async () => {
  const loadPage = vi.fn(async (n: number) => page(n * 10 - 10, n === 3 ? 5 : 10))
  const onRows = vi.fn()
  const list = createPagedRows(10, loadPage, onRows)
  await list.reload()
  await list.next()
  // The list shows 20 rows, so the refresh loads pages 1 and 2 before it replaces the rows and
  // calls `onRows` once.
  const refresh = list.reload(true)
  expect(list.rows).toHaveLength(20)
  await refresh
  expect([list.state, list.rows.length]).toEqual(['more', 20])
  expect(onRows).toHaveBeenLastCalledWith(expect.objectContaining({ rows: list.rows }), 0, true)
  await list.next()
  expect(loadPage.mock.calls.flat()).toEqual([1, 2, 1, 2, 3])
})
