import { expect, test, vi } from 'vitest'

vi.mock('@/platform/messages', () => ({ messages: {} }))
vi.mock('@/platform/update', () => ({ update: {} }))
vi.mock('./request', () => ({ apiRequest: {} }))
const { decide } = await import('./version-manager')

test.each([
  ['1.2.3', '1.2.3', ''],
  ['1.2.3', '2.0.0', 'apk'],
  ['1.2.3', '1.3.0', 'wgt'],
  ['1.2.3', '1.2.4', 'wgt'],
  ['1.3.0', '1.2.9', ''],
  ['2.0.0', '1.5.0', 'wgt'],
  ['1.2', '1.2.0', ''],
  ['1.02.3', '1.2.3', ''],
  ['1.2.3', undefined, ''],
])('%s installed, %s on the server: %s', (installed, VersionCode, type) => {
  expect(decide(installed, { VersionCode, url: 'apk', wgturl: 'wgt' })).toMatchObject({ type, url: type })
})
