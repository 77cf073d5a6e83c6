/*
 * Tests the two refusals of a clock-in at a fixed site: one by distance, the other by time and by
 * the clock-ins already made. Both return `undefined` when the clock-in is allowed, and otherwise
 * a message.
 */
import { expect, it, vi } from 'vitest'
import { type ClockIn, refusalBeforeLocating, refusalByDistance } from './clockIn'

// The refusals read neither module, so empty objects are enough here.
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/common/script/session', () => ({ session: {} }))

const site = {
  name: '',
  address: '',
  longitude: '104.0657',
  latitude: 30.6594,
  startTime: '2024-05-01 09:00:00',
  endTime: '',
}
/**
 * Metres in one degree of latitude, about 111195. `north` moves only along the meridian, so the
 * distance does not depend on the longitude.
 */
const degree = (Math.PI * 6371008.8) / 180
const north = (metres: number) => ({ longitude: 104.0657, latitude: 30.6594 + metres / degree, accuracy: 10 })

it('a clock-in is allowed only within 4 km of the site', () => {
  expect(refusalByDistance(site, north(3999))).toBeUndefined()
  expect(refusalByDistance(site, north(4001))).toBe('请在4km范围内打卡!')
  expect(refusalByDistance(site, undefined)).toContain('未能获取您的位置')
  for (const unknown of ['', 'x', null as never])
    expect(refusalByDistance({ ...site, longitude: unknown }, north(0))).toContain('缺少坐标')
})

it('a clock-in is allowed from the start time until all clock-ins are made', () => {
  // Each text in `made` is one clock-in of the record; '' is one still to be made.
  const at = (time: string, ...made: string[]) =>
    refusalBeforeLocating(
      { site, steps: made.map((t) => ({ name: '', time: t })) } as unknown as ClockIn,
      new Date(`${time}+08:00`),
    )
  expect(at('2024-05-01T08:59:59', '')).toContain('未到签到时间')
  expect(at('2024-05-01T09:00:00', '')).toBeUndefined()
  expect(at('2024-05-01T12:00:00', '2024-05-01 09:05:00', '')).toBeUndefined()
  expect(at('2024-05-01T12:00:00', '2024-05-01 09:05:00')).toContain('已签到')
})
