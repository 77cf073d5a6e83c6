import { expect, test, vi } from 'vitest'
import { createRegionCountLoader } from './clusters'
import { INITIAL_FILTERS, mapLayers } from './layers'

test('if the map zooms to another administrative level, it shows the stored counts without a new request', async () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
  const countsWith = (n: number) => [{ n }]
  let calls = 0
  let isOffline = false
  const countsOf = createRegionCountLoader({
    getPostData: (async () => {
      calls++
      return !isOffline && { type: 1, resultdata: { CityData: countsWith(calls), CountryData: countsWith(calls) } }
    }) as never,
  })
  const loadCounts = (level: string, filter = {}) => countsOf(mapLayers[1], { ...INITIAL_FILTERS, ...filter }, level)
  expect(await loadCounts('市')).toEqual(countsWith(1))
  expect(await loadCounts('区')).toEqual(countsWith(1))
  expect(await loadCounts('区')).toEqual(countsWith(2))
  expect(await loadCounts('市')).toEqual(countsWith(2))
  // The same applies if the level changes while a request is running.
  const reloaded = loadCounts('市')
  await loadCounts('区')
  expect(await reloaded).toEqual(countsWith(3))
  expect(await loadCounts('市')).toEqual(countsWith(3))
  // Offline, the map shows the old counts, but never counts that belong to another filter.
  isOffline = true
  expect(await loadCounts('市')).toEqual(countsWith(3))
  expect(await loadCounts('市', { HazardType: '滑坡' })).toBeUndefined()
})
