import { expect, test, vi } from 'vitest'
import { useRegionFilter } from './useRegionFilter'

const area = (F_AreaCode: string) => ({ F_AreaCode, F_AreaName: F_AreaCode })
const below: Record<string, string[]> = { 0: ['51', '52'], 51: ['5101', '5102'], 52: ['5201', '5202'] }
vi.mock('@/common/script/mapview', () => ({
  mapview: { getDistrict: async (of: string) => ({ Success: true, Result: (below[of] ?? []).map(area) }) },
}))

test('if two columns of the region picker stop at the same time, the cities belong to the chosen province', async () => {
  const districts = useRegionFilter('', () => undefined)
  await districts.start()
  districts.turn(0, '51')
  await vi.waitFor(() => expect(districts.columns.value[1]).toHaveLength(3))
  districts.turn(0, '52')
  districts.turn(1, '5102')
  await vi.waitFor(() => expect(districts.columns.value[1]!.map(({ value }) => value)).toEqual(['', '5201', '5202']))
  expect(districts.codes.value).toEqual(['52', '', ''])
})
