import { expect, it } from 'vitest'
import { readAllRows } from './readAllRows'

/**
 * A server with 450 rows. `meanwhile` changes the rows before each page is sent. `most`: the largest page that the
 * server sends.
 */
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
  ['of a list that does not change', server()],
  ['even if a row moves up in the list meanwhile', server(moveUp)],
  ['even if a row is deleted meanwhile', server(dropFirst)],
  ['even if the server sends shorter pages than requested', server(undefined, 50)],
  [
    'even if the server sends no total',
    async (...asked: [number, number]) => ({ ...(await server()(...asked)), total: 0 }),
  ],
])('readAllRows returns all rows %s', async (_, load) => {
  const rows = await readAllRows(load, String)
  expect(rows?.sort((a, b) => a - b)).toEqual(Array.from({ length: 450 }, (_, at) => at))
})

it('readAllRows returns `undefined` if a page could not be loaded', async () => {
  const load = server()
  expect(await readAllRows(async (page, size) => (page === 3 ? undefined : load(page, size)), String)).toBeUndefined()
})
