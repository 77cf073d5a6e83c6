import 'fake-indexeddb/auto'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { kept } from '@/platform/kept'
import type { Messages, Row } from '@/platform/types'
import { useAttachments } from './attachments'
import { resumeUploads, retryPostponedUploads } from './resumeUploads'

const network = vi.hoisted(() => ({
  isGood: false,
  /** Whether requests for the server record of a file get no response. 'hangs': such a request does not end. */
  losesFileRecords: false as boolean | 'hangs',
  refuses: '',
  /** Name of a file that the server refuses with a response. */
  forbids: '',
  /** Whether the server refuses the last call for the files of a record. */
  refusesUpdate: false,
  asked: 0,
  onUpload: (): unknown => undefined,
  /** Names of the files of all uploads, also those that fail. */
  tried: [] as string[],
  /** Number of calls that offer to work offline if they get no response. */
  loudCalls: 0,
  sent: [] as string[],
  bound: [] as string[],
}))
/** The files that the server has for its records, each as "record file". */
const assigned = vi.hoisted(() => new Set<string>())
/**
 * `files`: the phone's copies of files; `undefined`: the phone can't read any files at the moment. `hasLostChosenFiles`:
 * whether the phone has only these copies, and no longer the files that the user has chosen.
 */
const phone = vi.hoisted(() => ({ files: new Set<string>() as Set<string> | undefined, hasLostChosenFiles: false }))
/**
 * Delays the server's response with the file groups until the returned promise resolves. 'lost': there is no response.
 */
const groups = vi.hoisted(() => vi.fn(async (): Promise<'lost' | void> => {}))
/** Called while the server assigns files to a record. */
const onAssignment = vi.hoisted(() => vi.fn())
/** Mock of the function that shows a message on any page. Its promise tells whether the user has read the message. */
const showAnywhere = vi.hoisted(() => vi.fn())
vi.mock('@/common/script/sessionExpired', () => ({ createUserNotifier: () => showAnywhere }))
const session = vi.hoisted(() => ({ mode: 'out', isOpen: () => true, userId: () => '12' }))
vi.mock('@/common/script/session', () => ({ session }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/core/withTimeout', () => ({
  withTimeout: (_: number, promise: Promise<unknown>) =>
    Promise.race([promise, new Promise((now) => setTimeout(now, 20))]),
}))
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
  messages: { loading: () => () => {}, dialog: async () => (network.asked++, 'cancel') },
}))
vi.mock('./mediaServer', () => ({
  credentials: (quiet: boolean) => void (network.loudCalls += quiet ? 0 : 1),
  findMediaGroup: (_: string, [group]: Row[]) => group,
  mediaGroupsQuery: (belongID: string) => ({ belongID }),
  async uploadFile({ path, name }: Row) {
    network.tried.push(name)
    await network.onUpload()
    if (name === network.forbids) return { refused: true }
    const exists = path.startsWith('tmp/') ? !phone.hasLostChosenFiles : phone.files?.has(path)
    if (!network.isGood || !exists || name === network.refuses) return {}
    network.sent.push(name)
    return name.startsWith('video') ? { tooLarge: true } : { key: name }
  },
  toMediaBindingDto: (file: string, _: string, owner: string) => `${owner} ${file}`,
}))
vi.mock('@/common/script/constructionentry', () => {
  const done = async () => ({ success: network.isGood })
  const nameOf = (one: string) => one.slice(one.indexOf(' ') + 1)
  const remove = (guids: string[]) => {
    for (const one of assigned) if (guids.includes(`guid of ${nameOf(one)}`)) assigned.delete(one)
  }
  return {
    constructionentry: {
      async getMediaNodelist(_: unknown, { belongID }: Row) {
        if ((await groups()) === 'lost') return undefined
        const files = [...assigned].filter((one) => one.startsWith(`${belongID} `)).map(nameOf)
        return {
          fileNodeDTOs: [{ nodeID: 'n', nodeName: '照片' }],
          fileBussinessDTOs: files.map((name) => ({ filename: name, nodeid: 'n', bussinessGuid: `guid of ${name}` })),
        }
      },
      async GetMediaInfo(_: unknown, key: string) {
        if (network.losesFileRecords === 'hangs') await new Promise(() => {})
        return { success: !network.losesFileRecords, data: { bussinessGuid: `guid of ${key}`, isComplete: 1 } }
      },
      async getAddBusinessInfoAll(_: unknown, bindings: string[]) {
        network.bound.push(...bindings)
        if (network.isGood) for (const one of bindings) assigned.add(one)
        await onAssignment()
        return done()
      },
      async getUpdataSaveMedia(_: unknown, { deleteData }: Row) {
        if (network.refusesUpdate) return { success: false, refused: true }
        if (network.isGood) remove(deleteData.split(','))
        return done()
      },
      async getremovemedia(_: unknown, guid: string) {
        if (network.isGood) remove([guid])
        return done()
      },
    },
  }
})

const web = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => web.get(key) ?? null,
  setItem: (key: string, text: string) => web.set(key, text),
})
const dialogText = vi.fn()
const toast = vi.fn()
const messages = { toast, dialog: ({ text }: Row) => dialogText(text) } as unknown as Messages
const photo = (name: string) => ({ path: `tmp/${name}`, name, ext: 'jpg', type: '', size: 1 })
/** Adds one photo and saves it for one or more records. */
async function save(name: string, ...recordKeys: string[]) {
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', [photo(name)])
  await media.assign(recordKeys)
  return media
}
beforeEach(async () => {
  Object.assign(network, { isGood: false, losesFileRecords: false, refuses: '', asked: 0, sent: [], bound: [] })
  session.mode = 'out'
  Object.assign(phone, { files: new Set(), hasLostChosenFiles: false })
  assigned.clear()
  for (const mock of [dialogText, toast, showAnywhere, onAssignment]) mock.mockReset()
  await kept.clear('')
})

test('if several saves could not upload their photos, the app uploads all of them when it resumes the uploads', async () => {
  // A stored list as `assignPendingAttachments` writes it: one for each record, not one for each save.
  phone.files!.add('_doc/waiting/0')
  await kept.set('binding:12:a', [{ node: 'n', name: '0', ext: 'jpg', kept: '_doc/waiting/0' }])
  for (const name of ['1', '2']) await save(name, 'a')
  network.asked = 0
  // If the phone gets online while the app starts, the app calls `resumeUploads` twice at the same time.
  await Promise.all([resumeUploads(messages), resumeUploads(messages)])
  expect(network.asked).toBe(1)
  await save('3', 'b')

  network.isGood = true
  // A successful save doesn't send the pending photos of earlier saves.
  await save('4', 'a')
  expect(network.bound).toEqual(['a 4'])
  await resumeUploads(messages)
  expect(network.bound.sort()).toEqual(['a 0', 'a 1', 'a 2', 'a 4', 'b 3'])
  expect(await kept.keys()).toEqual([])
  expect([...phone.files!]).toEqual([])
})

test('if the user postpones the photos of one record, the app tries the photos of the other records without asking again', async () => {
  const owners = ['a', 'b', 'c']
  for (const owner of owners) await save(owner, owner)
  for (const starts of [1, 2]) {
    await Promise.all([resumeUploads(messages), resumeUploads(messages)])
    expect(network.asked).toBe(owners.length + starts)
  }
  // The server refuses the photo of the first record. The app still uploads the photos of the other records.
  network.refuses = 'a'
  network.isGood = true
  await resumeUploads(messages)
  expect(network.asked).toBe(6)
  expect((await kept.keys()).join()).toMatch(/^binding:12:a[^,]*$/)
  network.refuses = ''
  await resumeUploads(messages)
  expect(network.bound.slice(-1)).toEqual(['a a'])
  expect([network.asked, await kept.keys(), [...phone.files!]]).toEqual([6, [], []])
})

test('a pending photo that belongs to two records is added to both records', async () => {
  await save('1', 'a', 'b')
  network.isGood = true
  network.asked = 0
  await resumeUploads(messages)
  expect(network.bound).toEqual(['a 1', 'b 1'])
  expect(network.asked).toBe(0)
  expect(await kept.keys()).toEqual([])
  expect([...phone.files!]).toEqual([])
})

test("a photo is added to its record even if the phone's storage is full", async () => {
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  await save('1', 'a')
  network.isGood = true
  await resumeUploads(messages)
  expect(network.bound).toEqual(['a 1'])
  full.mockRestore()
  expect([...(await kept.keys()), ...phone.files!]).toEqual([])
})

test.each(['before the upload resumes', 'while it is being uploaded'])(
  'a photo that the user deletes %s is not added to its record',
  async (when) => {
    const { groups, remove } = await save(when, 'a')
    Object.assign(network, { isGood: true, asked: 0 })
    const going = when.startsWith('while') && resumeUploads(messages)
    await remove(groups.value[0]!.files[0]!)
    await going
    await vi.waitFor(async () => expect([...(await kept.keys()), ...phone.files!]).toEqual([]))
    await resumeUploads(messages)
    expect([network.bound, network.asked]).toEqual([[], 0])
  },
)

test('if the user deletes a photo during the save, a photo whose upload has failed still waits for its upload', async () => {
  Object.assign(network, { isGood: true, refuses: '1' })
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', ['1', '2'].map(photo))
  onAssignment.mockImplementationOnce(() => media.remove(media.groups.value[0]!.files[1]!))
  expect(await media.assign(['a'])).toBe(false)
  network.refuses = ''
  await resumeUploads(messages)
  expect(network.bound).toEqual(['a 2', 'a 1'])
})

test('if a save adds photos to several records, all of them wait while the app uploads a failed photo again', async () => {
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', ['x', 'y'].map(photo))
  await vi.waitFor(() => expect(media.groups.value[0]!.files).toMatchObject([{ state: 'failed' }, { state: 'failed' }]))
  network.isGood = true
  expect(await media.assign(['a', 'b', 'c'])).toBe(true)
  expect([network.asked, [...assigned].sort()]).toEqual([0, ['a x', 'a y', 'b x', 'b y', 'c x', 'c y']])
})

test('a saved photo is added to its record without waiting for a video that the user adds for the next record', async () => {
  network.isGood = true
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', [photo('1')])
  const saving = media.assign(['a'])
  media.add('n', [photo('next')])
  let endUpload = () => {}
  const upload = new Promise<void>((end) => (endUpload = end))
  network.onUpload = () => (network.tried.at(-1) === 'next' ? upload : undefined)
  await vi.waitFor(() => expect(network.bound).toEqual(['a 1']))
  endUpload()
  expect(await saving).toBe(true)
  network.onUpload = () => undefined
})

test('if an iPhone has lost a chosen photo, a retry uploads the copy of the photo', async () => {
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', [photo('1')])
  const file = media.groups.value[0]!.files[0]!
  await vi.waitFor(() => expect(file).toMatchObject({ state: 'failed', kept: '_doc/waiting/1' }))
  phone.hasLostChosenFiles = true
  network.isGood = true
  await media.retry(file)
  expect(file).toMatchObject({ fileKey: '1', state: undefined })
})

test('if the phone has lost a file, the app says so once and uploads the other files', async () => {
  const file = (name: string, at: object = { kept: `_doc/waiting/${name}` }) => ({ node: 'n', name, ext: 'jpg', ...at })
  await kept.set('binding:12:a', [file('1'), file('2', {}), file('3', { fileKey: '3' })])
  await kept.set('binding:12:b', [file('4')])
  // While the phone can't read any files, none of them counts as lost.
  phone.files = undefined
  await resumeUploads(messages)
  expect(await kept.get('binding:12:b')).toMatchObject([file('4')])
  expect(dialogText.mock.calls).toEqual([[expect.stringContaining('：2。')]])

  phone.files = new Set()
  network.asked = 0
  await resumeUploads(messages)
  await resumeUploads(messages)
  expect(dialogText.mock.calls.slice(1)).toEqual([
    [expect.stringContaining('：1。')],
    [expect.stringContaining('：4。')],
  ])
  // Each of the two attempts asks the user about photo 3, which is on the server but not added to its record yet.
  expect(network.asked).toBe(2)
  network.isGood = true
  await resumeUploads(messages)
  expect(network.bound.at(-1)).toBe('a 3')
  expect(await kept.keys()).toEqual([])
})

test('if a video is too large, the phone keeps it until its record is saved and the user has read a message about the video', async () => {
  network.isGood = true
  const media = useAttachments(() => {}, messages)
  await media.load('')
  media.add('n', ['video', '1'].map(photo))
  await vi.waitFor(() => expect(media.pendingFiles()).toMatchObject([{ kept: '_doc/waiting/video' }, { fileKey: '1' }]))
  expect(toast).toHaveBeenCalledWith(expect.stringContaining('video'), expect.anything())
  expect(phone.files).toContain('_doc/waiting/video')
  // The save shows the text of the toast again, in a message that the user has to confirm.
  showAnywhere.mockResolvedValue(true)
  await media.assign(['a', 'b'])
  expect([network.bound, [...phone.files!], await kept.keys()]).toEqual([['a 1', 'b 1'], [], []])
  expect(showAnywhere).toHaveBeenCalledTimes(1)
})

test('if the server refuses a video after the save, the phone keeps the video until the user has read the message', async () => {
  await save('video 2', 'a', 'b')
  network.isGood = true
  // The user can't read the message, because the phone closes the app or another user signs in.
  showAnywhere.mockResolvedValue(false)
  await resumeUploads(messages)
  expect(phone.files).toContain('_doc/waiting/video 2')

  let hasRead = (_: boolean) => {}
  showAnywhere.mockReset().mockReturnValue(new Promise((read) => (hasRead = read)))
  network.sent = []
  const going = resumeUploads(messages)
  await vi.waitFor(() => expect(showAnywhere).toHaveBeenCalledWith(expect.stringContaining('video 2'), true))
  expect([...phone.files!]).toEqual(['_doc/waiting/video 2'])
  hasRead(true)
  await going
  expect([network.sent, [...phone.files!], await kept.keys()]).toEqual([['video 2'], [], []])
  expect(dialogText).not.toHaveBeenCalled()
})

test("a pending photo without a group is uploaded, even if the form loads the record's groups meanwhile", async () => {
  network.isGood = true
  phone.files!.add('_doc/waiting/1')
  const wait = (ms: number) => new Promise<void>((now) => setTimeout(now, ms))
  groups.mockReturnValueOnce(wait(20)).mockReturnValueOnce(wait(60))
  const media = useAttachments(() => {}, messages)
  media.resume([{ node: '', group: '照片', name: '1', ext: 'jpg', kept: '_doc/waiting/1' }])
  await wait(0)
  await media.load('k')
  await vi.waitFor(() => expect(media.pendingFiles()).toMatchObject([{ node: 'n', fileKey: '1' }]))
  expect(media.groups.value[0]!.files).toMatchObject([{ name: '1', state: undefined }])
})

// ---- retries without a restart
describe('the app retries postponed photos', () => {
  const PAUSES = [5, 20, 60, 300, 900, 1800, 1800]
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    session.mode = 'online'
  })
  afterEach(() => vi.useRealTimers())
  /** Lets the time pass, and returns the names of the files that the app has tried to upload meanwhile. */
  async function pass(seconds: number): Promise<string[]> {
    Object.assign(network, { tried: [], asked: 0, loudCalls: 0 })
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    // The storage does not use the fake time.
    for (let n = 0; n < 100; n++) await new Promise((next) => setImmediate(next))
    expect([network.asked, network.loudCalls]).toEqual([0, 0])
    return network.tried
  }
  async function postpone(...names: string[]) {
    const media = useAttachments(() => {}, messages)
    await media.load('')
    await media.add('n', names.map(photo))
    await media.assign(['a'])
    await retryPostponedUploads()
    return media
  }

  test('after growing pauses, once each time, and asks nothing', async () => {
    await postpone('1')
    for (const pause of PAUSES) {
      expect(await pass(pause - 1)).toEqual([])
      expect(await pass(1)).toEqual(['1'])
    }
    network.isGood = true
    expect(await pass(1800)).toEqual(['1'])
    expect([network.bound, await kept.keys()]).toEqual([['a 1'], []])
    expect(await pass(3600)).toEqual([])
  })

  test('but not those that the server has refused, until the app starts again', async () => {
    network.forbids = 'no'
    await postpone('no', 'later')
    expect(await pass(5)).toEqual(['later'])
    // Now the server refuses the other photo, too.
    network.forbids = 'later'
    expect(await pass(20)).toEqual(['later'])
    expect(await pass(3600)).toEqual([])
    Object.assign(network, { isGood: true, forbids: '' })
    await resumeUploads(messages)
    expect(network.bound).toEqual(['a no', 'a later'])
  })

  test('and keeps their list if the server refuses the last call', async () => {
    await postpone('1')
    Object.assign(network, { isGood: true, refusesUpdate: true })
    expect(await pass(5)).toEqual(['1'])
    expect(await kept.keys()).toHaveLength(1)
    network.refusesUpdate = false
    await resumeUploads(messages)
    expect(await kept.keys()).toEqual([])
  })

  test('but does not send a photo twice if another upload begins during the retry', async () => {
    await postpone('1')
    network.isGood = true
    onAssignment.mockImplementationOnce(() => resumeUploads(messages))
    expect(await pass(5)).toEqual(['1'])
    expect(await pass(3600)).toEqual([])
    expect(network.bound).toEqual(['a 1'])
  })

  test.each([
    ['the user works offline', { mode: 'offline' }],
    ['no user is signed in', { mode: 'out' }],
    ['another user is signed in', { userId: () => '13' }],
  ])('but not while %s', async (_, change) => {
    await postpone('1')
    const before = { ...session }
    Object.assign(session, change)
    expect(await pass(3600)).toEqual([])
    Object.assign(session, before)
    network.isGood = true
    await resumeUploads(messages)
    expect(network.bound).toEqual(['a 1'])
  })

  test('but stops if another user signs in during the retry', async () => {
    await postpone('first', 'second')
    network.isGood = true
    const { userId } = session
    network.onUpload = () => Object.assign(session, { userId: () => '13' })
    expect(await pass(5)).toEqual(['first'])
    expect(network.bound).toEqual([])
    Object.assign(session, { userId })
    network.onUpload = () => {}
    await resumeUploads(messages)
    expect(network.bound).toEqual(['a first', 'a second'])
  })

  test('but not those that the user has deleted', async () => {
    const { groups, remove } = await postpone('deleted', 'other')
    await remove(groups.value[0]!.files[0]!)
    expect(await pass(5)).toEqual(['other'])
  })
})

// ---- a form that is opened after the save, while the files are still on their way
/** Opens a record in a form, which reads its files again when an upload of an earlier save begins or ends. */
async function open(recordKey: string) {
  const form = useAttachments(() => {}, messages)
  watch(
    () => form.uploadsOfEarlierSaves(recordKey),
    () => void form.load(recordKey),
  )
  await form.load(recordKey)
  const files = () => form.groups.value.flatMap((group) => group.files)
  return { form, files, shown: () => files().map((file) => (form.isWaiting(file) ? `${file.name} waits` : file.name)) }
}

test('a form shows a photo of an earlier save once, from its upload until the server has it', async () => {
  network.isGood = true
  const seen: string[][] = []
  // The server has assigned the photo, but the phone does not know it yet.
  onAssignment.mockImplementationOnce(async () => seen.push((await open('a')).shown()))
  const media = useAttachments(() => {}, messages)
  await media.load('')
  await media.add('n', [photo('1')])
  const saving = media.assign(['a', 'ab'])
  const { files, shown } = await open('a')
  seen.push(shown())
  const { id } = files()[0]!
  await saving
  await vi.waitFor(() => expect(shown()).toEqual(['1']))
  expect(seen).toEqual([['1 waits'], ['1']])
  // With another id, the picture would blink.
  expect(files()[0]!.id).toBe(id)
  // The form that has saved the photo keeps it, although its record had no key.
  expect(media.groups.value[0]!.files).toHaveLength(1)
})

test.each([true, 'hangs'] as const)(
  "a form shows a photo that the server has just assigned once, even if the photo's server record can't be read (%s)",
  async (losesFileRecords) => {
    Object.assign(network, { isGood: true, losesFileRecords: true })
    let seen: string[] = []
    onAssignment.mockImplementationOnce(async () => {
      network.losesFileRecords = losesFileRecords
      seen = (await open('a')).shown()
    })
    await save(`unread ${losesFileRecords}`, 'a')
    expect(seen).toEqual([`unread ${losesFileRecords}`])
  },
)

test('a form shows a postponed photo once, also the form in which it was added', async () => {
  const media = await save('1', 'a')
  const { shown } = await open('a')
  expect(shown()).toEqual(['1 waits'])
  await media.load('a')
  watch(
    () => media.uploadsOfEarlierSaves('a'),
    () => void media.load('a'),
  )
  network.isGood = true
  await resumeUploads(messages)
  await vi.waitFor(() => expect(shown()).toEqual(['1']))
  await vi.waitFor(() => expect(media.groups.value[0]!.files).toMatchObject([{ bussinessGuid: 'guid of 1' }]))
})

test('a postponed photo keeps its tile during a retry, and the user can delete the photo there', async () => {
  await save('1', 'a')
  const { form, files, shown } = await open('a')
  const tiles = [files()[0]!.id]
  network.isGood = true
  network.onUpload = async () => {
    await vi.waitFor(() => expect(files()[0]!.state).toBe('sending'))
    tiles.push(files()[0]!.id)
    await form.remove(files()[0]!)
  }
  await resumeUploads(messages)
  network.onUpload = () => {}
  expect(tiles).toEqual([tiles[0], tiles[0]])
  await vi.waitFor(() => expect(shown()).toEqual([]))
  expect([network.bound, await kept.keys(), [...phone.files!]]).toEqual([[], [], []])
})

test("a photo whose upload has ended no longer waits, even if the record's files can't be read", async () => {
  await save('lost', 'a')
  const { form, files, shown } = await open('a')
  network.isGood = true
  groups.mockImplementation(async () => (assigned.size ? 'lost' : undefined))
  await resumeUploads(messages)
  await vi.waitFor(() => expect(shown()).toEqual(['lost']))
  await form.remove(files()[0]!)
  expect([shown(), [...assigned]]).toEqual([[], []])
  groups.mockReset()
})

test.each(['while it waits', 'while the server assigns it', 'while the user was asked, its upload has ended'])(
  'a photo that the user deletes in a form opened after the save does not come back: %s',
  async (when) => {
    let deleted: Promise<unknown> | undefined
    await save(when, 'a')
    const { form, files, shown } = await open('a')
    const file = files()[0]!
    const remove = () => (deleted = form.remove(file))
    network.isGood = true
    if (when.includes('waits')) await remove()
    if (when.includes('assigns'))
      onAssignment.mockImplementationOnce(async () => {
        await remove()
        // The deletion has overtaken the assignment.
        assigned.add(`a ${when}`)
      })
    await resumeUploads(messages)
    await (deleted ?? remove())
    await vi.waitFor(() => expect(shown()).toEqual([]))
    expect([...assigned, ...(await kept.keys()), ...phone.files!]).toEqual([])
    await form.load('a')
    expect(shown()).toEqual([])
  },
)
