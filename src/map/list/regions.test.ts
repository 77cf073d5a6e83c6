import { expect, it, vi } from 'vitest'
import { mapRegions } from './regions'

it('asks again for a list that got no answer, and only below what is chosen now', async () => {
  const state = { province: '', city: '', county: '' }
  const below = vi.fn(async (parent: string) => [{ name: `below ${parent}`, value: `${parent}1` }] as const)
  const lose = () => below.mockResolvedValueOnce(undefined as never)
  const regions = mapRegions(state, 3, below as never)
  const seen = () => regions.levels.map(({ failed, options }) => (failed ? 'failed' : (options[0]?.name ?? '')))

  lose()
  await regions.start()
  expect(seen()).toEqual(['failed', '', ''])
  await regions.retry()
  expect(seen()).toEqual(['below 0', '', ''])

  lose()
  await regions.choose(0, 'A')
  expect(seen()).toEqual(['below 0', 'failed', ''])
  below.mockClear()
  await regions.retry()
  expect(below.mock.calls).toEqual([['A']])
  expect(seen()).toEqual(['below 0', 'below A', ''])

  // Nothing is missing below a choice that was taken back, nor below an earlier one.
  lose()
  await regions.choose(1, 'B')
  regions.clear()
  expect(seen()).toEqual(['below 0', '', ''])
  lose()
  await Promise.all([regions.choose(0, 'C'), regions.choose(0, 'D')])
  expect(seen()).toEqual(['below 0', 'below D', ''])
})
