import { expect, it } from 'vitest'
import { readAll } from './readAll'

/** A server with 450 rows; `meanwhile` changes them before a page is sent. */
function server(meanwhile: (rows: number[], call: number) => void = () => {}, most = Infinity) {
  let rows = Array.from({ length: 450 }, (_, at) => at)
  let calls = 0
  return async (page: number, size: number) => {
    const own = [...rows]
    meanwhile(own, ++calls)
    rows = own
    const length = Math.min(size, most)
    return { rows: rows.slice((page - 1) * length, page * length), total: rows.length }
  }
}
const moveUp = (rows: number[], call: number) => call === 2 && rows.unshift(...rows.splice(300, 1))
const dropFirst = (rows: number[], call: number) => call === 2 && rows.shift()

it.each([
  ['that stay as they are', server()],
  ['of which one moves up while they are read', server(moveUp)],
  ['of which one goes while they are read', server(dropFirst)],
  ['in pages that the server makes shorter', server(undefined, 50)],
  [
    'that the server does not count',
    async (...asked: [number, number]) => ({ ...(await server()(...asked)), total: 0 }),
  ],
])('brings all rows %s', async (_, load) => {
  const rows = await readAll(load, String)
  expect(rows?.sort((a, b) => a - b)).toEqual(Array.from({ length: 450 }, (_, at) => at))
})

it('hands out no part when a page does not come', async () => {
  const load = server()
  expect(await readAll(async (page, size) => (page === 3 ? undefined : load(page, size)), String)).toBeUndefined()
})
