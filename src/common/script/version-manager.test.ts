/*
 * Checks which package `decideUpdate` picks for a pair of versions, and which failures
 * `updateVersion` shows to the user. The platform and the server are mocked: the dialog accepts
 * each update and each download fails.
 */
import { expect, test, vi } from 'vitest'

/**
 * The mock factories run before ordinary constants exist, so the values they share are created in
 * `vi.hoisted`.
 */
const { messages, get } = vi.hoisted(() => ({ messages: { toast: vi.fn(), dialog: async () => 'ok' }, get: vi.fn() }))
vi.mock('@/platform/messages', () => ({ messages }))
vi.mock('@/platform/update', () => ({ update: { version: '1.2.3', download: async () => false } }))
vi.mock('./request', () => ({ apiRequest: { get } }))
vi.stubGlobal('sessionStorage', { getItem: () => null })
const { decideUpdate, versionManager } = await import('./version-manager')

// Parts are compared as numbers, and a lower minor version blocks a higher patch: 1.3.0 ignores
// 1.2.9.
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
])(
  'with version %s installed and version %s on the server, the type of the update is "%s"',
  (installed, VersionCode, type) => {
    expect(decideUpdate(installed, { VersionCode, url: 'apk', wgturl: 'wgt' })).toMatchObject({ type, url: type })
  },
)

test('if the download of an update fails, the app shows a message, but if the check for an update fails, it shows none', async () => {
  const fail = vi.fn()
  await versionManager.updateVersion({ fail })
  expect(fail).toHaveBeenLastCalledWith({ success: false, message: '检测版本更新失败！' })
  expect(messages.toast).not.toHaveBeenCalled()

  get.mockResolvedValue({ data: { data: { VersionCode: '1.2.4' } } })
  // A second update can start because `pendingUpdate` is cleared once the first has ended.
  await versionManager.updateVersion()
  expect(messages.toast).toHaveBeenCalledWith('下载失败，请检查网络连接！', { at: 'bottom' })
})
