/*
 * Runs the offline upload against a simulated server and an in-memory database, and checks what
 * arrives on the server, what stays on the phone and what the user is asked or told. The API
 * modules are mocked, and their mocks read and write the shared object `server`. A typical test
 * puts a row on the phone and a colleague's version into `server`, calls `upload` with the answers
 * to the expected questions, and then compares both sides. The modules under test are imported
 * dynamically below the stubs, so that the `localStorage` stub exists when they load. `beforeEach`
 * rebuilds the tables and resets most of the shared state; what it leaves out, a test has to put
 * back itself.
 */
import 'fake-indexeddb/auto'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Row, Statement } from '@/platform/types'
import type { KeptValue } from '@/record/choices'
import type { SaveContext } from '@/record/form/store'
import type { UploadProgress } from './uploadDialog'

/**
 * The signed-in user, as the session mock reports it. The mock reads the properties at each call,
 * so a test changes the user with `Object.assign`. `beforeEach` does not reset this object: a test
 * that acts as user 77 has to switch back to 12, or the following tests run as the wrong user.
 */
const currentUser = vi.hoisted(() => ({ id: '12', name: '何敏' }))
/** State of the simulated server. `lost`: the server stores what it receives, but its responses get lost. */
const server = vi.hoisted(() => ({
  patrol: null as Row | null,
  check: null as Row | null,
  AUDITSTATUS: '',
  ranges: [] as Row[],
  files: [] as string[],
  lost: false,
  declaredCodes: [] as string[],
  /** Name of a file that the media server refuses. */
  refused: '',
}))
/**
 * The envelope in which the simulated server wraps its answers.
 */
const reply = (Result: unknown) => ({ Success: true, Result })
/**
 * The answer to a save. The callers change `server` before this function runs, so with `lost` the
 * data is stored although the caller gets `undefined`. That is the case in which the phone can't
 * know whether its save has succeeded.
 */
const saveReply = (key: unknown) => (server.lost ? undefined : reply({ type: 1, message: '', resultdata: key }))

// Reads find nothing and writes are dropped, so no test can pass a value to another one through
// `localStorage`.
vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
// The factory opens the in-memory database while the mock is loaded, so the tests and the code
// under test share one database. The tests are kept apart by the tables that `beforeEach` drops.
vi.mock('@/platform/db', async () => ({
  database: await (await import('@/platform/db.memory')).openMemoryDatabase(),
  // Just the error 'too old' means that there has never been a database. Any other error, such as
  // 'full' in a test below, means that there may be data which can't be read at the moment.
  hasNeverHadDatabase: (error: string) => error === 'too old',
}))
/** `isLocked`: the phone can't read any files. */
const phone = vi.hoisted(() => ({ isLocked: false }))
// Phone files without a disk. Both functions look at `phone.isLocked` when they are called, so a
// test can lock and unlock the phone between two uploads.
vi.mock('@/platform/files', () => ({
  files: {
    // Gives `false` instead of a blob if the phone is locked or the path ends with 'gone'.
    // '_doc/media/gone' and plain 'gone' are therefore both missing, and a read alone can't tell a
    // missing file from a locked phone.
    read: async (path: string) => !phone.isLocked && !path.endsWith('gone') && new Blob(['1']),
    // The list makes that difference visible. A locked phone lists nothing, not even in '_doc'. An
    // unlocked one lists 'media' there and 'video' and '4' in other folders, so 'gone' is absent
    // from a folder that can be read.
    list: async (folder: string) => (phone.isLocked ? [] : folder === '_doc' ? ['media'] : ['video', '4']),
  },
}))
// Media server whose answer depends on the name of the file. Sending a file and binding it to a
// record are two steps: `uploadFile` just returns a key, and `server.files` grows when the binding
// is stored by `getAddBusinessInfoAll`.
vi.mock('@/components/m-video/mediaServer', () => ({
  credentials: () => ({}),
  findMediaGroup: () => ({ nodeID: 'n' }),
  mediaGroupsQuery: () => ({}),
  // A binding is a readable string here. File '1' for the owner 'k' becomes '1 of k', so a test
  // can check in one comparison which file has reached which record.
  toMediaBindingDto: (file: string, _: string, owner: string) => `${file} of ${owner}`,
  uploadFile: async ({ name }: Row) => {
    if (name === 'video') return { tooLarge: true }
    if (name === server.refused) return { refused: true }
    // Removes the row of the photo while its file is being sent, as if the user had deleted it at
    // that moment. The file still gets a key afterwards, so the upload has to notice by itself
    // that the row is gone before it binds the file.
    if (name === 'deleted meanwhile') await database.run({ sql: `delete from mediaTable where path = '${name}'` })
    // An empty object is an answer without a key: the upload can't tell whether the file has
    // arrived. This happens for 'unconfirmed' alone, and just while responses get lost. Other
    // files get their name as key even then.
    return server.lost && name === 'unconfirmed' ? {} : { key: name }
  },
}))
vi.mock('@/common/script/constructionentry', () => ({
  constructionentry: {
    getMediaNodelist: async () => ({ fileNodeDTOs: [{ nodeID: 'n' }] }),
    // `push` returns the new length of the list, which serves as a truthy `success`: two bindings
    // on an empty list give 2. The bindings are stored even if `server.lost` is set.
    getAddBusinessInfoAll: async (_: unknown, assignments: string[]) => ({
      success: server.files.push(...assignments),
    }),
  },
}))
vi.mock('@/common/script/session', () => ({
  session: {
    userId: () => currentUser.id,
    user: () => ({ RealName: currentUser.name }),
    hazardCredentials: () => ({ token: 't' }),
  },
}))
vi.mock('@/common/script/user', () => ({
  user: {
    WorkProgressCount: async () => reply({}),
    // The check is listed as open until a result is stored. Once `checkComit` has run, the list is
    // empty, even if the response to it was lost.
    getHCDataSet: async () => reply({ 滑坡: server.check ? [] : [{ GUID: 'check' }] }),
    // Both ways to read a patrol return the same object, whatever key or task is asked for. The
    // server has room for one patrol, so a test with patrols for several tasks has to take this
    // into account.
    GetDetail: async () => reply(server.patrol),
    GetEntityByTASKGUID: async () => reply(server.patrol),
    // The save replaces the whole patrol instead of merging fields. A colleague's field that the
    // upload forgets to send back is therefore gone from `server.patrol`, which is how the tests
    // notice a bad merge. A save without a key is answered with the GUID of the record itself.
    SaveEntityXC: async (key: string, _: string, record: Row) => {
      server.patrol = record
      return saveReply(key || record.GUID)
    },
  },
}))
vi.mock('@/common/hazard/hcApi', () => ({
  hcApi: { checkComit: async (_: string, result: Row) => saveReply((server.check = result) && 'check') },
}))
vi.mock('@/common/hazard/screenApi', () => ({
  screenApi: { GetFormData: async (_: string, GUID: string) => reply({ GUID, AUDITSTATUS: server.AUDITSTATUS }) },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: async () => reply({}) },
}))
vi.mock('@/common/script/regionCodeApi', () => ({
  regionCodeApi: {
    // This server does not count declared points when it proposes a code.
    GetMaxCodeNew: async () => reply('0001'),
    // The answer is a number: 1 if the code is taken, 0 if it is free. The upload has to ask this
    // for a proposed code as well, because the proposal above ignores declared points.
    IsRepeatedUNIFIEDCODE: async (_: string, code: string) => reply(Number(server.declaredCodes.includes(code))),
  },
}))
vi.mock('@/common/hazard/hazardApi', () => ({
  hazardApi: { getBuzinesGuid: async () => reply({ type: 1 }) },
}))
/**
 * Finds ranges by the code of their point, which is the third argument. A range that is stored
 * under 'c' is not found under 'n', even if the point has got the code 'n' on the phone. The rows
 * are copied, so the code under test can't change the server by changing what it has read.
 */
const layer = async (_: string, __: string, source: string) =>
  reply({ resultdata: server.ranges.filter(({ SUBCODE }) => SUBCODE === source).map((range) => ({ ...range })) })
vi.mock('@/common/hazard/rangeApi', () => ({
  rangeApi: {
    GetHistoryLayer: layer,
    GetLayer: layer,
    // Three cases: a known key changes the stored range, an empty key adds one, and an unknown key
    // does nothing but still reports success. A new range gets the GUID 'given' whatever GUID it
    // had on the phone, so the phone has to adopt the new key.
    SaveFormSH: async (_: string, key: string, range: Row) => {
      const old = server.ranges.find(({ GUID }) => GUID === key)
      if (old) Object.assign(old, range)
      // A save with an unknown key reports success, but changes nothing, as on some servers.
      else if (!key) server.ranges.push({ ...range, GUID: 'given' })
      // Comes after the change of `server.ranges`, so a lost response leaves a stored range behind
      // whose key the phone does not know.
      return saveReply(key || 'given')
    },
  },
}))

const { hazardBasicInfoApi } = await import('@/common/hazard/hazardBasicInfoApi')
const { hazardFormApi } = await import('@/common/hazard/hazardFormApi')
const { regionCodeApi } = await import('@/common/script/regionCodeApi')
const { hcApi } = await import('@/common/hazard/hcApi')
const { user } = await import('@/common/script/user')
/**
 * The `uploadFile` mock above uses this constant, too. That works because the mock reads it when a
 * file is uploaded, which is after this line has run.
 */
const { database } = await import('@/platform/db')
const { files: phoneFiles } = await import('@/platform/files')
const { insertStatement } = await import('@/common/script/db/db')
const { MEDIA_CATEGORIES, readMediaRows, insertMediaStatement, SURVEY_MEDIA_TYPE } =
  await import('@/components/m-video/localMedia')
const { localRecords, rangeCodeStatements, CREATE_LOCAL_EXTRA_SQL } = await import('@/common/script/db/localRecords')
const { createTableStatement, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { createUpload } = await import('./upload')
const { createUploadDialog } = await import('./uploadDialog')
const { countUploadItems, findFilesOnlyOnPhone, findPendingUploadsByRecord, findUploadedRecords } =
  await import('./pendingUploads')
const { markDownloadedStatement } = await import('./downloadMarks')
const { BASE_VERSION_TYPE, SAVED_KEYS_TYPE, saveMetadataStatement } = await import('./rowMetadata')
const { isDeclaredPointOnPhone } = await import('./samePoint')
const { updateLocalPatrol, updateLocalSurvey } = await import('./localCopies')
const { localRowsFromServerData } = await import('./downloadedRows')
const { createDownloadedRowWriter } = await import('./writeDownloadedRow')
const { kindByName } = await import('../kinds')
const { findPendingRanges, moveRangesToNewCodeStatements } = await import('./drawnRanges')
const { checkForm, createCheckStore } = await import('../review/checkForm')
const { createPatrolStore } = await import('../review/patrolStore')
const { deleteLocalCopyUnlessPending, deleteLocalPoint, deleteLocalTask } = await import('../deleteLocalRecords')
const { rememberedCodes } = await import('../rememberedCodes')
const { createForm } = await import('@/record/form/engine')
// The upload loads this form only when it needs it. On a slow machine, that takes longer than the time limit of a test.
await import('../forms/landslip')
/**
 * Taken from the return type of `createUpload`, so the answers in the tests are checked against
 * the questions that the upload really asks.
 */
type Question = NonNullable<ReturnType<typeof createUpload>['progress']['question']>

const PATROLS = 'tbl_xc_record'
const RANGES = 'tbl_spatialinfo_history'

beforeEach(async () => {
  // The object is changed in place because the mocks hold a reference to it. `declaredCodes` is
  // not in this list, nor are `currentUser` and `phone`: a test that changes one of them has to
  // undo it.
  Object.assign(server, { patrol: null, check: null, AUDITSTATUS: '', ranges: [], files: [], lost: false, refused: '' })
  // Tables are dropped and created again instead of emptied, so columns and rows of the previous
  // test are both gone.
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    await database.run({ sql: `drop table if exists ${name}` })
    await database.run({ sql: createTableStatement(name, DTO, true) })
  }
  // Both tables are dropped, but just `local_extra` is created again here. Several tests below
  // call `countUploadItems` before they write rows of their own.
  for (const table of ['local_extra', 'local_downloads']) await database.run({ sql: `drop table if exists ${table}` })
  await database.run({ sql: CREATE_LOCAL_EXTRA_SQL })
  await kept.clear('')
})

/** Runs an upload, and answers its questions in turn. Returns the questions and the result. */
const upload = (...answers: ((question: Question) => void)[]) => continueUpload([], ...answers)
/** Like `upload`, after another upload with these messages. */
async function continueUpload(earlierNotices: Row[], ...answers: ((question: Question) => void)[]) {
  // The notices of an earlier upload are handed over so that the new upload can leave out what the
  // user has already read.
  const { progress, run } = createUpload(earlierNotices as never)
  const asked: unknown[] = []
  // Not awaited yet: the upload stops at its first question and goes on when the question is
  // answered, so an `await` here would wait forever.
  const done = run()
  for (const give of answers) {
    // Each answer waits for its own question. If the upload asks less than expected, this wait
    // fails; if it asks more, `await done` does not end and the test times out. The next round
    // also relies on an answer clearing `progress.question`, otherwise it would find the old
    // question again.
    await vi.waitFor(() => expect(progress.question).toBeDefined())
    // Recorded before the answer is given, because the answer takes the question out of
    // `progress`.
    asked.push(progress.question)
    give(progress.question!)
  }
  await done
  const { state, sent, failures, notices } = progress
  return { asked, state, sent, troubles: failures.map(({ reason }) => reason), notices }
}
/**
 * Answers a conflict with one value for each choice, in the order in which the choices are shown:
 * `choose('theirs', 'mine')` takes the colleague's first value and the user's second. A question
 * of another type gets no answer, so the test fails instead of passing by accident.
 */
const choose =
  (...stays: KeptValue[]) =>
  (question: Question) =>
    question.type === 'conflicts' && question.answer(stays)

it("a patrol is merged with a colleague's patrol for the same task, and the user decides the conflicts", async () => {
  // The two patrols have different GUIDs and are matched by their task. XCLEVEL and XCINFO are
  // filled differently on both sides and become conflicts. NOTE exists just here and DEALWAY just
  // on the server, so these two are merged without a question.
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCLEVEL: 'A', XCINFO: '有裂缝', NOTE: '雨后再看' })
  server.patrol = { GUID: 'colleague', TASKGUID: 't', XCLEVEL: 'B', XCINFO: '无变化', DEALWAY: '已告知' }
  const { asked, ...end } = await upload(choose('theirs', 'mine'))
  expect(asked).toMatchObject([
    {
      choices: [
        { name: '巡查级别', mine: '省级', theirs: '市级' },
        { name: '巡查情况1', mine: '有裂缝', theirs: '无变化' },
      ],
    },
  ])
  expect(end).toMatchObject({ state: 'done', sent: 1, troubles: [] })
  // The first answer 'theirs' gives XCLEVEL 'B', the second answer 'mine' gives XCINFO '有裂缝'. The
  // GUID of the server wins, and the local row takes it over, so that the next save goes to the
  // same record.
  const whole = { GUID: 'colleague', XCLEVEL: 'B', XCINFO: '有裂缝', DEALWAY: '已告知', NOTE: '雨后再看' }
  expect(server.patrol).toMatchObject(whole)
  expect(await localRecords.find(PATROLS, 'TASKGUID', 't')).toMatchObject({ ...whole, ISUPLOAD: '2' })

  // A later change on the phone is sent without a question, even if a colleague has changed another field.
  server.patrol.DEALWAY = '已撤离'
  // The phone and the server agree since the last upload, so it is clear who has changed what:
  // DEALWAY differs because of the colleague, NOTE because of the user. The row is read again
  // before the change because the upload has rewritten it.
  const now = (await localRecords.find(PATROLS, 'TASKGUID', 't'))!
  await localRecords.save(PATROLS, { ...now, NOTE: '看过了' }, now)
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.patrol).toMatchObject({ ...whole, DEALWAY: '已撤离', NOTE: '看过了' })
})

it('an upload keeps what a colleague changes while the user decides a conflict, and asks only about new conflicts', async () => {
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', NOTE: '雨后再看' })
  server.patrol = { GUID: 'colleague', TASKGUID: 't', XCINFO: '无变化' }
  // The server changes while the question is open. The upload has to read the patrol again after
  // the answer; if it sent the version from before the question, the colleague's DEALWAY would be
  // overwritten. NOTE differs only now and leads to a second question, while XCINFO is not asked
  // again.
  const { asked, ...end } = await upload((question) => {
    server.patrol = { ...server.patrol, DEALWAY: '已撤离', NOTE: '已核实' }
    choose('mine')(question)
  }, choose('theirs'))
  expect(asked).toMatchObject([
    { choices: [{ mine: '有裂缝', theirs: '无变化' }] },
    { choices: [{ mine: '雨后再看', theirs: '已核实' }] },
  ])
  expect(end).toMatchObject({ sent: 1, troubles: [] })
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝', DEALWAY: '已撤离', NOTE: '已核实' })
})

it('if an approval begins while the user decides a conflict, their answer is sent only after the approval has refused the patrol', async () => {
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝' })
  server.patrol = { GUID: 'colleague', TASKGUID: 't', XCINFO: '无变化', DECLAREGUID: 'change' }
  // The approval begins after the upload has looked at the patrol for the first time. The status
  // has to be checked again after the answer, right before the save.
  const end = await upload((question) => {
    server.AUDITSTATUS = '3'
    choose('mine')(question)
  })
  expect(end).toMatchObject({ sent: 0, troubles: [expect.stringContaining('正在审批')] })
  expect(server.patrol).toMatchObject({ XCINFO: '无变化' })
  server.AUDITSTATUS = '2'
  // No question this time: the answer 'mine' from the first upload was kept, although that upload
  // could not send anything.
  expect(await upload()).toMatchObject({ asked: [], sent: 1, troubles: [] })
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝' })
})

it.each([
  ['mine', { ISYHDCHANGE: 2, DECLAREGUID: '' }],
  ['theirs', { ISYHDCHANGE: 3, DECLAREGUID: 'write-off' }],
] as const)(
  'after a conflict, a patrol has the declaration that belongs to the chosen answer: %s',
  async (stays, sent) => {
    // The colleague has no XCINFO, so the answer about changes of the point is the one conflict.
    // DECLAREGUID is no choice of its own but follows ISYHDCHANGE. If the two were merged
    // separately, 'mine' would leave the answer 2 together with the declaration 'write-off', which
    // belongs to the answer 3.
    await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', ISYHDCHANGE: 2, DECLAREGUID: '' })
    server.patrol = { GUID: 'colleague', TASKGUID: 't', ISYHDCHANGE: 3, DECLAREGUID: 'write-off' }
    const { asked } = await upload(choose(stays))
    expect(asked).toMatchObject([
      { choices: [{ name: '隐患点情况是否发生变化', mine: '变更隐患点信息', theirs: '核销隐患点' }] },
    ])
    expect(server.patrol).toMatchObject({ ...sent, XCINFO: '有裂缝' })
  },
)

it('if a colleague gave the same answer about changes of the point and added a declaration, there is no conflict', async () => {
  // The empty DECLAREGUID must not count as a deletion by the user. Both sides have the answer 2,
  // so the declaration on the server fits and is kept.
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', ISYHDCHANGE: 2, DECLAREGUID: '' })
  server.patrol = { GUID: 'colleague', TASKGUID: 't', ISYHDCHANGE: 2, DECLAREGUID: 'change' }
  expect(await upload()).toMatchObject({ asked: [], state: 'done', sent: 1, troubles: [] })
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝', ISYHDCHANGE: 2, DECLAREGUID: 'change' })
})

it.each([
  ['通过', { sent: 1, troubles: [] }],
  ['不通过', { sent: 0, troubles: [expect.stringMatching(/“通过”（属实）已经送达.*“核查”中删除。$/)] }],
])(
  'if the response to a check result was lost, a later upload (%s) does not replace that result',
  async (ISTG, end) => {
    // The same check with an online or an offline store. The form is saved online first and then
    // moved to the offline store, as when the network goes during the work.
    const storeAt = (online: boolean) =>
      createCheckStore({ GUID: 'check', sjlyid: 's', type: '3', DISASTERNAME: '青龙嘴' }, online)
    const form = createForm(checkForm, storeAt(true))
    await form.load('check')
    Object.assign(form.record, { ISTG: '通过', OPTION: '属实' })
    server.lost = true
    // The server has stored the result, but the form just knows that it was sent.
    expect(await form.save()).toMatchObject({ noResponse: 'sent' })
    server.lost = false
    await form.reopenInStore(storeAt(false))
    form.record.ISTG = ISTG
    expect(await form.save()).toMatchObject({ ok: true })
    // If the offline result equals the one on the server, the upload counts it as sent. If it
    // differs, the check stays on the phone, and the message names the result that has already
    // arrived.
    expect(await upload()).toMatchObject(end)
    // '通过' in the form is '1' on the server. This holds in both cases, so the later '不通过' has not
    // replaced the first result.
    expect(server.check).toMatchObject({ ISTG: '1', OPTION: '属实' })
    expect((await findUploadedRecords()).has('check')).toBe(end.sent === 1)
  },
)

it('a patrol whose approval is running is uploaded only after the approval has refused it', async () => {
  // The user has found no change (1), while the colleague has declared a write-off (3). The
  // statuses are then tried one after the other on the same pair of patrols.
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '没有变化', ISYHDCHANGE: 1 })
  const colleaguePatrol = {
    GUID: 'colleague',
    TASKGUID: 't',
    XCINFO: '没有变化',
    ISYHDCHANGE: 3,
    DECLAREGUID: 'write-off',
  }
  Object.assign(server, { patrol: colleaguePatrol, AUDITSTATUS: '3' })
  const running = await upload()
  expect(running).toMatchObject({ sent: 0, asked: [], troubles: [expect.stringContaining('正在审批')] })
  // While the approval runs, it can still refuse the patrol, and then the user's version can be
  // sent. The message must therefore not advise deletion, as it does once the declaration is
  // approved.
  expect(running.troubles.join()).not.toContain('删除')
  server.AUDITSTATUS = '1'
  expect(await upload()).toMatchObject({ sent: 0, asked: [], troubles: [expect.stringContaining('“巡排查”中删除')] })
  // `toBe` compares the reference: a save would have replaced the object, even with equal values.
  expect(server.patrol).toBe(colleaguePatrol)
  server.AUDITSTATUS = '2'
  expect(await upload(choose('mine'))).toMatchObject({ sent: 1, troubles: [] })
  // The user's answer 1 needs no declaration, so the reference to the write-off is removed along
  // with the colleague's answer.
  expect(server.patrol).toMatchObject({ ISYHDCHANGE: 1, DECLAREGUID: '' })
})

const draft = { fields: { XCINFO: '裂缝加宽' }, at: '2026-03-17 19:00:00' }
const unchangedPatrol = { TASKGUID: 't', XCINFO: '无变化', ISYHDCHANGE: 1 }
// The columns are the key of the draft after 'draft:', the draft, the patrol on the server and the
// expected reasons. The key begins with the ID of the user who typed the input, then comes the
// form, and further on the task.
it.each([
  ['in the patrol form', '12:patrol:t', draft, null, ['请先在“应用”页的“巡排查”中打开并保存']],
  ['in a new record for the same task', '12:patrol:t:new:y', draft, null, ['请先在“应用”页的“巡排查”中打开并保存']],
  ['in a draft whose input was saved offline', '12:patrol:t', { ...draft, saved: { ...draft, photos: [] } }, null, []],
  ['in the survey, which belongs to the declaration', '12:survey:LANDSLIP:history:t', draft, null, []],
  ['by a colleague', '77:patrol:t', draft, null, []],
  ['for a task that a colleague has finished', '12:patrol:t', draft, { ...unchangedPatrol, GUID: 'colleague' }, []],
])(
  'unsaved input stops the upload of a patrol only if the author can still save that input: %s',
  async (_, at, draft, colleaguePatrol, reasons) => {
    await kept.set(`draft:${at}`, draft)
    server.patrol = colleaguePatrol
    await localRecords.save(PATROLS, { ...unchangedPatrol, GUID: 'x' })
    // A second patrol without a draft shows that unsaved input holds back just its own record. It
    // is left out if the server has a patrol, because the mock would return that one for the task
    // 't2' as well.
    if (!colleaguePatrol) await localRecords.save(PATROLS, { ...unchangedPatrol, GUID: 'x2', TASKGUID: 't2' })
    const { sent, troubles } = await upload()
    expect(troubles).toEqual(reasons.map((reason) => expect.stringContaining(reason)))
    // Without a colleague's patrol there are two records, and a blocked one is subtracted: 2 - 1 =
    // 1 if there is a reason, 2 - 0 = 2 if there is none. With a colleague's patrol there is just
    // one record, and it is sent.
    expect(sent).toBe(colleaguePatrol ? 1 : 2 - reasons.length)
    // The text of the draft is '裂缝加宽'. It must not reach the server, whether the patrol was sent
    // or not.
    expect(server.patrol).toMatchObject({ XCINFO: '无变化' })
  },
)

it("if a colleague has unsaved input for a patrol or a check, another user's upload leaves that record out", async () => {
  Object.assign(currentUser, { id: '77', name: '周伟' })
  await localRecords.save(PATROLS, { ...unchangedPatrol, GUID: 'x' })
  await localRecords.save('tbl_hc', { GUID: 'check', HCZT: '2', HCYJ: '属实' })
  // The drafts carry the ID 77, so user 12 can't open and save them. That is why the reasons name
  // the colleague instead of telling the user to do it.
  for (const at of ['patrol:t', 'check:check']) await kept.set(`draft:77:${at}`, draft)
  Object.assign(currentUser, { id: '12', name: '何敏' })
  const { sent, troubles } = await upload((question) => question.type === 'yesNo' && question.answer(true))
  expect(sent).toBe(0)
  // Sorted, so that the test does not depend on the order in which the upload handles patrols and
  // checks.
  expect(troubles.toSorted()).toEqual([
    expect.stringContaining('请周伟先在“应用”页的“巡排查”中'),
    expect.stringContaining('请周伟先在“应用”页的“核查”中'),
  ])
  expect(server).toMatchObject({ patrol: null, check: null })
})

it("the upload asks the user before it sends a colleague's work", async () => {
  Object.assign(currentUser, { id: '77', name: '周伟' })
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', ISYHDCHANGE: 2 })
  Object.assign(currentUser, { id: '12', name: '何敏' })
  const colleaguePatrol = (await localRecords.find(PATROLS, 'GUID', 'x'))!
  // User 12 adds a note to the colleague's row. The row still counts as the colleague's work: the
  // question and the list of pending uploads both name 周伟.
  await localRecords.save(PATROLS, { ...colleaguePatrol, NOTE: '看过了' }, colleaguePatrol)

  const say = (yes: boolean) => (question: Question) => question.type === 'yesNo' && question.answer(yes)
  // After a no, the patrol stays pending and is asked about again by the next upload. A failure
  // would be the wrong result here, since the user has decided this.
  expect(await upload(say(false))).toMatchObject({ sent: 0, asked: [{ text: expect.stringContaining('周伟') }] })
  expect(server.patrol).toBeNull()
  expect(await findPendingUploadsByRecord()).toEqual(new Map([['t', { author: '周伟' }]]))
  // Only the author finds the declaration that they may have filled in offline.
  const notices = [{ text: expect.stringContaining('请周伟在') }]
  expect(await upload(say(true))).toMatchObject({ sent: 1, troubles: [], notices })
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝', NOTE: '看过了' })
  expect((await findPendingUploadsByRecord())!.size).toBe(0)
})

it.each([
  ['was refused', { AUDITSTATUS: '2' }, true],
  ['is under approval again', { AUDITSTATUS: '3' }, false],
  ['was approved', { AUDITSTATUS: '1' }, false],
  [
    'is not needed, because a colleague has found no change',
    { AUDITSTATUS: '2', colleague: { ISYHDCHANGE: 1, DECLAREGUID: '' } },
    false,
  ],
])(
  'if a patrol was saved offline without a change of its record, the user reads after the upload whether they have to submit it: its declaration %s',
  async (_, { AUDITSTATUS, colleague }: { AUDITSTATUS: string; colleague?: Row }, hasToSubmit) => {
    const patrol = { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', ISYHDCHANGE: 2, DECLAREGUID: 'change' }
    // Puts the patrol on the phone as a download does, so the phone knows the version of the
    // server.
    for (const row of localRowsFromServerData({ 巡查记录表: [patrol] }))
      await createDownloadedRowWriter(async () => false)(row)
    const local = (await localRecords.find(PATROLS, 'GUID', 'x'))!
    // Just the time changes. The row is pending because it was saved, but it has no content of its
    // own to compare.
    await localRecords.save(PATROLS, { ...local, UPDATETIME: '2026-03-18 08:00:00' }, local)
    Object.assign(server, { AUDITSTATUS, patrol: { ...patrol, ...colleague } })
    // The notice depends on the state of the server, not on the local row: its declaration must
    // have been refused, and the patrol on the server must still need it. In the last case the
    // status is '2' as well, but the colleague's answer 1 makes the declaration unnecessary.
    const notices = hasToSubmit ? [{ text: expect.stringContaining('还没有提交') }] : []
    expect(await upload()).toMatchObject({ state: 'done', sent: 1, troubles: [], notices })
  },
)

it.each([
  ['12', '12'],
  ['77', '77'],
  ['12', '77'],
])(
  'if the approval lacks input of user %s for a patrol of user %s, the user reads this only once, even if they continue the upload',
  async (id, author) => {
    Object.assign(currentUser, { id: author, name: '周伟' })
    await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', ISYHDCHANGE: 2 })
    Object.assign(currentUser, { id: '12', name: '何敏' })
    // The draft belongs to the survey that goes with the declaration, not to the patrol. It does
    // not stop the upload, but the approval runs without this input.
    await kept.set(`draft:${id}:survey:LANDSLIP:history:t`, draft)
    Object.assign(server, { AUDITSTATUS: '3', patrol: { GUID: 'x', TASKGUID: 't', XCINFO: '', DECLAREGUID: 'change' } })
    // If the patrol is from another user, the upload first asks whether to send that work, and
    // this question needs an answer in both runs.
    const answers = author === '12' ? [] : [(question: Question) => question.type === 'yesNo' && question.answer(true)]
    const { notices } = await upload(...answers)
    expect(notices).toMatchObject([{ text: expect.stringContaining('没有提交') }])
    // The second upload gets the notices of the first one and finds the same state again. One
    // notice in the result means that it has recognized the repetition.
    expect((await continueUpload(notices, ...answers)).notices).toHaveLength(1)
  },
)

it('the user reads about each patrol that they have to submit, even if two of them are for the same point', async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  // The mock server has one patrol for all tasks. Without this, the patrol 'y' would meet the
  // patrol 'x' that has just been stored, and the two would be merged.
  vi.spyOn(user, 'GetEntityByTASKGUID').mockResolvedValue(reply(null) as never)
  for (const key of ['x', 'y']) await localRecords.save(PATROLS, { GUID: key, TASKGUID: key, ISYHDCHANGE: 2 })
  const notice = { title: '巡查记录', text: expect.stringContaining('还没有提交') }
  // Both notices have the same title and the same text. The check for repeated notices must
  // therefore not compare these alone, or the user would submit one patrol and forget the other.
  expect(await upload()).toMatchObject({ sent: 2, notices: [notice, notice] })
})

it("the question about a colleague's work says if the user has corrected this work", async () => {
  const table = 'tbl_landslip_history'
  Object.assign(currentUser, { id: '77', name: '周伟' })
  await localRecords.save(table, { GUID: 'p', UNIFIEDCODE: 'c', LOCATION: '村口' })
  Object.assign(currentUser, { id: '12', name: '何敏' })
  const later = (question: Question) => question.type === 'yesNo' && question.answer(false)
  // The user postpones the upload each time, so nothing is sent and the same question can be asked
  // again in the next state.
  const textOf = async () => ((await upload(later)).asked as [{ text: string }])[0].text
  expect(await textOf()).not.toContain('您的修改')
  const colleaguesPoint = (await localRecords.find(table, 'GUID', 'p'))!
  await localRecords.save(table, { ...colleaguesPoint, LOCATION: '村口北侧' }, colleaguesPoint)
  expect(await textOf()).toMatch(/^周伟.*其中有您的修改/)
  // After the upload, the colleague adds a photo.
  await database.batch([
    { sql: `update ${table} set ISUPLOAD = '2'` },
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'p', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
  ])
  expect(await textOf()).not.toContain('您的修改')
})

it('if the server accepts the result of a check only from the checker, the user reads who has to upload it', async () => {
  Object.assign(currentUser, { id: '77', name: '周伟' })
  await localRecords.save('tbl_hc', { GUID: 'check', HCZT: '2', HCYJ: '属实' })
  Object.assign(currentUser, { id: '12', name: '何敏' })
  // Replaces a single answer of the server and returns the reason that the user reads for it.
  const reasonAfter = async (answer: Row) => {
    vi.spyOn(hcApi, 'checkComit').mockResolvedValueOnce(answer as never)
    const { sent, troubles } = await upload((question) => question.type === 'yesNo' && question.answer(true))
    expect(sent).toBe(0)
    return troubles.join()
  }
  const refusal = reply({ type: 0, message: '核查任务不存在' })
  // The server has understood the request and refused it with a message, so its message is shown
  // together with the advice who has to sign in. The second answer is a general error without a
  // message; it says nothing about the user, so that advice would be misleading.
  expect(await reasonAfter(refusal)).toBe('核查任务不存在。请周伟本人登录后上传')
  expect(await reasonAfter({ code: 500, success: false })).toBe('核查结果没有提交成功')
})

it("the next upload remembers the user's answer to a conflict, unless a value has changed since then", async () => {
  // The patrol itself has no name of the point. The title of the question takes it from this task.
  await database.run(insertStatement('tbl_task_assignment', { GUID: 't', DISASTERNAME: '白果滑坡', ISUPLOAD: '2' }))
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', NOTE: '雨后再看', DEALWAY: '已告知' })
  server.patrol = { GUID: 'colleague', TASKGUID: 't', XCINFO: '无变化', NOTE: '正常', DEALWAY: '无' }
  // Chooses 'mine' for each conflict and then closes the question without an answer. The choices
  // are stored, but nothing is sent.
  const later = (question: Question) => {
    if (question.type !== 'conflicts') return
    question.storeChosen(Object.fromEntries(question.choices.map(({ id }) => [id, 'mine'])))
    question.answer(undefined)
  }
  const { asked } = await upload(later)
  expect(asked).toMatchObject([{ title: '白果滑坡 巡查记录', chosen: {} }])

  // One value changes on each side: NOTE on the server and DEALWAY on the phone. The stored
  // choices for these two were made for other values and must not be offered again. XCINFO is the
  // same on both sides as before, so its 'mine' is still valid.
  server.patrol.NOTE = '已处理'
  await database.run({ sql: `update ${PATROLS} set DEALWAY = '已撤离'` })
  let known: unknown
  await upload((question) => {
    if (question.type !== 'conflicts') return
    known = question.choices.map(({ name, id }) => [name, question.chosen[id]])
    question.answer(['mine', 'mine', 'mine'])
  })
  expect(known).toEqual([
    ['巡查情况1', 'mine'],
    ['处理措施', undefined],
    ['备注', undefined],
  ])
  // After the conflicts are settled, the stored choices are removed. Otherwise they could come up
  // again in a later conflict.
  expect(await database.run({ sql: "select * from local_extra where tbl = 'chosen'" })).toMatchObject({ rows: [] })
})

it('if the user postpones the answer to a conflict, neither the server nor the phone changes', async () => {
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝' })
  const colleaguePatrol = { GUID: 'colleague', TASKGUID: 't', XCINFO: '无变化' }
  server.patrol = colleaguePatrol
  // `undefined` means later. It is different from a list of chosen values, which would be sent.
  expect(await upload((question) => question.type === 'conflicts' && question.answer(undefined))).toMatchObject({
    sent: 0,
  })
  expect(server.patrol).toBe(colleaguePatrol)
  expect(await localRecords.find(PATROLS, 'GUID', 'x')).toMatchObject({ XCINFO: '有裂缝', ISUPLOAD: '1' })
})

it('if the upload of a change got no response, the user can still undo the change', async () => {
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化', NOTE: '' })
  await upload()
  const change = async (XCINFO: string) => {
    const now = (await localRecords.find(PATROLS, 'TASKGUID', 't'))!
    await localRecords.save(PATROLS, { ...now, XCINFO }, now)
  }
  // The server stores '有裂缝', but the phone gets no confirmation. The last version that both sides
  // are known to share is still '无变化'.
  await change('有裂缝')
  server.lost = true
  expect(await upload()).toMatchObject({ sent: 0 })
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝' })
  server.lost = false
  server.patrol!.NOTE = '雨后再看'
  // Now the phone has the same value as that shared version. A plain comparison would see no
  // change by the user and take '有裂缝' for a colleague's change. The upload has to remember what it
  // has tried to send, so that the undo reaches the server.
  await change('无变化')
  expect(await upload()).toMatchObject({ asked: [], sent: 1 })
  expect(server.patrol).toMatchObject({ XCINFO: '无变化', NOTE: '雨后再看' })
})

it("if an online save got no response, a later upload does not take the sent values for a colleague's change", async () => {
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化', NOTE: '' })
  await upload()
  // The state after the lost response: XCINFO comes from the user's own online save, NOTE from a
  // colleague.
  Object.assign(server.patrol!, { XCINFO: '有裂缝', NOTE: '雨后再看' })
  const form = createPatrolStore(
    { XCRECORDID: 'x', TASKGUID: 't', patrolDraftKey: '', defaultResult: '', declareGuid: () => '' },
    false,
  )
  const opened = (await form.open(''))!
  // `unconfirmedRecords` tells the store what was sent without an answer. Because of it, '有裂缝' on
  // the server counts as the user's own earlier value, and '裂缝加宽' replaces it without a question.
  const saving = { opened, unconfirmedRecords: [{ XCINFO: '有裂缝' }] } as unknown as SaveContext
  expect(await form.save({ ...opened.record, XCINFO: '裂缝加宽' }, saving)).toMatchObject({ ok: true })
  expect(await upload()).toMatchObject({ asked: [], sent: 1 })
  expect(server.patrol).toMatchObject({ XCINFO: '裂缝加宽', NOTE: '雨后再看' })
})

it('if the phone has a task without a pending patrol, a patrol that is saved online is copied to the phone', async () => {
  const task = (GUID: string) => insertStatement('tbl_task_assignment', { GUID, STATUS: '待巡查', ISUPLOAD: '2' })
  await database.batch([task('t1'), task('t2')])
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't2', XCINFO: '有裂缝' })
  // This patrol has the same key as a patrol that is saved online below, but has a pending change on the phone.
  await localRecords.save(PATROLS, { GUID: 'on t4', TASKGUID: 't4', XCINFO: '裂缝加宽' })
  // One patrol for each case: 't1' has a task and no patrol, so the patrol is copied. 't2' has the
  // pending patrol 'x', which stays. 't3' has no task on the phone, so nothing is stored. 't4' has
  // a pending patrol with the same key, which must not be overwritten.
  for (const TASKGUID of ['t1', 't2', 't3', 't4'])
    await updateLocalPatrol({ GUID: `on ${TASKGUID}`, TASKGUID, XCINFO: '无变化', ISYHDCHANGE: 1 })
  expect(await database.run({ sql: `select GUID, XCINFO from ${PATROLS} order by TASKGUID` })).toMatchObject({
    rows: [
      { GUID: 'on t1', XCINFO: '无变化' },
      { GUID: 'x', XCINFO: '有裂缝' },
      { GUID: 'on t4', XCINFO: '裂缝加宽' },
    ],
  })
  expect(await localRecords.find('tbl_task_assignment', 'GUID', 't1')).toMatchObject({ STATUS: '已巡查' })
  // The copied patrol of 't1' is not in this list: it came from the server and must not be sent
  // back.
  expect([...(await findPendingUploadsByRecord())!.keys()]).toEqual(['t2', 't4'])
})

it('a survey that was saved online updates the local copy, unless that copy has pending changes', async () => {
  const landslip = kindByName('滑坡')!
  const point = { GUID: 'g', UNIFIEDCODE: '510181010001', VILLAGE: '老村' }
  for (const row of localRowsFromServerData({ 滑坡: [point] })) await createDownloadedRowWriter(async () => false)(row)
  const rowNow = async () => (await localRecords.find(landslip.localTable, 'GUID', 'g'))!
  await updateLocalSurvey(landslip, point.UNIFIEDCODE, { ...point, VILLAGE: '新村' })
  const updated = await rowNow()
  expect(updated.VILLAGE).toBe('新村')
  // This save makes the copy pending. The next version from the server must leave it alone, or the
  // user's '新村二组' would be lost.
  await localRecords.save(landslip.localTable, { ...updated, VILLAGE: '新村二组' }, updated)
  await updateLocalSurvey(landslip, point.UNIFIEDCODE, { ...point, VILLAGE: '外村' })
  expect((await rowNow()).VILLAGE).toBe('新村二组')
})

it('if a point gets a new code on the server, its local ranges get the new code, too', async () => {
  const range = { SPATIALNAME: '威胁范围', SUBCODE: 'c', SJLYID: 'k', ISUPLOAD: '1' }
  for (const GUID of ['downloaded', 'drawn']) await database.run(insertStatement(RANGES, { ...range, GUID }))
  // Both rows have the status '1' and count as pending. The mark in the next statement is what
  // makes one of them a download.
  expect(await countUploadItems()).toBe(2)
  await database.run(markDownloadedStatement(RANGES, 'downloaded'))
  await database.batch(moveRangesToNewCodeStatements({ UNIFIEDCODE: 'c' }, { UNIFIEDCODE: 'n' }))
  for (const GUID of ['downloaded', 'drawn'])
    expect(await localRecords.find(RANGES, 'GUID', GUID)).toMatchObject({ SUBCODE: 'n', SJLYID: 'k' })
  // The change of the code must not make the downloaded range look like a change by the user. Just
  // the drawn one is left: 2 - 1 = 1.
  expect(await countUploadItems()).toBe(1)
})

it('a downloaded range still belongs to its point after the user has changed the code of the point offline', async () => {
  const [downloaded] = localRowsFromServerData({ 灾害点范围: [{ SPATIALID: 'r', SUBCODE: 'c', BOUNDARY: '[1]' }] })
  await createDownloadedRowWriter(async () => true)(downloaded!)
  await database.batch(rangeCodeStatements('c', 'n'))
  // `downloadedFor` has followed the code from 'c' to 'n'. The range is pending, but it can still
  // be recognized as the one that was downloaded for this point.
  expect(await findPendingRanges('n')).toMatchObject([{ SPATIALID: 'r', downloadedFor: 'n' }])
})

it('a range whose upload got no response is stored on the server only once', async () => {
  const range = { GUID: 'r', SPATIALID: 'r', SUBCODE: 'c', SJLY: '3', LAYERID: 'l', SPATIALNAME: '威胁范围' }
  await database.run(insertStatement(RANGES, { ...range, BOUNDARY: '[1]', ISUPLOAD: '1' }))
  // The server stores the range as 'given', while the row on the phone still has the GUID 'r'.
  server.lost = true
  expect(await upload()).toMatchObject({ sent: 0, troubles: ['服务器没有应答'] })
  server.lost = false
  // The user may have continued drawing after the first upload.
  await database.run({ sql: `update ${RANGES} set BOUNDARY = '[1,1]'` })
  // The second upload has to find the stored range and change it. If it sent the range as a new
  // one again, the server would have two.
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.ranges).toMatchObject([{ GUID: 'given', BOUNDARY: '[1,1]', SUBCODE: 'c' }])

  server.ranges[0]!.BOUNDARY = '[1,2]'
  // The server has two shapes, the phone has one, and both differ from '[1,1]' of the last upload.
  // That is a conflict, and the user sees the number of shapes on each side instead of the raw
  // value.
  await database.run({ sql: `update ${RANGES} set BOUNDARY = '[3]', ISUPLOAD = '3'` })
  const { asked } = await upload(choose('theirs'))
  expect(asked).toMatchObject([{ choices: [{ name: '画的范围', mine: '1 个图形', theirs: '2 个图形' }] }])
  expect(server.ranges).toMatchObject([{ BOUNDARY: '[1,2]' }])
  expect(await localRecords.find(RANGES, 'GUID', 'given')).toMatchObject({ BOUNDARY: '[1,2]', SUBCODE: 'c' })
  // The phone has taken over the colleague's shapes, so nothing is left to send.
  expect(await upload()).toMatchObject({ sent: 0, troubles: [] })

  // The user can keep the shapes that both users have added. A shape that one of the two users has deleted is not
  // restored.
  server.ranges[0]!.BOUNDARY = '[1,2,7]'
  // The last common version is '[1,2]'. The colleague has added 7; the user has deleted 2 and
  // added 8. With 'both', 2 stays deleted and the two new shapes are kept, the user's first:
  // '[1,8,7]'.
  await database.run({ sql: `update ${RANGES} set BOUNDARY = '[1,8]', ISUPLOAD = '3'` })
  await upload(choose('both'))
  expect(server.ranges).toMatchObject([{ BOUNDARY: '[1,8,7]' }])

  // The range was deleted on the server while the user continued drawing: all shapes are kept.
  server.ranges = []
  // The phone still has the key 'given', which the server no longer knows. A save with this key
  // would report success and store nothing, so the upload has to notice the deletion and add the
  // range as a new one.
  await database.run({ sql: `update ${RANGES} set BOUNDARY = '[1,8,9]', ISUPLOAD = '3'` })
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.ranges).toMatchObject([{ BOUNDARY: '[1,8,9]' }])
  expect(await upload()).toMatchObject({ sent: 0, troubles: [] })
})

it('if the code of a point has changed, the upload of its range changes the existing range on the server', async () => {
  const range = { GUID: 'r', SPATIALID: 'r', SUBCODE: 'c', SJLY: '3', SJLYID: 'c', LAYERID: 'l', BOUNDARY: '[1]' }
  await database.run(insertStatement(RANGES, { ...range, ISUPLOAD: '1' }))
  await upload()
  // The server still has the range under the code 'c'. A search under 'n' finds nothing there, and
  // the upload must not conclude that the range is new. The expected result is the same range with
  // the new code and the new shape.
  await database.run({ sql: `update ${RANGES} set SUBCODE = 'n', SJLYID = 'n', BOUNDARY = '[2]', ISUPLOAD = '3'` })
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.ranges).toMatchObject([{ GUID: 'given', SUBCODE: 'n', SJLYID: 'n', BOUNDARY: '[2]' }])
})

it('if the user deletes a new point from the phone, the next new point with its code gets none of its unsaved input', async () => {
  // Stores a new point and four drafts, deletes the point and returns the drafts that are left.
  // `change` prepares what the phone knows about the server's copy of the point.
  const storedAfterDeletion = async (change: Statement[]) => {
    await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: 'c', SJLY: '3' })
    await database.batch(change)
    await kept.set('draft:12:survey:landslip:c:3:', { fields: { TEAM: '二组' } })
    await kept.set('draft:12:ranges:c:c', { online: false, shapes: [] })
    // A point on the server can have the same code. Its drafts stay.
    await kept.set('draft:12:survey:landslip:c:3:k', { fields: { TEAM: '三组' } })
    await kept.set('draft:12:ranges:c:c:second', { online: true, shapes: [] })
    await deleteLocalPoint({ GUID: 'u', UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡' })
    return kept.keys('draft:')
  }
  // These two drafts differ from the drafts of the new point by their last part, a key. The
  // comparison of the keys must therefore be exact: the code 'c' alone, or a common beginning,
  // would also match them.
  const ofPointOnServer = ['draft:12:ranges:c:c:second', 'draft:12:survey:landslip:c:3:k']
  expect(await storedAfterDeletion([])).toEqual(ofPointOnServer)
  // The server has the point, or may have it.
  expect(await storedAfterDeletion([markDownloadedStatement('tbl_landslip_history', 'u')])).toHaveLength(4)
  // A stored base version shows that an upload of this point was at least tried, so the server may
  // have it. The four drafts stay in this case.
  expect(await storedAfterDeletion([saveMetadataStatement(BASE_VERSION_TYPE, 'u', {})])).toHaveLength(4)
})

it('if the server has a deleted point or may have it, the phone remembers its code for the next new point', async () => {
  // Returns how many codes the phone remembers after the deletion, and clears them so that the
  // next call starts from nothing.
  const codesAfterDeletion = async (change: Statement[]) => {
    await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: 'c', SJLY: '3' })
    await database.batch(change)
    await deleteLocalPoint({ GUID: 'u', UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡' })
    const codes = await rememberedCodes('')
    await kept.clear('')
    return codes.length
  }
  // The code of a point that was never sent is free again.
  expect(await codesAfterDeletion([])).toBe(0)
  expect(await codesAfterDeletion([saveMetadataStatement(BASE_VERSION_TYPE, 'u', {})])).toBe(1)
  expect(await codesAfterDeletion([markDownloadedStatement('tbl_landslip_history', 'u')])).toBe(1)
})

it("if the phone database can't be read, the app does not take it for empty", async () => {
  // The spy stands for a database that exists but fails. `undefined` as result has to be
  // distinguished from an empty map: the caller could otherwise delete a local copy because it
  // believes that nothing is pending.
  const run = vi.spyOn(database, 'run').mockResolvedValue({ ok: false, error: 'full' })
  onTestFinished(() => void vi.restoreAllMocks())
  expect(await findPendingUploadsByRecord()).toBeUndefined()
  const check = createForm(
    checkForm,
    createCheckStore({ GUID: 'check', sjlyid: 's', type: '3', DISASTERNAME: '青龙嘴' }, false),
  )
  expect(await check.load('check')).toBe(false)
  expect(check.refusal.value).toBe('本地数据读取失败')
  // A browser without a phone database has no pending uploads.
  run.mockResolvedValue({ ok: false, error: 'too old' })
  expect(await findPendingUploadsByRecord()).toEqual(new Map())
})

it('if a point was deleted on the server, its local copy is deleted, too, unless the copy has pending changes', async () => {
  const point = { GUID: 'u', UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡' }
  // `localRecords.save` makes the point pending, so the first call must not delete it. The status
  // '2' below ends this state, and the same call then removes the row.
  await localRecords.save('tbl_landslip_history', point)
  await deleteLocalCopyUnlessPending(point)
  expect(await localRecords.find('tbl_landslip_history', 'GUID', 'u')).toMatchObject({ GUID: 'u' })
  await database.run({ sql: `update tbl_landslip_history set ISUPLOAD = '2'` })
  await deleteLocalCopyUnlessPending(point)
  expect(await localRecords.find('tbl_landslip_history', 'GUID', 'u')).toBeUndefined()
})

it('a patrol and its task count as one pending upload and are uploaded together', async () => {
  // Both the task and the patrol change when the patrol is saved, so there are two rows to send.
  // They belong together for the user, which is why the count is 1.
  await database.run(insertStatement('tbl_task_assignment', { GUID: 't', STATUS: '待巡查', ISUPLOAD: '1' }))
  const form = createPatrolStore(
    { TASKGUID: 't', XCRECORDID: '', patrolDraftKey: '', defaultResult: '', declareGuid: () => '' },
    false,
  )
  const opened = (await form.open('x'))!
  const record = { ...opened.record, ISYHDCHANGE: '1' }
  expect(await form.save(record, { opened, unconfirmedRecords: [] } as unknown as SaveContext)).toMatchObject({
    ok: true,
  })
  expect(await countUploadItems()).toBe(1)
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(await localRecords.find('tbl_task_assignment', 'GUID', 't')).toMatchObject({ STATUS: '已巡查', ISUPLOAD: '2' })
})

// The columns are the source of the survey and the keys with which it is read and saved. The keys
// belong together with the source: a wrong one would address another record or none.
it.each([
  ['a survey project', '3', 'p', 'p'],
  ['a patrol', '2', 'd', 'g'],
  ['the point itself', '', '510181010001', '510181010001'],
])(
  'if the user changes the code of a point offline, the upload still finds the survey on the server: a survey of %s',
  async (_, SJLY, keyToRead, keyToSave) => {
    const { api, localTable } = kindByName('滑坡')!
    // Each possible key has its own value, so the test can see which one was used: 'g' is the
    // GUID, 'd' is SJLYID, 'p' is F_DCXMID. The patrol is the special case, as it is read with 'd'
    // but saved with 'g'.
    const survey = { GUID: 'g', UNIFIEDCODE: '510181010001', SJLY, SJLYID: 'd', F_DCXMID: 'p' }
    const reads = [
      vi.spyOn(hazardFormApi, 'GetDZJson').mockResolvedValue(reply(survey) as never),
      vi.spyOn(hazardFormApi, 'GetFormJson').mockResolvedValue(reply({ resultdata: survey }) as never),
      vi.spyOn(api, 'GetST').mockResolvedValue(reply(survey) as never),
    ]
    const saves = [
      vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC').mockResolvedValue(saveReply('k') as never),
      vi.spyOn(hazardFormApi, 'SaveQuickDataFormDC').mockResolvedValue(saveReply('k') as never),
      vi.spyOn(api, 'saveDisaster').mockResolvedValue(saveReply('k') as never),
    ]
    const findPoint = vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE')
    onTestFinished(() => void vi.restoreAllMocks())
    for (const row of localRowsFromServerData({ 滑坡: [survey] }))
      await createDownloadedRowWriter(async () => true)(row)
    const downloaded = (await localRecords.find(localTable, 'GUID', 'g'))!
    await localRecords.save(localTable, { ...downloaded, UNIFIEDCODE: '510181010007' }, downloaded)
    expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
    // The server knows the point just under its old code, so the upload has to look there,
    // although the local row already has the code that ends with 0007.
    expect(findPoint.mock.calls[0]).toContain('510181010001')
    // The calls of the three read functions are put into one list, which must have exactly one
    // entry. This also fails if the right function was called and another one in addition.
    expect(reads.flatMap(({ mock }) => mock.calls as unknown[][])).toEqual([expect.arrayContaining([keyToRead])])
    const sent = expect.objectContaining({ UNIFIEDCODE: '510181010007' })
    expect(saves.flatMap(({ mock }) => mock.calls as unknown[][])).toEqual([expect.arrayContaining([keyToSave, sent])])
  },
)

it('if the save of a new survey returns no key, the survey stays pending until an upload finds the key', async () => {
  const made: Row[] = []
  // Reports success but has no key of the new record. The upload has to look the key up before it
  // can bind photos.
  const silent = { Success: true, Result: { type: 1, message: '', resultdata: '' } }
  vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC').mockImplementation(async (_, key, record) => {
    if (key) Object.assign(made[0]!, record)
    else made.push({ ...record, F_DCXMID: 'k' })
    // Right after the survey is created, the responses get lost. The search for its key by the
    // code of the point therefore fails in the first upload.
    server.lost = !key
    return silent
  })
  vi.spyOn(hazardFormApi, 'GetDZJson').mockImplementation(async () => reply(made[0]) as never)
  vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE').mockImplementation(async () =>
    server.lost ? undefined : (reply({ resultdata: made.length ? { SJLY: '3', SJLYID: 'k' } : null }) as never),
  )
  onTestFinished(() => void vi.restoreAllMocks())
  await countUploadItems()
  await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' })
  await database.run(
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'u', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
  )
  expect(await upload()).toMatchObject({ sent: 0, troubles: ['服务器没有应答'] })
  // The photo waits, because there is no known key to bind it to. In the second upload the search
  // returns 'k', and the photo is bound to that.
  expect(server.files).toEqual([])
  server.lost = false
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.files).toEqual(['1 of k'])
  // The second upload has found the survey of the first one and changed it. A second entry would
  // mean that the point was created twice.
  expect(made).toHaveLength(1)
})

it('if colleagues have declared points with the code of a new point and with the next one, the upload finds a free code', async () => {
  server.declaredCodes = ['510181010001', '510181010002']
  // `beforeEach` does not reset `declaredCodes`, so the test does it itself.
  onTestFinished(() => void (server.declaredCodes = []))
  onTestFinished(() => void vi.restoreAllMocks())
  const save = vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC').mockResolvedValue(saveReply('k') as never)
  await countUploadItems()
  await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: '510181010001', DISASTERUNITNAME: '大坪' })
  const answerYes = (question: Question) => question.type === 'yesNo' && question.answer(true)
  // The codes that end with 0001 and 0002 are both declared, so the first free one ends with 0003.
  // The server's own proposal would have led back to a taken code.
  expect(await upload(answerYes)).toMatchObject({ sent: 1, notices: [{ text: '统一编号改为 510181010003' }] })
  expect(save.mock.lastCall![2]).toMatchObject({ UNIFIEDCODE: '510181010003' })
  const declaration = { UNIFIEDCODE: '510181010001', DISASTERUNITNAME: '大坪' }
  // The declaration still has the code that the point had when it was declared, while the point
  // now has another one. The phone must still recognize it as the same point.
  expect(await isDeclaredPointOnPhone(declaration, '2026-01-01 00:00:00')).toBe(true)
})

it('if the server calls every code taken, the upload of a new point stops and tells the user', async () => {
  const isRepeated = vi.spyOn(regionCodeApi, 'IsRepeatedUNIFIEDCODE').mockResolvedValue(reply(1) as never)
  onTestFinished(() => void vi.restoreAllMocks())
  await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: '510181010001', DISASTERUNITNAME: '大坪' })
  expect(await upload()).toMatchObject({ sent: 0, troubles: [expect.stringContaining('请联系管理员')] })
  // Each check of a code is a request. The limit proves that the search gives up after a bounded
  // number of attempts instead of running on.
  expect(isRepeated.mock.calls.length).toBeLessThan(100)
})

it('if an upload changes the key of a record, photos that are added later under the old key get the new key', async () => {
  server.patrol = { GUID: 'colleague', TASKGUID: 't' }
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化' })
  await upload()
  // The patrol is now stored as 'colleague', but a form that was open during the upload can still
  // add photos for 'x'. Without the new key, this photo would belong to no record.
  await database.run(
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'x', SURVEY_MEDIA_TYPE, { path: 'p', ext: 'jpg', fileName: 'p.jpg' }),
  )
  await upload()
  expect((await readMediaRows('colleague')).map(({ path }) => path)).toEqual(['p'])
})

it('after the user has stopped an upload, it changes nothing to which the user has said yes earlier', async () => {
  const progress: UploadProgress = { state: 'running', total: 2, sent: 0, title: '', failures: [], notices: [] }
  const { askYesNo } = createUploadDialog(progress, () => progress)
  const ask = () => askYesNo('改用新编号？', '改用', '全部改用')
  // `askYesNo` sets the question at once and returns a promise, so the answer can be given before
  // the `await`. The answer 'all' settles the second call without another question.
  const first = ask()
  if (progress.question?.type === 'yesNo') progress.question.answer('all')
  expect([await first, await ask()]).toEqual([true, true])
  // The stored 'all' would still say yes. The stop has to come first, so that no further change is
  // made after it.
  progress.state = 'stopping'
  expect(await ask()).toBe(false)
})

it('a file that can never be uploaded does not stop the upload of other files and ranges', async () => {
  await countUploadItems()
  const photo = (owner: string, path: string) =>
    insertMediaStatement(MEDIA_CATEGORIES[1]!, owner, SURVEY_MEDIA_TYPE, { path, ext: 'jpg', fileName: path })
  const surveys = kindByName('滑坡')!.localTable
  // The survey 'u' is an unchanged download, and its key on the server is 'c'. Its files cover the
  // possible results: 'video' is too large, 'gone' is missing, 'unconfirmed' gets no key in the
  // first run, and the others are accepted. The patrol 'x' has one hopeless file and one normal
  // file.
  await database.batch([
    insertStatement(surveys, { GUID: 'u', UNIFIEDCODE: 'c', ISUPLOAD: '2' }),
    markDownloadedStatement(surveys, 'u'),
    saveMetadataStatement(SAVED_KEYS_TYPE, 'u', ['c']),
    insertStatement(RANGES, { GUID: 'r', SUBCODE: 'c', SJLY: '3', LAYERID: 'l', BOUNDARY: '[1]', ISUPLOAD: '1' }),
    ...['video', 'gone', '1', 'unconfirmed', '2'].map((name) => photo('u', name)),
    ...['video', '3'].map((name) => photo('x', name)),
  ])
  // The server has stored this patrol under another key.
  server.patrol = { GUID: 'colleague', TASKGUID: 't' }
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化' })

  const reasons = ['文件超过服务器允许的大小：video', '文件超过服务器允许的大小：video；文件已不在手机上：gone']
  server.lost = true
  expect((await upload()).troubles).toContain('服务器没有应答')
  server.lost = false
  expect(await upload()).toMatchObject({ state: 'done', troubles: reasons })
  // Two uploads have run, but each file is bound once. '3' has gone to 'colleague', the key under
  // which the server has the patrol, and not to 'x'.
  expect(server.files.sort()).toEqual(['1 of c', '2 of c', '3 of colleague', 'unconfirmed of c'])
  expect(server.ranges).toMatchObject([{ BOUNDARY: '[1]' }])
  // Files that can never be uploaded must not keep their record pending. A patrol with pending files can't be
  // submitted.
  expect((await findPendingUploadsByRecord())!.size).toBe(0)

  // The user is told before they delete the only copy of a file. This includes files that wait for the next upload.
  await database.run(photo('u', '4'))
  // 'gone' is not in this list: it is no longer on the phone, so a deletion can't lose it. 'video'
  // can still be lost, and '4' was not sent yet.
  const files = { c: 'video（太大）、4', t: 'video（太大）' }
  const list = vi.spyOn(phoneFiles, 'list')
  expect(Object.fromEntries((await findFilesOnlyOnPhone())!)).toEqual(files)
  // With many photos it takes long to list their folder. This is only necessary for the missing file.
  expect(list.mock.calls).toHaveLength(2)
  await database.run({ sql: `delete from mediaTable where path = '4'` })
  // Nothing is pending any more, but 'video' exists just on this phone. The automatic deletion has
  // to leave the point alone because of that.
  await deleteLocalCopyUnlessPending({ GUID: 'u', UNIFIEDCODE: 'c', DISASTERTYPE: '滑坡' })
  expect(await localRecords.find(surveys, 'GUID', 'u')).toBeTruthy()
})

it('an unexpected error in one survey does not stop the upload of other records, but its ranges wait for it', async () => {
  const error = new TypeError('unexpected')
  const reported = vi.fn()
  vi.stubGlobal('reportError', reported)
  vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE').mockRejectedValue(error)
  onTestFinished(() => void vi.restoreAllMocks())
  await localRecords.save('tbl_landslip_history', { GUID: 'u', UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' })
  // The range has the code 'c' of the survey that fails. It must wait, because the survey could
  // still get another code or key during its upload.
  await database.run(insertStatement(RANGES, { GUID: 'r', SUBCODE: 'c', SJLY: '3', BOUNDARY: '[1]', ISUPLOAD: '1' }))
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化' })
  const troubles = ['数据处理出错', '等它的调查表上传后才能上传']
  expect(await upload()).toMatchObject({ state: 'done', sent: 1, troubles })
  expect(reported).toHaveBeenCalledExactlyOnceWith(error)
  expect(server).toMatchObject({ patrol: { XCINFO: '无变化' }, ranges: [] })
  // The survey and its range are listed as one record, with the reason of the survey. The reason
  // of the range would just tell the user to wait.
  expect(await findPendingUploadsByRecord()).toEqual(new Map([['c', { reason: '数据处理出错' }]]))
})

it('a photo of an unchanged point is not uploaded while the point is under approval, and the point is not saved', async () => {
  const surveys = kindByName('滑坡')!.localTable
  const save = vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC')
  const underApproval = reply({ resultdata: { AUDITSTATUS: '1' } })
  vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE').mockResolvedValue(underApproval as never)
  onTestFinished(() => void vi.restoreAllMocks())
  await countUploadItems()
  // The row is marked as a download, so the photo is the one thing to send. The point is under
  // approval, and the keys for its photos are not known on the phone.
  await database.batch([
    insertStatement(surveys, { GUID: 'u', UNIFIEDCODE: 'c', SJLY: '3', SJLYID: 'k', ISUPLOAD: '1' }),
    markDownloadedStatement(surveys, 'u'),
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'u', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
  ])
  expect(await upload()).toMatchObject({ sent: 0, troubles: [expect.stringContaining('存在审核数据')] })
  expect(server.files).toEqual([])
  expect(save).not.toHaveBeenCalled()
})

// The columns are the expected number of saves and what the phone knows beforehand. Without known
// keys the survey has to be saved once to learn them; with known keys no save is needed.
it.each([
  ['does not know the keys of its records yet', 1, []],
  ['knows the keys of its records', 0, [saveMetadataStatement(SAVED_KEYS_TYPE, 'v', ['k', 'other'])]],
])(
  'a photo of an unchanged point reaches the point, even if an approval begins after a first upload has failed: the phone %s',
  async (_, saves, metadata) => {
    const surveys = kindByName('滑坡')!.localTable
    const point = { AUDITSTATUS: '0' }
    // One save can return several keys, separated by a comma. The photo belongs to each of them,
    // so it is bound to 'k' and to 'other'.
    const save = vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC').mockResolvedValue(saveReply('k,other') as never)
    vi.spyOn(hazardFormApi, 'GetDZJson').mockResolvedValue(reply({ UNIFIEDCODE: 'c', F_DCXMID: 'k' }) as never)
    vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE').mockResolvedValue(reply({ resultdata: point }) as never)
    onTestFinished(() => void vi.restoreAllMocks())
    await countUploadItems()
    await database.batch([
      insertStatement(surveys, { GUID: 'v', UNIFIEDCODE: 'c', SJLY: '3', SJLYID: 'k', ISUPLOAD: '1' }),
      markDownloadedStatement(surveys, 'v'),
      insertMediaStatement(MEDIA_CATEGORIES[1]!, 'v', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
      ...metadata,
    ])
    server.refused = '1'
    expect((await upload()).troubles).toEqual(['服务器没有接收文件：1'])
    // The mock answers with this same object, so the change reaches the next upload. The approval
    // now forbids a save, but the keys are already known from the first run, and the photo can go
    // without one.
    point.AUDITSTATUS = '3'
    server.refused = ''
    expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
    expect(server.files).toEqual(['1 of k', '1 of other'])
    expect(save).toHaveBeenCalledTimes(saves)
  },
)

const landslides = 'tbl_landslip_history'
const uploadedPoint = { UNIFIEDCODE: 'c', SJLY: '3', SJLYID: 'w' }
it.each([
  ['a patrol', PATROLS, { TASKGUID: 't' }, [markDownloadedStatement(PATROLS, 'w')]],
  ['a point that an earlier version of the app has uploaded', landslides, uploadedPoint, []],
  [
    'a point under approval that still lacks photos',
    landslides,
    uploadedPoint,
    [markDownloadedStatement(landslides, 'w'), saveMetadataStatement('half', 'w', true)],
  ],
])('the upload of a photo does not save its record again if this is %s', async (_, table, row, marks) => {
  const saveSurvey = vi.spyOn(hazardFormApi, 'SaveDCXMDataFormDC')
  onTestFinished(() => void vi.restoreAllMocks())
  await countUploadItems()
  // The cases share the key 'w', so a photo from the previous case must not be counted here.
  await database.run({ sql: `delete from mediaTable where unifiedcode = 'w'` })
  await database.batch([
    insertStatement(table, { GUID: 'w', ISUPLOAD: '2', ...row }),
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'w', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
    ...marks,
  ])
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  // `patrol: null` shows that no patrol was saved, and the spy below shows the same for surveys.
  // The photo alone counts as the one sent item.
  expect(server).toMatchObject({ files: ['1 of w'], patrol: null })
  expect(saveSurvey).not.toHaveBeenCalled()
})

it('a photo that the user deletes during its upload does not reach the record', async () => {
  await countUploadItems()
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化' })
  for (const path of ['deleted meanwhile', '1'])
    await database.run(
      insertMediaStatement(MEDIA_CATEGORIES[1]!, 'x', SURVEY_MEDIA_TYPE, { path, ext: 'jpg', fileName: path }),
    )
  // The deleted photo is no failure: the user wanted it gone. It has been sent to the media
  // server, but it is not bound to the patrol.
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.files).toEqual(['1 of x'])
})

it("if the phone can't read any files, a photo that seems to be missing stays pending", async () => {
  await countUploadItems()
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '无变化' })
  await database.run(
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'x', SURVEY_MEDIA_TYPE, {
      path: '_doc/media/gone',
      ext: 'jpg',
      fileName: '1.jpg',
    }),
  )
  // On a locked phone the folder itself looks empty. The upload reports the photo as missing, but
  // it must not give it up, because it may be readable again later.
  phone.isLocked = true
  onTestFinished(() => void (phone.isLocked = false))
  const troubles = ['文件已不在手机上：1.jpg']
  expect(await upload()).toMatchObject({ sent: 1, troubles })
  expect([...(await findPendingUploadsByRecord())!.keys()]).toEqual(['t'])
  phone.isLocked = false
  // Now the folder can be listed and the photo is really not in it. It is reported one last time
  // and then no longer keeps the patrol pending, so the third upload has no troubles.
  expect(await upload()).toMatchObject({ troubles })
  expect((await findPendingUploadsByRecord())!.size).toBe(0)
  expect(await upload()).toMatchObject({ troubles: [] })
})

it('if the server has refused a photo, the next upload sends it again, even if an approval has started since', async () => {
  await countUploadItems()
  // The reference to a declaration matters here: through it, the status of the approval is looked
  // up in the second upload.
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', DECLAREGUID: 'change' })
  for (const name of ['1', '2'])
    await database.run(
      insertMediaStatement(MEDIA_CATEGORIES[1]!, 'x', SURVEY_MEDIA_TYPE, { path: name, ext: 'jpg', fileName: name }),
    )
  server.refused = '1'
  expect(await upload()).toMatchObject({ sent: 1, troubles: ['服务器没有接收文件：1'] })
  expect(server.files).toEqual(['2 of x'])
  server.AUDITSTATUS = '3'
  server.refused = ''
  // Just the refused photo is sent, without '2', which has already arrived. The patrol itself was
  // stored before the approval began, so the photo belongs to a version that the server has.
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.files).toEqual(['2 of x', '1 of x'])
})

it('if a patrol is under approval, a new change stays on the phone, but the photo of the earlier save is uploaded', async () => {
  await countUploadItems()
  await localRecords.save(PATROLS, { GUID: 'x', TASKGUID: 't', XCINFO: '有裂缝', DECLAREGUID: 'change' })
  await database.run(
    insertMediaStatement(MEDIA_CATEGORIES[1]!, 'x', SURVEY_MEDIA_TYPE, { path: '1', ext: 'jpg', fileName: '1' }),
  )
  server.refused = '1'
  expect(await upload()).toMatchObject({ sent: 1, troubles: ['服务器没有接收文件：1'] })
  const now = (await localRecords.find(PATROLS, 'GUID', 'x'))!
  // From here on, two things wait that the approval treats differently: the photo belongs to the
  // version that the server already has, the new text does not.
  await localRecords.save(PATROLS, { ...now, XCINFO: '裂缝加宽' }, now)
  server.AUDITSTATUS = '3'
  const held = expect.stringContaining('正在审批')
  // The photo is tried and refused again, and the text is held back. Both reasons are reported,
  // although they concern the same patrol.
  expect(await upload()).toMatchObject({ sent: 0, troubles: ['服务器没有接收文件：1', held] })
  server.refused = ''
  expect(await upload()).toMatchObject({ sent: 0, troubles: [held] })
  // A further upload must not bind the photo a second time. The list of files below has it once.
  expect(await upload()).toMatchObject({ sent: 0, troubles: [held] })
  expect(server.files).toEqual(['1 of x'])
  expect(server.patrol).toMatchObject({ XCINFO: '有裂缝' })
  server.AUDITSTATUS = '2'
  expect(await upload()).toMatchObject({ sent: 1, troubles: [] })
  expect(server.patrol).toMatchObject({ XCINFO: '裂缝加宽' })
})

it('deleting a task from the phone also deletes its pending patrol', async () => {
  await database.run(insertStatement('tbl_task_assignment', { GUID: 't1', ISUPLOAD: '3' }))
  for (const [GUID, TASKGUID] of [
    ['x1', 't1'],
    ['x2', 't2'],
  ])
    await localRecords.save(PATROLS, { GUID, TASKGUID, XCINFO: '无变化' })
  expect(await deleteLocalTask('t1')).toBe(true)
  expect([...(await findPendingUploadsByRecord())!.keys()]).toEqual(['t2'])
})

it('deleting a task from the phone also deletes the drafts of its patrol, unless the patrol was uploaded', async () => {
  const draftsAfterDeletion = async (status: string) => {
    await localRecords.save(PATROLS, { GUID: 'x3', TASKGUID: 't3', XCINFO: '无变化' })
    // Sets the state in which the patrol is at the time of the deletion: '3' is a change that
    // still has to be sent, '2' is an uploaded patrol.
    await database.run({ sql: `update ${PATROLS} set ISUPLOAD = '${status}'` })
    await kept.set('draft:12:declaration:change:t3', { fields: { NOTE: '扩大' } })
    await deleteLocalTask('t3')
    return kept.keys('draft:')
  }
  expect(await draftsAfterDeletion('3')).toEqual([])
  // The user still has to complete the declaration and submit it.
  expect(await draftsAfterDeletion('2')).toHaveLength(1)
})

it('rows that were only downloaded do not count as pending', async () => {
  for (const GUID of ['r1', 'r2', 'r3'])
    await database.run(insertStatement(RANGES, { GUID, SUBCODE: GUID, SJLY: '3', ISUPLOAD: '1' }))
  expect(await countUploadItems()).toBe(3)
  for (const GUID of ['r1', 'r2']) await database.run(markDownloadedStatement(RANGES, GUID))
  expect(await countUploadItems()).toBe(1)
  expect([...(await findPendingUploadsByRecord())!.keys()]).toEqual(['r3'])
  // The content of 'r1' now differs from what was marked, so the row counts again: 'r3' and 'r1'
  // make 2. The mark must therefore depend on the content and not just on the GUID.
  await database.run({ sql: `update ${RANGES} set BOUNDARY = '[1]' where GUID = 'r1'` })
  expect(await countUploadItems()).toBe(2)
  // The upload sets `ISUPLOAD` of the unchanged row, too.
  expect(await upload()).toMatchObject({ sent: 2 })
  // 'r2' is missing here although its status was changed as well. The status alone does not prove
  // that the user's work has reached the server.
  expect(await findUploadedRecords()).toEqual(new Set(['r1', 'r3']))
})

it('counting pending uploads reads the media table only once, not once for each record', async () => {
  // The first call takes place before the spy is installed, so the spy sees the count in a
  // database that is already set up.
  await countUploadItems()
  const ran = vi.spyOn(database, 'batch')
  await countUploadItems()
  // The counting query is the last statement of the last batch.
  const [{ sql }] = ran.mock.lastCall![0].slice(-1) as [{ sql: string }]
  const steps = await database.run({ sql: `explain query plan ${sql}` })
  const text = steps.ok ? steps.rows.map(({ detail }) => detail).join('\n') : ''
  expect(text).toContain('SCAN mediaTable')
  // In the query plan of SQLite, a scan directly below a correlated subquery means that the table
  // is read again for each outer row. With many photos and records, the time for the count would
  // grow with the product of both numbers.
  expect(text, 'done for each row').not.toMatch(/CORRELATED.*\nSCAN/)
})
