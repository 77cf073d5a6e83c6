import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Messages, Row } from '@/platform/types'
import { bindLeft, useAttachments } from './attachments'

const line = vi.hoisted(() => ({ isGood: false, refuses: '', asked: 0, sent: [] as string[], bound: [] as string[] }))
/** Copies on the phone; nothing: it cannot read any right now. */
const phone = vi.hoisted(() => ({ files: new Set<string>() as Set<string> | undefined }))
/** What the answer with the groups waits for. */
const groups = vi.hoisted(() => vi.fn(async () => {}))
/** He reads it when the test says so. */
const reads = vi.hoisted(() => vi.fn())
vi.mock('@/common/script/cutOff', () => ({ tellsAnywhere: () => reads }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '12' } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/platform/pages', () => ({ usePage: () => undefined }))
vi.mock('@/platform/files', () => ({
  files: {
    async keep({ name }: Row) {
      phone.files!.add(`_doc/waiting/${name}`)
      return { path: `_doc/waiting/${name}` }
    },
    remove: async (path: string) => phone.files!.delete(path),
    list: async (folder: string) =>
      !phone.files ? [] : folder === '_doc' ? ['waiting'] : [...phone.files].map((path) => path.split('/')[2]),
  },
}))
vi.mock('@/platform/messages', () => ({
  messages: { loading: () => () => {}, dialog: async () => (line.asked++, 'cancel') },
}))
vi.mock('./mediaServer', () => ({
  credentials: () => ({}),
  groupFor: (_: string, [group]: Row[]) => group,
  async uploadFile({ path, name }: Row) {
    const isThere = path.startsWith('tmp/') || phone.files?.has(path)
    if (!line.isGood || !isThere || name === line.refuses) return {}
    line.sent.push(name)
    return name.startsWith('film') ? { tooLarge: true } : { key: name }
  },
  bindingOf: (file: string, _: string, owner: string) => `${owner} ${file}`,
}))
vi.mock('@/common/script/constructionentry', () => {
  const done = async () => ({ success: line.isGood })
  return {
    constructionentry: {
      getMediaNodelist: async () => (await groups(), { fileNodeDTOs: [{ nodeID: 'n', nodeName: '照片' }] }),
      GetMediaInfo: async () => ({ success: true, data: { bussinessGuid: 'b', isComplete: 1 } }),
      getAddBusinessInfoAll: async (_: unknown, bindings: string[]) => (line.bound.push(...bindings), done()),
      getUpdataSaveMedia: done,
    },
  }
})

const web = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => web.get(key) ?? null,
  setItem: (key: string, text: string) => web.set(key, text),
})
const told = vi.fn()
const toast = vi.fn()
const says = { toast, dialog: ({ text }: Row) => told(text) } as unknown as Messages
const photo = (name: string) => ({ path: `tmp/${name}`, name, ext: 'jpg', type: '', size: 1 })
/** One save, which may have made several records. */
async function save(name: string, ...owners: string[]) {
  const media = useAttachments(() => {}, says)
  await media.load('')
  media.add('n', [photo(name)])
  await Promise.all(owners.map((owner) => media.bind(owner)))
  return media
}
beforeEach(async () => {
  Object.assign(line, { isGood: false, asked: 0, sent: [], bound: [] })
  phone.files = new Set()
  for (const heard of [told, toast, reads]) heard.mockReset()
  await kept.clear('')
})

test('each photo of a record waits for a better network, whatever is saved after it, and its person is asked once', async () => {
  // Photos that `bindWaiting` brings have one note for their record.
  phone.files!.add('_doc/waiting/0')
  await kept.set('binding:12:a', [{ node: 'n', name: '0', ext: 'jpg', kept: '_doc/waiting/0' }])
  for (const name of ['1', '2']) await save(name, 'a')
  line.asked = 0
  // The network comes while the app starts.
  await Promise.all([bindLeft(says), bindLeft(says)])
  expect(line.asked).toBe(1)
  await save('3', 'b')

  line.isGood = true
  // A save that gets through leaves the others alone.
  await save('4', 'a')
  expect(line.bound).toEqual(['a 4'])
  await bindLeft(says)
  expect(line.bound.sort()).toEqual(['a 0', 'a 1', 'a 2', 'a 4', 'b 3'])
  expect(await kept.keys()).toEqual([])
  expect([...phone.files!]).toEqual([])
})

test('whoever puts off the photos of one record is not asked about the others in that run, and none is forgotten', async () => {
  const owners = ['a', 'b', 'c']
  for (const owner of owners) await save(owner, owner)
  for (const starts of [1, 2]) {
    await Promise.all([bindLeft(says), bindLeft(says)])
    expect(line.asked).toBe(owners.length + starts)
  }
  // What hindered the first one does not hinder the others.
  line.refuses = 'a'
  line.isGood = true
  await bindLeft(says)
  expect(line.asked).toBe(6)
  expect((await kept.keys()).join()).toMatch(/^binding:12:a[^,]*$/)
  line.refuses = ''
  await bindLeft(says)
  expect(line.bound.slice(-1)).toEqual(['a a'])
  expect([line.asked, await kept.keys(), [...phone.files!]]).toEqual([6, [], []])
})

test('a photo that waits for two records gets to both', async () => {
  await save('1', 'a', 'b')
  line.isGood = true
  line.asked = 0
  await bindLeft(says)
  expect(line.bound).toEqual(['a 1', 'b 1'])
  expect(line.asked).toBe(0)
  expect(await kept.keys()).toEqual([])
  expect([...phone.files!]).toEqual([])
})

test('a photo that has taken the last room of the phone gets to its record all the same', async () => {
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  await save('1', 'a')
  line.isGood = true
  await bindLeft(says)
  expect(line.bound).toEqual(['a 1'])
  full.mockRestore()
  expect([...(await kept.keys()), ...phone.files!]).toEqual([])
})

test.each(['before the app starts anew', 'while it is on its way'])(
  'a photo that waits is deleted by its person %s, and is not sent',
  async (when) => {
    const { groups, remove } = await save(when, 'a')
    Object.assign(line, { isGood: true, asked: 0 })
    const going = when.startsWith('while') && bindLeft(says)
    await remove(groups.value[0]!.files[0]!)
    await going
    await vi.waitFor(async () => expect([...(await kept.keys()), ...phone.files!]).toEqual([]))
    await bindLeft(says)
    expect([line.bound, line.asked]).toEqual([[], 0])
  },
)

test('what is nowhere any more is told once and holds up nothing; a phone that reads nothing has lost nothing', async () => {
  const file = (name: string, at: object = { kept: `_doc/waiting/${name}` }) => ({ node: 'n', name, ext: 'jpg', ...at })
  await kept.set('binding:12:a', [file('1'), file('2', {}), file('3', { fileKey: '3' })])
  await kept.set('binding:12:b', [file('4')])
  phone.files = undefined
  await bindLeft(says)
  expect(await kept.get('binding:12:b')).toMatchObject([file('4')])
  expect(told.mock.calls).toEqual([[expect.stringContaining('：2。')]])

  phone.files = new Set()
  line.asked = 0
  await bindLeft(says)
  await bindLeft(says)
  expect(told.mock.calls.slice(1)).toEqual([[expect.stringContaining('：1。')], [expect.stringContaining('：4。')]])
  // For the one that the server has.
  expect(line.asked).toBe(2)
  line.isGood = true
  await bindLeft(says)
  expect(line.bound.at(-1)).toBe('a 3')
  expect(await kept.keys()).toEqual([])
})

test('a film that is too large stays while its record is not saved, and goes with the save', async () => {
  line.isGood = true
  const media = useAttachments(() => {}, says)
  await media.load('')
  media.add('n', ['film', '1'].map(photo))
  await vi.waitFor(() => expect(media.waiting()).toMatchObject([{ kept: '_doc/waiting/film' }, { fileKey: '1' }]))
  expect(toast).toHaveBeenCalledWith(expect.stringContaining('film'), expect.anything())
  expect(phone.files).toContain('_doc/waiting/film')
  // Whoever has missed the toast reads it once more.
  reads.mockResolvedValue(true)
  await Promise.all(['a', 'b'].map((owner) => media.bind(owner)))
  expect([line.bound, [...phone.files!], await kept.keys()]).toEqual([['a 1', 'b 1'], [], []])
  expect(reads).toHaveBeenCalledTimes(1)
})

test('a film that is refused after its records were saved stays until its person has read of it, once', async () => {
  await save('film 2', 'a', 'b')
  line.isGood = true
  // The phone closes the app before, or somebody else holds it.
  reads.mockResolvedValue(false)
  await bindLeft(says)
  expect(phone.files).toContain('_doc/waiting/film 2')

  let hasRead = (_: boolean) => {}
  reads.mockReset().mockReturnValue(new Promise((read) => (hasRead = read)))
  line.sent = []
  const going = bindLeft(says)
  await vi.waitFor(() => expect(reads).toHaveBeenCalledWith(expect.stringContaining('film 2'), true))
  expect([...phone.files!]).toEqual(['_doc/waiting/film 2'])
  hasRead(true)
  await going
  expect([line.sent, [...phone.files!], await kept.keys()]).toEqual([['film 2'], [], []])
  expect(told).not.toHaveBeenCalled()
})

test('a photo that waits for its group goes up, also when the form asks for those of its record meanwhile', async () => {
  line.isGood = true
  phone.files!.add('_doc/waiting/1')
  const after = (ms: number) => new Promise<void>((now) => setTimeout(now, ms))
  groups.mockReturnValueOnce(after(20)).mockReturnValueOnce(after(60))
  const media = useAttachments(() => {}, says)
  media.resume([{ node: '', group: '照片', name: '1', ext: 'jpg', kept: '_doc/waiting/1' }])
  await after(0)
  await media.load('k')
  await vi.waitFor(() => expect(media.waiting()).toMatchObject([{ node: 'n', fileKey: '1' }]))
  expect(media.groups.value[0]!.files).toMatchObject([{ name: '1', state: undefined }])
})
