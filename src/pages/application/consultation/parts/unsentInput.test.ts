import { expect, test, vi } from 'vitest'
import type { ImMessage } from '@/common/script/Im'
import { unsentInputOf } from './unsentInput'

const disk = vi.hoisted(() => new Map<string, unknown>())
vi.mock('@/common/script/session', () => ({ session: { userId: () => 'me' } }))
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/platform/kept', () => ({
  kept: { get: async (place: string) => disk.get(place) },
  createAutosave: () => ({ scheduleWrite() {}, writeNow: async () => {} }),
}))

let chats = 0
/**
 * Sends the text `sent`, changes the input to `then`, and lets the message arrive. Returns the text of the input after
 * that. `meanwhile`: what happens before the message arrives. 'lost': the request gets no response; 'closed': the phone
 * closes the app; 'cleared': the user empties the input before typing `then`.
 */
async function inputAfterArrival(sent: string, then: string, meanwhile: 'as usual' | 'lost' | 'closed' | 'cleared') {
  const group = `chat ${chats++}`
  if (meanwhile === 'closed')
    disk.set(`chat:me:${group}`, { text: then, tried: { text: sent, key: 'a', at: 5 }, pictures: [] })
  const unsent = unsentInputOf(group)
  await unsent.storeNow()
  if (meanwhile !== 'closed') unsent.text.value = sent
  const key = meanwhile === 'closed' ? 'a' : unsent.messageKeyFor(sent, 5)
  if (meanwhile === 'cleared') unsent.text.value = ''
  unsent.text.value = then
  if (meanwhile === 'lost') unsent.noteNoResponse()
  expect(await unsent.oldestUncertain()).toBe(sent === then ? 5 : undefined)
  unsent.noteArrived([{ key } as ImMessage])
  expect(await unsent.oldestUncertain()).toBeUndefined()
  return unsent.text.value
}

test.each([
  ['33', '33', 'as usual', ''],
  ['33', '33 毫米', 'as usual', ' 毫米'],
  ['33', '34', 'as usual', '34'],
  ['33', '33', 'lost', ''],
  ['33', '33.5 毫米', 'lost', '33.5 毫米'],
  ['好', '好的，马上到', 'cleared', '好的，马上到'],
  ['33', '33', 'closed', ''],
  ['33', '33.5 毫米', 'closed', '33.5 毫米'],
] as const)(
  'if the user sends %j and then changes the input to %j (%s), the input is %j after the message has arrived',
  async (sent, then, meanwhile, left) => expect(await inputAfterArrival(sent, then, meanwhile)).toBe(left),
)

test('if a sent text got no response, the same text typed and sent again counts as a retry', async () => {
  const unsent = unsentInputOf('again')
  await unsent.storeNow()
  const write = (text: string) => ['', text].forEach((now) => (unsent.text.value = now))
  write('好')
  const key = unsent.messageKeyFor('好', 5)
  write('好')
  unsent.noteNoResponse()
  unsent.noteArrived([{ key } as ImMessage])
  expect(unsent.text.value).toBe('好')
  expect(await unsent.oldestUncertain()).toBeUndefined()
  expect(unsent.messageKeyFor('好', 6)).toBe(key)
  unsent.noteArrived([{ key } as ImMessage])
  expect(unsent.text.value).toBe('')
  write('好')
  expect(unsent.messageKeyFor('好', 7)).not.toBe(key)
})

test('if a message arrives while the user is typing the same text again, this text becomes a new message', async () => {
  const unsent = unsentInputOf('composed')
  await unsent.storeNow()
  unsent.text.value = '好'
  const key = unsent.messageKeyFor('好', 5)
  unsent.setComposing(true)
  for (const now of ['', 'hao']) unsent.text.value = now
  unsent.noteArrived([{ key } as ImMessage])
  unsent.text.value = '好'
  unsent.setComposing(false)
  expect(unsent.text.value).toBe('好')
  expect(unsent.messageKeyFor('好', 6)).not.toBe(key)
})
