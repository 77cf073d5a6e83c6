/*
 * Runs `cutPieces` on WKT shapes against a square from 0 to 10 and compares the returned pieces.
 */
import { expect, it } from 'vitest'
import { cutPieces } from './cutPieces'

const bound = 'POLYGON((0 0,10 0,10 10,0 10,0 0))'

it.each<[string, string, string[] | 'whole']>([
  ['inside', 'POLYGON((1 1,2 1,2 2,1 1))', 'whole'],
  ['outside', 'POLYGON((11 1,12 1,12 2,11 1))', []],
  ['self-crossing', 'POLYGON((8 1,12 5,12 1,8 5,8 1))', 'whole'],
  ['a line that leaves twice', 'LINESTRING(1 5,12 5,12 7,1 7)', ['LINESTRING (1 5, 10 5)', 'LINESTRING (10 7, 1 7)']],
  ['a point', 'POINT(3 3)', 'whole'],
])('cutting a shape: %s', (_, shape, wanted) => expect(cutPieces(bound, shape)).toEqual(wanted))

it('an area is cut at the bound', () => {
  const [piece, ...more] = cutPieces(bound, 'POLYGON((8 1,12 1,12 3,8 3,8 1))')
  expect(more).toEqual([])
  // The cut edge lies at x = 10; `toContain` leaves open at which corner the ring of the piece
  // starts.
  expect(piece).toContain('10 3')
  expect(piece).not.toContain('12')
})
