import { expect, test, vi } from 'vitest'
import { regionCounts } from './clusters'
import { START, layerKinds } from './layers'

test('another level shows the counts that came before, the same one asks what has changed', async () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
  const counts = (n: number) => [{ n }]
  let calls = 0
  let fails = false
  const countsOf = regionCounts({
    getPostData: (async () => {
      calls++
      return !fails && { type: 1, resultdata: { CityData: counts(calls), CountryData: counts(calls) } }
    }) as never,
  })
  const ask = (level: string, filter = {}) => countsOf(layerKinds[1], { ...START, ...filter }, level)
  expect(await ask('市')).toEqual(counts(1))
  expect(await ask('区')).toEqual(counts(1))
  expect(await ask('区')).toEqual(counts(2))
  expect(await ask('市')).toEqual(counts(2))
  // Without a network the old ones are better than none, but not those of another filter.
  fails = true
  expect(await ask('市')).toEqual(counts(2))
  expect(await ask('市', { HazardType: '滑坡' })).toBeUndefined()
})
