import { expect, it, vi } from 'vitest'
import { rangeLayers, type NewPointComparison, type RangeHostFunctions } from '@/core/ranges'
import { http } from '@/platform/http'
import type { FrameBridge, Reply } from '@/platform/types'
import type { RangeHandover } from './rangeStores'
import { createSwitchingStore } from './switchingStore'

/** Opens a map and returns where it reads a layer. */
async function findSource(
  openedOnline: boolean,
  isOffline: boolean,
  comparison: NewPointComparison,
  isPending: boolean,
): Promise<string> {
  vi.stubGlobal('localStorage', { getItem: () => null })
  const sources: string[] = []
  vi.spyOn(http, 'request').mockImplementation(() => {
    sources.push('server')
    return Promise.resolve({ statusCode: 200, data: { Success: true, Result: null } } as Reply)
  })
  const host: Partial<RangeHostFunctions> = {
    isOffline: () => isOffline,
    compareWithNewPoint: () => Promise.resolve(comparison),
    isPending: () => Promise.resolve(isPending),
    findPendingOfOthers: () => Promise.resolve([]),
    saveOnPhone: () => Promise.resolve(true),
  }
  const database = {
    run: () => {
      sources.push('phone')
      return Promise.resolve({ ok: true, rows: [], changes: 0 })
    },
  }
  const messages = { toast: () => {}, dialog: () => Promise.resolve('ok') }
  const bridge = { self: { options: { host } }, db: database, messages } as unknown as FrameBridge
  const handover = { Code: 'a', Type: 1, rowData: { UNIFIEDCODE: 'a' }, loginflag: openedOnline } as RangeHandover
  await createSwitchingStore(bridge, handover).load(rangeLayers[0]!, () => false)
  return sources.join() || 'nowhere'
}

it.each([
  // opened online, offline now, new point with the same code, pending upload of this layer
  [true, false, 'none', false, 'server'],
  [true, false, 'none', true, 'phone'],
  [true, false, 'same', false, 'phone'],
  [true, false, 'other', true, 'server'],
  [true, true, 'none', false, 'phone'],
  [true, true, 'other', false, 'nowhere'],
  [false, true, 'none', false, 'phone'],
  [false, true, 'other', false, 'nowhere'],
  [false, false, 'none', false, 'phone'],
  [false, false, 'other', false, 'server'],
] as const)(
  'opened online: %s, offline: %s, new point with the same code: %s, pending upload: %s: the layer is read from: %s',
  async (openedOnline, isOffline, comparison, isPending, source) =>
    expect(await findSource(openedOnline, isOffline, comparison, isPending)).toBe(source),
)
