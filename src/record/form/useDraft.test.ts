/*
 * Tests saves that the user does not wait for: they close the page during a save, and then fill in the next record or
 * edit an existing record. The response to the first save arrives late, never, or after the phone has closed the app.
 * Each record must be stored once, and the user must not be asked about conflicts if no colleague has changed anything.
 * The steps are chosen at random, as in randomSaves.test.ts.
 */
import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import type { PendingAttachment } from '@/components/m-video/attachments'
import type { Page, PageRef, Row } from '@/platform/types'
import { createForm } from './engine'
import { createFileLists } from './fileLists'
import { createPhotoFields } from './photoFields'
import type { ConflictChoice, Decisions } from '../choices'
import { outcomeOf, refusedOutcome, type FormStore, type OpenedForm, type Outcome } from './store'
import { trackSave } from './runningSaves'
import { emptyProgress } from './saving'
import { date, text, type FormTable } from './table'
import { useDraft } from './useDraft'

vi.mock('vue', async (vue) => ({ ...(await vue<object>()), onBeforeUnmount: () => {} }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/common/script/keepInput', () => ({ onAppHidden: () => {}, keepInput: () => {} }))
/** Photos on the phone, by the key of their record. */
const photos = vi.hoisted(() => new Map<string, object[]>())
vi.mock('@/components/m-video/localMedia', () => {
  const forget = async (rows: object[]) =>
    photos.forEach((all, owner) =>
      photos.set(
        owner,
        all.filter((one) => !rows.includes(one)),
      ),
    )
  return {
    fileLocation: ({ kept, path = kept }: Row) => path,
    findUnsentFiles: async (places: string[] = []) =>
      [...photos.values()].flat().filter((one) => places.includes((one as Row).path)),
    assignFilesToRecord: async () => {},
    deletePendingAttachments: async () => {},
    deleteMediaRows: forget,
    deleteMediaRowsAndFiles: forget,
    toPendingAttachment: ({ path }: Row) => ({ kept: path }),
  }
})
const disk = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/kept', () => {
  const kept = {
    get: async (key: string) => disk.has(key) && JSON.parse(disk.get(key)!),
    set: async (key: string, value: unknown) => Boolean(disk.set(key, JSON.stringify(value))),
    remove: async (key: string) => disk.delete(key),
    keys: async (prefix: string) => [...disk.keys()].filter((key) => key.startsWith(prefix)),
  }
  const createAutosave = (key: string, value: () => unknown) => ({
    scheduleWrite: () => {},
    writeNow: async () => void (value() === undefined ? disk.delete(key) : disk.set(key, JSON.stringify(value()))),
    removeForGood: () => kept.remove(key),
    hasFailed: () => false,
  })
  return { kept, createAutosave }
})

const createFiles = (table: FormTable, record: Row) => ({
  fileLists: createFileLists(),
  photoFields: createPhotoFields(table, record),
})
const table: FormTable = { name: 'report', sections: [{ title: '', rows: [text('名称', 'NAME')] }], checks: [] }
type Ends = 'well' | 'request lost' | 'response lost' | 'refused'
type Step =
  | { does: 'opens the next'; restores: boolean }
  | { does: 'edits the last'; restores: boolean }
  | { does: 'types' | 'saves' | 'leaves' | 'closes the app' }
  | { does: 'response arrives' | 'saves and waits'; ends: Ends }
const only = (...does: ('types' | 'saves' | 'leaves' | 'closes the app')[]) =>
  fc.record({ does: fc.constantFrom(...does) })
const step: fc.Arbitrary<Step> = fc.oneof(
  fc.record({ does: fc.constant('opens the next' as const), restores: fc.boolean() }),
  fc.record({ does: fc.constant('edits the last' as const), restores: fc.boolean() }),
  only('types'),
  only('saves'),
  only('saves', 'leaves'),
  only('leaves', 'leaves', 'leaves', 'closes the app'),
  ...(['response arrives', 'saves and waits'] as const).map((does) =>
    fc.record({
      does: fc.constant(does),
      ends: fc.constantFrom<Ends>('well', 'request lost', 'response lost', 'response lost', 'refused'),
    }),
  ),
)

/**
 * Plays the steps and checks the result. `ownKeys`: the server gives each new record a key of its own. `by`: the field
 * by which the server finds a record that was sent.
 */
async function play(steps: Step[], ownKeys: boolean, by: 'CODE' | 'NAME') {
  disk.clear()
  let keys = 0
  const rows = new Map<string, Row>()
  const madeFrom = (sent: Row) => [...rows].find(([, row]) => row[by] === sent[by])
  /** Latest names of the records that must be stored. Records that were discarded may be stored or not. */
  const wanted = new Set<string>()
  const discarded = new Set<string>()
  /** For each name, the name that the record had before. The earlier name may have been sent, too. */
  const previousNames = new Map<string, string>()
  let nameCount = 0
  let pendingSaves: { end: (ends: Ends) => void; over: Promise<boolean>; name: string; of: unknown }[] = []
  let restores = true

  /** `key`: record key of an existing record; '' for a new record. */
  function makeForm(key = '') {
    let end: ((ends: Ends) => void) | undefined
    const store: FormStore = {
      draftKey: key || 'new',
      open: async (GUID) =>
        key ? { record: { ...rows.get(key) }, key } : { record: { GUID, CODE: GUID, NAME: '' }, isNew: true },
      async save({ GUID, CODE, NAME }, { existingKey }): Promise<Outcome> {
        const ends = await new Promise<Ends>((now) => (end = now))
        if (ends === 'refused') return refusedOutcome('no')
        const of = key || existingKey || (ownKeys ? `k${++keys}` : GUID)
        if (ends !== 'request lost') rows.set(of, { GUID: of, CODE, NAME })
        return ends === 'well' ? { ok: true, keys: [of], record: { GUID: of } } : outcomeOf(undefined)
      },
      async find({ data }) {
        const [key, record] = madeFrom(data) ?? []
        return key ? { key, record: { ...record } } : 'absent'
      },
    }
    const form = createForm(table, store)
    const dialog = async ({ ok }: { ok?: string }) => {
      if (ok === '恢复') return restores ? 'ok' : 'cancel'
      // The second question asks whether to delete the draft. The user always agrees.
      return 'ok'
    }
    const page = { ref: { route: 'x', alive: true }, dialog, loading: () => () => {} } as unknown as Page
    const files = createFiles(table, form.record)
    const formDraft = useDraft({ page, table, form, ...files, store: () => store, onPhone: () => false })
    watch(
      formDraft.choosing,
      (choosing) => expect(choosing, 'there is no conflict without a colleague').toBeUndefined(),
      {
        flush: 'sync',
      },
    )
    return {
      key,
      form,
      formDraft,
      async save() {
        end = undefined
        const over = form.save({ storeProgress: formDraft.writeDraft }).then((outcome) => {
          if (outcome.ok) formDraft.finishDraft()
          return outcome.ok
        })
        void trackSave(page.ref, formDraft.saveKeys(), over, async () => undefined)
        while (!end) await new Promise((turn) => setImmediate(turn))
        return { end: end as (ends: Ends) => void, over }
      },
    }
  }
  let open: ReturnType<typeof makeForm> | undefined
  let saving = false

  async function next(goesOn: boolean, key?: string) {
    restores = goesOn
    const before = new Set([...disk.values()].map((draft) => (JSON.parse(draft).fields as Row).NAME))
    open = makeForm(key)
    saving = false
    let isLoaded = false
    void open.formDraft.load().then(() => (isLoaded = true))
    // The page may wait until an earlier save of this record has ended.
    for (let turns = 0; !isLoaded; turns++) {
      await new Promise((turn) => setImmediate(turn))
      if (turns > 5) await answer(nameCount % 2 ? 'response lost' : 'well')
    }
    const onTheirWay = pendingSaves.map(({ name }) => name)
    if (!key) expect(onTheirWay, 'a draft that is being saved is not offered').not.toContain(open.form.record.NAME)
    const after = new Set([...disk.values()].map((draft) => (JSON.parse(draft).fields as Row).NAME))
    for (const name of before)
      if (!after.has(name) && wanted.has(name) && open.form.record.NAME !== name) {
        expect(goesOn, 'a draft is deleted only if the user declines it').toBe(false)
        wanted.delete(name)
        for (let one: string | undefined = name; one; one = previousNames.get(one)) discarded.add(one)
      }
  }
  async function answer(ends: Ends) {
    const [first, ...rest] = pendingSaves
    if (!first) return
    pendingSaves = rest
    first.end(ends)
    expect(await first.over, 'with a good connection the first tap saves').toBe(ends === 'well')
    if (first.of !== open) return
    saving = false
    // The page closes after its save.
    if (ends === 'well') open = undefined
  }

  for (const now of steps) {
    if (now.does === 'opens the next' && !open) await next(now.restores)
    if (now.does === 'edits the last' && !open && rows.size) await next(now.restores, [...rows.keys()].at(-1))
    if (now.does === 'types' && open && !saving) {
      wanted.delete(open.form.record.NAME)
      previousNames.set(`w${++nameCount}`, open.form.record.NAME)
      open.form.record.NAME = `w${nameCount}`
      wanted.add(`w${nameCount}`)
      await open.formDraft.writeDraft()
    }
    const saves = now.does === 'saves' || now.does === 'saves and waits'
    if (saves && open && !saving && Object.keys(open.form.unsavedFields()).length) {
      pendingSaves.push({ ...(await open.save()), name: open.form.record.NAME, of: open })
      saving = true
    }
    if (now.does === 'leaves' && open)
      if (saving || open.form.isUnconfirmed() || !Object.keys(open.form.unsavedFields()).length) open = undefined
    if (now.does === 'response arrives') await answer(now.ends)
    if (now.does === 'saves and waits') while (pendingSaves.length) await answer(now.ends)
    if (now.does === 'closes the app') {
      // A request that is under way may still arrive.
      while (pendingSaves.length) await answer(nameCount % 2 ? 'response lost' : 'request lost')
      open = undefined
    }
  }

  // ---- all remaining drafts are restored and saved
  while (pendingSaves.length) await answer('request lost')
  for (let left = 20; left && (open || disk.size); left--) {
    const [place = ''] = disk.keys()
    if (!open) await next(true, place.includes(':new:') ? undefined : place.split(':').at(-1))
    if (Object.keys(open!.form.unsavedFields()).length) {
      const { end, over } = await open!.save()
      end('well')
      expect(await over, 'with a good connection the first tap saves').toBe(true)
    } else await open!.formDraft.writeDraft()
    open = undefined
  }
  expect(disk.size, 'no draft is left').toBe(0)
  const stored = [...rows.values()].map(({ NAME }) => NAME as string)
  for (const name of wanted)
    expect(
      stored.filter((one) => one === name),
      name,
    ).toHaveLength(1)
  expect(stored.filter((name) => !wanted.has(name) && !discarded.has(name))).toEqual([])
}

test.each([
  ["uses the phone's record keys", false, 'CODE'],
  ['creates its own record keys', true, 'CODE'],
  ['creates its own record keys and finds records only by name', true, 'NAME'],
] as const)(
  'if the user does not wait for a save, each record is stored once on a server that %s',
  async (_, ownKeys, by) => {
    await fc.assert(
      fc.asyncProperty(fc.array(step, { minLength: 5, maxLength: 25, size: 'max' }), (steps) =>
        play(steps, ownKeys, by),
      ),
      { seed: Number(process.env.CHANCE ?? 1), numRuns: Number(process.env.CHANCE_RUNS ?? 400) },
    )
  },
)

test('if a new record contains only a photo, the app asks whether to restore its draft', async () => {
  disk.clear()
  const dialog = vi.fn(async () => 'ok')
  async function open() {
    const store: FormStore = {
      draftKey: 'new',
      open: async (GUID) => ({ record: { GUID, NAME: '' }, isNew: true, key: GUID }),
      save: async () => refusedOutcome('no'),
    }
    const form = createForm(table, store)
    const files = createFiles(table, form.record)
    const page = { ref: { route: 'x', alive: true }, dialog } as unknown as Page
    const formDraft = useDraft({ page, table, form, ...files, store: () => store, onPhone: () => true })
    await formDraft.load()
    const waitingCount = () => photos.get(form.keyIfNew())?.length ?? 0
    files.fileLists.register('', { waitingCount, waitingUploads: () => [], assign: () => {}, resume: () => {} })
    return { id: form.keyIfNew(), formDraft }
  }
  const { id, formDraft } = await open()
  photos.set(id, [{ path: 'p' }])
  formDraft.noteFileChange(['p'], true)
  await formDraft.writeDraft()
  expect((await open()).id).toBe(id)
  expect(dialog).toHaveBeenCalledTimes(1)
})

/** Drafts of an existing record: the first was saved offline, the second was only typed. */
const SAVED = { fields: { NAME: 'saved' }, at: '1', saved: { fields: { NAME: 'saved' }, at: '1', photos: [] } }
const TYPED = { fields: { TEAM: 'typed' }, before: { TEAM: '' }, at: '0' }
const whole: FormTable = { ...table, sections: [{ title: '', rows: [text('名称', 'NAME'), text('组', 'TEAM')] }] }

/**
 * Opens an existing record. `answers`: the user's answers to the questions, in turn. In a conflict the user chooses the
 * colleague's value. `whileOpening` is called while the record is being read.
 */
async function openRecord(answers: string[] = [], onPhone = false, found?: OpenedForm, whileOpening = (_: Page) => {}) {
  const dialog = vi.fn(async (_: Row) => answers.shift() ?? 'dismissed')
  const store: FormStore = {
    draftKey: 'k',
    earlierDraftKeys: ['earlier'],
    async open() {
      whileOpening(page)
      return found ?? { record: { GUID: 'k', NAME: 'stored', TEAM: '' }, key: 'k' }
    },
    save: async () => refusedOutcome('no'),
  }
  const form = createForm(whole, store)
  const page = { ref: { route: 'x', alive: true }, dialog } as unknown as Page
  const files = createFiles(whole, form.record)
  const pendingFiles: PendingAttachment[] = []
  const list = { waitingCount: () => pendingFiles.length, waitingUploads: () => pendingFiles, assign: () => {} }
  files.fileLists.register('', { ...list, resume: (files) => void pendingFiles.push(...files) })
  const place = { onPhone }
  const formDraft = useDraft({ page, table: whole, form, ...files, store: () => store, onPhone: () => place.onPhone })
  const theirs = (now?: { choices: ConflictChoice[] }) =>
    Object.fromEntries((now?.choices ?? []).map(({ id }) => [id, 'theirs']))
  watch(formDraft.choosing, (now) => now?.answer(theirs(now) as Decisions), { flush: 'sync' })
  await formDraft.load()
  const { NAME, TEAM } = form.record
  const questions = dialog.mock.calls.map(([{ text }]) => text)
  return { formDraft, form, held: pendingFiles, place, shown: [NAME, TEAM], asked: questions.length, said: questions }
}
const storeDrafts = (drafts: { k?: object; earlier?: object }) => {
  disk.clear()
  for (const [name, draft] of Object.entries(drafts)) disk.set(`draft:1:report:${name}`, JSON.stringify(draft))
}

test.each<[string, { k?: object; earlier?: object }, string[], string[], number]>([
  ['input that was saved offline is restored without a question', { k: SAVED }, [], ['saved', ''], 0],
  [
    'input that was typed after the offline save is restored after a question',
    { k: SAVED, earlier: TYPED },
    ['ok'],
    ['saved', 'typed'],
    1,
  ],
  [
    'input that was saved offline stays if the user discards input that was typed after the save',
    { k: SAVED, earlier: TYPED },
    ['cancel', 'ok'],
    ['saved', ''],
    2,
  ],
])('in an existing record, %s', async (_, drafts, answers, shown, asked) => {
  storeDrafts(drafts)
  expect(await openRecord(answers)).toMatchObject({ shown, asked })
  expect([...disk.keys()], 'all input is in one draft').toEqual(['draft:1:report:k'])
  // Opening the record without a change must keep the draft.
  expect((await openRecord(['ok'])).shown).toEqual(shown)
})

test("if a draft was continued in an offline copy, a colleague's later change is still a conflict", async () => {
  const draft = { fields: { NAME: 'mine' }, before: { NAME: 'old' }, at: '0' }
  const copiedFrom = { NAME: 'copy', TEAM: 'copy' }
  const openCopy = () =>
    openRecord(['ok'], true, { record: { ...copiedFrom }, copiedFrom, onPhone: true, isNew: true, key: 'n' })
  storeDrafts({ k: draft })
  const offline = await openCopy()
  expect(offline.shown).toEqual(['mine', 'copy'])
  offline.form.record.TEAM = 'offline'
  await offline.formDraft.writeDraft()
  expect((await openRecord(['ok'])).shown).toEqual(['stored', 'offline'])

  // The same applies if the input was saved offline, and the user has discarded later input since.
  storeDrafts({ k: draft })
  const { form, formDraft } = await openCopy()
  form.record.TEAM = 'offline'
  await formDraft.deferSave()
  form.record.TEAM = 'later'
  await formDraft.writeDraft()
  await formDraft.discardInput()
  expect((await openRecord()).shown).toEqual(['stored', 'offline'])
})

test('an offline copy is not read again under the record key that only the deferred save of its draft has', async () => {
  // The record was new when the user saved it offline, and existed when they typed on.
  storeDrafts({ k: { ...SAVED, fields: { NAME: 'later' }, at: '2', saved: { ...SAVED.saved, id: 'earlier key' } } })
  const copiedFrom = { NAME: 'copy', TEAM: 'copy' }
  const copy = { record: { ...copiedFrom }, copiedFrom, onPhone: true, isNew: true, key: 'n' }
  const noteReading = vi.fn()
  const { form, shown } = await openRecord(['cancel', 'ok'], true, copy, noteReading)
  expect(shown).toEqual(['saved', 'copy'])
  expect(noteReading).toHaveBeenCalledTimes(1)
  expect(form.keyIfNew()).not.toBe('earlier key')
})

test('if the user discards input that was typed after an offline save, the input that was saved offline stays', async () => {
  storeDrafts({ k: SAVED })
  const type = async () => {
    const { form, formDraft } = await openRecord()
    expect(formDraft.hasInputSinceDeferredSave()).toBe(false)
    Object.assign(form.record, { NAME: 'other', TEAM: 'other' })
    await formDraft.writeDraft()
    expect(formDraft.hasInputSinceDeferredSave()).toBe(true)
    return formDraft
  }
  await (await type()).discardInput()
  expect(await openRecord()).toMatchObject({ shown: ['saved', ''], asked: 0 })
  // If the phone closes the app before the user discards the input, the app asks at the next opening whether to restore
  // the input. If the user then discards it, the input that was saved offline stays, too.
  await type()
  expect(await openRecord(['cancel', 'ok'])).toMatchObject({ shown: ['saved', ''], asked: 2 })
  const formDraft = await type()
  formDraft.finishDraft()
  expect(disk.size, 'the draft is deleted after the upload').toBe(0)
})

test('if the user discards input after an offline save, only the photos that were saved offline stay', async () => {
  const [saved, since] = ['saved', 'since'].map((kept) => ({ kept, name: kept, ext: 'jpg', node: '' })) as [
    PendingAttachment,
    PendingAttachment,
  ]
  const draft = { ...SAVED, saved: { ...SAVED.saved, photos: ['saved'] }, files: [saved] }
  storeDrafts({ k: draft })
  const { formDraft, held } = await openRecord()
  held.push(since)
  await formDraft.discardInput()
  expect((await openRecord()).held).toEqual([saved])
  // If the phone closes the app before the user discards the input, the app asks at the next opening whether to restore
  // the input. If the user then discards it, the input that was saved offline stays, too.
  storeDrafts({ k: { ...draft, at: '2', files: [saved, since] } })
  expect((await openRecord(['cancel', 'ok'])).held).toEqual([saved])
  storeDrafts({ k: { ...draft, at: '2', files: [saved, since] } })
  expect((await openRecord(['ok'])).held).toEqual([saved, since])
})

test('if the user does not answer whether to restore drafts, the drafts stay unchanged', async () => {
  storeDrafts({ k: SAVED, earlier: TYPED })
  const before = [...disk]
  const { formDraft } = await openRecord(['dismissed'])
  await formDraft.writeDraft()
  expect([...disk]).toEqual(before)
})

test('if a form notices only after opening that another page is still saving its record, it waits, and keeps what the user has typed', async () => {
  // The other page is saving a new record. Only the server can tell that it is this record.
  const tries = [{ data: { NAME: 'new' }, typed: { NAME: 'new' }, at: '1' }]
  disk.clear()
  disk.set(
    'draft:1:report:k:new:x',
    JSON.stringify({ fields: { NAME: 'new' }, achieved: { ...emptyProgress(), tries } }),
  )
  let record = { GUID: 's', NAME: 'new', TEAM: '' }
  let endSave = () => {}
  const save = new Promise<void>((end) => (endSave = end)).then(() => {
    expect([formDraft.isOpening(), form.unsavedFields()], 'leaving the wait would lose input').toEqual([
      true,
      { TEAM: 'typed' },
    ])
    record = { ...record, NAME: 'saved' }
    disk.clear()
  })
  void trackSave({} as PageRef, ['draft:1:report:k:new:x'], save, async () => undefined)
  const store: FormStore = {
    draftKey: 's',
    open: async () => ({ record, key: 's' }),
    save: async () => refusedOutcome('no'),
    async find() {
      form.record.TEAM = 'typed'
      setTimeout(endSave)
      return { key: 's' }
    },
  }
  const form = createForm(whole, store)
  const page = { ref: { route: 'x', alive: true }, loading: () => () => {} } as unknown as Page
  const files = createFiles(whole, form.record)
  const formDraft = useDraft({ page, table: whole, form, ...files, store: () => store, onPhone: () => false })
  await formDraft.load()
  expect(form.record).toMatchObject({ NAME: 'saved', TEAM: 'typed' })
})

test('if a restored record gets a new record key, other pages still notice that its draft is being saved', async () => {
  disk.clear()
  const first = { GUID: 'old', TIME: '2026-03-16 08:00:00' }
  disk.set(
    'draft:1:report:new:new:old',
    JSON.stringify({ id: 'old', fields: { NAME: 'typed' }, first, at: first.TIME }),
  )
  const store: FormStore = {
    draftKey: 'new',
    open: async (GUID) => ({ record: { GUID, NAME: '', TIME: '2026-03-17 08:00:00' }, isNew: true }),
    save: async () => refusedOutcome('no'),
  }
  const rows = [text('名称', 'NAME'), date('时间', 'TIME', { stamp: 'now' })]
  const timed: FormTable = { ...table, sections: [{ title: '', rows }], timeField: 'TIME' }
  const form = createForm(timed, store)
  const page = { ref: { route: 'x', alive: true }, dialog: async () => 'ok' } as unknown as Page
  const files = createFiles(timed, form.record)
  const formDraft = useDraft({ page, table: timed, form, ...files, store: () => store, onPhone: () => false })
  await formDraft.load()
  await form.save({ storeProgress: formDraft.writeDraft, askIsOfToday: async () => true })
  expect(form.keyIfNew()).not.toBe('old')
  expect(formDraft.saveKeys()).toEqual(expect.arrayContaining([...disk.keys()]))
})

test('if the user leaves before the record is open, the drafts stay unchanged', async () => {
  storeDrafts({ k: { ...SAVED, files: [{ kept: 'photo' }] } })
  const before = [...disk]
  await openRecord([], false, undefined, ({ ref }) => Object.assign(ref, { alive: false }))
  expect([...disk]).toEqual(before)
})

test('if the user discards the draft of a saved record, the photos of the record stay', async () => {
  for (const key of ['k', 'another']) photos.set(key, [{ path: key }])
  storeDrafts({ k: { ...TYPED, id: 'k' }, earlier: { ...TYPED, id: 'another', here: ['another'] } })
  expect(await openRecord(['cancel', 'ok'], true)).toMatchObject({ shown: ['stored', ''], asked: 2 })
  expect([photos.get('k'), photos.get('another')]).toEqual([[{ path: 'k' }], []])
})

test.each([
  ['not restored', ['cancel', 'ok']],
  ['restored and then discarded', ['ok']],
])('if a draft is %s, its photo is deleted, but the photos of the record stay', async (_, answers) => {
  const [old, since] = ['old', 'since'].map((path, id) => ({ id, path }))
  for (const onPhone of [true, false]) {
    photos.set('k', [old!, since!])
    storeDrafts({ k: { ...TYPED, here: ['since'] } })
    const { formDraft } = await openRecord([...answers], onPhone)
    await formDraft.discardInput()
    expect(photos.get('k'), onPhone ? 'offline' : 'online').toEqual([old])
  }
})

test.each([
  ['上次填写的内容将被删除，无法找回。', {}],
  ['上次填写的内容和照片将被删除，无法找回。', { files: [{ kept: 'since' }] }],
])('before a draft is deleted, the user reads what they will lose: %s', async (text, files) => {
  storeDrafts({ k: { ...TYPED, ...files } })
  expect((await openRecord(['cancel', 'ok'])).said[1]).toBe(text)
})

test('if a draft with a photo from offline work is restored online, the photo is restored, too', async () => {
  photos.clear()
  photos.set('patrol', [{ path: 'since' }])
  storeDrafts({ k: { ...TYPED, here: ['since', 'uploaded'] } })
  expect(await openRecord(['ok'])).toMatchObject({ shown: ['stored', 'typed'], held: [{ kept: 'since' }] })
})

test('if a photo was taken after the offline save, the app asks whether to restore it', async () => {
  photos.set('k', [{ path: 'saved' }, { path: 'since' }])
  const here = ['saved', 'since']
  storeDrafts({ k: { ...SAVED, saved: { ...SAVED.saved, photos: ['saved'] }, here } })
  expect(await openRecord(['cancel', 'ok'])).toMatchObject({ asked: 2, held: [{ kept: 'saved' }] })
  expect(photos.get('k'), 'no photo waits for an upload on the phone').toEqual([])
})

test('if a form goes online, it uploads only the photos that were added in this form', async () => {
  const old = { id: 0, path: 'old' }
  photos.set('k', [old])
  storeDrafts({})
  const { formDraft, held, place } = await openRecord([], true)
  photos.set('k', [old, { id: 1, path: 'since' }])
  formDraft.noteFileChange(['since'], true)
  place.onPhone = false
  await formDraft.moveToStore([])
  expect(held).toEqual([{ kept: 'since' }])
  // This photo was being chosen while the form went online.
  photos.set('k', [old, { id: 2, path: 'late' }])
  await formDraft.noteFileChange(['late'], true)
  expect(held).toEqual([{ kept: 'since' }, { kept: 'late' }])
  expect(photos.get('k')).toEqual([old])
})
