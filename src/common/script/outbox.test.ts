/*
 * Checks how pending photos and videos are sent, kept and given up, against a phone, an upload
 * server and a media server held in memory. `upload` notes its calls in `sent` and puts the file's
 * path into `onServer`; the mocked list request and `fetch` read `onServer`, so the tests can tell
 * a file that arrived from one that did not. The tests share this state and the outbox and run in
 * order: a file uploaded by one test stays on the server for the next.
 */
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { addToOutbox, countPendingFiles, findPendingFiles, sendPendingFiles } from './outbox'

/**
 * `vi.mock` factories run before the imports, so `vi.hoisted` creates their shared values early
 * enough. `VIDEO` and `PHOTO` can be plain constants, because the file mock reads them only when
 * it is called.
 */
const sent = vi.hoisted(() => [] as string[])
/** Names of the files in the folder of the photo. `undefined`: the phone lists no files at all at the moment. */
const phone = vi.hoisted(() => ({ files: undefined as string[] | undefined }))
const dialog = vi.hoisted(() => vi.fn())
/** Content of the files on the server, by file name. */
const onServer = vi.hoisted(() => ({}) as Record<string, string>)
/**
 * `upload` deletes a name when it withholds the response, so the next upload of the same file
 * succeeds. A test that needs the fault again must add the name again.
 */
const uploadsWithoutResponse = vi.hoisted(
  () => new Set(['unconfirmed', 'unsent', 'unlisted', 'video', 'half', 'late', 'later']),
)
/** The server answers these uploads that the session has ended. */
const uploadsWithoutSession = vi.hoisted(() => new Set(['expired']))
/** Contents of the files `video` and `half`. The server has only the first half of `half`. */
const VIDEO = new Uint8Array(30_000_000)
const PHOTO = new Uint8Array(300_000)
const web = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => web.get(key) ?? null,
  setItem: (key: string, text: string) => web.set(key, text),
})
vi.mock('./session', () => ({ session: { mode: 'online', userId: () => '12' } }))
vi.mock('./hazardToken', () => ({ hazardToken: () => 't' }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { baseUrl: '/' } }))
vi.mock('@/platform/http', () => ({
  http: {
    // Returns the files of all records, whatever the `guid`, as entries such as `3.jpg;key;jpg`.
    // Record `d` gets `null` instead of text, which makes its list unreadable.
    request: async ({ data }: Row) => ({
      data: { Result: data.guid === 'd' ? [null] : Object.keys(onServer).map((path) => `${path};key;jpg`) },
    }),
  },
}))
/**
 * `isHanging`: the media server doesn't respond, and each request ends with its timeout. `waited`: milliseconds until
 * the latest timeout. `sentBytes`: how much of the video the app has read from the server. `requested`: the files that
 * the app has requested.
 */
const media = { isHanging: false, waited: 0, sentBytes: 0, requested: [] as string[] }
const readVideo = () =>
  new ReadableStream({
    pull(stream) {
      // Arguments are evaluated from left to right: the first chunk is bytes 0 to 49,999, and
      // `sentBytes` is 50,000 afterwards.
      stream.enqueue(VIDEO.subarray(media.sentBytes, (media.sentBytes += 50_000)))
      // The sizes must divide evenly, here into 600 chunks. Otherwise the counter would skip this
      // value and the stream would never close.
      if (media.sentBytes === VIDEO.length) stream.close()
    },
  })
vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
  const stop = new AbortController()
  // Time is only counted here, not spent. Two timeouts of 5,000 created together at 0 both end at
  // 5,000; one created after they have ended ends at 10,000. So parallel waits count once and
  // successive waits add up.
  const end = media.waited + ms
  return Object.assign(stop.signal, { hang: () => stop.abort((media.waited = Math.max(media.waited, end))) })
})
vi.stubGlobal('fetch', async (address: string, { signal }: { signal: AbortSignal & { hang(): void } }) => {
  if (media.isHanging) signal.hang()
  signal.throwIfAborted()
  media.requested.push(address)
  const stored = onServer[address.slice(1)]!
  if (stored.endsWith('video')) return new Response(readVideo(), { headers: { 'content-length': `${VIDEO.length}` } })
  // For an ordinary photo the body is its path, the same content that `files.read` returns, so
  // both sides match. For `half` it is 150,000 of 300,000 bytes.
  return new Response(stored.endsWith('half') ? PHOTO.subarray(0, PHOTO.length / 2) : stored)
})
vi.mock('@/platform/messages', () => ({
  messages: { toast: () => {}, dialog: ({ text }: Row) => dialog(text) },
  visibleToast: {},
}))
vi.mock('@/platform/files', () => ({
  files: {
    remove: async () => true,
    // While `phone.files` is `undefined`, `_doc` is empty too, which `isFileMissing` takes for a
    // temporary fault. With `[]`, `_doc` still lists `waiting`, so the photo counts as lost.
    list: async (folder: string) => (phone.files && folder === '_doc' ? ['waiting'] : (phone.files ?? [])),
    read: async (path: string) => new Blob([path.endsWith('video') ? VIDEO : path.endsWith('half') ? PHOTO : path]),
    async upload(_: string, { name, path }: Row, { Guid }: Row) {
      if (name === 'gone') return undefined
      sent.push(`${name} of ${Guid}`)
      if (uploadsWithoutSession.delete(name)) return { statusCode: 200, data: { code: 401, success: false } }
      // The file is stored before the response is withheld, so it can be on the server although
      // the app got no answer. `unsent` is never stored, even when its upload is answered.
      if (name !== 'unsent') onServer[`${name}.jpg`] = path
      if (uploadsWithoutResponse.delete(name)) return undefined
      return { statusCode: 200, data: {} }
    },
  },
}))

const photo = (name: string) => ({ path: `_doc/waiting/${name}`, name, ext: 'jpg' })
const of = (owner: string, ...names: string[]) =>
  names.map((name) => ({ file: photo(name), owner, moduleId: '', typeCode: '' }))

test('photos of a saved record are uploaded even if the phone has no space left', async () => {
  const fullStorage = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  await addToOutbox(of('a', '1', '2'))
  await vi.waitFor(() => expect(sent).toEqual(['1 of a', '2 of a']))
  fullStorage.mockRestore()
  await vi.waitFor(async () => expect(await countPendingFiles()).toBe(0))
})

test('if a photo is no longer on the phone, the app tells the user once', async () => {
  await addToOutbox(of('b', 'gone', '3'))
  await vi.waitFor(() => expect(sent).toContain('3 of b'))
  phone.files = ['gone']
  await sendPendingFiles()
  expect([await countPendingFiles(), dialog.mock.calls]).toEqual([1, []])
  // Now the folder can be read but is empty. The second call below would show a second message if
  // the lost photo were still pending.
  phone.files = []
  await sendPendingFiles()
  await sendPendingFiles()
  expect([await countPendingFiles(), dialog.mock.calls]).toEqual([0, [[expect.stringContaining('：gone。')]]])
})

test('if the upload of a photo got no response, the app sends it again only if the server does not have it', async () => {
  phone.files = ['unconfirmed', 'unsent']
  await addToOutbox(of('c', 'unconfirmed', 'unsent'))
  await vi.waitFor(() => expect(sent.slice(-2)).toEqual(['unconfirmed of c', 'unsent of c']))
  // A page that shows the record already has the first photo from the server.
  expect(await findPendingFiles('c')).toEqual([photo('unsent')])
  // The user deletes this photo there.
  delete onServer['unconfirmed.jpg']
  // The photo has been found on the server once, so it must not be sent again although it is gone
  // from there now.
  await sendPendingFiles()
  await sendPendingFiles()
  expect(sent.slice(-2)).toEqual(['unsent of c', 'unsent of c'])
  expect(await countPendingFiles()).toBe(0)
})

test('if the session has ended, a photo stays on the phone and is sent once more later', async () => {
  phone.files = ['expired']
  await addToOutbox(of('h', 'expired'))
  // The wait ends as soon as `upload` is called, possibly before the app has handled the reply.
  await vi.waitFor(() => expect(sent.at(-1)).toBe('expired of h'))
  const before = sent.length
  await sendPendingFiles()
  await sendPendingFiles()
  expect([sent.slice(before), await countPendingFiles()]).toEqual([['expired of h'], 0])
})

test("if the upload of a photo got no response and the server's list of files can't be read, the app sends the photo again", async () => {
  phone.files = ['unlisted']
  await addToOutbox(of('d', 'unlisted', '4'))
  await vi.waitFor(() => expect(sent.at(-1)).toBe('4 of d'))
  await sendPendingFiles()
  await sendPendingFiles()
  expect([sent.at(-1), await countPendingFiles()]).toEqual(['unlisted of d', 0])
})

test('if the server already has a large video, the app reads only its beginning and does not send it again', async () => {
  phone.files = ['video']
  await addToOutbox(of('e', 'video'))
  await vi.waitFor(() => expect(sent.at(-1)).toBe('video of e'))
  const before = sent.length
  await sendPendingFiles()
  await sendPendingFiles()
  expect([sent.length, await countPendingFiles()]).toEqual([before, 0])
  // At most five of the 600 chunks may have been read.
  expect(media.sentBytes).toBeLessThan(300_000)
})

test('the app requests a file of the server only once to learn that a pending photo has another size', async () => {
  phone.files = ['unsent']
  uploadsWithoutResponse.add('unsent')
  await addToOutbox(of('i', 'unsent'))
  await vi.waitFor(() => expect(sent.at(-1)).toBe('unsent of i'))
  media.requested = []
  for (let n = 0; n < 3; n++) expect(await findPendingFiles('i')).toEqual([photo('unsent')])
  expect(media.requested.filter((address) => address === '/video.jpg').length).toBeLessThan(2)
  // This upload gets a response. A photo left pending could distort the number of uploads that the
  // next test compares.
  await sendPendingFiles()
})

test('if the server has only half of a photo, the app sends the photo again', async () => {
  phone.files = ['half']
  await addToOutbox(of('g', 'half'))
  await vi.waitFor(() => expect(sent.at(-1)).toBe('half of g'))
  const before = sent.length
  await sendPendingFiles()
  await sendPendingFiles()
  expect([sent.length, await countPendingFiles()]).toEqual([before + 1, 0])
})

test('if the media server does not respond, the check of all photos takes at most 20 seconds in total', async () => {
  phone.files = ['late', 'later']
  await addToOutbox(of('f', 'late', 'later'))
  await vi.waitFor(() => expect(sent.at(-1)).toBe('later of f'))
  // `isHanging` is not reset afterwards, so a test added below must set it to `false` first.
  Object.assign(media, { isHanging: true, waited: 0 })
  await sendPendingFiles()
  await sendPendingFiles()
  expect(await countPendingFiles()).toBe(0)
  expect(media.waited).toBeLessThanOrEqual(20_000)
})
