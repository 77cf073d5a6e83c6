import { beforeEach, expect, test, vi } from 'vitest'
import type { Page } from '@/platform/types'
import { askOnceToRestore } from './restoreQuestion'
import { pointKey, trackSave, waitForSaves } from './runningSaves'

const session = vi.hoisted(() => ({ userId: (): string => '1' }))
vi.mock('@/common/script/session', () => ({ session }))
beforeEach(() => void vi.useFakeTimers())

const newPage = () => ({ ref: { alive: true }, loading: () => () => {} }) as unknown as Page
/** Returns whether the page still waits for a save with this key after `minutes`. */
async function waitsAfter(minutes: number, page: Page, key: string): Promise<boolean> {
  let isWaiting = true
  void waitForSaves(page, [key]).then(() => (isWaiting = false))
  await vi.advanceTimersByTimeAsync(minutes * 60_000)
  return isWaiting
}

test.each([
  ['a page waits while another page is saving its record', newPage(), 'task', '1', true],
  ['a page does not wait for the save of another record', newPage(), 'another', '1', false],
  ['a page does not wait for its own save', undefined, 'task', '1', false],
  ['a page does not wait for a save of another user', newPage(), 'task', '2', false],
])('%s', async (_, opening, key, userId, waits) => {
  const saving = newPage()
  void trackSave(saving.ref, ['task', ''], new Promise(() => {}), async () => undefined)
  session.userId = () => userId
  expect(await waitsAfter(1, opening ?? saving, key)).toBe(waits)
  session.userId = () => '1'
  await vi.advanceTimersByTimeAsync(5 * 60_000)
})

test.each([
  ['restores the input of this save without a question', 'task', 0],
  ['asks about its draft if the save was of another record of the same hazard point', pointKey('1'), 1],
])('a page that has waited for a save %s', async (_, key, questions) => {
  const dialog = vi.fn(async () => 'ok')
  const page = { ...newPage(), dialog } as unknown as Page
  void trackSave(newPage().ref, ['task', pointKey('1')], Promise.resolve(), async () => undefined)
  await waitForSaves(page, [key])
  expect(await askOnceToRestore(page, 0, { name: '', unconfirmed: false, photos: false })).toBe('restore')
  expect(dialog).toHaveBeenCalledTimes(questions)
})

test('a save that never ends counts as ended five minutes after its beginning, however often the record is opened', async () => {
  void trackSave(newPage().ref, ['task'], new Promise(() => {}), async () => undefined)
  expect(await waitsAfter(3, newPage(), 'task')).toBe(true)
  expect(await waitsAfter(1.9, newPage(), 'task')).toBe(true)
  expect(await waitsAfter(0.2, newPage(), 'task')).toBe(false)
})

test('two pages that save the same record do not wait for each other', async () => {
  const [first, second] = [newPage(), newPage()]
  for (const { ref } of [first, second]) void trackSave(ref, ['task'], new Promise(() => {}), async () => undefined)
  expect(await waitsAfter(1, first, 'task')).toBe(false)
  expect(await waitsAfter(1, second, 'task')).toBe(true)
  await vi.advanceTimersByTimeAsync(5 * 60_000)
})
