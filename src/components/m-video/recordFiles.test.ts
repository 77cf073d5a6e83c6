import { expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { useRecordFiles } from './recordFiles'

/** The photos that the outbox has not uploaded yet, by the key of their record. */
const outbox = vi.hoisted(() => ({}) as Record<string, string[]>)
const settledFileCount = ref(0)
vi.mock('@/common/script/outbox', () => {
  const list = async (key: string) => (outbox[key] ?? []).map((name) => ({ path: name, name, ext: 'jpg' }))
  return {
    get settledFileCount() {
      return settledFileCount
    },
    listPendingFiles: list,
    findPendingFiles: list,
  }
})
vi.mock('@/common/hazard/hazardApi', () => ({ hazardApi: {} }))
vi.mock('@/common/script/fileUrls', () => ({}))
vi.mock('@/common/script/hazardToken', () => ({}))

test("a view shows a new photo until it has read the photo in the server's list", async () => {
  const onServer: Record<string, string[]> = { a: ['old'], b: [] }
  let isGood = true
  let hangingRequest: Promise<unknown> | undefined
  const recordKey = ref('a')
  const { uploaded, waiting, state, load } = useRecordFiles(
    () => recordKey.value,
    async (key) => {
      const listed = onServer[key]!.map((id) => ({ id, src: id, ext: 'jpg' }))
      await hangingRequest
      return isGood ? listed : undefined
    },
  )
  const shown = async () => {
    await nextTick()
    await vi.waitFor(() => expect(state.value).not.toBe('loading'))
    return [...uploaded.value, ...waiting.value].map((tile) => `${tile.id} ${tile.state ?? ''}`.trim())
  }
  const upload = (name: string) => {
    outbox.a = outbox.a!.filter((one) => one !== name)
    onServer.a!.push(`server ${name}`)
    settledFileCount.value++
  }
  outbox.a = ['1', '2']
  void load()
  expect(await shown()).toEqual(['old', '1 sending', '2 sending'])
  upload('1')
  expect(await shown()).toEqual(['old', 'server 1', '2 sending'])
  isGood = false
  upload('2')
  expect([await shown(), state.value]).toEqual([['old', 'server 1', '2'], 'failed'])
  isGood = true
  recordKey.value = 'b'
  expect(await shown()).toEqual([])
  recordKey.value = 'a'
  expect(await shown()).toEqual(['old', 'server 1', 'server 2'])

  // On a weak line, the photo arrives while the first list is still being read, and the next list is not read.
  outbox.b = ['3']
  hangingRequest = new Promise(() => {})
  recordKey.value = 'b'
  await vi.waitFor(() => expect(waiting.value).toMatchObject([{ id: '3', state: 'sending' }]))
  hangingRequest = undefined
  isGood = false
  outbox.b = []
  settledFileCount.value++
  expect(await shown()).toEqual(['3'])
})
