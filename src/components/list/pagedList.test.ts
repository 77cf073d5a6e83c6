import { expect, it, vi } from 'vitest'
import type { ListSource } from '@/common/types'
import { createPagedList } from './pagedList'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

/** A server whose responses the test releases one by one. */
function server(all: number[], more: Partial<ListSource<{ key: string }, number>> = {}) {
  const calls: { page: number; size: number; key: string; respond(ok?: boolean): Promise<void> }[] = []
  const list = createPagedList<{ key: string }, number>(
    {
      size: 2,
      load: ({ page, size, filter }) =>
        new Promise((resolve) =>
          calls.push({
            page,
            size,
            key: filter.key,
            respond: async (ok = true) => {
              const rows = size ? all.slice((page - 1) * size, page * size) : all
              resolve(ok ? { rows, total: all.length } : undefined)
              await new Promise((done) => setTimeout(done))
            },
          }),
        ),
      ...more,
    },
    { key: '' },
  )
  return { list, calls, last: () => calls[calls.length - 1] }
}

it('a list appends page after page until all rows are loaded', async () => {
  const { list, calls, last } = server([1, 2, 3, 4])
  list.restart()
  expect(list.state).toBe('loading')
  list.next()
  expect(calls).toHaveLength(1)
  await last().respond()
  expect([list.rows, list.state, list.total]).toEqual([[1, 2], 'more', 4])
  list.next()
  await last().respond()
  expect([list.rows, list.state]).toEqual([[1, 2, 3, 4], 'end'])
  list.next()
  expect(calls.map((call) => call.page)).toEqual([1, 2])
})

it('a refresh of a list reloads all rows that it shows', async () => {
  const { list, calls, last } = server([1, 2, 3, 4, 5, 6])
  list.restart()
  await last().respond()
  list.next()
  await last().respond()
  const { restartCount } = list
  list.refresh()
  expect(list.rows).toEqual([1, 2, 3, 4])
  await last().respond(false)
  expect([list.rows, list.state]).toEqual([[1, 2, 3, 4], 'failed'])
  // A retry repeats the reload, and the next page continues after the reloaded rows.
  list.next()
  await last().respond()
  list.next()
  await last().respond()
  expect([list.rows, list.state, list.restartCount]).toEqual([[1, 2, 3, 4, 5, 6], 'end', restartCount])
  expect(calls.map(({ page, size }) => [page, size])).toEqual([
    [1, 2],
    [2, 2],
    [1, 4],
    [1, 4],
    [3, 2],
  ])
})

it('if the user has typed a new search text but not searched, a refresh uses the filter of the last search', async () => {
  const all = [1, 2, 3, 4, 5]
  const { list, calls, last } = server(all)
  list.restart()
  await last().respond()
  list.next()
  await last().respond()
  list.next()
  list.filter.key = 'typed but not searched'
  // The server deletes row 4, which the list shows, and row 5, which is not loaded yet.
  all.splice(3)
  list.refresh()
  await calls[2].respond()
  expect(list.rows).toEqual([1, 2, 3, 4])
  await last().respond()
  expect([list.rows, list.state, list.total]).toEqual([[1, 2, 3], 'end', 3])
  all.length = 0
  list.refresh()
  await last().respond()
  expect([list.rows, list.state]).toEqual([[], 'end'])
  expect(calls.every(({ key }) => key === '')).toBe(true)
})

it('a refresh during a search repeats this search, and ignores what the user has typed since', async () => {
  const { list, calls, last } = server([1, 2, 3])
  list.filter.key = 'searched'
  list.restart()
  list.filter.key = 'searched, and typed on'
  list.refresh()
  await last().respond()
  expect(list.rows).toEqual([1, 2])
  expect(calls.map(({ page, size, key }) => [page, size, key])).toEqual([
    [1, 2, 'searched'],
    [1, 2, 'searched'],
  ])
})

it('if the user deletes a row, the row disappears at once, even if the list was reloaded after the user had tapped the row', async () => {
  const all = [{ key: 'a' }, { key: 'b' }, { key: 'c' }]
  const pending: (() => void)[] = []
  const load = () => {
    const rows = structuredClone(all)
    return new Promise<{ rows: typeof all; total: number }>((done) => pending.push(() => done({ rows, total: 3 })))
  }
  const list = createPagedList({ load }, {})
  const started = list.restart()
  pending.shift()!()
  await started
  const tapped = list.rows[1]!
  const secondRefresh = list.refresh()
  pending.shift()!()
  await secondRefresh
  void list.refresh(tapped)
  expect(list.rows).toEqual([{ key: 'a' }, { key: 'c' }])
})

it('if a page could not be loaded, a list keeps its rows and requests the same page again', async () => {
  const { list, calls, last } = server([1, 2, 3])
  list.restart()
  await last().respond()
  list.next()
  await last().respond(false)
  expect([list.rows, list.state]).toEqual([[1, 2], 'failed'])
  list.next()
  await last().respond()
  expect([list.rows, list.state]).toEqual([[1, 2, 3], 'end'])
  expect(calls.map((call) => call.page)).toEqual([1, 2, 2])
})

it('a list ignores a late response to an earlier search', async () => {
  const { list, calls, last } = server([1, 2, 3])
  list.restart()
  list.filter.key = 'new'
  list.restart()
  await calls[1].respond()
  await calls[0].respond()
  expect(list.rows).toEqual([1, 2])
  list.filter.key = 'typed but not searched'
  list.next()
  await last().respond()
  expect(calls.map((call) => call.key)).toEqual(['', 'new', 'new'])
  expect(list.rows).toEqual([1, 2, 3])
})

it('a list is complete after a page that is not full, after the last page, or after a response with all rows', async () => {
  const short = createPagedList({ load: async () => ({ rows: [1], total: 99 }) }, {})
  await short.restart()
  expect(short.state).toBe('end')

  const load = async ({ page }: { page: number }) => ({ rows: [page, page], total: 2 })
  const pages = createPagedList({ size: 2, totalCounts: 'pages', load }, {})
  await pages.restart()
  expect(pages.state).toBe('more')
  await pages.next()
  expect([pages.rows, pages.state]).toEqual([[1, 1, 2, 2], 'end'])

  const whole = createPagedList({ size: 'whole', load: async () => ({ rows: [1, 2, 3], total: 0 }) }, {})
  await whole.restart()
  expect([whole.rows, whole.state]).toEqual([[1, 2, 3], 'end'])
})

it.each([
  ['a colleague saves a record, which moves to the top', 5, 1],
  ['colleagues save so many records that the page has no new row', 6, 2],
])('a list shows no row twice if, before its next page loads, %s', async (_, length, savedCount) => {
  const all = Array.from({ length }, (_, at) => ({ key: at + 1 }))
  const load = async ({ page, size }: { page: number; size: number }) => ({
    rows: structuredClone(all.slice((page - 1) * size, page * size)),
    total: all.length,
  })
  const list = createPagedList({ size: 2, load }, {})
  await list.restart()
  all.unshift(...all.splice(-savedCount))
  for (let next = 0; next < 3 && list.state === 'more'; next++) await list.next()
  expect([list.rows.map(({ key }) => key), list.state]).toEqual([[1, 2, 3, 4], 'end'])
})

it.each([0, 9])('a list ends if the server repeats a page for ever (total: %i)', async (total) => {
  const load = vi.fn(async () => ({ rows: [1, 2], total }))
  const list = createPagedList({ size: 2, load }, {})
  await list.restart()
  while (list.state === 'more' && load.mock.calls.length < 9) await list.next()
  expect([list.rows, list.state, load.mock.calls.length]).toEqual([[1, 2], 'end', total ? 5 : 2])
})

it('a restart empties the list unless `keepRows` is set', async () => {
  for (const keepRows of [false, true]) {
    const { list, last } = server([1, 2], { keepRows })
    list.restart()
    await last().respond()
    list.restart()
    expect(list.rows).toEqual(keepRows ? [1, 2] : [])
    await last().respond(false)
    expect([list.rows.length, list.state]).toEqual([keepRows ? 2 : 0, 'failed'])
  }
  const refused = createPagedList({ load: async () => ({ refused: '没有权限' }) }, {})
  await refused.restart()
  expect([refused.state, refused.refusal]).toEqual(['failed', '没有权限'])
  const broken = createPagedList({ load: () => Promise.reject(new Error('no rows')) }, {})
  await broken.restart()
  expect(broken.state).toBe('failed')
})

it.each([
  [null, 'end'],
  [{ error: 'no list' }, 'failed'],
])('a list does not stay in the loading state if the server sends %o instead of rows', async (rows, state) => {
  const list = createPagedList({ load: async () => ({ rows: rows as unknown as number[], total: 0 }) }, {})
  await list.restart()
  expect([list.rows, list.state]).toEqual([[], state])
})
