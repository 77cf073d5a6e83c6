/*
 * Checks what `cutToBound` returns for shapes inside, outside and across a square bound.
 */
import { expect, it } from 'vitest'
import { cutToBound } from './cutToBound'

const bound = 'POLYGON((0 0,10 0,10 10,0 10,0 0))'

// The self-crossing outline reaches x = 12, beyond the bound, so 'whole' there comes from the
// validity check, which runs before any cutting.
it.each<[string, string, string[] | 'whole']>([
  ['an area inside the bound stays whole', 'POLYGON((1 1,2 1,2 2,1 1))', 'whole'],
  ['an area outside the bound is removed', 'POLYGON((11 1,12 1,12 2,11 1))', []],
  ['an area whose outline crosses itself stays whole', 'POLYGON((8 1,12 5,12 1,8 5,8 1))', 'whole'],
  [
    'a line that leaves the bound and returns gives two pieces',
    'LINESTRING(1 5,12 5,12 7,1 7)',
    ['LINESTRING (1 5, 10 5)', 'LINESTRING (10 7, 1 7)'],
  ],
  ['a point inside the bound stays whole', 'POINT(3 3)', 'whole'],
])('cutting shapes at a bound: %s', (_, shape, wanted) => expect(cutToBound(bound, shape)).toEqual(wanted))

it('if an area is partly outside the bound, only the part inside is left after the cut', () => {
  const [piece, ...more] = cutToBound(bound, 'POLYGON((8 1,12 1,12 3,8 3,8 1))')
  expect(more).toEqual([])
  expect(piece).toContain('10 3')
  // No coordinate may keep the old right edge x = 12; the corner 12 3 moves to 10 3.
  expect(piece).not.toContain('12')
})
