import { beforeEach, expect, test, vi } from 'vitest'
import type { Page, Row } from '@/platform/types'
import { trackSave } from './runningSaves'
import { emptyProgress } from './saving'
import { refusedOutcome, type FormStore, type Outcome } from './store'
import { text, type FormTable } from './table'
import { useRecordForm } from './useRecordForm'

/* Tests input that the user types or saves while the form still looks for its drafts on the server. */

const current = vi.hoisted(() => ({ page: {} as Page, userId: '1', unmountHooks: [] as (() => void)[] }))
vi.mock('vue', async (vue) => ({
  ...(await vue<object>()),
  onBeforeUnmount: (hook: () => void) => void current.unmountHooks.push(hook),
  provide: () => {},
  inject: (_: unknown, create: () => unknown) => create(),
}))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/common/script/session', () => ({ session: { mode: 'online', userId: () => current.userId } }))
vi.mock('@/common/script/sessionExpired', () => ({ isSessionExpired: () => false, signedInUserId: () => '' }))
vi.mock('@/common/script/keepInput', () => ({ onAppHidden: () => {}, keepInput: () => {} }))
vi.mock('@/platform/pages', () => ({ usePage: () => current.page }))
vi.mock('@/platform/db', () => ({ database: {} }))
vi.mock('@/components/m-video/localMedia', () => ({
  fileLocation: ({ path }: Row) => path,
  findUnsentFiles: async () => [],
  toPendingAttachment: () => ({}),
  deletePendingAttachments: async () => {},
  deleteMediaRows: async () => {},
  deleteMediaRowsAndFiles: async () => {},
}))
const disk = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/kept', () => {
  const kept = {
    get: async (key: string) => disk.has(key) && JSON.parse(disk.get(key)!),
    set: async (key: string, value: unknown) => Boolean(disk.set(key, JSON.stringify(value))),
    remove: async (key: string) => disk.delete(key),
    keys: async (prefix: string) => [...disk.keys()].filter((key) => key.startsWith(prefix)),
  }
  const createAutosave = (key: string, value: () => unknown) => {
    const writeNow = async () =>
      void (value() === undefined ? disk.delete(key) : disk.set(key, JSON.stringify(value())))
    return { scheduleWrite: () => void setTimeout(writeNow), writeNow, hasFailed: () => false }
  }
  return { kept, createAutosave }
})

const table: FormTable = {
  name: 'report',
  sections: [{ title: '', rows: [text('名称', 'NAME'), text('组', 'TEAM')] }],
  checks: [{ field: 'NAME', message: '请填写名称' }],
}
const DRAFT = 'draft:1:report:k'
const storedFields = () => (JSON.parse(disk.get(DRAFT) ?? '{}') as Row).fields
beforeEach(() => {
  vi.useFakeTimers()
  disk.clear()
  current.userId = '1'
  current.unmountHooks = []
  // The save of this new record got no response. Each record of the form asks the server whether that save has created
  // it.
  const tries = [{ data: { NAME: 'new' }, typed: { NAME: 'new' }, at: '1' }]
  const unconfirmed = { fields: { NAME: 'new' }, achieved: { ...emptyProgress(), tries }, at: '1' }
  disk.set('draft:1:report:new:new:x', JSON.stringify(unconfirmed))
})

/** Opens an existing record, and types into it while the form is still looking for drafts. */
async function typeDuringSearch(saved: Outcome = { ok: true, keys: ['k'] }) {
  const sent: Row[] = []
  let endSearch = () => {}
  const search = new Promise<'absent'>((end) => (endSearch = () => end('absent')))
  const store: FormStore = {
    draftKey: 'k',
    open: async () => ({ record: { GUID: 'k', NAME: 'stored', TEAM: '' }, key: 'k' }),
    find: () => search,
    async save({ NAME, TEAM }) {
      sent.push({ NAME, TEAM })
      return saved
    },
  }
  const page = { ref: { route: 'x', alive: true }, dialog: async () => 'ok', loading: () => () => {}, toast: () => {} }
  current.page = page as unknown as Page
  const form = useRecordForm(table, () => store)
  void form.load()
  await vi.advanceTimersByTimeAsync(10)
  form.record.TEAM = 'typed'
  return {
    form,
    sent,
    endSearch,
    leave() {
      page.ref.alive = false
      page.dialog = async () => 'dismissed'
      for (const unmount of current.unmountHooks) unmount()
    },
  }
}
async function saveDuringSearch(saved?: Outcome) {
  const typed = await typeDuringSearch(saved)
  const { form, sent } = typed
  // An empty key would match the saves of all other records.
  expect(form.saveKeys()).not.toContain('')
  const save = trackSave(current.page.ref, form.saveKeys(), form.Savedata(), form.finishForNextPage)
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toEqual([])
  return { ...typed, save }
}
const storeDraft = (fields: Row) =>
  disk.set(DRAFT, JSON.stringify({ fields, before: { NAME: 'stored', TEAM: '' }, at: '1' }))

test('the app asks before the user leaves input that was typed during the search', async () => {
  const { form } = await typeDuringSearch()
  expect(form.hasUnsavedInput()).toBe(true)
  await form.discardInput()
  expect(form.hasUnsavedInput()).toBe(false)
})

test('input that was typed during the search is stored when the search ends, without waiting for more input', async () => {
  const { endSearch } = await typeDuringSearch()
  endSearch()
  await vi.advanceTimersByTimeAsync(10)
  expect(storedFields()).toEqual({ TEAM: 'typed' })
})

test('a save includes input that the user restores while the save waits', async () => {
  storeDraft({ NAME: 'restored' })
  const { sent, save, endSearch } = await saveDuringSearch()
  endSearch()
  expect(await save).toMatchObject({ ok: true })
  expect(sent).toEqual([{ NAME: 'restored', TEAM: 'typed' }])
  await vi.advanceTimersByTimeAsync(10)
  expect(disk.has(DRAFT)).toBe(false)
})

test('a save stops if the restored input is not complete', async () => {
  storeDraft({ NAME: '' })
  const { sent, save, endSearch } = await saveDuringSearch()
  endSearch()
  expect(await save).toMatchObject({ ok: false, message: '请填写名称' })
  expect(sent).toEqual([])
})

test('a save does not wait forever for a search without an answer', async () => {
  const { sent, save } = await saveDuringSearch()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await save).toMatchObject({ ok: true })
  expect(sent).toHaveLength(1)
})

test('if the server refuses a save after the user has left during the search, the input is kept', async () => {
  const { sent, save, endSearch, leave } = await saveDuringSearch(refusedOutcome('no'))
  leave()
  endSearch()
  expect(await save).toMatchObject({ message: 'no' })
  expect(sent).toEqual([{ NAME: 'stored', TEAM: 'typed' }])
  await vi.advanceTimersByTimeAsync(10)
  expect(storedFields()).toEqual({ TEAM: 'typed' })
})

test('if the user leaves before they are asked about a draft, nothing is sent, and the draft contains all input', async () => {
  storeDraft({ NAME: 'draft' })
  const { sent, save, endSearch, leave } = await saveDuringSearch()
  leave()
  endSearch()
  expect(await save).toMatchObject({ ok: false })
  expect(sent).toEqual([])
  expect(storedFields()).toEqual({ NAME: 'draft', TEAM: 'typed' })
})

test('if the page resumes a form that is still looking for its drafts, and the user leaves, no input is lost', async () => {
  storeDraft({ NAME: 'draft' })
  const { form, sent, save, endSearch, leave } = await saveDuringSearch()
  form.resumeDraft()
  leave()
  endSearch()
  expect(await save).toMatchObject({ ok: false })
  expect(sent).toEqual([])
  expect(storedFields()).toEqual({ NAME: 'draft', TEAM: 'typed' })
})

test('if another user signs in while a save waits, their drafts do not get the input', async () => {
  const { save, endSearch, leave } = await saveDuringSearch()
  leave()
  current.userId = '2'
  endSearch()
  expect(await save).toMatchObject({ ok: false })
  await vi.advanceTimersByTimeAsync(10)
  expect([...disk.keys()].filter((key) => key.startsWith('draft:2'))).toEqual([])
})

test('if the phone goes offline while a save waits, neither waits for the other', async () => {
  const { form, save, endSearch } = await saveDuringSearch()
  const change = form.switchStore(false)
  endSearch()
  expect(await save).toMatchObject({ ok: true })
  await change
})

test('if a new record could not load after its draft was discarded, a photo is kept when the user leaves during the retry', async () => {
  disk.clear()
  disk.set('draft:1:report:new:new:d', JSON.stringify({ id: 'd', fields: { NAME: 'draft' }, at: '1' }))
  const dialog = async ({ ok }: { ok?: string }) => (ok === '恢复' ? 'cancel' : 'ok')
  const page = { ref: { route: 'x', alive: true }, dialog, loading: () => () => {}, toast: () => {} }
  current.page = page as unknown as Page
  const open = vi.fn<FormStore['open']>()
  open.mockImplementationOnce(async (GUID) => ({ record: { GUID, NAME: '' }, isNew: true }))
  const form = useRecordForm(table, { draftKey: 'new', open, save: async () => refusedOutcome() })
  const photo = { kept: 'photo', name: 'photo', ext: 'jpg', node: '' }
  form.registerFileList('', { assign() {}, waitingCount: () => 1, waitingUploads: () => [photo], resume() {} })
  await Promise.all([form.load(), vi.advanceTimersByTimeAsync(10)])
  expect(form.state.value).toBe('failed')
  await Promise.all([form.noteFileChange(), vi.advanceTimersByTimeAsync(10)])

  open.mockReturnValueOnce(new Promise(() => {}))
  void form.load()
  await vi.advanceTimersByTimeAsync(10)
  for (const unmount of current.unmountHooks) unmount()
  await vi.advanceTimersByTimeAsync(10)
  expect([...disk.values()].map((draft) => (JSON.parse(draft) as Row).files)).toEqual([[photo]])
})
