/*
 * Tests of the patrol form: which records a save stores, in which order, and how the user continues after a failure. A
 * patrol has up to three parts: its own record, the declaration of a change or write-off of the hazard point (申请表), and
 * the survey of the point (调查表).
 */
import type { Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import type { FrameWithBridge, Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import {
  answer,
  continueOfflineAfter,
  formOn,
  giveCode,
  holdPhotos,
  keptValues,
  leaveDuringSave,
  leaveWhileSaving,
  localRows,
  refuseToKeep,
  savedIsSaid,
  signInAgain,
  slowDownCopies,
  stayOffline,
} from './forms'

/**
 * The route constants serve twice: app.open uses them to open a page, and formOn uses the same
 * string to find the form of that page. A helper such as fillRecord therefore works only on the
 * patrol page, because it looks for the form of ROUTE.
 */
const ROUTE = 'pages/application/Screen/tabForm/tabForm'
const POINT = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
const TO_DO = 'pages/user/Screening/Screening'
/** Message after an offline save of a patrol that found a change: its declaration can only be completed online. */
const SAVED_IN_PART = '已保存在手机上，有网络后请上传！上传后请在“应用”页的“巡排查”中编辑这条任务，补全后提交。'
/** Shown offline above a declaration that was saved online earlier: the phone does not have the saved values. */
const DECLARED_ONLINE = /之前保存的申请表在服务器上/
/**
 * Matches the address of a request to the backend. Requests that don't contain "/api" or
 * "/settings" pass, so a test can reload the page while this pattern is blocked. The same constant
 * goes to page.unroute when the network comes back.
 */
const CALLS = /\/(api|settings)/
/**
 * Decides which requests count as a save or a submission in the helper "saves". Uploads of files
 * (UplodaFile) and the submission of an on-site check (AuditHcGL) don't match, so tests check
 * those separately.
 */
const SAVES = /SaveBySH|SaveEntity|SaveWithSH|SubmitEntity|CommitSH|SaveEntity_XZ/

/** Query parameters with which the task list opens the patrol form for a new task. */
function taskOf(server: StandIn, kind = '滑坡') {
  // Takes the first task of this kind that still waits for its patrol. Repeated calls return the
  // same task until its status changes. After a completed patrol they would return another one, so
  // most tests keep the result in a constant before they save. Without a matching task, the next
  // line throws.
  const task = server.store.rows('TASK_ASSIGNMENT').find((t) => t.DISASTERTYPE === kind && t.STATUS === '待巡查')!
  return { GUID: task.GUID as string, UNIFIEDCODE: task.UNIFIEDCODE as string, ZHLX: kind }
}
/**
 * The tests rely on getting the stored row itself. They change a row with Object.assign to
 * simulate the work of a colleague, and they keep a row in a constant and read from it later what
 * a save has written. A missing row gives undefined, in spite of the "!".
 */
const find = (server: StandIn, table: string, key: string, value: unknown) => server.store.find(table, key, value)!
/** Returns the names of all requests that saved or submitted something, in their order. */
const saves = (server: StandIn) =>
  server.calls('/api/TBL_').flatMap(({ path }) => (SAVES.test(path) ? [path.replace(/^.*TBL_|Api/g, '')] : []))

/**
 * The name must match exactly, because the tabs have similar names: a known point has "隐患点变更" or
 * "隐患点核销", and a new point has "申请表" instead.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })
/**
 * "exact" applies to strings: the whole text of the element must be equal. A regular expression
 * matches a part, unless it has anchors. The check waits for the text, and it fails if more than
 * one element matches.
 */
const expectText = (page: Page, text: string | RegExp) => expect(page.getByText(text, { exact: true })).toBeVisible()
/**
 * Without "change", the answer about the hazard point stays as the form shows it. In a new patrol
 * this means "no change": the first test stores ISYHDCHANGE 1 without touching the field. The
 * returned form belongs to the whole patrol page, and not only to the tab of the record.
 */
async function fillRecord(page: Page, change?: string) {
  const form = formOn(page, ROUTE)
  await form.pick('XCLEVEL', '市级')
  await form.fill('XCINFO', '裂缝加宽')
  if (change) await form.pick('ISYHDCHANGE', change)
  return form
}
/** The field for the village in the survey. */
const villageOn = (page: Page) =>
  formOn(page, ROUTE)
    .form.getByRole('tabpanel', { name: '调查表' })
    .locator('[data-field="VILLAGE"]')
    .locator('input, textarea')
/** Opens the survey and waits until it is loaded. A save does not wait for a survey that is still loading. */
async function openSurvey(page: Page) {
  await tab(page, '调查表').click()
  // The village field doesn't exist before the survey has loaded, so its appearance is the sign
  // that a save will include the survey.
  await expect(villageOn(page)).toBeVisible()
}
/** Changes the hazard kind in the declaration of a new point. */
async function changeKind(page: Page, kind: string) {
  await tab(page, '申请表').click()
  // The search is limited to the panel of the declaration, because the declaration and the survey
  // share field names. Where tests don't limit the search, they use first() for the declaration
  // and last() for the survey.
  const declaration = formOn(page, ROUTE).form.getByRole('tabpanel', { name: '申请表' })
  await declaration.locator('[data-field="DISASTERTYPE"]').click()
  await page.getByRole('option', { name: kind, exact: true }).click()
}
/** Fills in a patrol that found a change: its record, its declaration and its survey. */
async function fillChange(page: Page, village: string) {
  // The answer comes first, because it decides which tabs the patrol has. When the function
  // returns, the survey has loaded, since fill waits for the village field, and its tab is still
  // open. A test that continues in another form must change the tab.
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  // The number 12 identifies this declaration in the store. The helpers that create other
  // declarations use 3 and 7 households, so a search for WXHS "12" finds only what was typed here.
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await villageOn(page).fill(village)
  return form
}
/**
 * Taps "提交" and confirms the question. It returns before the app has sent anything, so the caller
 * must wait for the message that it expects: a success, a refusal or a missing value.
 */
const submitAll = async (page: Page) => {
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
}

async function download(page: Page, app: App, name: string) {
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  // Works for a single download only: with two finished downloads the text would be there twice,
  // and toBeVisible would fail. The test that downloads a patrol and an on-site check together
  // counts the texts instead.
  await expect(page.getByText('下载完成')).toBeVisible()
}

/** Makes all requests fail. When the app asks whether to continue offline, the test confirms. */
async function loseNetwork(page: Page) {
  // The handler is registered before the requests are blocked. Playwright runs it whenever the
  // button gets in the way of a later step, so the test needs no step of its own for the question,
  // whichever request brings it up.
  const continueOffline = page.getByRole('button', { name: '离线继续', exact: true })
  await page.addLocatorHandler(continueOffline, () => continueOffline.click())
  // The block stays until the test calls page.unroute(CALLS). Restoring the online mode in
  // localStorage is not enough, because the requests would still fail.
  await page.route(CALLS, (route) => route.abort())
}
/** Switches the app to offline mode. This takes effect when the test opens the next page. */
async function goOffline(page: Page) {
  // In this key, "2" stands for offline and "1" for online. Tests write it directly, before they
  // open the next page, instead of going through the dialogs of the app.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await stayOffline(page)
}
/** Switches the app to online mode and uploads everything that is pending. The upload must not ask a question. */
async function uploadAll(page: Page, app: App) {
  // This changes only the stored mode. A test that blocked the requests with page.route must
  // remove this block first, or the upload can't reach the server.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
}

test('when the user saves a patrol that found no change, the task of the patrol is marked as done', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = formOn(page, ROUTE)
  // Wait for the form before the first tap on the save button. The tap should meet a loaded form
  // without a level, so that the message about the level appears.
  await expect(form.row('XCLEVEL')).toBeVisible()
  await form.save.click()
  await expectText(page, '请选择巡查级别！')
  await fillRecord(page)
  // A double tap must not store the patrol twice. The list of saves below has one entry, which
  // also shows that the earlier tap without a level sent nothing.
  await form.save.dblclick()
  await savedIsSaid(page)
  // The helper shortens the paths: "/api/TBL_XC_RECORDApi/SaveEntity" becomes
  // "XC_RECORD/SaveEntity". The comparison covers the number and the order of the requests.
  expect(saves(server)).toEqual(['XC_RECORD/SaveEntity'])
  // A patrol without photos sends no request for files.
  expect(server.calls('BusinessFileinfoRelate')).toEqual([])
  // The form shows labels, and the server stores codes: "市级" becomes "B". Nobody typed the name of
  // the inspector or answered the question about a change, so the app has supplied both. An empty
  // DECLAREGUID means that the patrol has no declaration.
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({
    XCLEVEL: 'B',
    XCINFO: '裂缝加宽',
    XCPEOPLE: '陈志强',
    ISYHDCHANGE: 1,
    DECLAREGUID: '',
  })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
})

// The parts of a patrol are sent in a fixed order: the declaration, the record, the survey, then
// the submission of the record and the start of the approval. The record needs the key of the
// declaration, so the declaration goes first. The app has to remember how far it got, because
// repeating a request that succeeded could store a part twice.
test('if submitting a patrol fails halfway, the retry repeats only the requests that have not succeeded', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await submitAll(page)
  // The app opens the tab in which a required value is missing.
  await expectText(page, '请输入威胁户数！')
  // The user was on the tab of the record when they submitted. The check shows that the app has
  // changed the tab itself.
  await expect(tab(page, '隐患点变更')).toHaveAttribute('aria-selected', 'true')
  await form.fill('WXHS', '12')
  // The field exists in the declaration and in the survey. first() is the one in the declaration,
  // and the check after the next tab change uses last() for the one in the survey.
  await form.row('DISASTERUNITNAME').first().locator('input').fill('老鹰岩滑坡')
  await tab(page, '调查表').click()
  // The survey gets the new name of the hazard point from the declaration.
  await expect(form.row('DISASTERUNITNAME').last().locator('input, textarea')).toHaveValue('老鹰岩滑坡')

  // The first attempt stores the declaration and stops at the record. "times: 1" limits the
  // refusal to one request, so the next attempt gets a normal answer.
  server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } }, times: 1 })
  await submitAll(page)
  await expectText(page, '任务已关闭')
  // This answer says "Success: true" and still refuses: type 0 with a message means that the
  // approval has not started. An app that looked only at "Success" would report a submission that
  // didn't happen.
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await expectText(page, '没有审批人')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The first attempt sends entries 1 and 2, where the record is refused. The second sends entries
  // 3 to 6: it repeats the record, continues with the survey and the submission, and is refused at
  // the approval. The third sends only the last entry.
  expect(saves(server)).toEqual([
    'DECLARE/SaveBySH',
    'XC_RECORD/SaveEntity',
    'XC_RECORD/SaveEntity',
    'LANDSLIP_HISTORY/SaveWithSH',
    'XC_RECORD/SubmitEntity',
    'DECLARE/CommitSH',
    'DECLARE/CommitSH',
  ])
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(record.ISYHDCHANGE).toBe(2)
  const declaration = find(server, 'DECLARE', 'GUID', record.DECLAREGUID)
  // STATETYPE "U" marks a change, and "D" would mark a write-off. AUDITSTATUS "3" means that the
  // declaration waits for approval. DISASTERNAME must follow the name that the user typed into
  // DISASTERUNITNAME.
  expect(declaration).toMatchObject({
    WXHS: '12',
    STATETYPE: 'U',
    DISASTERNAME: '老鹰岩滑坡',
    AUDITSTATUS: '3',
    ISTASKASSIGNMENT: '1',
    orzLongitude: { degree: expect.any(Number) },
  })
  // "place" is a field of the form that shows the district and the town together. The server gets
  // the town in fields such as TOWNNAME, so the combined value must not be sent.
  expect(declaration).not.toHaveProperty('place')
  // The survey of a declaration has the key of this declaration in SJLYID. With an array,
  // toMatchObject also checks the length, so a second survey record would fail the test.
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === record.DECLAREGUID)).toMatchObject([
    { DISASTERUNITNAME: '老鹰岩滑坡', SJLY: '2' },
  ])
})

test('if a longitude in the survey is invalid, the patrol form shows a warning, and a second tap saves the patrol', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  const form = await fillChange(page, '一村')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  // A longitude can't exceed 180 degrees, so 1036.5 is invalid. The survey takes decimal degrees
  // in one field, unlike the declaration, which has separate fields for degrees, minutes and
  // seconds.
  await survey.locator('[data-field="LONGITUDE"] input').fill('1036.5')
  await form.save.tap()
  await expect(page.getByText(/“1036.5”不是经度/)).toBeVisible()
  // Wait: the second tap saves the patrol only if it comes at least half a second after the warning.
  await page.waitForTimeout(600)
  // The first tap has only shown the warning. If it had already saved, the second tap would prove
  // nothing.
  expect(saves(server)).toEqual([])
  await form.save.tap()
  await savedIsSaid(page)
})

// The save consists of several requests, and the page disappears while the first one is still
// waiting. The rest of the save must not depend on the page. The test uses a rockfall, whose
// surveys are in the AVALANCHE tables, so it also covers a second kind of survey.
test('if the user leaves the page of a patrol during the save, the patrol is still saved completely', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server, '崩塌')
  /**
   * Returns the village in both survey records of the hazard point itself. The declaration has its own survey record.
   */
  const villages = () =>
    ['AVALANCHE', 'DCXM_AVALANCHE'].map((table) => find(server, table, 'UNIFIEDCODE', task.UNIFIEDCODE).VILLAGE)
  // Read before the patrol, so that the test can later show that the declared village has not
  // reached the two records of the point itself.
  const before = villages()
  const { DISASTERNAME, PROJECTGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  // The patrol is opened from the task list, and not by its address, because the test later
  // returns to this list and expects it to show the saved patrol.
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  // The list is in a frame. The locator finds the frame and the row again at each use, so it keeps
  // working after the list has reloaded.
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  await row.getByRole('button', { name: '巡查' }).click()
  const form = await fillRecord(page)
  await form.addPhoto()
  await form.section('基本信息').click()
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await villageOn(page).fill('新村')
  // The answer to the declaration is held before the tap on the save button. Otherwise the save
  // could be over before the user leaves.
  const release = server.hold('SaveBySH')
  await form.save.click()
  // Leave only after the save has visibly started. Leaving earlier would test an ordinary exit
  // from a form with unsaved input.
  await expect(page.getByText('保存中...')).toBeVisible()
  await leaveDuringSave(page)
  release()
  // The three requests are the declaration, the record and the survey. The last two follow after
  // the page has gone. The photo is linked to its record separately, so the test waits for it in a
  // second step.
  await expect.poll(() => saves(server).length).toBe(3)
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('AVALANCHE_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  expect(declared).toMatchObject([{ VILLAGE: '新村' }])
  expect(villages(), 'the point itself changes only with the approval').toEqual(before)

  // The list has reloaded, although the user has not left it since.
  await row.getByRole('button', { name: '编辑' }).click()
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // The second save must change the existing declaration. If the list had passed on no key, the
  // app would create another declaration with 12 households, and the array would have two entries.
  expect(server.store.rows('DECLARE').filter((r) => r.WXHS === '12')).toMatchObject([{ GUID: DECLAREGUID }])
})

test('if the server refuses the survey of a patrol after the user has left, the task list shows that the patrol is saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { DISASTERNAME, PROJECTGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  await row.getByRole('button', { name: '巡查' }).click()
  const form = await fillChange(page, '新村')
  // Without "times" the refusal stays in force. However often the app tries to send the survey,
  // the patrol remains incomplete on the server.
  server.fail('HISTORYApi/SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } } })
  // Holds the first request of the save until endSave is called. The record and the survey are
  // thus sent when the user is already back in the list.
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
  endSave()
  // The button changes from "巡查" to "编辑" because the record is on the server, although the survey
  // was refused. With the old button the user would start a second patrol of the same task.
  await expect(row.getByRole('button', { name: '编辑' })).toBeVisible()
})

test('a declaration that writes off a hazard point shows all its saved values when the user edits it again', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '核销隐患点')
  await tab(page, '隐患点核销').click()
  await form.fill('DISASTERUNITNAME', '青龙嘴老滑坡')
  // Only the seconds are typed. The test later expects the 9 in the same field, so the position
  // must survive the way to the server and back into separate fields.
  await form.row('orzLongitude').getByLabel('经度秒').fill('9')
  await form.row('place').click()
  // Confirm without a choice: the picker already shows the town of the point.
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await form.fill('WXHS', '3')
  await form.pick('FHHXTJ', '已完成工程治理')
  await form.save.click()
  await savedIsSaid(page)
  // The survey isn't sent for a write-off: the list has the declaration and the record, but no
  // SaveWithSH.
  expect(saves(server)).toEqual(['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity'])
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  // The label "已完成工程治理" is stored as "A", and the write-off as STATETYPE "D". The town comes from
  // the picker, which the user confirmed without a choice.
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({
    FHHXTJ: 'A',
    STATETYPE: 'D',
    DISASTERLEVEL: /./,
    TOWNNAME: '玉堂街道',
  })

  // The task calls the name of the point DISASTERNAME, but the query of the page expects
  // DISASTERUNITNAME. The form must nevertheless show the name from the saved declaration, as the
  // check below demands.
  const { DISASTERNAME: DISASTERUNITNAME } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  const saved = { XCRECORDGUID: GUID, DECLAREGUID, DISASTERUNITNAME, ISYHDCHANGE: 3 }
  // "edit" opens an existing patrol, and "xpc" starts the patrol of a task. With "edit", the keys
  // in the query tell the page which record and which declaration to load.
  await app.open(ROUTE, { ...task, type: 'edit', ...saved })
  await expect(form.row('XCINFO')).toBeVisible()
  await tab(page, '隐患点核销').click()
  await expect(form.row('FHHXTJ')).toContainText('已完成工程治理')
  await expect(form.row('DISASTERUNITNAME').locator('input')).toHaveValue('青龙嘴老滑坡')
  await expect(form.row('orzLongitude').getByLabel('经度秒')).toHaveValue('9')
  await expect(form.row('place')).toContainText('都江堰市玉堂街道')
  await form.fill('HXSM', '已搬迁')
  await form.save.click()
  await savedIsSaid(page)
  expect(server.store.rows('DECLARE').filter((r) => r.HXSM === '已搬迁')).toMatchObject([{ GUID: DECLAREGUID }])
})

/**
 * Signs a user in without the app. Returns a function that sends a request as this user and returns the key of the
 * saved record.
 */
async function signInAs({ origin }: StandIn, account: string) {
  const { userInfo } = await openSession(origin, account, demoPassword)
  // The returned function sends one request for each call and doesn't check whether the server
  // accepted it. A refusal shows up only later, when the key is missing. For SaveEntity_XZ the
  // result is not a single key but an object with the keys of the patrol and of the declaration.
  return async (path: string, body: object = {}) => {
    const headers = { authorization: (userInfo as Row).token, 'content-type': 'application/json' }
    const reply = await fetch(`${origin}/api/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    return (await reply.json()).Result.resultdata
  }
}
/**
 * Saves a patrol with its declaration, but doesn't submit it. `answer`: whether the patrol reports a change (2) or a
 * write-off (3) of the hazard point. Returns the query with which the task list opens the patrol.
 */
async function createDeclaredPatrol(server: StandIn, answer: 2 | 3, [account, XCPEOPLE] = ['diaocha', '陈志强']) {
  // taskOf returns only three fields for the query, so the full row is read here. The test gets
  // this row too, and can later read from it the status that a submission has set.
  const task = server.store.find('TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)!
  const save = await signInAs(server, account!)
  // The declaration starts as a copy of the survey of the point, so its required values are filled
  // in. JSON.stringify drops the undefined GUID. With the GUID of the point, the request would
  // carry the key of an existing record.
  const point = { ...server.store.find('LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE), GUID: undefined }
  const declaration = { ...point, DISASTERTYPE: '滑坡', WXHS: '3', STATETYPE: answer === 3 ? 'D' : 'U' }
  // The declaration must be saved first, because the record contains its key. No survey is sent
  // here. Tests still find a row in LANDSLIP_HISTORY with this key, because the server creates the
  // survey together with the declaration.
  const DECLAREGUID: string = await save('TBL_DECLAREApi/SaveBySH', declaration)
  const findings = { XCLEVEL: 'B', XCPEOPLE, XCINFO: '已巡查' }
  const record = { TASKGUID: task.GUID, ISYHDCHANGE: answer, DECLAREGUID, ...findings }
  const XCRECORDGUID: string = await save('TBL_XC_RECORDApi/SaveEntity', record)
  const { GUID, UNIFIEDCODE, DISASTERNAME: DISASTERUNITNAME } = task
  // These are the values that the task list would pass to the page. Tests replace single ones to
  // simulate an outdated list, for example with an empty DECLAREGUID.
  const query = { type: 'edit', GUID, UNIFIEDCODE, ZHLX: '滑坡', XCRECORDGUID, DECLAREGUID, DISASTERUNITNAME }
  return { task, query: { ...query, ISYHDCHANGE: answer } }
}

// The app decides by the list of hazard points whether a point is known. The test saves the same
// patrol twice, and removes the point from this list in between. The incomplete survey is accepted
// the first time and refused the second time.
test("a patrol of a known hazard point can be saved with an incomplete survey, but a patrol of a new point can't", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
  // The town is emptied directly in the store, after the server has created the survey. The form
  // can't produce this state itself, since it would ask for the town of a new point.
  Object.assign(survey, { TOWN: '', TOWNNAME: '' })
  const form = formOn(page, ROUTE)
  await app.open(ROUTE, query)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await form.save.click()
  await savedIsSaid(page)
  expect(survey).toMatchObject({ VILLAGE: '一村', TOWNNAME: '' })

  const points = server.store.rows('HAZARDBASICINFO')
  const at = points.findIndex(({ UNIFIEDCODE }) => UNIFIEDCODE === query.UNIFIEDCODE)
  // Removes the point from the stored array itself, so the server no longer knows it. The index
  // must be valid: splice(-1, 1) would remove the last point of the list instead.
  points.splice(at, 1)
  await app.open(ROUTE, query)
  await openSurvey(page)
  await villageOn(page).fill('二村')
  await form.save.click()
  await expectText(page, '请选择乡镇！')
  // The village is still the one from the first save, so the form was checked before anything of
  // the survey was sent.
  expect(survey.VILLAGE).toBe('一村')
})

// Either request can be the slow one. The user fills in the declaration before the survey, or the
// record, has arrived, so the values can't be copied at the moment of typing. They have to be
// copied when the survey is there, and must not be overwritten by the loaded data.
for (const [late, call] of [
  ['the survey', 'GetDetailInfoByDc'],
  ['the patrol record', 'XC_RECORDApi/GetFormJson'],
] as const)
  test(`if the declaration is filled in while ${late} is still loading, its values are copied to the survey`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const { query } = await createDeclaredPatrol(server, 2)
    // Held before the page opens, because the page sends this request on its own while it loads.
    const release = server.hold(call)
    await app.open(ROUTE, query)
    await tab(page, '隐患点变更').click()
    const change = formOn(page, ROUTE)
    const { field } = declarationOn(page)
    // 99 and 88 differ from the stored values of the point, so finding them in the survey shows
    // that they come from the declaration.
    await field('THREATENPEOPLE').fill('99')
    await field('THREATENASSETS').fill('88')
    await change.row('DISASTERLEVEL').first().click()
    await page.getByRole('option', { name: '中型', exact: true }).click()
    release()

    await openSurvey(page)
    await change.section('滑坡危害').click()
    const survey = change.form.getByRole('tabpanel', { name: '调查表' })
    const row = (name: string) => survey.locator(`[data-field="${name}"]`)
    await expect(row('THREATENPEOPLE').locator('input')).toHaveValue('99')
    await expect(row('THREATENASSETS').locator('input')).toHaveValue('88')
    await expect(row('DISASTERLEVEL')).toContainText('中型')
    // If the user corrects the level in the survey, a restart of the app must not replace it by the level in the
    // declaration.
    await row('DISASTERLEVEL').click()
    await page.getByRole('option', { name: '小型', exact: true }).click()
    // The draft is written with a delay. Without this wait, the reload could come before the
    // correction is stored, and the test would check an older draft. "D" is the code of "小型".
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('"DISASTERLEVEL":"D"')
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    await openSurvey(page)
    await change.save.click()
    await savedIsSaid(page)
    const copied = { THREATENPEOPLE: '99', THREATENASSETS: '88' }
    // The two levels differ on purpose: "中型" is stored as "C" in the declaration, and the
    // corrected "小型" as "D" in the survey. Copying again after the restart would make both "C".
    expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID)).toMatchObject({ ...copied, DISASTERLEVEL: 'C' })
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    expect(stored).toMatchObject({ ...copied, DISASTERLEVEL: 'D' })
  })

test('if the task list does not show a declaration yet, the patrol opens with it, and keeps what the user has typed meanwhile', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  // While this request is held, the page doesn't know that the patrol has a declaration, because
  // the query doesn't say so either. The user types into a form that seems to be new.
  const showRecord = server.hold('XC_RECORDApi/GetFormJson')
  await app.open(ROUTE, { ...query, DECLAREGUID: '' })
  await tab(page, '隐患点变更').click()
  const form = formOn(page, ROUTE)
  const people = form.row('THREATENPEOPLE').locator('input')
  await people.fill('45')
  // The photo is still being prepared when the declaration of the server arrives. It must end up
  // at that declaration, although the user added it before the app knew its key.
  const preparePhotos = await holdPhotos(page)
  await form.addPhoto('', form.form.getByRole('tabpanel', { name: '隐患点变更' }))
  showRecord()
  // Checks only that the field exists. It can't be visible, because the user is on the tab of the
  // declaration.
  await expect(form.row('XCINFO')).toBeAttached()
  await preparePhotos()
  // Only the saved declaration has the number of households.
  await expect(async () => {
    // The short time limits belong to the retry: an attempt that can't succeed ends after two
    // seconds, and toPass starts the next one. With an unlimited click, the first attempt could
    // use up the whole time of the test.
    await tab(page, '隐患点变更').click({ timeout: 2000 })
    await expect(form.row('WXHS').locator('input')).toHaveValue('3', { timeout: 2000 })
  }).toPass()
  await expect(people).toHaveValue('45')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // One row with the existing key shows that the input was merged: 45 was typed before the
  // declaration arrived, and 3 households came from the server. String() makes the comparison
  // independent of whether the store holds a number or a text.
  expect(server.store.rows('DECLARE').filter(({ THREATENPEOPLE }) => String(THREATENPEOPLE) === '45')).toMatchObject([
    { GUID: query.DECLAREGUID, WXHS: '3' },
  ])
  await expect.poll(() => server.store.rows('mediaBinding')).toMatchObject([{ owner: query.DECLAREGUID }])
})

// The declaration was stored as a write-off. Changing the answer in the record must also change
// the declaration, since the approval gets its type from there. Otherwise the approver would be
// asked to delete a point that the user only wanted to update.
test('a declaration that the user corrected from "write-off" to "change" is submitted for approval as a change', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 3)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(form.row('STATETYPE')).toContainText('变更')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The last row is the approval that this submission has started. UPDATETYPE would be "D" if the
  // old kind of the declaration had been used.
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
})

// The to-do page has only the record, and no form for the declaration. It can't turn a write-off
// into a change, so it removes the link to the declaration and tells the user that a new one is
// needed.
test('if the user corrects a patrol from "write-off" to "change" on the to-do page, the app asks for a new declaration', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 3)
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await expectText(page, /保存成功！申请表还没有填写/)
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

test('if a colleague declares a write-off while the user changes the patrol to "change", the patrol is not linked to this declaration', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 3)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const { ISYHDCHANGE, DECLAREGUID } = record
  // Resets the record, so that the page loads a patrol without a declaration. The values read in
  // the line above are put back later, which simulates the colleague.
  Object.assign(record, { ISYHDCHANGE: 1, DECLAREGUID: '' })
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  // This wait fixes the order. The page must have read the old state before the record changes.
  // Otherwise it would show the write-off from the start, which is the case of the previous test.
  await expect(form.row('ISYHDCHANGE')).toContainText('无变化')
  Object.assign(record, { ISYHDCHANGE, DECLAREGUID })
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await expectText(page, /保存成功！/)
  // The save must look at the current record on the server. The user declared a change, and the
  // link to the write-off of the colleague would contradict this, so it is removed.
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

/**
 * The exact name matters here: without it, "恢复" would also match "不恢复" and "恢复在线".
 */
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

// The page was opened while the patrol was still editable, so the save must notice that this is no
// longer true. The input then waits as a draft until the approval refuses the declaration, and the
// user can restore it and save.
test('a patrol that a colleague submitted is read-only until the approval refuses it', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 3)
  const record = find(server, 'XC_RECORD', 'GUID', query.XCRECORDGUID)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '没有变化')
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await openSurvey(page)
  const colleague = await signInAs(server, 'xianji')
  // The colleague sends the two requests of a submission directly to the server. The open page
  // learns nothing of this until it saves.
  await colleague(`TBL_XC_RECORDApi/SubmitEntity?keyValue=${query.XCRECORDGUID}`)
  await colleague(`TBL_DECLAREApi/CommitSH?keyValue=${query.DECLAREGUID}`)
  await form.save.click()
  await expect(page.getByText(/申请表正在审批.*您填写的内容会保留/)).toBeVisible()
  await tap(page, '打开')
  await expectText(page, /申请表正在审批/)
  const findings = form.row('XCINFO').locator('textarea')
  // The reopened page shows the text of the server, and not "没有变化", which the user typed. The
  // typed text must not look as if it had been submitted.
  await expect(findings).toHaveValue('已巡查')
  await expect(findings).not.toBeEditable()
  await expect(form.save).toHaveCount(0)
  expect(record).toMatchObject({ XCINFO: '已巡查', ISYHDCHANGE: 3 })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).STATETYPE).toBe('D')

  const [item] = server.store.rows('AUDITINFO').filter(({ BUSINESSID }) => BUSINESSID === query.DECLAREGUID)
  const county = await signInAs(server, 'xianji')
  Object.assign(item!, { REPORTER: 'diaocha' })
  // ISTG "0" refuses the declaration, and "1" would approve it. Only after this does the app offer
  // to restore the draft.
  await county(`TBL_AUDITINFOApi/AuditComit?keyValue=${item!.GUID}`, { ISTG: '0', OPTION: '材料不足' })
  await app.open(ROUTE, query)
  await tap(page, '恢复')
  await expect(findings).toHaveValue('没有变化')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ XCINFO: '没有变化', ISYHDCHANGE: 2 })
})

test('if a colleague has already saved a patrol for the same task, the user can add their input to that patrol', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  // The server stores the declaration, but the request that saves the patrol record never arrives.
  await page.route(/XC_RECORDApi\/SaveEntity/, (route) => route.abort(), { times: 1 })
  // The declaration of the user now exists on the server without a patrol that refers to it, and
  // the app can't know whether the record arrived.
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  // The task still waits for its patrol, so taskOf finds the same task again, and the colleague's
  // patrol competes with that of the user.
  const { query } = await createDeclaredPatrol(server, 2, ['xianji', '唐敏'])
  await form.save.click()
  await expectText(page, /^唐敏已经填写了这条任务/)
  await tap(page, '打开')
  await tap(page, '恢复')
  // Both versions contain a text for the findings, so the user must choose. The radio button with
  // "裂缝加宽" is their own version. The second tap on "恢复" confirms the choice.
  await page.getByRole('radio', { name: /裂缝加宽/ }).click()
  await tap(page, '恢复')
  await expect(form.row('XCPEOPLE').locator('input')).toHaveValue('唐敏')
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await form.save.click()
  await savedIsSaid(page)
  // The task has a single record, with the key and the inspector of the colleague and the findings
  // of the user. The retry must not create a second patrol for the task.
  expect(server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)).toMatchObject([
    { GUID: query.XCRECORDGUID, DECLAREGUID: query.DECLAREGUID, XCPEOPLE: '唐敏', XCINFO: '裂缝加宽' },
  ])
  // The 12 households were typed for the user's own declaration, and now belong to the one that
  // the patrol refers to.
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).WXHS).toBe('12')
})

// The record is submitted at once, but the request for the approval fails, and the app keeps it to
// send it later. If that automatic request is refused, nobody may be looking at the patrol, so the
// app reports the refusal on its start page, and the task list offers a button.
test('if the server refuses a declaration that the app sent for approval automatically, the user can send it again with a button', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task, query } = await createDeclaredPatrol(server, 2)
  await page.route(/CommitSH/, (route) => route.abort())
  await app.open(ROUTE, query)
  await expect(formOn(page, ROUTE).row('XCINFO')).toBeVisible()
  await openSurvey(page)
  await submitAll(page)
  await expectText(page, '提交成功！申请表会在有网络时自动送审。')
  // The patrol itself is done, even though its declaration has not reached the approval.
  expect(task.STATUS).toBe('已巡查')

  // Close the app before the network is back, because the app may retry the request at any moment.
  await page.goto('about:blank')
  await page.unroute(/CommitSH/)
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await app.open('pages/index')
  await expectText(page, /申请表没有送审成功！没有审批人/)
  await app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await page.getByRole('button', { name: '重新送审', exact: true }).click()
  await expectText(page, '提交成功！')
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
  // The app keeps a pending approval under a key that starts with "owed:". It must be gone after
  // the successful request, or the app would send it again.
  expect(await keptValues(page, 'owed:')).toEqual([])
  // Neither the automatic retry nor the button may submit the record again. Both repeat only the
  // request for the approval.
  expect(server.calls('SubmitEntity')).toHaveLength(1)
})

/** Fills in the patrol, the declaration and the survey of a new hazard point, so that they can be saved. */
async function fillNewPoint(page: Page, app: App, name = '新滑坡', code = '510181019001') {
  // Goes through the page on which the user chooses the hazard kind, which opens the patrol form
  // for a new point of project "p1".
  await app.open('pages/application/dataCollection/hazardType/hazardType', { type: 'xpc', projectGUID: 'p1' })
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = await fillRecord(page)
  await tab(page, '申请表').click()
  await giveCode(page, code)
  // A save at this point checks that the name is required. Nothing is sent, so tests that compare
  // the list of saves don't see it.
  await form.save.click()
  await expectText(page, '请输入隐患点名称！')
  const declared = form.form.getByRole('tabpanel', { name: '申请表' })
  const row = (field: string) => declared.locator(`[data-field="${field}"]`)
  await row('DISASTERUNITNAME').locator('input').fill(name)
  await row('DISASTERLEVEL').click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  // The fields get the same number, so that tests can recognise values that came from this
  // declaration, such as THREATENPEOPLE "7" in the survey.
  for (const field of ['WXHS', 'THREATENPEOPLE', 'THREATENASSETS']) await row(field).locator('input').fill('7')
  // Degrees, minutes and seconds, in the order of the input fields. 103° 36′ 0″ is 103 + 36/60 =
  // 103.6, and 31° 6′ 0″ is 31 + 6/60 = 31.1. The server stores them as "103.600000" and
  // "31.100000".
  const typed = { orzLongitude: [103, 36, 0], orzLatitude: [31, 6, 0] }
  for (const [field, parts] of Object.entries(typed))
    for (const [at, part] of parts.entries()) await row(field).locator('input').nth(at).fill(String(part))
  // The declaration is complete now, so this save gets as far as the survey and stops there. It
  // sends nothing, because all forms are checked before the first request.
  await form.save.click()
  // The survey gets some values from the declaration. The app opens the survey because other required values are
  // missing.
  await expect(tab(page, '调查表')).toHaveAttribute('aria-selected', 'true')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.locator('[data-field="UNIFIEDCODE"]')).toContainText(code)
  // The declaration doesn't supply the town and the decimal position, so they are chosen in the
  // survey itself. After that, the three forms can be saved, and the tab of the survey is open.
  await survey.locator('[data-field="TOWNNAME"]').getByRole('button').click()
  await page.getByRole('option').first().click()
  for (const [field, text] of [
    ['LONGITUDE', '103.6'],
    ['LATITUDE', '31'],
  ])
    await survey.locator(`[data-field="${field}"]`).locator('input').fill(text!)
  return form
}

test('if only the survey of a new hazard point could not be saved, the retry sends only the survey', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  // An angle can't have 96 minutes. The form must ask for the longitude again, and not save the point with a wrong
  // position.
  const minutes = form.row('orzLongitude').locator('input').nth(1)
  // The first round enters 96 and expects the message. The second round enters the valid 36 and
  // skips the save, because the test saves below, after it has prepared the failure.
  for (const typed of ['96', '36']) {
    await tab(page, '申请表').click()
    await minutes.fill(typed)
    if (typed === '36') continue
    await form.save.click()
    await expectText(page, '请输入经度！')
  }

  // The server stores patrol and declaration, but not the survey.
  server.fail('SaveWithSH', { status: 500, times: 1 })
  // Status 500 doesn't tell the app whether the survey was stored, so the message speaks of
  // uncertainty and not of a failure.
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  await form.save.click()
  await expectText(page, '新增成功！')
  // For a new point, a single request stores the patrol and the declaration together. It isn't
  // repeated, since that could create the point twice.
  expect(saves(server)).toEqual([
    'XC_RECORD/SaveEntity_XZ',
    'LANDSLIP_HISTORY/SaveWithSH',
    'LANDSLIP_HISTORY/SaveWithSH',
  ])
  const declaration = find(server, 'DECLARE', 'DISASTERUNITNAME', '新滑坡')
  expect(declaration).toMatchObject({
    PROJECTGUID: 'p1',
    DISASTERLEVEL: 'D',
    THREATENASSETS: '7',
    LONGITUDE: '103.600000',
    LATITUDE: '31.100000',
  })
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declaration.GUID)).toMatchObject({ XCINFO: '裂缝加宽' })
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === declaration.GUID)).toMatchObject([
    { DISASTERUNITNAME: '新滑坡', THREATENPEOPLE: '7', UNIFIEDCODE: '510181019001' },
  ])
})

// A survey belongs to a hazard kind, so changing the kind opens another form. The input of the
// first kind must survive, in case the user chose the other one by mistake. The second variant
// first discards a draft, because that must not stop the app from keeping new input.
for (const isDraftDiscarded of [false, true])
  test(`the surveys of both hazard kinds are kept until the user leaves, when they switch the kind and back${
    isDraftDiscarded ? ', even after they discarded an older draft' : ''
  }`, async ({ page, app }) => {
    await app.signIn('field')
    await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
    const form = formOn(page, ROUTE)
    const drafts = async () => (await keptValues(page, 'draft:')).join()
    await form.fill('XCINFO', '裂缝加宽')
    if (isDraftDiscarded) {
      await expect.poll(drafts).toContain('裂缝加宽')
      await page.reload()
      // Declining a draft takes two taps: "不恢复" and then the confirmation "删除".
      for (const name of ['不恢复', '删除']) await page.getByRole('button', { name, exact: true }).click()
    }
    await openSurvey(page)
    await villageOn(page).fill('新村')
    await expect.poll(drafts).toContain('新村')
    // Each entry has a kind and the village that its survey must show. The rockfall is empty at
    // first, and then gets "老村". The landslide still has "新村", and the rockfall shows "老村" when
    // the user returns to it.
    for (const [kind, village] of [
      ['崩塌', ''],
      ['滑坡', '新村'],
      ['崩塌', '老村'],
    ] as const) {
      await changeKind(page, kind)
      await openSurvey(page)
      await expect(villageOn(page)).toHaveValue(village)
      // An expected village means that this survey was filled in before, so there is nothing to
      // type. Only the first round gets past this line.
      if (village) continue
      await villageOn(page).fill('老村')
      await expect.poll(drafts).toContain('老村')
    }
    await page.getByRole('button', { name: '取消', exact: true }).click()
    await page.getByRole('button', { name: '离开', exact: true }).click()
    // Leaving deletes the drafts of both kinds, including the one whose survey is not visible.
    await expect.poll(drafts).toBe('')
  })

test('if the save of a new hazard point got no response, the user can continue later from the draft', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const add = () => app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  // Hides the imported function "answer" within this test. Here it only taps the button with this
  // name.
  const answer = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const info = () => formOn(page, ROUTE).row('XCINFO').locator('textarea')
  // Creates the situation of a save without an answer: the server has stored the point, but the
  // app doesn't know it. The user then types more and leaves. The name is part of the typed text,
  // so the drafts of the two points can be told apart.
  async function leaveUnconfirmed(name: string, code: string) {
    const form = await fillNewPoint(page, app, name, code)
    // The user chooses another kind by mistake, and has begun to fill in its survey when they notice it.
    await changeKind(page, '崩塌')
    await openSurvey(page)
    await villageOn(page).fill('老村')
    await changeKind(page, '滑坡')
    // route.fetch passes the request to the server and waits for its answer. The abort then hides
    // this answer from the app. With the abort alone, the server would have stored nothing.
    await page.route(/SaveEntity_XZ/, async (route) => (await route.fetch(), route.abort()), { times: 1 })
    await form.save.click()
    await expectText(page, /不确定是否成功/)
    await tab(page, '巡排查记录').click()
    await form.fill('XCINFO', `${name}，已立警示牌`)
    await page.goBack()
    await expect(form.form).toHaveCount(0)
  }
  await leaveUnconfirmed('甲滑坡', '510181019001')
  await add()
  await expectText(page, /“甲滑坡”.*没有收到服务器的答复/)
  // The user declines the first draft. The new form must be empty, and the draft must not be
  // offered again.
  await answer('不恢复')
  await answer('删除')
  await expect(info()).toHaveValue('')
  expect((await keptValues(page, 'draft:')).join()).not.toContain('甲滑坡')

  await leaveUnconfirmed('乙滑坡', '510181019002')
  await add()
  await answer('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  await page.goBack()
  await expect(info()).toHaveCount(0)
  // The first save has created a task for the new point. The same draft must therefore also be
  // offered when the user opens this task from the list, and not only when they add a point.
  const task = find(server, 'TASK_ASSIGNMENT', 'UNIFIEDCODE', '510181019002')
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const listed = { XCRECORDGUID, DECLAREGUID, ISYHDCHANGE, DISASTERUNITNAME: '乙滑坡', ZHLX: '滑坡' }
  await app.open(ROUTE, { type: 'edit', GUID: task.GUID, UNIFIEDCODE: task.UNIFIEDCODE, ...listed })
  await expectText(page, /“乙滑坡”.*没有收到服务器的答复/)
  await answer('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  // The text on the phone and the text on the server differ, but the user doesn't have to choose:
  // the version on the server is their own first save, and the draft continues it.
  await expect(page.getByRole('radio', { name: /手机上的|服务器上的/ })).toHaveCount(0)
  await openSurvey(page)
  await formOn(page, ROUTE).save.click()
  await savedIsSaid(page)
  expect(find(server, 'XC_RECORD', 'GUID', XCRECORDGUID)).toMatchObject({ XCINFO: '乙滑坡，已立警示牌' })
  // After the successful save no draft may remain. The last steps check that the next new point
  // starts empty and without a question.
  expect(await keptValues(page, 'draft:')).toEqual([])
  await add()
  await expect(info()).toHaveValue('')
  await expect(page.getByRole('button', { name: '恢复', exact: true })).toHaveCount(0)
})

// Before the retry, the app has to find out whether its first request was stored. It must not take
// the point of the colleague for its own just because code, name and position are equal, since the
// user's input would then replace that of the colleague or get lost.
test('if the first save of a new point got no response, a retry saves it, even if the new point of a colleague has the same code', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  // Unlike in the previous test, the request is aborted without being passed on, so the server has
  // stored nothing and the retry must create the point.
  await page.route(/SaveEntity_XZ/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  const save = await signInAs(server, 'xianji')
  // The same position that fillNewPoint types, as decimal degrees. Only the other values tell the
  // two points apart: 3 households instead of 7, and other findings.
  const place = { LONGITUDE: '103.600000', LATITUDE: '31.100000' }
  const point = {
    UNIFIEDCODE: '510181019001',
    DISASTERTYPE: '滑坡',
    DISASTERUNITNAME: '新滑坡',
    DISASTERNAME: '新滑坡',
  }
  await save('TBL_XC_RECORDApi/SaveEntity_XZ', {
    PROJECTGUID: 'p1',
    XCRecordDto: { XCPEOPLE: '唐敏', XCINFO: '新裂缝', ISYHDCHANGE: '2' },
    DeclareDto: { ...point, ...place, WXHS: '3' },
  })
  await form.save.click()
  await expectText(page, '新增成功！')
  const declared = server.store.rows('DECLARE').filter((row) => row.UNIFIEDCODE === point.UNIFIEDCODE)
  // The order is that of the saves: the colleague's declaration first, then that of the user. Each
  // patrol refers to its own declaration.
  expect(declared).toMatchObject([{ WXHS: '3' }, { WXHS: '7' }])
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[0]!.GUID).XCINFO).toBe('新裂缝')
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[1]!.GUID).XCINFO).toBe('裂缝加宽')
})

/**
 * Saves a new hazard point whose patrol reports "no change", and opens the task list that shows this point. Returns the
 * keys of the patrol and its declaration, and functions that edit and submit the patrol.
 */
async function newPoint(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const save = await signInAs(server, 'diaocha')
  // Copies the survey of an existing point to get complete values, and removes its key. The next
  // line replaces the code, the kind and the name, so that the server sees a point that it doesn't
  // know.
  const point = { ...server.store.rows('LANDSLIP')[0]!, GUID: undefined }
  const declaration = { ...point, UNIFIEDCODE: '510181019001', DISASTERTYPE: '滑坡', DISASTERUNITNAME: '新滑坡' }
  const { XC_RECORDGUID, DECLAREGUID } = await save('TBL_XC_RECORDApi/SaveEntity_XZ', {
    PROJECTGUID: 'p1',
    XCRecordDto: { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '新裂缝', ISYHDCHANGE: '1' },
    DeclareDto: { ...declaration, DISASTERNAME: '新滑坡', WXHS: '3', THREATENPEOPLE: '9', THREATENASSETS: '50' },
  })

  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  // Completes the survey that the server has created with the declaration, so that the form
  // accepts it. "declaration" contains an undefined GUID and the origin of the copied point. The
  // key of the survey and its link to the declaration must therefore come last, or the survey
  // would no longer belong to it.
  Object.assign(survey, { ...declaration, GUID: survey.GUID, SJLY: '2', SJLYID: DECLAREGUID })
  const openList = () => app.open('pages/application/Screen/Screen', { projectGUID: 'p1' })
  await openList()
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: '新滑坡' }).first()
  return {
    XC_RECORDGUID,
    DECLAREGUID,
    row,
    openList,
    edit: () => row.getByRole('button', { name: '编辑', exact: true }).click(),
    // Submits from the list, without opening the form. UPDATETYPE is "A" for a point that is
    // added. The caller passes "U" if the declaration has become a change in the meantime.
    async submit(UPDATETYPE = 'A') {
      await row.getByRole('button', { name: '提交', exact: true }).click()
      await page.getByRole('button', { name: '确定', exact: true }).click()
      await expectText(page, '提交成功！')
      expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).AUDITSTATUS).toBe('3')
      expect(find(server, 'AUDITINFO', 'BUSINESSID', DECLAREGUID).UPDATETYPE).toBe(UPDATETYPE)
    },
  }
}

// For a known point, "no change" means that there is no declaration. A new point needs one in any
// case, since it is the request to add the point. The answer in the patrol must not hide it or
// remove it.
test('the declaration of a new hazard point can be edited and submitted even if its patrol reports "no change"', async ({
  page,
  app,
  server,
}) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, submit } = await newPoint(page, app, server)
  await edit()
  const { form, ...patrol } = formOn(page, ROUTE)
  await expect(patrol.row('ISYHDCHANGE')).toContainText('无变化')
  // This tab exists only because the point is new. A known point with this answer would not have
  // it.
  await tab(page, '隐患点变更').click()
  const homes = form.getByRole('tabpanel', { name: '隐患点变更' }).locator('[data-field="WXHS"] input')
  await homes.fill('5')
  await openSurvey(page)
  await patrol.save.click()
  await savedIsSaid(page)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS).toBe('5')
  // The save leaves the answer at 1 and keeps the link to the declaration. An empty DECLAREGUID
  // would make the point impossible to submit.
  expect(find(server, 'XC_RECORD', 'GUID', XC_RECORDGUID)).toMatchObject({ ISYHDCHANGE: 1, DECLAREGUID })
  await submit()
})

test('a new hazard point whose patrol was edited offline can be submitted after the upload', async ({
  page,
  app,
  server,
}) => {
  const { row, openList, edit, submit } = await newPoint(page, app, server)
  await edit()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '新裂缝，已立警示牌')
  // The survey must be loaded before the network fails, because the save doesn't include a survey
  // that is still loading.
  await openSurvey(page)
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  await expect(row).toContainText('已巡查')

  await page.unroute(CALLS)
  await uploadAll(page, app)
  // The upload sends the record but submits nothing. The app tells the user so, and the submission
  // from the list shows that the upload has kept the link to the declaration.
  await expect(page.getByText(/还没有提交，请在“应用”页的“巡排查”中编辑这条任务/)).toBeVisible()
  await openList()
  await submit()
})

test('a new hazard point that the user wrote off by mistake can be submitted after the correction', async ({
  page,
  app,
  server,
}) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, submit } = await newPoint(page, app, server)
  const form = formOn(page, ROUTE)
  // Opens the patrol from the list, changes the answer, runs the steps of the caller and saves.
  // The check at the end applies to both corrections: whatever the answer is, a new point keeps
  // the same declaration.
  async function answerWith(change: string, more: () => Promise<unknown>) {
    await edit()
    await form.pick('ISYHDCHANGE', change)
    await more()
    await form.save.click()
    await savedIsSaid(page)
    expect(find(server, 'XC_RECORD', 'GUID', XC_RECORDGUID).DECLAREGUID).toBe(DECLAREGUID)
  }
  await answerWith('核销隐患点', async () => {
    await tab(page, '隐患点核销').click()
    await form.fill('HXSM', '已搬迁')
  })
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).STATETYPE).toBe('D')
  // The user taps the save button before the app knows whether the hazard point is new.
  const release = server.hold('GetEntityByUNIFIEDCODE')
  await answerWith('无变化', async () => {
    // This tap comes while the request is held. The app must not save on the assumption that the
    // point is known, because the answer "no change" would then remove the declaration.
    await form.save.click()
    release()
    await openSurvey(page)
  })
  // The write-off and its correction have turned the declaration into a change, so the approval
  // gets "U" and not the default "A".
  await submit('U')
})

test("if the user doesn't answer whether the hazard point has changed, the patrol is saved without a declaration", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...saved }
  // The record is put directly into the store, because the patrol form itself would supply an
  // answer. An empty ISYHDCHANGE means that the question is still open.
  server.store.rows('XC_RECORD').push(record)
  const declared = server.store.rows('DECLARE').length
  const edit = () =>
    app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  await edit()
  // The user only looks at the survey. Opening it must not count as input, or the save would
  // create a declaration.
  await openSurvey(page)
  await tab(page, '巡排查记录').click()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '无异常，已告知住户')
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ ...saved, XCINFO: '无异常，已告知住户' })
  const taskStatus = () => find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS
  // A save without an answer leaves the task open. Only the submission below marks it as done.
  expect(taskStatus()).toBe('待巡查')
  await edit()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常，已告知住户')
  await submitAll(page)
  await expect.poll(taskStatus).toBe('已巡查')
  // The count was taken before the patrol was opened, so neither the save nor the submission has
  // added a declaration.
  expect(server.store.rows('DECLARE')).toHaveLength(declared)
})

test('if the user declares a change but has not chosen the result of the patrol, the patrol is saved with the result "changed"', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  // The patrol was started on the to-do page. There the user doesn't have to answer whether the hazard point has
  // changed.
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '裂缝加宽', ISYHDCHANGE: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, DECLAREGUID: '', ...saved }
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // The user never answered the question. The app has derived the answer 2 from the declaration
  // that they filled in, and has linked the record to it.
  expect(record).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: find(server, 'DECLARE', 'WXHS', '12').GUID })
})

test('if the network fails while a new hazard point is saved, the user can restore its forms later and save them', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  await loseNetwork(page)
  await form.save.click()
  await tab(page, '申请表').click()
  // The user goes on typing after the failed save. 8 replaces the 7 of fillNewPoint, and the
  // second village replaces the first, so the test can tell whether the draft holds the later
  // input.
  await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="WXHS"] input').fill('8')
  await tab(page, '调查表').click()
  await villageOn(page).fill('二村')
  // Drafts are stored with a delay. The village was typed last, so its draft is the one to wait
  // for before the page is left.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')

  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await form.save.click()
  await expectText(page, '新增成功！')
  const { GUID } = find(server, 'DECLARE', 'WXHS', '8')
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', GUID)).toMatchObject({ VILLAGE: '二村' })
})

test('if the phone closes the app while a new hazard point is filled in, and the user restores it offline, its survey and its photos are complete', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  // "后缘" is part of the name of the photo. Its presence in a draft shows that the app would find
  // the photo again after a restart.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('后缘')

  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  // A reload without a network stands for the phone closing the app. Only what is stored on the
  // phone remains.
  await page.reload()
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await page.unroute(CALLS)
  // Tells the app that the network is back, so that it asks at once whether to go online. The save
  // of a new point needs this, because such a point can't be saved offline.
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await form.save.click()
  await expectText(page, '新增成功！')
  const survey = find(server, 'LANDSLIP_HISTORY', 'UNIFIEDCODE', '510181019001')
  expect(survey).toMatchObject({ VILLAGE: '一村' })
  // Exactly one photo, linked to the survey. The restart must not have attached it to another part
  // of the patrol or lost it.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([survey.GUID])
})

// Follows a patrol and an on-site check through one offline period. The patrol is saved twice with
// different answers, the check is corrected, and one answer gets lost during the upload.
// Everything must arrive once and in its last version.
test('the user can save patrols and on-site checks offline, and upload them later', async ({ page, app, server }) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  const check = server.store.rows('HC')[0]!
  const names = [server.store.find('TASK_ASSIGNMENT', 'GUID', task.GUID)!.DISASTERNAME, check.DISASTERUNITNAME]
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  for (const name of names) await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  // One text for each of the two downloads. Going offline earlier would leave one of them
  // incomplete.
  await expect(page.getByText('下载完成')).toHaveCount(2)
  await goOffline(page)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/没有网络时不能提交，已填写的内容会保留/)).toBeVisible()
  await form.save.click()
  // A patrol with a change is stored only in part, because its declaration needs the server. This
  // message tells the user what is left to do. A patrol without a change gets the shorter message
  // further down.
  await expectText(page, SAVED_IN_PART)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '灾害点范围').click()
  const map = page.locator('.webview iframe')
  await expect(map).toBeVisible()
  // Reads the data that the app has handed to the map in the frame. They must contain the point
  // and its position even without a network, so they come from the download.
  const { rowData } = await map.evaluate((frame: FrameWithBridge) => frame.bridge!.self.extras.preload)
  expect(rowData).toMatchObject({ UNIFIEDCODE: task.UNIFIEDCODE, LONGITUDE: expect.stringMatching(/^\d/) })
  await tab(page, '巡排查记录').click()
  // Corrects the answer of the first offline save. Only the corrected patrol may be uploaded: the
  // check at the end expects ISYHDCHANGE 1.
  await form.pick('ISYHDCHANGE', '无变化')
  await form.addPhoto()
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  expect(await localRows(page, 'select STATUS from tbl_task_assignment')).toEqual([{ STATUS: '已巡查' }])

  // A new hazard point can't be saved offline, because its patrol does not belong to a task.
  await app.open(ROUTE, { type: 'add', DISASTERTYPE: '滑坡' })
  await form.save.click()
  await expect(page.getByText('新增的隐患点需要联网才能保存。')).toHaveCount(2)
  // The local table still has the one record of the task. The attempt to add a new point has
  // stored nothing.
  expect(await localRows(page, 'select GUID from tbl_xc_record')).toHaveLength(1)

  const openCheck = () =>
    app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  await openCheck()
  await page.getByText('不通过', { exact: true }).click()
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  // Up to here the test was offline, so no patrol request may have reached the server.
  expect(saves(server)).toEqual([])

  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // The app must not submit the check again online, because that would conflict with the pending upload.
  await openCheck()
  await expect(page.getByText('这次核查已保存在手机上，还没有上传。')).toBeVisible()
  await expect(page.getByPlaceholder('请输入')).toHaveValue('位置不对')
  // The text now differs from the saved check. Uploading would send the older text, so the app
  // asks the user to save first. Typing the old text again makes the upload possible without
  // another save.
  await page.getByPlaceholder('请输入').fill('位置不对，差80米')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await expectText(page, '请先保存，再上传')
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  // The server stores the check, but the response is lost. The next upload detects that the check is already stored.
  await page.route(
    /AuditHcGL/,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await page.getByRole('button', { name: '上传', exact: true }).click()
  // The lost answer stops the first upload with a question. On the second attempt the app must
  // recognise that the server has the check already, and must not report a conflict.
  await page.getByRole('button', { name: '继续上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ XCINFO: '裂缝加宽', ISYHDCHANGE: 1 })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
  // HCZT "3" stands for a check that was not passed. A passed check has "2", as the test of the
  // online check shows.
  expect(check).toMatchObject({ HCYJ: '位置不对', HCZT: '3' })
})

/** Starts an offline patrol of a point that was not downloaded. */
async function patrolWithoutDownload(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/dataCollection')
  await expect(page.getByRole('listitem').first()).toBeVisible()
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  const task = taskOf(server)
  // The name in the query is all that the phone knows of this point. The test below finds "甲坡" in
  // the task that the save stores.
  await app.open(ROUTE, { ...task, DISASTERUNITNAME: '甲坡', type: 'xpc' })
  return { task, form: await fillRecord(page, '变更隐患点信息') }
}

test('offline, a patrol can be saved even if the survey of its hazard point was not downloaded', async ({
  page,
  app,
  server,
}) => {
  const { form } = await patrolWithoutDownload(page, app, server)
  await tab(page, '调查表').click()
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.getByText(/这个灾害点的调查表不在手机上/)).toBeVisible()
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  expect(await localRows(page, 'select XCINFO from tbl_xc_record')).toEqual([{ XCINFO: '裂缝加宽' }])
  // No survey could be opened, so none may be stored. An empty row would look like a survey
  // without values.
  expect(await localRows(page, 'select * from tbl_landslip_history')).toEqual([])
  // The task was not on the phone either. The save stores the task, because lists and uploads find a patrol by its
  // task.
  expect(await localRows(page, 'select DISASTERNAME, STATUS from tbl_task_assignment')).toEqual([
    { DISASTERNAME: '甲坡', STATUS: '待巡查' },
  ])
})

test('offline, if the survey of a patrol opens only after a retry, the save waits for the survey and includes its input', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await goOffline(page)
  // Changes the script of the database worker before it starts, so that reading a survey fails.
  // The page itself is unchanged and handles this like any failure of its database.
  await page.route(/db\.worker/, async (route) => {
    const response = await route.fetch()
    // This function runs in the worker, not in the test. Only its source text gets there, so it
    // can't use variables of the test. What it needs comes in through "scope".
    const refuseSurveys = (scope: { refuses?: boolean }) => {
      scope.refuses = true
      const refused = new Set<number>()
      // This listener is added before the script of the worker runs, so it sees each request
      // first. It notes the ids of the requests to refuse. The answer carries the same id, which
      // is how the two are matched.
      addEventListener('message', ({ data: { id, request } }) => {
        // The "s" flag lets the dot match line breaks, because a statement can have several lines.
        // The flag "refuses" is read at each request, so the test can end the failure while the
        // worker is running.
        if (scope.refuses && /^select.*landslip_history/s.test(request.statement?.sql)) refused.add(id)
      })
      const reply = postMessage.bind(self) as (answer: Row) => void
      // Replaces the function with which the worker sends its answers. An answer to a noted
      // request becomes a failure, and the others pass unchanged. The original function was kept
      // in the line above, since the new one would otherwise call itself.
      self.postMessage = (answer: Row) =>
        reply(refused.has(answer.id) ? { id: answer.id, result: { ok: false, error: '' } } : answer)
    }
    // The added function is called first, and the original script follows behind the semicolon.
    await route.fulfill({ response, body: `(${refuseSurveys})(self);${await response.text()}` })
  })
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '调查表').click()
  const retry = page.getByRole('button', { name: '本地数据读取失败，点击重试' })
  await expect(retry).toBeVisible()
  await form.save.click()
  // The save is refused while the survey can't be read. Saving without it could lose input that
  // the user believes to be part of the patrol.
  await expectText(page, '内容还没有加载完成，请稍候或点击重试')
  await page
    .workers()
    .at(-1)!
    .evaluate(() => Object.assign(self, { refuses: false }))
  await retry.click()
  await villageOn(page).fill('新村')
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The survey input is kept as a draft that is marked as saved. There is exactly one draft, so
  // the record and the declaration have left none behind.
  expect(await keptValues(page, 'draft:')).toEqual([expect.stringMatching(/新村.*"saved"/)])
})

// The declaration was saved online, so offline the phone has only the record and the survey. The
// correction is split accordingly: the upload sends the record, and the survey input waits on the
// phone until the user saves the patrol online.
test('a patrol that was saved online can be corrected offline, and the correction is uploaded later', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  const form = formOn(page, ROUTE)
  await form.fill('WXHS', '12')
  await form.save.click()
  await savedIsSaid(page)
  // After an online save, the app also updates the copy in the phone database, but only after the
  // message. Offline, the page needs this copy to show the patrol.
  await expect.poll(async () => (await localRows(page, 'select * from tbl_xc_record')).length).toBe(1)

  await goOffline(page)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(DECLARED_ONLINE)).toBeVisible()
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await tab(page, '巡排查记录').click()
  await form.fill('XCINFO', '又宽了')
  await form.save.click()
  await expectText(page, SAVED_IN_PART)

  await uploadAll(page, app)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(record.XCINFO).toBe('又宽了')
  // The survey input and its photo stay on the phone until the user saves the declaration again.
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = record
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, DECLAREGUID, ISYHDCHANGE })
  await tab(page, '调查表').click()
  await expect(form.row('TEAM').locator('input')).toHaveValue('9组')
  await form.save.click()
  await savedIsSaid(page)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.TEAM).toBe('9组')
  // The input belongs to the survey of the declaration. The record of the point itself must stay
  // as it is until the declaration is approved.
  expect(find(server, 'DCXM_LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE).TEAM).not.toBe('9组')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
})

test('offline, the app warns a user who edits a hazard point while a change of this point waits for approval', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await fillChange(page, '新村')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // Reads the status in the copy on the phone. "3" means that a change waits for approval, which
  // is the condition for the warning at the end.
  const listed = () => localRows(page, 'select AUDITSTATUS from tbl_hazardbasicinfo_history')
  await expect.poll(listed).toEqual([{ AUDITSTATUS: '3' }])
  // The save has changed the approval status in the local copy. The app must not treat this change as a pending edit.
  const point = find(server, 'HAZARDBASICINFO', 'UNIFIEDCODE', task.UNIFIEDCODE)
  point.DISASTERNAME = '新名滑坡'
  await app.open('pages/application/downLoad/downLoad')
  await tab(page, '在线数据').click()
  await page.getByPlaceholder('请输入灾情名称').fill(point.DISASTERNAME)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  await page.getByRole('listitem').filter({ hasText: point.DISASTERNAME }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  const question = page.getByRole('alertdialog')
  await expect(question).toContainText('是否覆盖')
  // The app asks because the point is already on the phone. It must not claim that there are
  // changes to upload, since the changed status came from the server.
  await expect(question).not.toContainText('还没有上传的修改')
  await question.getByRole('button', { name: '覆盖', exact: true }).click()
  await expect(page.getByText('下载完成')).toBeVisible()

  await goOffline(page)
  await app.open('pages/application/dataCollection/dataCollection')
  await page.getByRole('listitem').getByRole('button', { name: '编辑' }).click()
  await expect(page.getByText(/此灾害点存在审核数据，修改后可能无法上传/)).toBeVisible()
})

// Survey input of a patrol describes a proposed change, so the phone must keep it apart from the
// downloaded survey of the point. The test looks at the same input offline, after the upload,
// online and offline again, and in between opens the point itself.
test('survey input of an offline patrol is shown only in that patrol, and not in the record of the hazard point', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  const { DISASTERNAME } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await download(page, app, DISASTERNAME)
  const connect = (mode: '1' | '2') => page.evaluate((mode) => localStorage.setItem('app:isOnline', mode), mode)
  await connect('2')
  await stayOffline(page)
  const { row, form: patrol } = formOn(page, ROUTE)
  const team = row('TEAM').locator('input')
  const survey = patrol.getByRole('tabpanel', { name: '调查表' })
  const photo = survey.getByRole('button', { name: '后缘.png' })
  // Checks the text and the photo together, because they are stored in different places and could
  // get lost separately. The photo is visible only after its section is opened.
  async function expectCompleteSurvey() {
    await tab(page, '调查表').click()
    await expect(team).toHaveValue('9组')
    await survey.getByRole('button', { name: '多媒体', exact: true }).click()
    await expect(photo).toBeVisible()
  }

  // The user opens and saves the patrol twice, and fills in one field of the survey each time.
  for (const [field, text] of [
    ['TEAM', '9组'],
    ['VILLAGE', '新村'],
  ] as const) {
    await app.open(ROUTE, { ...task, type: 'xpc' })
    const form = await fillRecord(page, '变更隐患点信息')
    await tab(page, '调查表').click()
    // In the second round, the input of the first round must be there again. Otherwise the second
    // save would overwrite it with an older survey.
    if (field === 'VILLAGE') await expect(team).toHaveValue('9组')
    await form.fill(field, text)
    if (field === 'TEAM') await form.addPhoto('多媒体', survey)
    await form.save.click()
    await expectText(page, SAVED_IN_PART)
  }
  await app.open(POINT, { UNIFIEDCODE: task.UNIFIEDCODE, sjly: '3', loginStatus: 'off' })
  const { VILLAGE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  // The page of the point shows the village from the download, and not "新村", which was typed in
  // the patrol.
  await expect(formOn(page, POINT).row('VILLAGE').locator('input')).toHaveValue(VILLAGE)

  await connect('1')
  // The local copy of the point is unchanged, so the download doesn't ask whether to overwrite it.
  await download(page, app, DISASTERNAME)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  // The upload has sent only the record. The survey has not reached the server, so its input and
  // photo must still be on the phone.
  await expectCompleteSurvey()

  await connect('1')
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await expectCompleteSurvey()
  await expect(row('VILLAGE').locator('input')).toHaveValue('新村')
  // Viewing the patrol online must not remove the text and the photo from the phone.
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await expectCompleteSurvey()
})

/** Expects that the survey of the declaration has the village that was typed offline, and its photo only once. */
async function expectDeclared(server: StandIn, task: { GUID: string }) {
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.VILLAGE).toBe('新村')
  // The whole list is compared, so a photo that was uploaded twice, or linked to another record,
  // fails the check.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
}
/** Starts an offline patrol that found a change, and types a village into its survey. */
async function patrolOffline(page: Page, app: App, server: StandIn) {
  // The order matters: the download needs the network, so the requests are blocked after it, and
  // the page opens only when the mode is set. On return, the survey is open and its village is
  // typed but not saved.
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '调查表').click()
  await villageOn(page).fill('新村')
  // Only removes the block and waits until the app itself notices the network. That can take long,
  // hence the limit of a minute. Tests with this helper call test.slow() to have enough time.
  async function goOnline() {
    await page.unroute(CALLS)
    await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  }
  return { task, form, goOnline }
}

/** Finds the fields and the photo in the declaration of a change. */
function declarationOn(page: Page) {
  // Finds the declaration of a known point that has changed. The declarations of a write-off and
  // of a new point have other tab names, so this helper doesn't work for them.
  const { form, addPhoto } = formOn(page, ROUTE)
  const part = form.getByRole('tabpanel', { name: '隐患点变更' })
  const photo = part.getByRole('button', { name: '后缘.png' })
  return {
    photo,
    field: (name: string) => part.locator(`[data-field="${name}"] input`),
    // Waits until the photo is shown, so that a test that saves next doesn't save before the photo
    // belongs to the form.
    async photograph() {
      await addPhoto('', part)
      await expect(photo).toBeVisible()
    },
  }
}
/** Values that a colleague has corrected on the server after the download. */
const CORRECTED = { THREATENPEOPLE: '777', LONGITUDE: '103.700000', OCCURTIME: '2020-05-06 00:00:00' }
function correctSurvey(server: StandIn, UNIFIEDCODE: string) {
  // Changes each row of the point in these tables, because the app can read its values from more
  // than one of them. If one table kept the old values, the result of the test would depend on
  // which one is read.
  for (const table of ['LANDSLIP', 'LANDSLIP_HISTORY', 'HAZARDBASICINFO'])
    for (const row of server.store.rows(table)) if (row.UNIFIEDCODE === UNIFIEDCODE) Object.assign(row, CORRECTED)
}

// The declaration was started with the values of the download, and the server has newer ones by
// the time it is submitted. What the user typed must win, and what they didn't touch must come
// from the server. Otherwise the declaration would undo the corrections of the colleague.
test('if a declaration was started offline, it gets newer values from the server before the user submits it', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  const { field, photo, photograph } = declarationOn(page)
  await tab(page, '隐患点变更').click()
  const { DISASTERUNITNAME, THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(field('DISASTERUNITNAME')).toHaveValue(DISASTERUNITNAME)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  // This notice is for declarations that the server already has. Here the declaration is new, so
  // the phone isn't lacking anything.
  await expect(page.getByText(DECLARED_ONLINE)).toHaveCount(0)
  await field('WXHS').fill('12')
  await photograph()
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The declaration keeps its input when the user opens the patrol again.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await expect(photo).toBeVisible()

  correctSurvey(server, task.UNIFIEDCODE)
  await page.unroute(CALLS)
  await uploadAll(page, app)
  // The photo belongs to a declaration that doesn't exist on the server yet. It can't be linked,
  // and must stay on the phone during this upload.
  expect(server.store.rows('mediaBinding')).toEqual([])
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await openSurvey(page)
  await submitAll(page)
  await expectText(page, '提交成功！')
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'DECLARE', 'GUID', DECLAREGUID)
  // 12 was typed by the user. The other values were corrected on the server after the download,
  // and show that the submission has taken them over.
  expect(declared).toMatchObject({ WXHS: '12', ...CORRECTED, STATETYPE: 'U' })
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([DECLAREGUID])
  // After the upload of the photo, its entry on the phone is removed. A remaining one could be
  // uploaded again.
  expect(await localRows(page, 'select * from mediaTable')).toEqual([])
})

test('if a declaration was started offline without the data of its hazard point, it loads these data online', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolWithoutDownload(page, app, server)
  await tab(page, '隐患点变更').click()
  const { field, photo, photograph } = declarationOn(page)
  // Without a download, the phone has no values for this field, so it is empty. The test uses it
  // to see when the data of the point arrive.
  await expect(field('THREATENPEOPLE')).toHaveValue('')
  await field('WXHS').fill('12')
  await photograph()
  await page.unroute(CALLS)
  // The declaration and the survey both request the data of the hazard point, in any order, and both requests fail. The
  // user loads the survey again. The save repeats the request of the declaration.
  server.fail('TBL_LANDSLIPApi/GetFormJson', { status: 502, times: 2 })
  await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  await tab(page, '调查表').click()
  await page.getByText('加载失败，点击重试').click()
  await expect(villageOn(page)).toBeVisible()
  await tab(page, '隐患点变更').click()
  await expect(field('THREATENPEOPLE')).toHaveValue('')
  // The user can't see that the data of the declaration are missing. The save has to load them
  // first, since it would otherwise declare empty values for the point.
  await form.save.click()
  const { THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  await expect(photo).toBeVisible()
  await expect.poll(() => server.store.rows('DECLARE').some(({ WXHS }) => WXHS === '12')).toBe(true)
})

// A patrol that waits for its upload exists only on the phone. If the app saved it directly, there
// would be two versions. So even online, the page saves to the phone and leads the user to the
// upload, and the declaration can be filled in only afterwards.
test('if the user opens an offline patrol online before its upload, the app asks them to upload it and keeps the input', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The user changes the patrol once more, and doesn't save it.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await form.fill('XCINFO', '又宽了')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('又宽了')
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // The app must refuse the upload, because it would send the saved text without the newer draft.
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByRole('dialog').getByText(/请先在“应用”页的“巡排查”中打开并保存，再上传/)).toBeVisible()
  // The refusal must come before the first request. The saved patrol is ready for the upload, but
  // the draft is newer, and sending the older text would leave the user with two states.
  expect(saves(server)).toEqual([])

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await expect(page.getByText(/还没有上传/)).toBeVisible()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('又宽了')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  // The restored text is not saved yet, so the way to the upload is closed here as well.
  await expectText(page, '请先保存，再上传')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/请先上传这次巡查/)).toBeVisible()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  await form.save.click()
  // The app is online, and still this is the message of an offline save: the patrol stays on the
  // phone until it is uploaded.
  await expectText(page, SAVED_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  const records = server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)
  // One record with the later text. The text of the first offline save must not arrive as a patrol
  // of its own.
  expect(records.map(({ XCINFO }) => XCINFO)).toEqual(['又宽了'])
  // The patrol is uploaded, but not submitted. The user can't submit it from the list, because its declaration is
  // missing.
  await expect(page.getByRole('dialog').getByText(/还没有提交，请在“应用”页的“巡排查”中编辑这条任务/)).toBeVisible()
  const { DISASTERNAME, PROJECTGUID: projectGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID })
  const listed = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  // The main button offers editing and not submitting, because the patrol reports a change and its
  // declaration doesn't exist yet.
  await expect(listed.locator('button.main')).toHaveText('编辑')
  await listed.locator('button.main').click()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
})

test('unsaved survey input of an offline patrol can be restored and saved online after the phone closed the app', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  // The draft must contain the village and the path of the photo before the page is left. The
  // pattern allows both orders, since the drafts are joined in no fixed order.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*_doc|_doc.*新村/)
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '隐患点变更').click()
  // The number of households is required in the declaration, and the user had not typed it
  // offline. Without it the online save would stop at this field.
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  await form.save.click()
  await savedIsSaid(page)
  await expectDeclared(server, task)
})

// The input of an offline patrol is in several places: the record in the database, the survey in a
// draft and the photo in a table of its own. Deleting the patrol must clear them all, or the
// survey input would appear again in the next patrol of this task.
test('when the user deletes a patrol that is not uploaded, its survey input and photo are deleted from the phone too', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByText('调查表', { exact: true }).first().click()
  await page.getByText('巡排查', { exact: true }).last().click()
  await expect(page.getByText('待上传').first()).toBeVisible()
  await page.getByRole('button', { name: '删除', exact: true }).first().click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expectText(page, '删除成功！')
  await expect.poll(() => localRows(page, 'select * from mediaTable')).toEqual([])
  expect((await keptValues(page, 'draft:')).join()).not.toContain('新村')
})

test('offline, an on-site check shows a message if the survey to be checked is not on the phone', async ({
  page,
  app,
  server,
}) => {
  const check = server.store.rows('HC')[0]!
  await app.signIn('field')
  await download(page, app, check.DISASTERUNITNAME)
  await page.route(CALLS, (call) => call.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  const { GUID, UNIFIEDCODE, DISASTERTYPE: type, SJLY, SJLYID } = check
  const onlyOld = page.getByText('手机上只有该点原来的调查表，要核查的内容请联网查看。')
  // The second check is about the survey of a declaration. This survey is not on the phone.
  for (const [origin, sjly, isOther] of [
    [SJLY, SJLYID, false],
    ['2', 'declared', true],
  ]) {
    await app.open('pages/application/onCheck/examine/examine', {
      ...{ type, HCYJ: '', GUID, UNIFIEDCODE },
      ...{ origin, sjly },
    })
    // Wait until the survey shows the name of the point. The next check expects in the first round
    // that the message is absent, and before the page has loaded this would be true in any case.
    await expect(page.locator('[data-field="DISASTERUNITNAME"]').locator('input, textarea')).not.toHaveValue('')
    // The first check is about the survey that was downloaded, so no message may appear. The
    // second is about a declared survey, and the user must learn that they see only the old one.
    await expect(onlyOld).toBeVisible({ visible: isOther })
  }
})

// A photo is stored on the phone as soon as it is added, long before a save. If the user leaves
// without saving, nothing refers to it any more, so it has to be removed together with the input.
test('when the user leaves a patrol without saving it, its photo is deleted from the phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const open = () => app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await open()
  await page.route(CALLS, (call) => call.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await open()
  await formOn(page, ROUTE).addPhoto()
  // The table doesn't exist before the first photo is stored, and the query then fails. This
  // counts as an empty list, so that the check can keep waiting.
  const photos = () => localRows(page, 'select path from mediaTable').catch(() => [])
  await expect.poll(photos).toHaveLength(1)
  await page.goBack()
  await expectText(page, '填写的内容和照片还没有保存，确定要离开吗？')
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await expect.poll(photos).toEqual([])
})

// Normally the survey input of an offline patrol is kept as a draft, apart from the survey of the
// point. If drafts can't be stored, the app falls back to the survey table, so that the input
// isn't lost after the message has said that it is saved.
test('if the phone has no space for drafts, the survey input of a patrol is saved in the phone database', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  await refuseToKeep(page)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  const rows = await localRows(page, 'select VILLAGE from tbl_landslip_history')
  expect(rows).toEqual([{ VILLAGE: '新村' }])
})

// Unlike a survey, a declaration has no table to fall back to. The app must say clearly that it
// isn't saved, and leave the form open with the input.
test('if the phone has no space for drafts, a user who leaves a declaration is warned that it is not saved', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  await refuseToKeep(page)
  await tab(page, '隐患点变更').click()
  const { field } = declarationOn(page)
  await field('WXHS').fill('12')
  await form.save.click()
  await expectText(page, /申请表还没有保存/)
  await expect(field('WXHS')).toHaveValue('12')
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await expectText(page, /还没有保存，确定要离开吗/)
})

test('if the phone has no space for drafts, a user who left a patrol during its save reads that the input is lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await refuseToKeep(page)
  const form = await fillRecord(page)
  // The refusal is prepared together with the hold: the server gives this answer when "refuse" is
  // called. At that time the user has left, and the form is gone.
  const refuse = server.hold('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } } })
  await form.save.click()
  await expectText(page, '保存中...')
  // Changing the hash leads to another page without reloading the app, so the running save
  // continues. A reload would end it.
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  await expect(form.form).toHaveCount(0)
  refuse()
  await expectText(page, /任务已关闭。手机存储空间不足，已填写的内容无法保留/)
})

// Before a save, the app may have to find out whether an earlier declaration without an answer was
// stored. The user leaves during this search, so nothing has been sent, and no draft can be
// written either. The message is the only place where they learn of the loss.
test('if the phone has no space for drafts, a user who left a patrol before its save has found a draft reads that the input is lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  // The save of another declaration gets no response. Other declarations then ask the server whether it has created them.
  await app.open(ROUTE, { ...taskOf(server, '崩塌'), type: 'xpc' })
  const form = await fillChange(page, '一村')
  await page.route(/DECLAREApi\/SaveBySH/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  const openDeclaration = async () => {
    await app.open(ROUTE, query)
    await tab(page, '隐患点变更').click()
    await expect(form.row('WXHS').locator('input')).toHaveValue('3')
  }
  const unsaved = (await keptValues(page, 'draft:')).map((draft) => JSON.parse(draft) as Row)
  // The unanswered declaration is the draft with 12 households. The app gave it an id, and asks
  // the server about this id. The test can therefore use it to find and hold these requests.
  const { id } = unsaved.find(({ fields }) => fields.WXHS === '12')!
  await openDeclaration()
  // Opening another declaration starts the search for the unanswered one. A single request is
  // expected, which shows that the id is the right one to hold below.
  await expect.poll(() => server.calls(id)).toHaveLength(1)
  await page.waitForTimeout(500)
  await form.fill('JBXX', '甲')
  await expectDraft(page, '甲')

  const endSearch = server.hold(id)
  await openDeclaration()
  // From here on, no draft can be stored. The draft with "甲" was written before, so "乙" is input
  // that exists only in the open form.
  await refuseToKeep(page)
  await form.fill('JBXX', '乙')
  await form.save.click()
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  await expect(form.form).toHaveCount(0)
  endSearch()
  await expectText(page, /保存失败！手机存储空间不足，已填写的内容无法保留/)
})

test('the survey input of a patrol that was started offline is saved when the user submits the patrol online', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, goOnline } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.section('滑坡危害').click()
  await form.row('DISASTERLEVEL').last().click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  // The user stays in the same form while the app goes online. The form has to reload from the
  // server and put the survey input on top of the loaded values.
  await goOnline()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await submitAll(page)
  await expectText(page, '提交成功！')
  await expectDeclared(server, task)
  // The declaration loads the data of the hazard point again. The level in these data must not replace the level that
  // the user chose in the survey.
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID).DISASTERLEVEL).toBe('D')
})

// Each entry has the button with which the user ends the draft, whether the page is also opened
// offline, and the rest of the title. In each case the app knows of a draft that it can't show,
// because the survey didn't load. It must neither lose this draft nor save it against the will of
// the user.
for (const [end, isOffline, result] of [
  ['恢复', false, 'restores its draft, they can save the draft when the network is back'],
  ['不恢复', false, 'discards its draft, a later save does not contain this draft'],
  ['离开', false, 'leaves the form without saving, the draft of the survey is deleted'],
  ['不恢复', true, 'discards its draft offline, a later save does not contain this draft'],
] as const)
  test(`if a survey fails to load and the user ${result}`, async ({ page, app, server }) => {
    test.slow()
    await app.signIn('field')
    const { task, query } = await createDeclaredPatrol(server, 2)
    await download(page, app, task.DISASTERNAME)
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    const before = stored.VILLAGE
    await app.open(ROUTE, query)
    const form = formOn(page, ROUTE)
    await form.fill('XCINFO', '又宽了')
    await openSurvey(page)
    await villageOn(page).fill('新村')
    await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*后缘|后缘.*新村/)

    // In the online variants, the request of the survey is held, so that the form opens and the
    // survey fails afterwards. In the offline variant the page can't load anything, so there is
    // nothing to hold.
    const failSurveyRequest = isOffline ? () => {} : server.hold('GetDetailInfoByDc', { silent: true })
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    // The block comes first. When the held request ends, the app can't repeat it successfully and
    // asks whether to continue offline.
    const failAndContinue = async () => {
      await page.route(CALLS, (route) => route.abort())
      failSurveyRequest()
      if (isOffline) await page.reload()
      await press('离线继续')
    }
    // The order differs: offline, the network fails before the question about the draft, and
    // online after it. The same steps follow in both cases.
    if (isOffline) await failAndContinue()
    else await page.reload()
    await press(end === '不恢复' ? end : '恢复')
    if (end === '不恢复') await press('删除')
    await expect(form.row('XCINFO')).toBeAttached()
    if (!isOffline) await failAndContinue()
    await openSurvey(page)
    await page.unroute(CALLS)
    await page.evaluate(() => void dispatchEvent(new Event('online')))
    await press('恢复在线')
    if (end === '离开') {
      await press('取消')
      await press(end)
      // The end of this variant. The survey never loaded, but its draft must be deleted all the
      // same, because the user has decided to leave without saving.
      return expect.poll(() => keptValues(page, 'draft:')).toEqual([])
    }
    await form.save.click()
    await savedIsSaid(page)
    if (end === '恢复') return expectDeclared(server, task as { GUID: string })
    // The discarded village must not be in the survey, and the discarded photo must not be linked
    // to anything. The comparison uses the village from before the patrol was opened.
    expect(stored.VILLAGE).toBe(before)
    expect(server.store.rows('mediaBinding')).toEqual([])
  })

// Two layers of input are on the phone: "新村", which was saved and waits for the upload, and "9组",
// which was only typed. Leaving without saving removes the second layer and must not touch the
// first.
test('if a user discards their unsaved survey input, the input that they saved offline before is kept', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, goOnline } = await patrolOffline(page, app, server)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  // Leave the field first: while the user is typing, the app doesn't ask whether to go online.
  await form.row('TEAM').locator('input').blur()
  await goOnline()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  const drafts = async () => (await keptValues(page, 'draft:')).join()
  await expect.poll(drafts).not.toContain('9组')
  expect(await drafts()).toContain('新村')
})

test('an on-site check needs a result and a comment, and a double tap submits the check only once', async ({
  page,
  app,
  server,
}) => {
  const check = server.store.rows('HC')[0]!
  await app.signIn('field')
  await app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  const submit = page.getByRole('button', { name: '提交', exact: true })
  await submit.click()
  await expectText(page, '请选择核查结果！')
  // The user can't add photos to a check, because no page would show these photos.
  await expect(page.getByRole('button', { name: '添加文件' })).toHaveCount(0)
  await page.getByText('通过', { exact: true }).click()
  // Two spaces fill the field but are no comment. The app must treat them like an empty field.
  await page.getByPlaceholder('请输入').fill('  ')
  await submit.click()
  await expectText(page, '请输入核查意见！')
  await page.getByPlaceholder('请输入').fill(' 属实 ')
  // The answer reports success, but without a result. The app treats this as a failed submission
  // and lets the user try again.
  server.fail('AuditHcGL', { json: { Success: true, Result: null }, times: 1 })
  await submit.click()
  await expectText(page, '提交失败！')
  const release = server.hold('AuditHcGL')
  await submit.click()
  // "force" taps the button even if the app has disabled it, which an ordinary click would wait
  // for. The request is still held, so the second tap falls into the running submission.
  await submit.click({ force: true })
  release()
  await expectText(page, '提交成功！')
  // The two requests are the failed attempt and the one after it. The double tap has added none.
  // The comment is sent with its spaces, although a comment of spaces alone is refused.
  expect(server.calls('AuditHcGL').map(({ body }) => body)).toEqual(Array(2).fill({ ISTG: '1', OPTION: ' 属实 ' }))
  expect(check.HCZT).toBe('2')
})

// The declaration is saved before the record, and the record fails. After a restart the app must
// still know the key of the stored declaration. Otherwise the second save would create another
// declaration and another survey.
test('a patrol is stored only once, even if the phone closes the app after a failed save', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  let form = await fillChange(page, '新村')

  /** Restarts the app and restores the draft. The app must ask only once, and not for each form of the patrol. */
  async function restart() {
    // Wait first: the app may lose input of the last two seconds before it is closed.
    await page.waitForTimeout(2500)
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    form = formOn(page, ROUTE)
    await tab(page, '隐患点变更').click()
    await expect(form.row('WXHS').locator('input')).toHaveValue('12')
    await tab(page, '调查表').click()
    await expect(villageOn(page)).toHaveValue('新村')
    // Checked last, when the declaration and the survey have been opened too. Each has its own
    // draft, and a question for each of them would have appeared by now.
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
  }
  await restart()
  server.fail('XC_RECORDApi/SaveEntity', { status: 500, times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  await restart()
  await form.save.click()
  await savedIsSaid(page)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('DECLARE').filter((r) => r.WXHS === '12')
  // One declaration with 12 households, and the record refers to it. This shows that the save
  // after the restart has used the existing one.
  expect(declared).toMatchObject([{ GUID: DECLAREGUID, UNIFIEDCODE: task.UNIFIEDCODE }])
  const surveys = server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  expect(surveys).toHaveLength(1)
  expect(surveys[0]!.VILLAGE).toBe('新村')

  // The app must not offer a draft any more, because all input is saved.
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'x', ISYHDCHANGE: 2 })
  await expect(tab(page, '隐患点变更')).toBeVisible()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
})

test('if the network fails during the save of a patrol, the patrol is saved on the phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page)
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  const rows = await localRows(page, 'select TASKGUID, XCINFO from tbl_xc_record')
  expect(rows).toEqual([{ TASKGUID: task.GUID, XCINFO: '裂缝加宽' }])
})

test('if the network fails, a patrol that the user corrected to "no change" is saved on the phone and uploaded later', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...saved }
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  // Wait for the stored text. If the answer was chosen before the record has loaded, the network
  // would fail in the middle of loading, which is another case.
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常')
  await form.pick('ISYHDCHANGE', '无变化')
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  await page.unroute(CALLS)
  await uploadAll(page, app)
  // The value may come back from the upload as a number or as a text, so it is compared as a text.
  expect(String(record.ISYHDCHANGE)).toBe('1')
})

test('if the user continues offline during a save that still succeeds, the whole patrol is on the server', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  await tab(page, '巡排查记录').click()
  // The upload of the photo and the first request of the save are held separately. The test can
  // then let the upload lead the app into the offline mode, while the save still waits for its
  // answer.
  const endUpload = server.hold('UplodaFile')
  const endSave = server.hold('DECLAREApi/SaveBySH')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '巡排查记录' }))
  await form.save.click()
  await expect.poll(() => server.calls('DECLAREApi/SaveBySH')).toHaveLength(1)
  await continueOfflineAfter(page, server, endUpload)
  endSave()
  await savedIsSaid(page)
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)).toMatchObject({ VILLAGE: '一村' })
  // The photo was added before the switch to offline, and its upload was held. It must reach the
  // record on the server together with the rest.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([GUID])
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
})

// A form that was already sent must not change until the save ends, because the app would then
// clear the input as saved. After the switch to offline the user must be able to type, so the app
// has to remember what was typed after the request.
test('while a patrol is being saved, none of its forms accepts input, unless the user continues offline', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  await tab(page, '隐患点变更').click()
  const households = form.row('WXHS').locator('input')
  // Uses the keyboard, because fill would wait until the field accepts input. Here the test wants
  // to try typing into a locked field: the text then goes nowhere, and the value stays 12.
  const type = async (digit: string) => {
    await households.tap({ force: true })
    await page.keyboard.insertText(digit)
  }
  const endSave = server.hold('XC_RECORDApi/SaveEntity')
  await form.save.click()
  await expect.poll(() => server.calls('XC_RECORDApi/SaveEntity')).toHaveLength(1)
  // The declaration was sent before the record.
  await type('3')
  await expect(households).toHaveValue('12')

  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await type('4')
  // 4 is added to the 12. The request that is still running contains 12, so the end of the save
  // must not mark 124 as saved.
  await expect(households).toHaveValue('124')
  endSave()
  await savedIsSaid(page)
  // Leave the field: the app does not ask a user who is typing whether to go online.
  await households.blur()
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await page.getByRole('button', { name: '恢复在线', exact: true }).click()
  await form.save.click()
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  // The next save sends the later value to the same declaration.
  await expect.poll(() => String(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS)).toBe('124')
})

// The record has been sent when the user adds a photo to it. The photo is therefore not part of
// the running save, and its copy on the phone is still unfinished when this save ends. The app
// must keep it for the next upload, and link it to the record that the save has created.
test('if the user continues offline during the save of a patrol, a photo that they add to a part that was already sent is uploaded later', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  const endSave = server.hold('LANDSLIP_HISTORYApi/SaveWithSH')
  await form.save.click()
  // The record was sent before the survey.
  await expect.poll(() => server.calls('LANDSLIP_HISTORYApi/SaveWithSH')).toHaveLength(1)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await stayOffline(page)
  await tab(page, '巡排查记录').click()
  const panel = form.form.getByRole('tabpanel', { name: '巡排查记录' })
  // When the save ends, the phone is still copying the photo, and has not uploaded it.
  const endUpload = server.hold('UplodaFile')
  // Makes the copying take longer than the rest of the save, so that the two overlap reliably.
  await slowDownCopies(page, 2000)
  await form.addPhoto('多媒体', panel)
  await expect(panel.getByText('后缘.png')).toBeVisible()
  endSave()
  await savedIsSaid(page)
  // The table does not exist until the form has changed to the phone.
  await expect(async () => expect(await localRows(page, 'select * from mediaTable')).toHaveLength(1)).toPass()
  endUpload()
  await uploadAll(page, app)
  const { GUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([GUID])
})

test('if the user continues offline during the save of a patrol, and the phone closes the app, the patrol opens offline with the input', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await tab(page, '巡排查记录').click()
  await form.fill('XCINFO', '又宽了')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('又宽了')
  const endUpload = server.hold('UplodaFile')
  // This answer is never released. The phone closes the app while the save is open, so the app
  // can't learn whether the record arrived.
  server.hold('XC_RECORDApi/SaveEntity')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '巡排查记录' }))
  await form.save.click()
  await expect.poll(() => server.calls('XC_RECORDApi/SaveEntity')).not.toEqual([])
  await continueOfflineAfter(page, server, endUpload)
  // The switch to offline copies the patrol into the phone database. Closing the app before both
  // rows exist would test an unfinished copy.
  for (const table of ['tbl_xc_record', 'tbl_landslip_history'])
    await expect.poll(() => localRows(page, `select GUID from ${table}`)).toHaveLength(1)
  await page.route(CALLS, (route) => route.abort())
  await page.reload()
  await tap(page, '恢复')
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('又宽了')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
})

/**
 * Opens a patrol, types a village into its survey while the app is offline, and goes online. The app can't read the
 * survey again until the test calls the returned function.
 */
async function goOnlineWithoutSurvey(page: Page, app: App, server: StandIn, query: Row, village: string) {
  // Counts the attempts to read the survey. The test has to see a new attempt fail before it
  // continues, and the earlier successful one is already in the count.
  const reads = () => server.calls('GetDetailInfoByDc').length
  await app.open(ROUTE, query)
  await openSurvey(page)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await villageOn(page).fill(village)
  // Leave the field, because the app doesn't ask a user who is typing whether to go online.
  await villageOn(page).blur()
  const before = reads()
  // Without "times" this lasts until the returned function replaces it by an empty failure. The
  // survey that was loaded before is outdated after the offline period, so the app has to read it
  // again.
  server.fail('GetDetailInfoByDc', { status: 502 })
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await expect.poll(reads).toBeGreaterThan(before)
  return () => server.fail('GetDetailInfoByDc', {})
}

// The app can't combine the offline input with the survey of the server as long as it can't read
// that survey. It must not submit the patrol without this input. A save sends only the record and
// keeps the rest on the phone until the survey can be read.
test("if a survey that was filled in offline can't be read when the user is online again, its input is kept until a save sends it", async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
  const form = formOn(page, ROUTE)
  let respond = await goOnlineWithoutSurvey(page, app, server, query, '一村')
  await submitAll(page)
  await expectText(page, /保存后再提交/)
  await form.save.click()
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)
  // The message mentions only the record. The check shows that the survey on the server indeed has
  // no new village.
  expect(survey.VILLAGE).not.toBe('一村')

  respond()
  await app.open(ROUTE, query)
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await form.save.click()
  await savedIsSaid(page)
  expect(survey.VILLAGE).toBe('一村')

  // If the server responds again, the save itself reads the survey.
  respond = await goOnlineWithoutSurvey(page, app, server, query, '二村')
  // The server answers again, but the page hasn't noticed it. The submission must read the survey
  // itself, and then include the second village.
  respond()
  await submitAll(page)
  await expectText(page, '提交成功！')
  expect(survey.VILLAGE).toBe('二村')
})

test('if only the survey of a patrol is still on the phone after a save, and the user has typed on during this save, the next save sends both', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const respond = await goOnlineWithoutSurvey(page, app, server, query, '一村')
  await tab(page, '巡排查记录').click()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '又宽了')
  const saves = () => server.calls('XC_RECORDApi/SaveEntity').length
  // createDeclaredPatrol has already saved a record directly, so the test waits for more requests
  // than before and not for the first one.
  const before = saves()
  const endSave = server.hold('XC_RECORDApi/SaveEntity')
  await form.save.click()
  await expect.poll(saves).toBeGreaterThan(before)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  // The running request contains the shorter text. The app must notice the difference when the
  // save ends, and treat the record as unsaved again, in addition to the survey that is still on
  // the phone.
  await form.fill('XCINFO', '又宽了一些')
  await form.row('XCINFO').locator('textarea').blur()
  endSave()
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)

  respond()
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await form.save.click()
  await savedIsSaid(page)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID).VILLAGE).toBe('一村')
  expect(find(server, 'XC_RECORD', 'GUID', query.XCRECORDGUID).XCINFO).toBe('又宽了一些')
})

// The declaration is on the server, and the record and the survey have to be stored on the phone.
// The local record must contain the key of the declaration, or the upload would create a patrol
// without it.
test('if the network fails after the declaration of a patrol was saved, the other parts of the patrol are not lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  const requests = /\/(api|settings)/
  let isOffline = false
  await page.route(requests, async (route) => {
    if (isOffline) return route.abort()
    // The request that saves the declaration sets the flag, and is still passed on by the next
    // line. Only the requests after it fail.
    isOffline = /DECLAREApi\/SaveBySH/.test(route.request().url())
    return route.continue()
  })
  await form.save.click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await expect(page.getByText(/已保存在手机上/)).toBeVisible()

  await page.unroute(requests)
  await uploadAll(page, app)
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({ WXHS: '12' })
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: GUID, ISYHDCHANGE: 2, DECLAREGUID })
  await tab(page, '调查表').click()
  // The upload has sent the record only. The village is still a draft on the phone, and appears
  // when the user opens the patrol.
  await expect(villageOn(page)).toHaveValue('一村')
})

test('if the network fails after a patrol record was saved online, a message says that this record is on the server', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  let isOffline = false
  // The flag stays set once a request for the survey has come. In contrast to the previous test,
  // this request itself is aborted too, so the record is the last part that reaches the server.
  await page.route(/\/(api|settings)/, (route) =>
    (isOffline ||= /SaveWithSH/.test(route.request().url())) ? route.abort() : route.continue(),
  )
  await form.save.click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)
})

// The list can submit a patrol without opening its form, so it must know of input that was not
// sent. The test has two such cases: a survey whose save got no answer, and a survey that was
// corrected after a refused approval.
test("the user can't submit a patrol from the list while a part of the patrol is not saved", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task, query } = await createDeclaredPatrol(server, 2)
  const list = () => app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await app.open(ROUTE, query)
  await tab(page, '调查表').click()
  await villageOn(page).fill('一村')
  await page.route(/SaveWithSH/, (route) => route.abort(), { times: 1 })
  await page.getByRole('button', { name: '保存', exact: true }).click()
  await expectText(page, /不确定是否成功/)
  await list()
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: task.DISASTERNAME })
  await row.getByRole('button', { name: '提交' }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expectText(page, /没有保存到服务器/)
  // The refusal must come before the submission. Once the record is submitted, the user could no
  // longer add the missing survey.
  expect(server.calls('SubmitEntity')).toEqual([])

  await row.getByRole('button', { name: '编辑' }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('一村')
  // The server refuses to start the approval. The user then corrects the survey.
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await expectText(page, /没有审批人/)
  await villageOn(page).fill('二村')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')
  await list()
  // The patrol itself was submitted by the refused attempt, so only the approval is open. The list
  // leads the user back to the form, because the corrected village must be sent before the
  // approval starts.
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await submitAll(page)
  await expectText(page, '提交成功！')
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)).toMatchObject({ VILLAGE: '二村' })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).AUDITSTATUS).toBe('3')
})

/** The user opens a patrol with a declaration from the list of tasks, and fills in the village of its survey. */
async function editFromList(page: Page, app: App, server: StandIn, village: string) {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 2)
  await app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: task.DISASTERNAME })
  const edit = async () => {
    await row.getByRole('button', { name: '编辑' }).click()
    await openSurvey(page)
  }
  await edit()
  await villageOn(page).fill(village)
  return { task, row, edit, form: formOn(page, ROUTE) }
}
/**
 * Joins the drafts into one text. A string is searched for anywhere in it, and /^$/ means that no
 * draft is left.
 */
const expectDraft = (page: Page, text: string | RegExp) =>
  expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(text)

for (const [XCINFO, end] of [
  ['又宽了', 'the patrol is still saved'],
  ['', 'and a form is incomplete, the user reads that the save has failed, and the input is kept'],
] as const)
  test(`if the user leaves a patrol before its save has sent anything, ${end}`, async ({ page, app, server }) => {
    // The save first asks whether the hazard point is new, because this decides which values are
    // required. The request is held from the start, so the user leaves before the forms have been
    // checked.
    const answerWhetherNew = server.hold('GetEntityByUNIFIEDCODE')
    const { task, form } = await editFromList(page, app, server, '一村')
    await tab(page, '巡排查记录').click()
    await form.fill('XCINFO', XCINFO)
    await form.save.click()
    await leaveDuringSave(page)
    await expect(form.form).toHaveCount(0)
    answerWhetherNew()
    if (XCINFO) {
      await expect.poll(() => find(server, 'XC_RECORD', 'TASKGUID', task.GUID).XCINFO).toBe(XCINFO)
      await expectDraft(page, /^$/)
    } else {
      // The form is gone, so it can't show the field that is missing. The message therefore names
      // the patrol and says that the input is kept.
      await expectText(page, /的巡查”保存失败！已填写的内容会保留。/)
      await expectDraft(page, '一村')
    }
  })

const STILL_SAVING = '上次的保存还没有结束，请稍候...'
/** Opens a task from the list of tasks. */
async function openTask(page: Page, app: App, { PROJECTGUID, DISASTERNAME }: Row) {
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  // The button is called "巡查" before the first save and "编辑" afterwards. The pattern accepts both,
  // so a test can use the returned function again after a save.
  const open = () => row.getByRole('button', { name: /^(巡查|编辑)$/ }).click()
  await open()
  return open
}
/**
 * Returns the full row, which has the project and the name that openTask needs to find the task in
 * the list.
 */
const newTask = (server: StandIn): Row => find(server, 'TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)

// If the page opened at once, it would not find the record, since it is still on its way to the
// server. The user would get an empty form, and a second patrol could be created for the task. The
// page therefore waits for the running save.
test('if the user opens a new patrol again during its first save, the page waits, and changes what was saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = newTask(server)
  const open = await openTask(page, app, task)
  const form = await fillChange(page, '一村')
  const endSave = await leaveWhileSaving(page, server, form, 'XC_RECORDApi/SaveEntity')
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('裂缝加宽')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  const records = server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)
  expect(records).toHaveLength(1)
  // The task list did not show the declaration yet when the user opened the patrol again.
  const surveys = server.store.rows('LANDSLIP_HISTORY').filter(({ VILLAGE }) => /[一二]村/.test(VILLAGE))
  // One survey, linked to the declaration of the record, with the second village. A second
  // declaration would have brought a survey of its own.
  expect(surveys).toMatchObject([{ SJLYID: records[0]!.DECLAREGUID, VILLAGE: '二村' }])
  await expectDraft(page, /^$/)
})

test('if the user opens a patrol from the to-do list during its save, the form waits, and shows what was saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = newTask(server)
  await openTask(page, app, task)
  const form = await fillRecord(page)
  const endSave = await leaveWhileSaving(page, server, form, 'XC_RECORDApi/SaveEntity')
  // Goes to the to-do page within the running app. Opening the address anew could restart the app,
  // and the save that the page has to wait for would be gone.
  await page.evaluate(
    ([route, data]) => void (location.hash = `#/${route}?type=edit&data=${encodeURIComponent(data)}`),
    [TO_DO, JSON.stringify({ GUID: task.GUID })] as const,
  )
  await expectText(page, STILL_SAVING)
  endSave()
  await expect(formOn(page, TO_DO).row('XCINFO').locator('textarea')).toHaveValue('裂缝加宽')
})

test('if the user continues offline during the save of a patrol, they can correct the patrol as soon as the save has ended', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = newTask(server)
  await download(page, app, task.DISASTERNAME)
  const open = await openTask(page, app, task)
  const form = await fillChange(page, '一村')
  // The last argument runs between the start of the save and the moment when the user leaves. Here
  // it switches the app to offline, while the answer to the declaration is still held.
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH', () =>
    continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined)),
  )
  await stayOffline(page)
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  // This also waits for the form: it can be filled in only after the earlier save has ended and
  // the page has loaded what was saved.
  await form.fill('XCINFO', '又下了雨')
  await openSurvey(page)
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  await expectDraft(page, '二村')
  await uploadAll(page, app)
  expect(server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)).toMatchObject([
    { XCINFO: '又下了雨' },
  ])
})

/** Opens a patrol that was saved without a result, and fills in a declaration. */
async function declareChange(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const task = newTask(server)
  // "0" means that the question about a change was not answered. The declaration that the user
  // fills in next is what makes the patrol one with a change.
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '0', DECLAREGUID: '' }
  server.store.rows('XC_RECORD').push({ GUID: 'patrol', TASKGUID: task.GUID, ...saved })
  // The task list passes these values to the form. They are set in the row of the task, so that
  // the list opens the existing patrol and doesn't start a new one.
  Object.assign(task, { XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '0' })
  const open = await openTask(page, app, task)
  const form = formOn(page, ROUTE)
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await openSurvey(page)
  return { open, form }
}

test('if the user declares a change and opens the patrol again during this save, it has only one declaration', async ({
  page,
  app,
  server,
}) => {
  const { open, form } = await declareChange(page, app, server)
  await villageOn(page).fill('一村')
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  // When the user opened the patrol again, its record had no link to a declaration yet. Without
  // waiting for the save, the form would have created a second one.
  expect(server.store.rows('DECLARE').filter(({ WXHS }) => WXHS === '12')).toHaveLength(1)
})

// In each case the phone has survey input that the user can't see, because the survey doesn't
// load. Leaving the form discards what they typed now, but not what they never got to see. The
// flags say whether a save was refused before, and whether the user has tapped "恢复" for the
// visible part.
for (const [when, isAfterSave, isAsked] of [
  ['before the phone closed the app', false, false],
  ['before the phone closed the app, even if the user has just tapped "恢复"', false, true],
  ['after an earlier save was refused', true, false],
] as const)
  test(`if the user leaves a patrol whose survey has not loaded, the survey keeps the input that was stored ${when}`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const { task } = await createDeclaredPatrol(server, 2)
    const open = await openTask(page, app, task)
    const form = formOn(page, ROUTE)
    if (isAsked) await form.fill('XCUNITNAME', '巡查队')
    await openSurvey(page)
    await villageOn(page).fill('一村')
    await expectDraft(page, isAsked ? /巡查队.*一村|一村.*巡查队/ : '一村')
    // The refusal matters only in the variant with a save. The other two send no survey, so
    // nothing waits for it.
    const refuse = server.hold('LANDSLIP_HISTORYApi/SaveWithSH', { json: { Success: false } })
    if (isAfterSave) {
      await form.save.click()
      await expect.poll(() => server.calls('LANDSLIP_HISTORYApi/SaveWithSH')).toHaveLength(1)
      await leaveDuringSave(page)
      await expect(form.form).toHaveCount(0)
    }
    const surveyRequest = /GetDetailInfoByDc/
    await page.route(surveyRequest, (route) => route.fulfill({ status: 502 }))
    // After a save the user opens the patrol from the list again. In the other variants the reload
    // stands for the phone closing the app.
    await (isAfterSave ? open() : page.reload())
    refuse()
    if (isAsked) await tap(page, '恢复')
    await tab(page, '巡排查记录').click()
    await form.fill('NOTE', '备注')
    // This hides the tab of the survey, whose input the user still has not seen.
    if (isAsked) await form.pick('ISYHDCHANGE', '无变化')
    await expect(page.getByRole('dialog')).toHaveCount(0)
    await tap(page, '取消')
    await tap(page, '离开')
    await expect(form.form).toHaveCount(0)
    await page.unroute(surveyRequest)
    await open()
    await tap(page, '恢复')
    await openSurvey(page)
    await expect(villageOn(page)).toHaveValue('一村')
    // The note was typed in the session that the user left on purpose, so it is gone. The village
    // was stored before, and is still offered.
    await expect(form.row('NOTE').locator('textarea')).toHaveValue('')
  })

// The drafts of both kinds are restored together, but only the survey of the chosen kind is
// visible. When the user then leaves without saving, the hidden one must be deleted too. Otherwise
// it would appear in the next new point.
test('the survey of a kind that the user has corrected does not come back in the next new point after 恢复 and 离开', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await expectDraft(page, '一村')
  await tab(page, '申请表').click()
  const form = formOn(page, ROUTE)
  await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="DISASTERTYPE"]').click()
  await page.getByRole('option', { name: '崩塌', exact: true }).click()
  await openSurvey(page)
  await villageOn(page).fill('二村')
  // Wait until both villages are stored. The test would be pointless if the survey of the first
  // kind had never become a draft.
  await expectDraft(page, /一村.*二村|二村.*一村/)
  await page.reload()
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('二村')
  await tap(page, '取消')
  await tap(page, '离开')
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
})

// The server has already created the point, and only its survey is missing. The draft must
// remember this. If the app took it for input of a point without a declaration, the next save
// would create the same point again.
test('if the survey of a new point was refused and does not load later, its input still belongs to this point after 离开', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  server.fail('SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
  await form.save.click()
  await expectText(page, /服务器忙/)
  const surveyRequest = /GetDetailInfoByDc/
  await page.route(surveyRequest, (route) => route.fulfill({ status: 502 }))
  await page.reload()
  await tap(page, '恢复')
  await tab(page, '巡排查记录').click()
  await form.fill('NOTE', '备注')
  await tap(page, '取消')
  await tap(page, '离开')
  await expect(form.form).toHaveCount(0)
  await page.unroute(surveyRequest)
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await form.save.click()
  await expectText(page, '新增成功！')
  const declarations = server.store.rows('DECLARE').filter((row) => row.DISASTERUNITNAME === '新滑坡')
  // A single declaration has this name, and the survey is linked to it. The last save has
  // completed the existing point.
  expect(declarations).toHaveLength(1)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', declarations[0]!.GUID)).toMatchObject({ VILLAGE: '一村' })
})

// The server keeps a declaration to which no record refers. The user has given it up in one of two
// ways, by leaving the form or by declining the draft. The app must forget its key, so that a
// later save of the record doesn't link it after all.
for (const how of ['leaves the form', 'declines the draft'] as const)
  test(`if a declaration was saved without its patrol, and the user then ${how}, a later save declares nothing`, async ({
    page,
    app,
    server,
  }) => {
    const { open, form } = await declareChange(page, app, server)
    server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
    if (how === 'leaves the form') {
      await form.save.click()
      await expectText(page, /服务器忙/)
      await tap(page, '取消')
      await tap(page, '离开')
      await open()
    } else {
      // In this variant the user has left before the refusal arrives, so the input becomes a
      // draft, and the app asks about it when the patrol is opened again.
      const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
      endSave()
      await expectText(page, /服务器忙/)
      await open()
      await tap(page, '不恢复')
      await tap(page, '删除')
    }
    await form.fill('NOTE', '只加备注')
    await form.save.click()
    await expect(form.form).toHaveCount(0)
    // The note is saved, and the record still has no declaration.
    expect(find(server, 'XC_RECORD', 'GUID', 'patrol')).toMatchObject({ NOTE: '只加备注', DECLAREGUID: '' })
  })

// Here the record was saved and refers to the declaration, and only the survey was refused.
// Discarding the survey input must not remove this link. The opposite case is the test above, in
// which the record itself was refused.
test('if only the survey of a patrol was refused, and the user discards it, the patrol keeps its declaration, even if the task list is still old', async ({
  page,
  app,
  server,
}) => {
  const { open, form } = await declareChange(page, app, server)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  server.fail('HISTORYApi/SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
  await form.save.click()
  await expectText(page, /服务器忙/)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'GUID', 'patrol')
  // The list keeps its old data, in which the patrol has no declaration. The form must therefore
  // take the key from the record on the server, and not from the list.
  const showNewList = server.hold('TASK_ASSIGNMENTApi/GetPageListJson')
  await tap(page, '取消')
  await tap(page, '离开')
  await open()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常')
  await openSurvey(page)
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  showNewList()
  await form.fill('WXHS', '15')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  expect(find(server, 'XC_RECORD', 'GUID', 'patrol').DECLAREGUID).toBe(DECLAREGUID)
  // The new number is in the same declaration, so the save has neither created another one nor cut
  // the link.
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS).toBe('15')
})

// Each entry has the button, the request during which the user changes, and the requests that may
// have been sent by then. The rest of the save would run under the account of the second user, so
// it must stop when the first user signs out.
for (const [button, held, sent] of [
  ['保存', 'DECLAREApi/SaveBySH', ['DECLARE/SaveBySH']],
  ['提交', 'HISTORYApi/SaveWithSH', ['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity', 'LANDSLIP_HISTORY/SaveWithSH']],
] as const)
  test(`if another user signs in after a tap on "${button}" in a patrol, the rest is not sent, and their own draft stays`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const task = newTask(server)
    const open = await openTask(page, app, task)
    const form = await fillChange(page, '一村')
    let endSave = () => {}
    const isOver = new Promise<void>((done) => (endSave = done))
    // The request reaches the server at once, and only its answer is delayed. The server has thus
    // stored this part before the user changes, and the app learns of it afterwards.
    await page.route(new RegExp(held), async (route) => {
      const response = await route.fetch()
      await isOver
      await route.fulfill({ response })
    })
    await (button === '提交' ? submitAll(page) : form.save.click())
    await expect.poll(() => server.calls(held)).toHaveLength(1)
    await leaveDuringSave(page)
    await expect(form.form).toHaveCount(0)
    // Moves within the running app. A reload would end the open save, and the test would no longer
    // show that the app stops it.
    const go = (address: string) => page.evaluate((address) => void (location.hash = `#/${address}`), address)
    await go('pages/index')
    await page.locator('.menu-bar button').last().click()
    await tap(page, '退出登录')
    await tap(page, '确定')
    await signInAgain(page, 'xianji')
    await go(`pages/application/Screen/Screen?projectGUID=${task.PROJECTGUID}`)
    await open()
    await form.fill('XCINFO', '乙的记录')
    await expectDraft(page, '乙的记录')
    endSave()
    // The test expects that nothing happens, and there is no event to wait for. Two seconds give
    // the app time to send the next part, if it were going to.
    await page.waitForTimeout(2000)
    expect(saves(server)).toEqual(sent)
    // Both users have opened the same task. The end of the first save must not clear the draft of
    // the second user as if it had been saved.
    await expectDraft(page, '乙的记录')
  })

test('if the user discards the drafts of a patrol, those of the forms that do not open are deleted too', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await fillChange(page, '新村')
  await expectDraft(page, '新村')
  await page.reload()
  await page.getByRole('button', { name: '不恢复', exact: true }).click()
  await page.getByRole('button', { name: '删除', exact: true }).click()
  // After the reload, only the record opens. The declaration and the survey have drafts as well,
  // but their tabs were not opened again, so the app must delete these drafts without their forms.
  await expectDraft(page, /^$/)
})
