/*
 * Random tests of one record that is both on the phone and on the server. The user edits the record in both places, and
 * uploads it with a bad connection, while a colleague edits it, too. No input may get lost. With a good connection
 * everything is uploaded, and the user is asked only about fields that a colleague has changed. Each photo must reach
 * the record exactly once, even if requests fail or the phone closes the app.
 *
 * CHANCE=<seed> runs other cases, CHANCE_RUNS=<n> more of them. A failure prints its steps: add them to `known`.
 */
import fc from 'fast-check'
import { beforeAll, expect, test, vi } from 'vitest'
import { createRenderer, h, watch, type App } from 'vue'
import type { LocalFile, Row } from '@/platform/types'
import type { Form } from '@/record/form/engine'
import type { DraftInput } from '@/record/form/applyDraft'
import type { FormStore, OpenedForm } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useRecordForm'
import type { Question } from './uploadDialog'

// ---- Server and connection
/**
 * A failing call: the request or its response is lost, the server refuses, or the phone closes the app before or after
 * the request has arrived.
 */
interface Fault {
  call: number
  ends: 'request lost' | 'response lost' | 'refused' | 'closed before' | 'closed after'
}
const world = vi.hoisted(() => ({
  rows: [] as Row[],
  /** The server creates its own keys. Otherwise it keeps the phone's key of a record. */
  ownKeys: false,
  /** Number of keys so far. No key is used twice, because the app remembers deleted files by their key. */
  keys: 0,
  fault: undefined as Fault | undefined,
  /** An action that takes place during a call. */
  during: undefined as { call: number; act(): Promise<void> } | undefined,
  calls: 0,
  /** The phone closes the app after this number of writes. -1: never. */
  writes: -1,
  /** The phone has no room for drafts. */
  isFull: false,
  isDown: false,
  /** The app is closed: it gets no response and writes nothing. */
  isClosed: false,
  /** The user works offline. */
  isOffline: false,
  /** Photos on the media server by their key, and their bindings to records. */
  photos: {} as { [key: string]: string },
  bound: {} as { [binding: string]: string },
  /** The key-value store, which outlives the app. */
  kept: new Map<string, string>(),
  files: new Set<string>(),
  /** Listeners for the moment when another app comes to the front. */
  hidden: new Set<() => void>(),
  /** Questions and messages that the user has seen. */
  asked: [] as string[],
  told: [] as string[],
}))
const call = vi.hoisted(
  () =>
    <A extends unknown[]>(act: (...a: A) => unknown, saves = false) =>
    async (...a: A): Promise<unknown> => {
      const at = world.calls++
      if (at === world.during?.call) {
        const { act } = world.during
        world.during = undefined
        await act()
      }
      const goes = at === world.fault?.call ? world.fault.ends : undefined
      if (goes === 'refused' && saves) return { Success: true, Result: { type: 0, message: 'no' } }
      if (goes === 'closed before') world.isClosed = true
      if (goes === 'request lost') world.isDown = true
      if (world.isClosed || world.isDown || world.isOffline) return undefined
      const Result = structuredClone(act(...a) ?? null)
      if (goes === 'closed after') world.isClosed = true
      if (goes === 'response lost') world.isDown = true
      return world.isClosed || world.isDown ? undefined : { Success: true, Result }
    },
)
const serverRecord = () => world.rows[0]
const by = (name: string, key: unknown) => world.rows.find((row) => row[name] === key)
const accepted = (resultdata: unknown) => ({ type: 1, resultdata })
/** Saves a record on the server. `name`: the field with the server's key. */
function put(name: string, key: string, sent: Row) {
  const old = key ? by(name, key) : world.ownKeys ? undefined : by('GUID', sent.GUID)
  const given = old?.[name] ?? (name === 'GUID' && !world.ownKeys ? sent.GUID : `k${++world.keys}`)
  const row = { ...sent, [name]: given, ...(name === 'F_DCXMID' && { SJLY: '3', SJLYID: given }) }
  if (old) Object.assign(old, row)
  else world.rows.push(row)
  return accepted(given)
}

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.stubGlobal('reportError', () => undefined)
vi.mock('@/platform/db', async () => {
  const { ready, run, batch } = await (await import('@/platform/db.memory')).openMemoryDatabase()
  const closed = { ok: false, error: 'closed' } as const
  return {
    hasNeverHadDatabase: () => false,
    database: {
      ready,
      run: async (one: Parameters<typeof run>[0]) => (world.isClosed ? closed : run(one)),
      batch: async (all: Parameters<typeof batch>[0]) => (world.isClosed ? closed : batch(all)),
    },
  }
})
vi.mock('@/common/script/session', () => ({
  session: {
    get mode() {
      return world.isOffline ? 'offline' : 'online'
    },
    isOpen: () => true,
    userId: () => '12',
    user: () => ({ RealName: '何敏' }),
    hazardCredentials: () => ({ token: 't' }),
  },
}))
vi.mock('@/common/script/user', () => ({
  user: {
    WorkProgressCount: call(() => ({})),
    GetDetail: call((_, key) => by('GUID', key)),
    GetEntityByTASKGUID: call(serverRecord),
    SaveEntityXC: call((key: string, _, record: Row) => put('GUID', key, record), true),
  },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: {
    GetDZJson: call((_, __, key) => by('F_DCXMID', key)),
    SaveDCXMDataFormDC: call((_, key: string, record: Row) => put('F_DCXMID', key, record), true),
  },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: call((_, code) => accepted(by('UNIFIEDCODE', code))) },
}))
vi.mock('@/common/script/regionCodeApi', () => ({
  regionCodeApi: { IsRepeatedUNIFIEDCODE: call((_, code) => Number(!!by('UNIFIEDCODE', code))) },
}))

// ---- Photos, and other data on the phone
/** Videos are too large for the server. */
const isVideo = vi.hoisted(() => (name: string) => name.startsWith('video'))
/** Waits until the phone has written everything. */
const allWritten = vi.hoisted(() => async () => {
  for (let turns = 3; turns; turns--) await new Promise((over) => setImmediate(over))
})
const mediaCall = vi.hoisted(() => <A extends unknown[]>(act: (...a: A) => unknown) => {
  const asked = call(act, true)
  return async (...a: A): Promise<Row | undefined> => {
    // Let pending writes end first, because a real network is never faster than a write.
    await allWritten()
    return (await asked(...a)) as Row | undefined
  }
})
vi.mock('@/platform/files', () => {
  const uploads = mediaCall((name: string) => {
    const key = `f${++world.keys}`
    world.photos[key] = name
    return [key]
  })
  const isThere = (path: string) => path.startsWith('tmp/') || world.files.has(path)
  return {
    files: {
      async keep(photo: LocalFile, folder: string) {
        const path = `_doc/${folder}/${photo.name}`
        if (world.isClosed) throw new Error('closed')
        world.files.add(path)
        return { ...photo, path }
      },
      read: async (path: string) => isThere(path) || undefined,
      compress: async (photo: LocalFile) => photo,
      list: async (folder: string) =>
        folder === '_doc' ? ['waiting'] : [...world.files].map((path) => path.replace(`${folder}/`, '')),
      remove: async (path: string) => !world.isClosed && world.files.delete(path),
      async upload(_: string, { path, name }: LocalFile) {
        const reply = isThere(path) ? await uploads(name) : undefined
        const statusCode = isVideo(name) ? 413 : Array.isArray(reply?.Result) ? 200 : 500
        return reply && { statusCode, data: reply.Result }
      },
    },
  }
})
vi.mock('@/common/script/constructionentry', () => {
  const asks = <A extends unknown[]>(act: (...a: A) => unknown) => {
    const asked = mediaCall(act)
    return async (...a: A) => {
      const reply = await asked(...a)
      return { success: !!reply && reply.Result?.type !== 0, data: reply?.Result }
    }
  }
  const groups = { fileNodeDTOs: [{ nodeID: 'n', nodeName: '照片' }] }
  return {
    constructionentry: {
      getMediaNodelist: async () => (world.isOffline ? undefined : groups),
      GetMediaInfo: asks((_, key: string) => ({ bussinessGuid: key, filename: world.photos[key], isComplete: 1 })),
      getAddBusinessInfoAll: asks((_, bindings: Row[]) => {
        for (const { fileinfoguid: key, belongobjectid: of } of bindings)
          world.bound[`${key} ${of}`] = `${world.photos[key]} of ${of}`
      }),
      getUpdataSaveMedia: asks(() => true),
      getremovemedia: asks(() => true),
    },
  }
})
vi.mock('@/platform/kept', () => {
  const lives = () => {
    if (!world.writes--) world.isClosed = true
    return !world.isClosed
  }
  const kept = {
    get: async (key: string) => JSON.parse(world.kept.get(key) ?? 'null') ?? undefined,
    set: async (key: string, value: unknown) => !world.isFull && kept.setShort(key, value),
    setShort: async (key: string, value: unknown) => lives() && !!world.kept.set(key, JSON.stringify(value)),
    remove: async (key: string) => lives() && world.kept.delete(key),
    keys: async (prefix: string) => [...world.kept.keys()].filter((key) => key.startsWith(prefix)),
  }
  const createAutosave = (key: string, value: () => unknown) => {
    let refused = false
    async function now() {
      const given = value()
      refused = !(await (given === undefined ? kept.remove(key) : kept.set(key, given))) && given !== undefined
    }
    return {
      scheduleWrite: () => void setImmediate(now),
      writeNow: now,
      removeForGood: () => kept.remove(key),
      hasFailed: () => refused,
    }
  }
  return { kept, createAutosave }
})
const says = vi.hoisted(() => ({
  toast: (text: string) => void world.told.push(text),
  loading: () => () => undefined,
}))
vi.mock('@/platform/messages', () => ({
  messages: { ...says, dialog: async ({ text }: Row) => (world.asked.push(text), 'cancel') },
  visibleToast: {},
}))
vi.mock('@/platform/pages', async (original) => ({
  ...(await original<object>()),
  usePage: () => ({ ...says, ref: { route: 'x', alive: true }, dialog: async () => 'ok' }),
}))
vi.mock('@/common/script/keepInput', () => ({ onAppHidden: (hears: () => void) => void world.hidden.add(hears) }))
vi.mock('@/common/script/sessionExpired', () => ({
  isSessionExpired: () => false,
  signedInUserId: () => '',
  // A closed app can't show a message. The function returns whether it has shown the message.
  createUserNotifier: () => async (text: string) => !world.isClosed && !!world.told.push(text),
}))

const { database } = await import('@/platform/db')
const { noteAuthorStatement, CREATE_LOCAL_EXTRA_SQL, localRecords } = await import('@/common/script/db/localRecords')
const { createTableStatement, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { useAttachments } = await import('@/components/m-video/attachments')
const { resumeUploads } = await import('@/components/m-video/resumeUploads')
const { MEDIA_CATEGORIES, readMediaRows, insertMediaStatement, SURVEY_MEDIA_TYPE } =
  await import('@/components/m-video/localMedia')
const { files } = await import('@/platform/files')
const { messages } = await import('@/platform/messages')
const { createForm } = await import('@/record/form/engine')
const { text } = await import('@/record/form/table')
const { useContainingForm, useRecordForm } = await import('@/record/form/useRecordForm')
const { localRowsFromServerData } = await import('@/hazard/offline/downloadedRows')
const { createDownloadedRowWriter } = await import('@/hazard/offline/writeDownloadedRow')
const { copySurveyToPhone } = await import('@/hazard/offline/copyToPhone')
const { createUpload } = await import('@/hazard/offline/upload')
const { countUploadItems, hasPendingUpload } = await import('@/hazard/offline/pendingUploads')
const { kindByName } = await import('@/hazard/kinds')
const { createPatrolStore } = await import('@/hazard/review/patrolStore')
const { sourceAndTargetForPage } = await import('@/hazard/survey/surveyRecords')
const { createPhoneSurveyStore } = await import('@/hazard/survey/phoneSurveyStore')
const { createServerSurveyStore } = await import('@/hazard/survey/serverSurveyStore')

// ---- The record
interface RecordType {
  table: string
  /** Name of the set that contains the record in a download. */
  set: string
  key: string
  fields: string[]
  /** Column and value that identify the record on the phone, even before the server has given the record a key. */
  of: [column: string, value: string]
  store(online: boolean, isNew: boolean): FormStore
  copyToPhone?(record: Row): Promise<boolean>
}
const landslip = kindByName('滑坡')!
const CODE = '510181010001'
const rowsOf = (fields: string[]) => [{ title: '', rows: fields.map((field) => text(field, field)) }]
const source = () => ({ sjly: '3', sjlyid: String(serverRecord()?.F_DCXMID ?? ''), UNIFIEDCODE: CODE })
const survey: RecordType = {
  table: landslip.localTable,
  set: landslip.name,
  key: 'F_DCXMID',
  // The phone has no column for the last field.
  fields: ['TEAM', 'SURVEYHEADER', 'WHXMS'],
  of: ['UNIFIEDCODE', CODE],
  store: (online, isNew) =>
    (online ? createServerSurveyStore : createPhoneSurveyStore)(
      { kind: landslip, sections: rowsOf(survey.fields), checks: [] },
      sourceAndTargetForPage(isNew ? { PROJECTID: 'p' } : source(), online),
    ),
  copyToPhone: (record) => copySurveyToPhone(landslip, record, source(), source()),
}
const patrol: RecordType = {
  table: 'tbl_xc_record',
  set: '巡查记录表',
  key: 'GUID',
  fields: ['XCINFO', 'STAYQUESTION', 'NOTE'],
  of: ['TASKGUID', 't'],
  store: (online) =>
    createPatrolStore(
      { TASKGUID: 't', XCRECORDID: '', patrolDraftKey: '', defaultResult: '1', declareGuid: () => '' },
      online,
    ),
}

// ---- Steps
type Place = 'phone' | 'server'
type Stays = 'mine' | 'theirs' | 'later'
type Change = { field: number; value: string }
type Write = { does: 'writes' } & Change
type Step =
  | { does: 'opens'; at: Place }
  /** The network is lost, and the open form continues on the phone. */
  | { does: 'continues offline' }
  | (Write & { at: Place; fault?: Fault })
  | {
      does: 'uploads'
      stays: Stays
      fault?: Fault
      during?: { call: number; act: Write | { does: 'uploads' } }
      /** What a colleague writes while the user decides a conflict. */
      whileAsked?: Change
    }
  | { does: 'downloads' }
  | ({ does: 'colleague writes' } & Change)

const does = <D extends string, M>(does: D, more: { [name in keyof M]: fc.Arbitrary<M[name]> }) =>
  fc.record({ does: fc.constant(does), ...more })
const maybe = <T>(what: fc.Arbitrary<T>) => fc.option(what, { nil: undefined })
const ends = (['request lost', 'response lost', 'refused', 'closed before', 'closed after'] as const).slice()
const faultIn = (calls: number) => maybe(fc.record({ call: fc.nat(calls), ends: fc.constantFrom(...ends) }))
const fault = faultIn(6)
const at = fc.constantFrom('phone', 'phone', 'server')
const own = { field: fc.nat(2), value: fc.constantFrom('', 'a', 'b') }
const during = maybe(fc.record({ call: fc.nat(6), act: fc.oneof(does('writes', own), does('uploads', {})) }))
const stays = fc.constantFrom('mine', 'theirs', 'later')
const ofColleague = { field: fc.nat(2), value: fc.constantFrom('x', 'y') }
const step = fc.oneof(
  { weight: 2, arbitrary: does('opens', { at }) },
  { weight: 1, arbitrary: does('continues offline', {}) },
  { weight: 6, arbitrary: does('writes', { at, ...own, fault }) },
  { weight: 5, arbitrary: does('uploads', { stays, fault, during, whileAsked: maybe(fc.record(ofColleague)) }) },
  { weight: 1, arbitrary: does('downloads', {}) },
  { weight: 2, arbitrary: does('colleague writes', ofColleague) },
) as fc.Arbitrary<Step>

/** Values of one field that the test expects on the phone or on the server. */
interface FieldState {
  /** Value on the server at the last moment when the phone had no pending changes. */
  base: string
  /** Value that was saved on the phone and is pending. */
  pendingValue?: string
  /** Value of a colleague that the user has not seen yet. */
  theirs?: string
  /** Values that were sent online and got no response. */
  tried: string[]
  /** A colleague has changed this field at some time. */
  shared?: true
}
const valueOf = (row: Row | undefined, field: string) => String(row?.[field] ?? '')

const TABLES = ['tbl_hazardbasicinfo_history', 'tbl_task_assignment', 'mediaTable', 'local_extra', 'local_downloads']
const goodConnection = () => ({ writes: -1, fault: undefined, during: undefined, isDown: false, isClosed: false })
async function begin(ownKeys: boolean) {
  Object.assign(world, goodConnection(), { rows: [], ownKeys, calls: 0, isOffline: false, isFull: false })
  Object.assign(world, { photos: {}, bound: {}, kept: new Map(), files: new Set(), asked: [], told: [] })
  for (const one of [survey.table, patrol.table, ...TABLES]) await database.run({ sql: `delete from ${one}` })
}
/**
 * Runs an action with a fault. Afterwards the connection is good again, and the app is open. `ends` is called if the
 * fault has closed the app.
 */
async function act<T>(fault: Fault | undefined, run: () => Promise<T>, ends: () => unknown): Promise<T> {
  Object.assign(world, { fault, calls: 0 })
  const outcome = await run()
  if (world.isClosed) await ends()
  Object.assign(world, goodConnection())
  return outcome
}
/** Runs an upload. An error in `answer` is thrown only after the upload has ended. */
async function send(answer: (question: Question) => void) {
  const { progress, run } = createUpload()
  const wrong: unknown[] = []
  const end = watch(
    () => progress.question,
    (question) => {
      try {
        if (question) answer(question)
      } catch (error) {
        wrong.push(error)
        if (question?.type === 'yesNo') question.answer(false)
        else question?.answer(undefined)
      }
    },
    { flush: 'sync' },
  )
  await run()
  end()
  if (wrong.length) throw wrong[0]
  return { state: progress.state, troubles: progress.failures.map(({ reason }) => reason) }
}
const allSent = { state: 'done', troubles: [] }

async function play(recordType: RecordType, ownKeys: boolean, isKnown: boolean, steps: readonly Step[]) {
  const { table, fields } = recordType
  await begin(ownKeys)
  const begins = { [recordType.of[0]]: recordType.of[1] }
  const before = isKnown ? '1' : ''
  const fieldStates = Object.fromEntries(
    fields.map((field): [string, FieldState] => [field, { base: before, tried: [] }]),
  )
  const unexpectedQuestion = (field: string) => `asked about ${field}, which no colleague has changed`

  async function download() {
    for (const row of serverRecord() ? localRowsFromServerData({ [recordType.set]: [{ ...serverRecord() }] }) : []) {
      const end = await createDownloadedRowWriter(async (_, loses) => !loses)(row)
      if (typeof end === 'object') await end.answer
    }
  }
  if (isKnown) {
    put(recordType.key, '', { GUID: 'g', ...begins, ...Object.fromEntries(fields.map((field) => [field, before])) })
    await download()
  }

  // ---- Forms
  let form: { form: Form; at: Place; shown: Row } | undefined
  /** Unsaved input, as it is stored on the phone. */
  let draft: { typed: string; isNew: boolean } | undefined
  function keep() {
    if (world.isClosed || !form) return
    const typed = form.form.unsavedInput()
    draft = typed && { typed: JSON.stringify(typed), isNew: !!form.form.opened.value.isNew }
  }
  async function open(at: Place): Promise<typeof form> {
    const local = await localRecords.find(table, ...recordType.of)
    const isNew = draft?.isNew ?? !(local || serverRecord())
    // A record with a pending upload is edited on the phone.
    const isHere = local && (at === 'phone' || (await countUploadItems()) > 0)
    const place = isNew && !local ? at : isHere || !serverRecord() ? 'phone' : 'server'
    const made = createForm({ sections: rowsOf(fields), checks: [] }, recordType.store(place === 'server', isNew))
    await made.load('g')
    if (world.fault && made.state.value !== 'ready') return undefined
    expect(made.state.value, 'the form opens').toBe('ready')
    const shown = { ...made.record }
    for (const [field, { pendingValue, theirs, base, tried }] of Object.entries(fieldStates))
      if (place === 'phone' && local && theirs === undefined && !tried.length)
        expect(valueOf(shown, field), `${field} on the phone`).toBe(pendingValue ?? base)
    if (draft)
      await made.restore(JSON.parse(draft.typed) as DraftInput, async (clashes, mine) => {
        for (const field of clashes.flat()) expect(fieldStates[field]!.shared, unexpectedQuestion(field)).toBe(true)
        return Object.fromEntries(clashes.flat().map((field) => [field, mine[field]]))
      })
    return { form: made, at: place, shown }
  }
  async function write(at: Place, field: string, value: string): Promise<void> {
    form ??= await open(at)
    if (!form) return
    Object.assign(form.form.record, begins, { [field]: value })
    keep()
    await save(form)
  }
  async function save({ form: made, at, shown }: NonNullable<typeof form>): Promise<void> {
    const typed = Object.keys(made.unsavedFields()).filter((field) => fields.includes(field))
    const values = Object.fromEntries(fields.map((field) => [field, valueOf(made.record, field)]))
    const outcome = await made.save({ storeProgress: async () => keep() })
    keep()
    if (!outcome.ok) {
      if (!world.fault) expect(outcome, 'with a good connection the save succeeds').toMatchObject({ ok: true })
      if (at === 'server') for (const field of typed) fieldStates[field]!.tried.push(values[field]!)
      return
    }
    for (const field of typed) {
      const fieldState = fieldStates[field]!
      const value = values[field]!
      if (at === 'server') {
        const now = valueOf(serverRecord(), field)
        // If an earlier save got no response, a colleague may have changed the value on the server after that save.
        expect(
          fieldState.tried.length ? [value, fieldState.theirs] : [value],
          `${field} is reported as saved`,
        ).toContain(now)
        Object.assign(fieldState, { base: now, pendingValue: undefined, theirs: undefined })
      } else {
        if (fieldState.theirs === valueOf(shown, field)) fieldState.theirs = undefined
        fieldState.pendingValue = value
      }
      fieldState.tried = []
    }
    form = draft = undefined
  }

  // ---- Uploads
  function colleagueWrites({ field: n, value }: Change) {
    const field = fields[n]!
    if (!serverRecord() || valueOf(serverRecord(), field) === value) return
    serverRecord()![field] = value
    Object.assign(fieldStates[field]!, { theirs: value, shared: true })
  }
  const upload = (stays: Stays, whileAsked?: Change) =>
    send((question) => {
      if (question.type === 'yesNo') throw new Error(question.text)
      if (stays === 'later') return question.answer(undefined)
      for (const { id } of question.choices)
        for (const [field, mine, theirs] of JSON.parse(id) as string[][]) {
          const fieldState = fieldStates[field!]!
          expect(fieldState.theirs, unexpectedQuestion(field!)).toBeDefined()
          // If the user has typed another value since the question was asked, that value stays pending.
          const pendingValue =
            fieldState.pendingValue !== mine ? fieldState.pendingValue : stays === 'mine' ? mine : theirs
          Object.assign(fieldState, { pendingValue, theirs: undefined })
        }
      if (whileAsked) colleagueWrites(whileAsked)
      question.answer(question.choices.map(() => stays))
    })
  const closed = () => (form = undefined)

  async function check() {
    expect(world.rows.length, 'the record is on the server once').toBeLessThanOrEqual(1)
    if (!serverRecord() || (await countUploadItems())) return
    for (const [field, fieldState] of Object.entries(fieldStates)) {
      const { base, pendingValue, theirs, tried } = fieldState
      const now = valueOf(serverRecord(), field)
      expect(
        [pendingValue ?? theirs ?? base, theirs, ...tried],
        `${field}, when nothing is pending any more`,
      ).toContain(now)
      Object.assign(fieldState, { base: now, pendingValue: undefined, ...(now !== theirs && { theirs: undefined }) })
    }
  }

  for (const step of steps) {
    switch (step.does) {
      case 'opens':
        form = await open(step.at)
        break
      case 'continues offline': {
        if (form?.at !== 'server' || !recordType.copyToPhone) break
        const { opened, reopenInStore: moveTo, record } = form.form
        const { isNew, record: came } = opened.value
        const seen = { ...record }
        if (!isNew) expect(await recordType.copyToPhone(came!), 'the record is copied to the phone').toBe(true)
        expect(await moveTo(recordType.store(false, !!isNew)), 'the form continues on the phone').toBe(true)
        const shown = { ...record }
        for (const field of fields)
          expect(valueOf(shown, field), `${field} in the form that continues on the phone`).toBe(valueOf(seen, field))
        form = { ...form, at: 'phone', shown }
        break
      }
      case 'writes':
        await act(step.fault, () => write(step.at, fields[step.field]!, step.value), closed)
        break
      case 'uploads': {
        const { stays, fault, during, whileAsked } = step
        let second: Promise<unknown> | undefined
        async function meanwhile(does: Write | { does: 'uploads' }) {
          if (does.does === 'uploads') second = upload(stays, whileAsked)
          // Save only on the phone. Another call to the server would change the numbers of the later calls, so the
          // fault would affect the wrong call.
          else if (form?.at !== 'server' && !draft && (await localRecords.find(table, ...recordType.of)))
            await write('phone', fields[does.field]!, does.value)
          await new Promise((go) => setTimeout(go))
        }
        if (during) world.during = { call: during.call, act: () => meanwhile(during.act) }
        const uploads = async () => {
          const end = await upload(stays, whileAsked)
          await second
          return end
        }
        const end = await act(fault, uploads, closed)
        if (!fault && stays !== 'later') expect(end, 'with a good connection everything is uploaded').toEqual(allSent)
        break
      }
      case 'downloads':
        if (!draft?.isNew) await download()
        break
      case 'colleague writes':
        colleagueWrites(step)
    }
    await check()
  }

  // ---- The connection is good again, and all input is saved and uploaded
  if (draft) {
    form = await open('server')
    await save(form!)
  }
  expect(await upload('mine'), 'everything is uploaded').toEqual(allSent)
  expect(await countUploadItems(), 'nothing is pending').toBe(0)
  await check()
}

// ---- Photos
type PhotoStep =
  | { does: 'photographs'; what?: 'video'; fault?: Fault }
  | { does: 'writes'; value: string }
  /**
   * `goesOn`: the user continues offline if there is no response; `writes`: the phone closes the app after this number
   * of writes.
   */
  | { does: 'saves'; fault?: Fault; goesOn: boolean; writes?: number }
  /** The phone goes offline or online while the form is open. */
  | { does: 'network'; isOnline: boolean }
  | { does: 'leaves' | 'downloads' }
  /** Deletes the last photo in the form that was not uploaded yet. */
  | { does: 'deletes a photo' }
  /**
   * The phone has no more room for drafts. Random tests leave this step out, because input that can't be stored may get
   * lost.
   */
  | { does: 'fills up' }
  /** The phone closes the app, and the user opens it again. `dies`: the app gets no event before it is closed. */
  | { does: 'starts'; fault?: Fault; dies?: boolean }
  | { does: 'uploads'; fault?: Fault }
const video = fc.constantFrom(undefined, undefined, undefined, 'video')
const photoStep = fc.oneof(
  { weight: 4, arbitrary: does('photographs', { what: video, fault: faultIn(1) }) },
  { weight: 1, arbitrary: does('writes', { value: own.value }) },
  { weight: 4, arbitrary: does('saves', { fault: faultIn(3), goesOn: fc.boolean() }) },
  { weight: 2, arbitrary: does('network', { isOnline: fc.boolean() }) },
  { weight: 1, arbitrary: does('leaves', {}) },
  { weight: 1, arbitrary: does('downloads', {}) },
  { weight: 1, arbitrary: does('deletes a photo', {}) },
  { weight: 2, arbitrary: does('starts', { fault, dies: fc.boolean() }) },
  { weight: 2, arbitrary: does('uploads', { fault }) },
) as fc.Arbitrary<PhotoStep>

/** Waits until all work that was started has ended. This finds all work, because no code in these tests uses timers. */
async function settled() {
  for (let before = -1; before !== world.calls; await allWritten()) {
    before = world.calls
    await allWritten()
  }
}
/** Runs components as in the app, but without a DOM. */
const { createApp } = createRenderer<Row, Row>({
  insert: () => undefined,
  remove: () => undefined,
  createComment: () => ({}),
  parentNode: () => ({}),
  nextSibling: () => null,
} as never)
let photograph: (photo: LocalFile) => unknown
/** Returns the names of the photos that were not uploaded yet. */
let waitingPhotos: () => string[]
let deletePhoto: (name: string) => Promise<unknown>
/** A component for the files of a form, in place of the real one. */
const Files = {
  setup() {
    const { mediaKey, onPhone, noteFileChange, registerFileList } = useContainingForm()
    if (onPhone()) {
      let rows: Row[] = []
      const load = async () => void (rows = await readMediaRows(mediaKey.value))
      watch(mediaKey, load, { immediate: true })
      const nothing = () => undefined
      registerFileList('', {
        assign: nothing,
        resume: nothing,
        waitingCount: () => rows.length,
        waitingUploads: () => [],
      })
      photograph = async (photo) => {
        const media = { ...(await files.keep(photo, 'media')), fileName: photo.name }
        await database.batch([
          insertMediaStatement(MEDIA_CATEGORIES[1]!, mediaKey.value, SURVEY_MEDIA_TYPE, media),
          noteAuthorStatement(mediaKey.value),
        ])
        await load()
        noteFileChange([media.path], true)
      }
      waitingPhotos = () => rows.flatMap(({ sent, fileName }) => (sent ? [] : [fileName]))
      deletePhoto = async (name) => {
        const { id, path } = rows.find(({ fileName }) => fileName === name)!
        await database.run({ sql: 'delete from mediaTable where id = ?', values: [id] })
        await files.remove(path)
        await load()
        noteFileChange([path], false)
      }
    } else {
      const { groups, load, add, remove, assign, pendingFiles, resume } = useAttachments(() => noteFileChange())
      watch(mediaKey, (recordKey) => load(recordKey), { immediate: true })
      const list = { resume, waitingCount: () => pendingFiles().length, waitingUploads: pendingFiles }
      registerFileList('', { ...list, assign: (keys, only) => void assign(keys, { only }) })
      photograph = (photo) => add('n', [photo])
      waitingPhotos = () => pendingFiles().map(({ name }) => name)
      deletePhoto = (name) => remove(groups.value[0]!.files.find((file) => file.name === name)!)
    }
    return () => null
  },
}

/** Number of photos in all cases so far. The name of each photo contains this number, so that no name is used twice. */
let shots = 0
async function playPhotos(ownKeys: boolean, isKnown: boolean, steps: readonly PhotoStep[]) {
  await begin(ownKeys)
  const onPhone = async (record: Row) => {
    for (const row of localRowsFromServerData({ [patrol.set]: [record] }))
      await createDownloadedRowWriter(async (_, loses) => !loses)(row)
    return true
  }
  await createDownloadedRowWriter(async () => false)(localRowsFromServerData({ 任务下达: [{ GUID: 't' }] })[0]!)
  if (isKnown) {
    put('GUID', '', { GUID: 'g', TASKGUID: 't', XCINFO: '1' })
    await onPhone({ ...serverRecord() })
  }

  let app: App<Row> | undefined
  let form: RecordForm
  let taken: string[] = []
  let hasDeleted = false
  async function open() {
    if (app) return
    // A record with a pending upload can only be edited on the phone, so continue offline.
    world.isOffline ||= await hasPendingUpload('tbl_xc_record', 't')
    const store = (online: boolean) => ({
      ...patrol.store(online, false),
      ...(!online && { copyToPhone: ({ record }: OpenedForm) => onPhone(record!) }),
    })
    app = createApp({
      setup() {
        form = useRecordForm({ sections: rowsOf(['XCINFO']), checks: [] }, store)
        watch(form.choosing, (choosing) => {
          if (choosing) world.asked.push('which value to keep')
          choosing?.answer({})
        })
        return () => (form.state.value === 'ready' ? h(Files, { key: String(form.onPhone()) }) : null)
      },
    })
    app.mount({})
    await form!.load()
    await settled()
    expect(form!.state.value, 'the form opens').toBe('ready')
    for (const name of waitingPhotos()) expect(taken, 'a deleted photo does not come back').toContain(name)
  }
  async function leave() {
    app?.unmount()
    app = undefined
    world.hidden.clear()
    await settled()
  }
  async function save(goesOn: boolean) {
    let outcome = await form.Savedata()
    if (!outcome.ok && outcome.noResponse && !form.onPhone() && goesOn && !world.isClosed) {
      world.isOffline = true
      await form.switchStore(false)
      outcome = await form.Savedata()
    }
    if (outcome.ok) await leave()
    return outcome
  }
  async function upload() {
    const end = await send(() => {
      throw new Error('no colleague has changed anything')
    })
    world.told.push(...end.troubles)
    return end
  }
  /** Starts the app, which uploads the photos that are still waiting. */
  async function start() {
    if (world.isOffline) return
    world.asked = []
    await resumeUploads(messages)
    expect(world.asked.length, 'the user gets one message for each record').toBeLessThanOrEqual(1)
  }
  async function close(dies = false) {
    if (!dies) for (const hears of world.hidden) hears()
    await settled()
    world.isClosed = true
    await leave()
    world.isClosed = false
  }
  async function acts(fault: Fault | undefined, run: () => unknown) {
    const runs = async () => {
      await run()
      await settled()
    }
    await act(fault, runs, leave)
    // Skip this check after the user has deleted a photo: the next save repeats the deletion on the server, and may
    // show a question about it.
    if (!hasDeleted) for (const text of world.asked) expect(text, 'no photo is discarded').toContain('附件保留在手机上')
  }

  for (const step of steps) {
    if (['photographs', 'writes', 'saves'].includes(step.does)) await open()
    switch (step.does) {
      case 'photographs': {
        const name = `${step.what ?? 'p'}${++shots}`
        taken.push(name)
        await acts(step.fault, () => photograph({ path: `tmp/${name}`, name, ext: 'jpg', type: '', size: 1 }))
        break
      }
      case 'writes':
        form!.record.XCINFO = step.value
        break
      case 'saves':
        world.writes = step.writes ?? -1
        await acts(step.fault, () => save(step.goesOn))
        break
      case 'network':
        if (world.isOffline !== step.isOnline) break
        world.isOffline = !step.isOnline
        await Promise.all([start(), app && form!.switchStore(step.isOnline)])
        await settled()
        break
      case 'leaves':
        // The user does not close a form with unsaved input.
        if (app && !form!.hasUnsavedInput()) await leave()
        break
      case 'downloads':
        if (!app && !world.isOffline && serverRecord()) await onPhone({ ...serverRecord() })
        break
      case 'fills up':
        world.isFull = true
        break
      case 'deletes a photo': {
        // A photo that an upload has sent stays on the server, so the user does not delete it here.
        const isSent = (name: string) => Object.values(world.bound).some((at) => String(at).startsWith(`${name} of`))
        const last = app && waitingPhotos().findLast((name) => !isSent(name))
        if (!last) break
        await deletePhoto(last)
        await settled()
        taken = taken.filter((name) => name !== last)
        hasDeleted = true
        break
      }
      case 'starts':
        await close(step.dies)
        await acts(step.fault, start)
        break
      case 'uploads':
        if (!world.isOffline) await acts(step.fault, upload)
    }
  }

  // ---- The connection is good again, the app starts, and all input and photos are uploaded
  await close()
  world.isOffline = false
  world.isFull = false
  await start()
  if (world.kept.size) {
    await open()
    expect(await save(false), 'with a good connection the save succeeds').toMatchObject({ ok: true })
    world.isOffline = false
  }
  const { state, troubles } = await upload()
  expect([state, troubles.filter((text) => !text.includes('video'))], 'everything is uploaded').toEqual(['done', []])
  for (const name of taken.filter(isVideo))
    expect(`${world.told}`, 'the user gets a message about each video').toContain(name)
  const arrived = taken.filter((name) => !isVideo(name)).map((name) => `${name} of ${serverRecord()?.GUID}`)
  expect(Object.values(world.bound).sort(), 'each photo is assigned to its record once').toEqual(arrived.sort())
  expect([...world.kept.keys()], 'the key-value store is empty').toEqual([])
  const local = await database.run({ sql: 'select path, sent from mediaTable' })
  for (const { path, sent } of local.ok ? local.rows : []) {
    expect(sent, 'no photo on the phone is pending').toBeTruthy()
    world.files.delete(path)
  }
  expect([...world.files], 'no file is left').toEqual([])
}

beforeAll(async () => {
  for (const { name, DTO } of Object.values(tableDefinitions))
    await database.run({ sql: createTableStatement(name, DTO, true) })
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  await countUploadItems()
})

/**
 * Each case: whether the server creates its own keys, whether the server has the record at the start, and the steps.
 */
const known: [boolean, boolean, Step[]][] = [
  // A form that was opened before an upload must not undo the change of a colleague.
  [
    false,
    true,
    [
      { does: 'writes', at: 'phone', field: 0, value: 'a' },
      { does: 'opens', at: 'phone' },
      { does: 'colleague writes', field: 1, value: 'x' },
      { does: 'uploads', stays: 'mine' },
      { does: 'writes', at: 'phone', field: 0, value: 'b' },
    ],
  ],
  // A form that was opened before an upload can still be saved, although the server has given its record another key.
  [
    true,
    false,
    [
      { does: 'writes', at: 'phone', field: 0, value: 'a' },
      { does: 'opens', at: 'phone' },
      { does: 'uploads', stays: 'mine' },
      { does: 'writes', at: 'phone', field: 0, value: 'b' },
    ],
  ],
  // The server has saved a new record, but the response was lost. The next save must keep what colleagues have written
  // into the record.
  [
    false,
    false,
    [
      { does: 'writes', at: 'server', field: 0, value: 'a', fault: { call: 0, ends: 'response lost' } },
      { does: 'colleague writes', field: 1, value: 'x' },
      { does: 'writes', at: 'server', field: 0, value: 'b' },
    ],
  ],
  // While the user decides a conflict, a colleague writes into another field.
  [
    false,
    true,
    [
      { does: 'writes', at: 'phone', field: 0, value: 'a' },
      { does: 'colleague writes', field: 0, value: 'x' },
      { does: 'uploads', stays: 'mine', whileAsked: { field: 1, value: 'x' } },
    ],
  ],
  // The values in an open form stay the same when the network is lost.
  [
    false,
    true,
    [
      { does: 'colleague writes', field: 0, value: 'x' },
      { does: 'opens', at: 'server' },
      { does: 'continues offline' },
    ],
  ],
]
const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 100)
test.each(Object.entries({ survey, patrol }))(
  'a %s that is edited on the phone and on the server loses no input, whatever faults occur',
  async (_, recordType) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 8 })
    await fc.assert(
      fc.asyncProperty(fc.boolean(), fc.boolean(), steps, (ownKeys, isKnown, steps) =>
        play(recordType, ownKeys, isKnown, steps),
      ),
      { seed, numRuns, examples: known },
    )
  },
  600_000,
)

const knownPhotos: [boolean, boolean, PhotoStep[]][] = [
  // A photo waits for a better connection, and the next save succeeds.
  [
    false,
    false,
    [
      { does: 'photographs' },
      { does: 'saves', fault: { call: 2, ends: 'request lost' }, goesOn: false },
      { does: 'photographs' },
      { does: 'saves', goesOn: false },
    ],
  ],
  // The server has saved a new record, but the response was lost. A photo that the user then adds offline belongs to
  // the local key of the record.
  [
    false,
    false,
    [
      { does: 'saves', fault: { call: 1, ends: 'response lost' }, goesOn: false },
      { does: 'network', isOnline: false },
      { does: 'photographs' },
    ],
  ],
  // The server has saved a new record, but the response was lost. The phone then downloads the record under the
  // server's key.
  [
    true,
    false,
    [
      { does: 'saves', fault: { call: 1, ends: 'response lost' }, goesOn: false },
      { does: 'network', isOnline: false },
      { does: 'photographs' },
      { does: 'starts' },
      { does: 'network', isOnline: true },
      { does: 'downloads' },
      { does: 'network', isOnline: false },
      { does: 'saves', goesOn: false },
    ],
  ],
  // The save of an existing record got no response, and the user then adds a photo offline.
  [
    false,
    true,
    [
      { does: 'saves', fault: { call: 1, ends: 'request lost' }, goesOn: false },
      { does: 'network', isOnline: false },
      { does: 'photographs' },
    ],
  ],
  // Only a video that the server refuses is still pending.
  [
    false,
    false,
    [
      { does: 'photographs', what: 'video', fault: { call: 0, ends: 'request lost' } },
      { does: 'saves', fault: { call: 2, ends: 'request lost' }, goesOn: false },
      { does: 'saves', goesOn: false },
      { does: 'starts', fault: { call: 2, ends: 'request lost' } },
    ],
  ],
  // A deleted photo must not be restored.
  [
    false,
    false,
    [
      { does: 'photographs' },
      { does: 'deletes a photo' },
      { does: 'starts', dies: true },
      { does: 'saves', goesOn: false },
    ],
  ],
  // The phone is full when the form continues offline. So the draft can't note that the form's photo is now stored in
  // the phone database.
  [
    false,
    false,
    [
      { does: 'photographs', fault: { call: 0, ends: 'request lost' } },
      { does: 'fills up' },
      { does: 'network', isOnline: false },
    ],
  ],
  [
    false,
    false,
    [
      { does: 'photographs', fault: { call: 0, ends: 'request lost' } },
      { does: 'fills up' },
      { does: 'network', isOnline: false },
      { does: 'starts' },
      { does: 'saves', goesOn: false },
    ],
  ],
  // The save has succeeded, and the phone closes the app before the photo is uploaded.
  ...[0, 1, 2, 3, 4].map((writes): (typeof knownPhotos)[number] => [
    false,
    false,
    [{ does: 'photographs' }, { does: 'saves', goesOn: false, writes }],
  ]),
]
test('each photo reaches its record exactly once, whatever faults occur', async () => {
  const steps = fc.array(photoStep, { minLength: 2, maxLength: 12, size: 'max' })
  await fc.assert(
    fc.asyncProperty(fc.boolean(), fc.boolean(), steps, (ownKeys, isKnown, steps) =>
      playPhotos(ownKeys, isKnown, steps),
    ),
    { seed, numRuns: 3 * numRuns, examples: knownPhotos },
  )
}, 600_000)
