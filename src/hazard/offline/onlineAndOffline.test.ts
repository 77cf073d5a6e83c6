/*
 * Compares the two ways in which an edit reaches the server: the user saves it online, or saves it on the phone and
 * uploads it later. Each edit is made both ways through the app's own forms, stores and upload. Afterwards the stand-in
 * and the phone have to hold the same data, files included. There are no other expected results, so the test does not
 * notice a fault that both ways have.
 *
 * A new table or form with offline saves needs one more entry in `edits`.
 */
import 'fake-indexeddb/auto'
import { afterAll, expect, test, vi } from 'vitest'
import { downloadApi } from '@/common/hazard/downloadApi'
import { hazardFormApi } from '@/common/hazard/hazardFormApi'
import { updatePendingRangeCodes } from '@/common/hazard/updateRangeCodes'
import { CREATE_LOCAL_EXTRA_SQL } from '@/common/script/db/localRecords'
import { createTableStatement, tableDefinitions } from '@/common/script/db/tableDefinitions'
import { apiRequest } from '@/common/script/request'
import {
  MEDIA_CATEGORIES,
  insertMediaStatement,
  ensureMediaTable,
  SURVEY_MEDIA_TYPE,
} from '@/components/m-video/localMedia'
import { assignPendingAttachments } from '@/components/m-video/resumeUploads'
import { patrolResultOptions } from '@/core/review'
import { rangeLayers } from '@/core/ranges'
import type { StoredRecord } from '@/map/ranges/rangeRecords'
import { toPhoneRows, createPhoneStore, createServerStore, type RangeHandover } from '@/map/ranges/rangeStores'
import { mapSettings } from '@/map/web/settings'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import type { Messages, Query, Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { allRows, fieldsOf } from '@/record/form/table'
import { hazardKinds } from '../kinds'
import { checkForm, createCheckStore } from '../review/checkForm'
import { patrolForm } from '../review/patrolForm'
import { createPatrolStore } from '../review/patrolStore'
import { loadSurveyFormTable } from '../survey/loadSurveyFormTable'
import { createPhoneSurveyStore } from '../survey/phoneSurveyStore'
import { createServerSurveyStore } from '../survey/serverSurveyStore'
import { sourceAndTargetForPage } from '../survey/surveyRecords'
import type { SurveyFormTable } from '../survey/table'
import { localRowsFromServerData } from './downloadedRows'
import { updateLocalRanges } from './localCopies'
import { createDownloadedRowWriter } from './writeDownloadedRow'
import { createUpload } from './upload'
import type { UploadTable } from './uploadTable'
import { prepareUploadItems } from './pendingUploads'

const { server, user } = await vi.hoisted(async () => {
  const server = await (await import('../../../backend/server')).createServer()
  const { openSession } = await import('../../../backend/client')
  return { server, user: (await openSession(server.origin, 'diaocha', 'demo@2024')).userInfo as Row }
})
const session = vi.hoisted(() => ({
  mode: 'online',
  isOpen: () => true,
  userId: () => user.userId,
  user: () => user,
  hazardCredentials: () => ({ token: user.token }),
}))
vi.mock('@/common/script/session', () => ({ session }))
vi.mock('@/static/config/systemConfig', () => ({
  systemConfig: { baseUrl: server.origin, mediaUrl: `${server.origin}/media`, nisjbrhc: 'hazard' },
  settingsReady: async () => true,
}))
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))
const stored: Row = { 'app:userInfo': JSON.stringify(user), MD5Token: user.token }
vi.stubGlobal('localStorage', { getItem: (key: string) => stored[key] ?? null, setItem() {}, removeItem() {} })
mapSettings.domain = server.origin
apiRequest.initRequest()
afterAll(() => server.close())

// ---- Save an edit online, or on the phone with a later upload
type Tables = { [table: string]: Row[] }
const onServer = (): Tables => structuredClone(Object.fromEntries(server.store['tables']))
const seed = onServer()

async function reset() {
  server.store.clear()
  for (const [table, rows] of Object.entries(structuredClone(seed))) server.store.rows(table).push(...rows)
  for (const { name, DTO } of Object.values(tableDefinitions))
    await database.batch([{ sql: `drop table if exists ${name}` }, { sql: createTableStatement(name, DTO, true) }])
  for (const name of ['local_extra', 'local_downloads', 'mediaTable'])
    await database.run({ sql: `drop table if exists ${name}` })
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  await ensureMediaTable()
  await kept.clear('')
}

interface Edit {
  /** Prepares the data on the server. */
  prepareServer?(store: typeof server.store): unknown
  /** Returns what the phone downloads before the edit. */
  download(): ReturnType<typeof downloadApi.getTaskDataSet>
  edit(online: boolean): Promise<unknown>
  /** The online save creates no local copy, so the phone's tables are not compared. */
  hasNoLocalCopy?: boolean
}
/** Names of the local tables from which an edit of this file has uploaded a row. */
const compared = new Set<string>()
async function resultOf({ prepareServer, download, edit, hasNoLocalCopy }: Edit, online: boolean): Promise<Tables> {
  await reset()
  prepareServer?.(server.store)
  server.store.rows('mediaFile').push({ guid: photo.fileKey, name: photo.name, node: '', path: '', at: 0 })
  for (const row of localRowsFromServerData((await download())?.Result ?? {}))
    await createDownloadedRowWriter(async () => true)(row)
  session.mode = online ? 'online' : 'offline'
  await edit(online)
  session.mode = 'online'
  const waiting = await prepareUploadItems()
  for (const { uploadTable } of waiting) compared.add(uploadTable.table)
  expect(waiting.length > 0, 'only an offline edit has a pending upload').toBe(!online)
  const { progress, run } = createUpload()
  await run()
  expect(progress).toMatchObject({ state: 'done', failures: [] })
  await updatePendingRangeCodes()
  const end = onServer()
  for (const { name } of hasNoLocalCopy ? [] : Object.values(tableDefinitions)) {
    const found = await database.run({ sql: `select * from ${name}` })
    if (found.ok) end[name] = found.rows
  }
  return end
}

/** Fields that only the phone sets: who created or changed a record, when and how. They are not compared. */
const PHONE_FIELDS = /^((CREATOR|UPDATE)(USERID|TIME)|UPDATEUSER|MODIFYTYPE|DATASTATUS)$/
/**
 * Generated keys and times, which are different in each run. They are not compared. The keys of the seed have another
 * format, and are compared.
 */
const GENERATED = /^([\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}|\d{4}-\d\d-\d\d[ T][\d:]+)$/
function differences(online: Tables, phone: Tables): string[] {
  const text = (value: unknown) => String(value ?? '').replace(GENERATED, 'made')
  return Object.keys({ ...online, ...phone }).flatMap((table) => {
    const [a = [], b = []] = [online[table], phone[table]]
    return (a.length > b.length ? a : b).flatMap((_, at) =>
      Object.keys({ ...a[at], ...b[at] })
        .filter((field) => !PHONE_FIELDS.test(field) && text(a[at]?.[field]) !== text(b[at]?.[field]))
        .map(
          (field) => `${table}.${field}: saved online “${a[at]?.[field]}”, uploaded from the phone “${b[at]?.[field]}”`,
        ),
    )
  })
}

// ---- Edits
const says = { toast() {}, dialog: async () => 'cancel', loading: () => () => {} } as unknown as Messages
const photo = { name: '后缘.png', ext: 'png', fileKey: 'photo' }
const addPhotoOnPhone = (key: string) =>
  database.run(
    insertMediaStatement(MEDIA_CATEGORIES[1]!, key, SURVEY_MEDIA_TYPE, { ...photo, path: '', fileName: photo.name }),
  )

/**
 * Fills in a form and saves it. If the form has a place for photos, also adds a photo that is already on the media
 * server.
 */
async function fillIn(typed: Row, ...[table, store]: Parameters<typeof createForm>): Promise<void> {
  const form = createForm(table, store)
  await form.load('made here')
  Object.assign(form.record, typed)
  const outcome = await form.save()
  expect(outcome).toMatchObject({ ok: true })
  if (!outcome.ok || !table.sections.some(({ rows }) => rows === 'media')) return
  const { key = outcome.record?.GUID } = form.opened.value
  if (!store.onPhone)
    for (const owner of outcome.keys)
      await assignPendingAttachments([{ ...photo, node: '', group: MEDIA_CATEGORIES[1]!.name }], owner, says)
  else await addPhotoOnPhone(key)
}

const edits: { [title: string]: Edit } = {}

const task = seed.TASK_ASSIGNMENT![0]!
const takesTask = () => downloadApi.getTaskDataSet(user.token, task.GUID)
const patrol = (typed: Row, online: boolean, defaultResult = '') => {
  const keys = { TASKGUID: task.GUID, XCRECORDID: '', patrolDraftKey: '', defaultResult, declareGuid: () => '' }
  return fillIn({ XCINFO: '有裂缝', ...typed }, patrolForm, createPatrolStore(keys, online))
}
const results = patrolResultOptions.map(({ key }) => key)
for (const ISYHDCHANGE of ['', ...results])
  edits[`the first patrol of a task, with the result “${ISYHDCHANGE}”`] = {
    download: takesTask,
    edit: (online) => patrol({ ISYHDCHANGE }, online),
  }
for (const before of ['0', ...results])
  for (const after of results)
    for (const declares of ['nothing', 'a known point', 'a new point'])
      edits[`a patrol with the result ${before}, then ${after}, that declares ${declares}`] = {
        prepareServer(store) {
          const UNIFIEDCODE = declares === 'a new point' ? 'new' : task.UNIFIEDCODE
          store.rows('DECLARE').push({ GUID: 'declared', UNIFIEDCODE, AUDITSTATUS: '0' })
          const DECLAREGUID = declares === 'nothing' ? '' : 'declared'
          const record = { TASKGUID: task.GUID, ISYHDCHANGE: before, DECLAREGUID }
          store.rows('XC_RECORD').push({ ...record, GUID: 'patrol' })
          Object.assign(store.find('TASK_ASSIGNMENT', 'GUID', task.GUID)!, { ...record, XCRECORDGUID: 'patrol' })
        },
        download: takesTask,
        async edit(online) {
          await patrol({ ISYHDCHANGE: after }, online)
          // The comparison would not notice if both ways lost the declaration.
          if (online && declares === 'a new point')
            expect(server.store.find('XC_RECORD', 'GUID', 'patrol')).toMatchObject({ DECLAREGUID: 'declared' })
        },
      }

const forms = await Promise.all(hazardKinds.map(loadSurveyFormTable))
/**
 * Returns a point of the form's kind whose approval is neither running nor finished, so that the point can be edited.
 */
const pointOf = ({ kind }: SurveyFormTable) =>
  seed.HAZARDBASICINFO!.find((row) => row.DISASTERTYPE === kind.name && !/[13]/.test(row.AUDITSTATUS))!
function survey(form: SurveyFormTable, typed: Row, query?: Query): Edit {
  const { SJLY: sjly, SJLYID: sjlyid, UNIFIEDCODE } = pointOf(form)
  const opened = query ?? { sjly, sjlyid, UNIFIEDCODE }
  const storeOf = (online: boolean) => (online ? createServerSurveyStore : createPhoneSurveyStore)
  return {
    hasNoLocalCopy: !!query,
    download: () => downloadApi.getZXDataSet(user.token, UNIFIEDCODE),
    edit: (online) => fillIn(typed, form, storeOf(online)(form, sourceAndTargetForPage(opened, online))),
  }
}
for (const form of forms) {
  const all = Object.fromEntries(allRows(form).flatMap((row) => fieldsOf(row).map((field) => [field, '7'])))
  const { UNIFIEDCODE } = pointOf(form)
  edits[`one changed field in a survey: ${form.kind.name}`] = survey(form, { TEAM: '7' })
  edits[`all fields of a survey: ${form.kind.name}`] = survey(form, { ...all, UNIFIEDCODE })
  edits[`a new point: ${form.kind.name}`] = survey(form, all, { PROJECTID: 'p' })
  const choices = allRows(form).filter(({ kind }) => ['pick', 'date', 'group'].includes(kind))
  const empty = Object.fromEntries(choices.flatMap((row) => fieldsOf(row).map((field) => [field, ''])))
  edits[`a survey whose choices and dates are cleared: ${form.kind.name}`] = survey(form, empty)
}
const landslip = forms[0]!
const addsPhoto: Edit = {
  ...survey(landslip, {}),
  prepareServer() {
    const save = hazardFormApi.SaveDCXMDataFormDC
    vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC').mockImplementationOnce(async (...given) => {
      const reply = await save(...given)
      reply!.Result!.resultdata += ',another'
      return reply
    })
  },
}
edits['a photo of a survey, if the response to the save contains the keys of several records'] = addsPhoto
edits['the same photo, if the user leaves the offline form without a save'] = {
  ...addsPhoto,
  async edit(online) {
    if (online) return addsPhoto.edit(true)
    const found = await database.run({ sql: `select GUID from ${landslip.kind.localTable}` })
    await addPhotoOnPhone(found.ok && found.rows[0]!.GUID)
  },
}

const { GUID, SJLYID: sjlyid, SJLY: type } = seed.HC![0]!
edits['the result of a check'] = {
  download: () => downloadApi.getHCDataSet(user.token, GUID),
  edit: (online) =>
    fillIn(
      { ISTG: '通过', OPTION: '属实' },
      checkForm,
      createCheckStore({ GUID, sjlyid, type, DISASTERNAME: '' }, online),
    ),
}

/** Draws a range for a landslip on the first layer, and saves it. */
async function draw(online: boolean, BOUNDARY: string, UNIFIEDCODE = pointOf(landslip).UNIFIEDCODE): Promise<void> {
  const { DISASTERNAME, DISASTERTYPE } = pointOf(landslip)
  const rowData = { UNIFIEDCODE, DISASTERNAME, DISASTERTYPE }
  const of: RangeHandover = { userInfo: user, Code: UNIFIEDCODE, Type: '3', rowData, isEdit: true, loginflag: online }
  const store = online ? createServerStore(of, says) : createPhoneStore(of, database)
  const [layer] = rangeLayers
  const [existing] = (await store.load(layer!))!
  const saved = (await store.save(layer!, BOUNDARY, existing)) as StoredRecord
  expect(saved).toMatchObject({ BOUNDARY })
  if (online) await updateLocalRanges(toPhoneRows(of, layer!, [saved]))
}
const hasRange: Edit['prepareServer'] = (store) => {
  const { UNIFIEDCODE: code, DISASTERNAME: DESCRIBE, DISASTERTYPE: SUBTYPE } = pointOf(landslip)
  const of = { SUBCODE: code, SJLY: '3', SJLYID: code }
  store
    .rows('SPATIALINFO_HISTORY')
    .push({ GUID: 'range', ...rangeLayers[0], DESCRIBE, SUBTYPE, BOUNDARY: '[1]', ...of })
}
const { download } = survey(landslip, {})
edits['a new range'] = { download, edit: (online) => draw(online, '[1]') }
edits['a range with an added shape'] = {
  prepareServer: hasRange,
  download,
  edit: (online) => draw(online, '[1,2]'),
}
edits['a range with an added shape, after the code of its point has changed'] = {
  prepareServer: hasRange,
  download,
  async edit(online) {
    await survey(landslip, { UNIFIEDCODE: 'new' }).edit(online)
    if (online) await updatePendingRangeCodes()
    await draw(online, '[1,2]', 'new')
    // Delay the server calls that move the range to the new code. The upload must not send the range before these calls
    // have ended.
    if (!online) server.fail('sjlyid=new', { times: 1, delay: 300 })
    if (!online) server.fail('SaveFormSH', { times: 1, delay: 900 })
  },
}

test.each(Object.entries(edits))(
  'an edit has the same result whether it is saved online or uploaded later: %s',
  async (_, edit) => {
    expect(differences(await resultOf(edit, true), await resultOf(edit, false))).toEqual([])
  },
)

test('the edits in this file cover every table that is uploaded from the phone', () => {
  const tables = import.meta.glob<UploadTable | UploadTable[]>('./tables/*.ts', { eager: true, import: 'default' })
  const names = Object.values(tables).flatMap((found) => [found].flat().map(({ table }) => table))
  expect([...compared].sort()).toEqual(names.sort())
})
