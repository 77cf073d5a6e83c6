/*
 * Checks that a store for new reports asks the device for the position again each time it opens a
 * form. The device module is mocked, so each round of the loop sets what locate answers, and the
 * late fields must carry that answer.
 */
import { expect, test, vi } from 'vitest'
import { device } from '@/platform/device'
import type { PositionFix } from '@/platform/types'
import { createStoreForNewReport } from './report'

vi.mock('@/common/script/session', () => ({ session: {} }))
vi.mock('@/platform/device', () => ({ device: { locate: vi.fn() }, isPositionAllowed: async () => true }))

test('in a form that stays open, the next report gets the position at which the user then is', async () => {
  const store = createStoreForNewReport({
    draftKey: 'report',
    moduleId: '',
    blank: () => ({}),
    send: async () => undefined,
    find: async () => 'absent',
  })
  const places = [103.6, 103.9].map((longitude): PositionFix => ({ longitude, latitude: 31, accuracy: 8 }))
  for (const at of places) {
    vi.mocked(device.locate).mockResolvedValue(at)
    const opened = await store.open('key')
    // Without readLateFields, the position is the only late field.
    expect(await Promise.all(opened!.lateFields!)).toEqual([{ at }])
  }
})
