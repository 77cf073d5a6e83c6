/*
 * Tests how the region levels fill, fail and reset, with a fake loader instead of server requests.
 * The levels read parent codes from the `state` object of the test and write each choice back to
 * it.
 */
import { expect, it, vi } from 'vitest'
import { createRegionLevels } from './regions'

it('if some region lists could not be loaded, a retry loads only these lists', async () => {
  const state = { province: '', city: '', county: '' }
  const below = vi.fn(async (parent: string) => [{ name: `below ${parent}`, value: `${parent}1` }] as const)
  const failNextCall = () => below.mockResolvedValueOnce(undefined as never)
  const regions = createRegionLevels(state, 3, below as never)
  const shownLevels = () => regions.levels.map(({ failed, options }) => (failed ? 'failed' : (options[0]?.name ?? '')))

  failNextCall()
  await regions.start()
  expect(shownLevels()).toEqual(['failed', '', ''])
  await regions.retry()
  expect(shownLevels()).toEqual(['below 0', '', ''])

  failNextCall()
  await regions.choose(0, 'A')
  expect(shownLevels()).toEqual(['below 0', 'failed', ''])
  below.mockClear()
  await regions.retry()
  expect(below.mock.calls).toEqual([['A']])
  expect(shownLevels()).toEqual(['below 0', 'below A', ''])

  // After the user clears or changes a region, a failed list below the old region is no longer shown as failed.
  failNextCall()
  await regions.choose(1, 'B')
  regions.clear()
  expect(shownLevels()).toEqual(['below 0', '', ''])
  // The queued failure goes to the call for C. When it arrives, the province is already D, so
  // `fill` ignores it.
  failNextCall()
  await Promise.all([regions.choose(0, 'C'), regions.choose(0, 'D')])
  expect(shownLevels()).toEqual(['below 0', 'below D', ''])
})

it.each([3, 4])('in a city without counties, the towns are no counties (%i levels)', async (depth) => {
  const towns = [{ name: '清溪镇', value: '441900115' }]
  const state = { province: '440000', city: '441900', county: '', town: '441900115' }
  const regions = createRegionLevels(state, depth, async (parent) => (parent === '441900' ? towns : []))
  // With 3 levels there is no level for towns, so they are dropped. With 4 levels they appear at
  // index 3.
  const expected = [[], [], [], towns].slice(0, depth)
  await regions.start()
  expect(regions.levels.map(({ options }) => options)).toEqual(expected)
  // `choose` does nothing if the code is unchanged, so the city must be emptied before it can be
  // chosen again.
  await regions.choose(1, '')
  await regions.choose(1, '441900')
  expect(regions.levels.map(({ options }) => options)).toEqual(expected)
})
