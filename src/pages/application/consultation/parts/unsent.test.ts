import { expect, test, vi } from 'vitest'
import type { ImMessage } from '@/common/script/Im'
import { unsentOf } from './unsent'

const disk = vi.hoisted(() => new Map<string, unknown>())
vi.mock('@/common/script/session', () => ({ session: { userId: () => 'me' } }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/platform/kept', () => ({
  kept: { get: async (place: string) => disk.get(place) },
  keepWriting: () => ({ changed() {}, now: async () => {} }),
}))

let chats = 0
/** What is left of a text that was sent, was typed on, and proves to have arrived. */
async function left(sent: string, then: string, meanwhile?: 'lost' | 'closed') {
  const group = `chat ${chats++}`
  if (meanwhile === 'closed')
    disk.set(`chat:me:${group}`, { text: then, tried: { text: sent, key: 'a', at: 5 }, pictures: [] })
  const unsent = unsentOf(group)
  await unsent.keepNow()
  if (meanwhile !== 'closed') unsent.text.value = sent
  const key = meanwhile === 'closed' ? 'a' : unsent.keyOf(sent, 5)
  unsent.text.value = then
  if (meanwhile === 'lost') unsent.lost()
  expect(await unsent.since()).toBe(sent === then ? 5 : undefined)
  unsent.arrived([{ key } as ImMessage])
  expect(await unsent.since()).toBeUndefined()
  return unsent.text.value
}

test.each([
  ['33', '33', undefined, ''],
  ['33', '33 毫米', undefined, ' 毫米'],
  ['33', '34', undefined, '34'],
  ['33', '33', 'lost', ''],
  ['33', '33.5 毫米', 'lost', '33.5 毫米'],
  ['33', '33', 'closed', ''],
  ['33', '33.5 毫米', 'closed', '33.5 毫米'],
] as const)('%j was sent, %j stands there (%s): %j stays', async (sent, then, meanwhile, stays) =>
  expect(await left(sent, then, meanwhile)).toBe(stays),
)
