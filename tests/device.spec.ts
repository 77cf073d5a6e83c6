/*
 * Calls `device.locate` inside a harness page and checks three cases in order: no permission, a
 * position with an address, and a failed address lookup. The permission is granted midway, so the
 * order of the steps matters.
 */
import type { Device } from '../src/platform/types'
import { expect, test } from './fixture'

declare const device: Device

test.use({ geolocation: { longitude: 103.6, latitude: 31 } })

test('`locate` returns the position in the requested coordinate system, or `undefined` without permission', async ({
  page,
  context,
  server,
}) => {
  await page.goto('/tests/harness/device.html')
  const locate = (datum: 'wgs84' | 'gcj02', address?: boolean) =>
    page.evaluate(([datum, address]) => device.locate({ datum, address }), [datum, address] as const)
  expect(await locate('wgs84')).toBeUndefined()
  expect(await page.evaluate(() => device.requestPermission('location'))).toBe('refused')

  await context.grantPermissions(['geolocation'])
  const fix = await locate('wgs84', true)
  expect(fix).toMatchObject({ longitude: 103.6, latitude: 31 })
  expect(fix!.address!.slice(0, 3)).toEqual([
    ['country', '中国'],
    ['province', '四川省'],
    ['city', '成都市'],
  ])
  server.fail('/api/address', { status: 500 })
  const moved = await locate('gcj02', true)
  // The same point in GCJ-02 lies about 0.0024° further east. The precision of 3 accepts a
  // difference below 0.0005, so an unconverted 103.6 fails.
  expect(moved!.longitude).toBeCloseTo(103.6024, 3)
  expect(moved!.address).toBeUndefined()
})
