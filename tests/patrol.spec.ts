/* Patrols: what one save stores, in which order, and what a failure leaves to be done. */
import type { Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import type { BridgeFrame, Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import { formOn, giveCode, keptValues, leaveDuringSave, localRows, refuseToKeep, savedIsSaid } from './forms'

const ROUTE = 'pages/application/Screen/tabForm/tabForm'
const POINT = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
const TO_DO = 'pages/user/Screening/Screening'
/** What it declares of the point needs the network. */
const KEPT_IN_PART = '已保存在手机上，有网络后请上传！上传后请在“巡排查”中编辑这条任务，补全后提交。'
/** Said of a declaration where the phone shows what it has of the point. */
const IS_ON_SERVER = /之前保存的申请表在服务器上/
const CALLS = /\/(api|settings)/
const SAVES = /SaveBySH|SaveEntity|SaveWithSH|SubmitEntity|CommitSH|SaveEntity_XZ/

/** A task as the list of tasks opens it. */
function taskOf(server: StandIn, kind = '滑坡') {
  const task = server.store.rows('TASK_ASSIGNMENT').find((t) => t.DISASTERTYPE === kind && t.STATUS === '待巡查')!
  return { GUID: task.GUID as string, UNIFIEDCODE: task.UNIFIEDCODE as string, ZHLX: kind }
}
const find = (server: StandIn, table: string, key: string, value: unknown) => server.store.find(table, key, value)!
/** What was saved, in its order. */
const saves = (server: StandIn) =>
  server.calls('/api/TBL_').flatMap(({ path }) => (SAVES.test(path) ? [path.replace(/^.*TBL_|Api/g, '')] : []))

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })
const said = (page: Page, text: string | RegExp) => expect(page.getByText(text, { exact: true })).toBeVisible()
async function fillRecord(page: Page, found?: string) {
  const form = formOn(page, ROUTE)
  await form.pick('XCLEVEL', '市级')
  await form.fill('XCINFO', '裂缝加宽')
  if (found) await form.pick('ISYHDCHANGE', found)
  return form
}
/** Out of the survey, which lies behind a tab. */
const villageOn = (page: Page) =>
  formOn(page, ROUTE)
    .form.getByRole('tabpanel', { name: '调查表' })
    .locator('[data-field="VILLAGE"]')
    .locator('input, textarea')
/** A save waits for no form. */
async function surveyIsThere(page: Page) {
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toBeVisible()
}
/** The patrol has found a change: its record, its declaration and its survey. */
async function fillChange(page: Page, village: string) {
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await villageOn(page).fill(village)
  return form
}
const submitAll = async (page: Page) => {
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
}

async function download(page: Page, app: App, name: string) {
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  await expect(page.getByText('下载完成')).toBeVisible()
}

/** Whichever call tells first that the network is gone, he goes on without one. */
async function networkGoes(page: Page) {
  const goesOn = page.getByRole('button', { name: '离线继续', exact: true })
  await page.addLocatorHandler(goesOn, () => goesOn.click())
  await page.route(CALLS, (route) => route.abort())
}
/** Without a network from the next page on. */
async function goOnTheHill(page: Page) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  // The app sees that the server could be reached, and asks.
  const stays = page.getByRole('button', { name: '继续离线', exact: true })
  await page.addLocatorHandler(stays, () => stays.click())
}
/** The network is back, and all that waits goes up without a question. */
async function uploadAtHome(page: Page, app: App) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await said(page, '全部上传完成。')
}

test('a patrol without a change is one record, and its task is done', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = formOn(page, ROUTE)
  await expect(form.row('XCLEVEL')).toBeVisible()
  await form.save.click()
  await said(page, '请选择巡查级别！')
  await fillRecord(page)
  await form.save.dblclick()
  await savedIsSaid(page)
  expect(saves(server)).toEqual(['XC_RECORD/SaveEntity'])
  // Without a photo there is nothing to upload, and nobody is told so.
  expect(server.calls('BusinessFileinfoRelate')).toEqual([])
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({
    XCLEVEL: 'B',
    XCINFO: '裂缝加宽',
    XCPEOPLE: '陈志强',
    ISYHDCHANGE: 1,
    DECLAREGUID: '',
  })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
})

test('a change: declaration, record and survey in one go; a failure repeats only what is missing', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await submitAll(page)
  // The way leads to what is missing.
  await said(page, '请输入威胁户数！')
  await expect(tab(page, '隐患点变更')).toHaveAttribute('aria-selected', 'true')
  await form.fill('WXHS', '12')
  await form.row('DISASTERUNITNAME').first().locator('input').fill('老鹰岩滑坡')
  await tab(page, '调查表').click()
  // The survey is about the same point.
  await expect(form.row('DISASTERUNITNAME').last().locator('input, textarea')).toHaveValue('老鹰岩滑坡')

  server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } }, times: 1 })
  await submitAll(page)
  await said(page, '任务已关闭')
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await said(page, '没有审批人')
  await submitAll(page)
  await said(page, '提交成功！')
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
  expect(declaration).toMatchObject({
    WXHS: '12',
    STATETYPE: 'U',
    DISASTERNAME: '老鹰岩滑坡',
    AUDITSTATUS: '3',
    ISTASKASSIGNMENT: '1',
    orzLongitude: { degree: expect.any(Number) },
  })
  expect(declaration).not.toHaveProperty('place')
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === record.DECLAREGUID)).toMatchObject([
    { DISASTERUNITNAME: '老鹰岩滑坡', SJLY: '2' },
  ])
})

test('a position that no map can show is told before a patrol takes it along', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  const form = await fillChange(page, '一村')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await survey.locator('[data-field="LONGITUDE"] input').fill('1036.5')
  await form.save.tap()
  await expect(page.getByText(/“1036.5”不是经度/)).toBeVisible()
  // The next tap, not the second half of this one.
  await page.waitForTimeout(600)
  expect(saves(server)).toEqual([])
  await form.save.tap()
  await savedIsSaid(page)
})

test('who leaves while a patrol is saved finds it whole', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server, '崩塌')
  /** In the surveys that the point itself has. */
  const villages = () =>
    ['AVALANCHE', 'DCXM_AVALANCHE'].map((table) => find(server, table, 'UNIFIEDCODE', task.UNIFIEDCODE).VILLAGE)
  const before = villages()
  const { DISASTERNAME, PROJECTGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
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
  const arrive = server.hold('SaveBySH')
  await form.save.click()
  await expect(page.getByText('保存中...')).toBeVisible()
  await leaveDuringSave(page)
  arrive()
  await expect.poll(() => saves(server).length).toBe(3)
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('AVALANCHE_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  expect(declared).toMatchObject([{ VILLAGE: '新村' }])
  expect(villages(), 'the point itself waits for the approval').toEqual(before)

  // The list was read before, and takes the task for a new one.
  await row.getByRole('button', { name: '巡查' }).click()
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await form.save.click()
  await savedIsSaid(page)
  expect(server.store.rows('DECLARE').filter((r) => r.WXHS === '12')).toMatchObject([{ GUID: DECLAREGUID }])
})

test('a write-off goes with its record, and comes back as it was filed', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '核销隐患点')
  await tab(page, '隐患点核销').click()
  await form.fill('DISASTERUNITNAME', '青龙嘴老滑坡')
  await form.row('orzLongitude').getByLabel('经度秒').fill('9')
  await form.row('place').click()
  // The wheels stand where the point lies.
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await form.fill('WXHS', '3')
  await form.pick('FHHXTJ', '已完成工程治理')
  await form.save.click()
  await savedIsSaid(page)
  expect(saves(server)).toEqual(['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity'])
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({
    FHHXTJ: 'A',
    STATETYPE: 'D',
    DISASTERLEVEL: /./,
    TOWNNAME: '玉堂街道',
  })

  const { DISASTERNAME: DISASTERUNITNAME } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  const filed = { XCRECORDGUID: GUID, DECLAREGUID, DISASTERUNITNAME, ISYHDCHANGE: 3 }
  await app.open(ROUTE, { ...task, type: 'edit', ...filed })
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

/** Saves of one person, each of which gives the key. */
async function saverOf({ origin }: StandIn, account: string) {
  const { userInfo } = await openSession(origin, account, demoPassword)
  return async (path: string, body: object = {}) => {
    const headers = { authorization: (userInfo as Row).token, 'content-type': 'application/json' }
    const reply = await fetch(`${origin}/api/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    return (await reply.json()).Result.resultdata
  }
}
/** A patrol with its declaration, saved and not handed in, as the list of tasks opens it again. */
async function declared(server: StandIn, answer: 2 | 3, [account, XCPEOPLE] = ['diaocha', '陈志强']) {
  const task = server.store.find('TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)!
  const save = await saverOf(server, account!)
  const point = { ...server.store.find('LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE), GUID: undefined }
  const declaration = { ...point, DISASTERTYPE: '滑坡', WXHS: '3', STATETYPE: answer === 3 ? 'D' : 'U' }
  const DECLAREGUID: string = await save('TBL_DECLAREApi/SaveBySH', declaration)
  const found = { XCLEVEL: 'B', XCPEOPLE, XCINFO: '已巡查' }
  const record = { TASKGUID: task.GUID, ISYHDCHANGE: answer, DECLAREGUID, ...found }
  const XCRECORDGUID: string = await save('TBL_XC_RECORDApi/SaveEntity', record)
  const { GUID, UNIFIEDCODE, DISASTERNAME: DISASTERUNITNAME } = task
  const query = { type: 'edit', GUID, UNIFIEDCODE, ZHLX: '滑坡', XCRECORDGUID, DECLAREGUID, DISASTERUNITNAME }
  return { task, query: { ...query, ISYHDCHANGE: answer } }
}

test('the gaps of an old survey hold up no patrol; a point that nobody has known needs a whole one', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await declared(server, 2)
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
  Object.assign(survey, { TOWN: '', TOWNNAME: '' })
  const form = formOn(page, ROUTE)
  await app.open(ROUTE, query)
  await surveyIsThere(page)
  await villageOn(page).fill('一村')
  await form.save.click()
  await savedIsSaid(page)
  expect(survey).toMatchObject({ VILLAGE: '一村', TOWNNAME: '' })

  const points = server.store.rows('HAZARDBASICINFO')
  const at = points.findIndex(({ UNIFIEDCODE }) => UNIFIEDCODE === query.UNIFIEDCODE)
  points.splice(at, 1)
  await app.open(ROUTE, query)
  await surveyIsThere(page)
  await villageOn(page).fill('二村')
  await form.save.click()
  await said(page, '请选择乡镇！')
  expect(survey.VILLAGE).toBe('一村')
})

for (const [late, call] of [
  ['the survey', 'GetDetailInfoByDc'],
  ['the record of the patrol', 'XC_RECORDApi/GetFormJson'],
] as const)
  test(`what is declared reaches the survey also when ${late} comes later, and leaves what was put back there`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const { query } = await declared(server, 2)
    const comes = server.hold(call)
    await app.open(ROUTE, query)
    await tab(page, '隐患点变更').click()
    const change = formOn(page, ROUTE)
    const { field } = declarationOn(page)
    await field('THREATENPEOPLE').fill('99')
    await field('THREATENASSETS').fill('88')
    await change.row('DISASTERLEVEL').first().click()
    await page.getByRole('option', { name: '中型', exact: true }).click()
    comes()

    await surveyIsThere(page)
    await change.section('滑坡危害').click()
    const survey = change.form.getByRole('tabpanel', { name: '调查表' })
    const row = (name: string) => survey.locator(`[data-field="${name}"]`)
    await expect(row('THREATENPEOPLE').locator('input')).toHaveValue('99')
    await expect(row('THREATENASSETS').locator('input')).toHaveValue('88')
    await expect(row('DISASTERLEVEL')).toContainText('中型')
    // Also when the phone closes the app.
    await row('DISASTERLEVEL').click()
    await page.getByRole('option', { name: '小型', exact: true }).click()
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('"DISASTERLEVEL":"D"')
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    await surveyIsThere(page)
    await change.save.click()
    await savedIsSaid(page)
    const told = { THREATENPEOPLE: '99', THREATENASSETS: '88' }
    expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID)).toMatchObject({ ...told, DISASTERLEVEL: 'C' })
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    expect(stored).toMatchObject({ ...told, DISASTERLEVEL: 'D' })
  })

test('a write-off that became a change is decided as what it is then', async ({ page, app, server }) => {
  await app.signIn('field')
  const { query } = await declared(server, 3)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(form.row('STATETYPE')).toContainText('变更')
  await submitAll(page)
  await said(page, '提交成功！')
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
})

test('an answer corrected in the to-do page needs a declaration of its own', async ({ page, app, server }) => {
  await app.signIn('field')
  const { task } = await declared(server, 3)
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await said(page, /保存成功！申请表还没有填写/)
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

test('what a colleague has declared meanwhile does not go with another answer', async ({ page, app, server }) => {
  await app.signIn('field')
  const { task } = await declared(server, 3)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const { ISYHDCHANGE, DECLAREGUID } = record
  Object.assign(record, { ISYHDCHANGE: 1, DECLAREGUID: '' })
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  await expect(form.row('ISYHDCHANGE')).toContainText('无变化')
  Object.assign(record, { ISYHDCHANGE, DECLAREGUID })
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await said(page, /保存成功！/)
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

const ask = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test('what a colleague has handed in can only be looked at, until it is refused', async ({ page, app, server }) => {
  await app.signIn('field')
  const { query } = await declared(server, 3)
  const record = find(server, 'XC_RECORD', 'GUID', query.XCRECORDGUID)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '没有变化')
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await surveyIsThere(page)
  const colleague = await saverOf(server, 'xianji')
  await colleague(`TBL_XC_RECORDApi/SubmitEntity?keyValue=${query.XCRECORDGUID}`)
  await colleague(`TBL_DECLAREApi/CommitSH?keyValue=${query.DECLAREGUID}`)
  await form.save.click()
  await expect(page.getByText(/申请表正在审批.*您填写的内容会保留/)).toBeVisible()
  await ask(page, '打开')
  await said(page, /申请表正在审批/)
  const found = form.row('XCINFO').locator('textarea')
  await expect(found).toHaveValue('已巡查')
  await expect(found).not.toBeEditable()
  await expect(form.save).toHaveCount(0)
  expect(record).toMatchObject({ XCINFO: '已巡查', ISYHDCHANGE: 3 })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).STATETYPE).toBe('D')

  const [item] = server.store.rows('AUDITINFO').filter(({ BUSINESSID }) => BUSINESSID === query.DECLAREGUID)
  const county = await saverOf(server, 'xianji')
  Object.assign(item!, { REPORTER: 'diaocha' })
  await county(`TBL_AUDITINFOApi/AuditComit?keyValue=${item!.GUID}`, { ISTG: '0', OPTION: '材料不足' })
  await app.open(ROUTE, query)
  await ask(page, '恢复')
  await expect(found).toHaveValue('没有变化')
  await surveyIsThere(page)
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ XCINFO: '没有变化', ISYHDCHANGE: 2 })
})

test('a task that a colleague has answered meanwhile keeps one record, and what was typed is offered on it', async ({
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
  // The declaration is in, and the record never arrives.
  await page.route(/XC_RECORDApi\/SaveEntity/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await said(page, /不确定是否成功/)
  const { query } = await declared(server, 2, ['xianji', '唐敏'])
  await form.save.click()
  await said(page, /^唐敏已经填写了这条任务/)
  await ask(page, '打开')
  await ask(page, '恢复')
  await page.getByRole('radio', { name: /裂缝加宽/ }).click()
  await ask(page, '恢复')
  await expect(form.row('XCPEOPLE').locator('input')).toHaveValue('唐敏')
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await form.save.click()
  await savedIsSaid(page)
  expect(server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)).toMatchObject([
    { GUID: query.XCRECORDGUID, DECLAREGUID: query.DECLAREGUID, XCPEOPLE: '唐敏', XCINFO: '裂缝加宽' },
  ])
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).WXHS).toBe('12')
})

test('a declaration goes to its approval by itself, also after the app was closed, or its person is asked', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task, query } = await declared(server, 2)
  await page.route(/CommitSH/, (route) => route.abort())
  await app.open(ROUTE, query)
  await expect(formOn(page, ROUTE).row('XCINFO')).toBeVisible()
  await surveyIsThere(page)
  await submitAll(page)
  await said(page, '提交成功！申请表会在有网络时自动送审。')
  expect(task.STATUS).toBe('已巡查')

  // Its next try may come at any moment.
  await page.goto('about:blank')
  await page.unroute(/CommitSH/)
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await app.open('pages/index')
  await said(page, /申请表没有送审成功！没有审批人/)
  await app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await page.getByRole('button', { name: '重新送审', exact: true }).click()
  await said(page, '提交成功！')
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
  expect(await keptValues(page, 'owed:')).toEqual([])
  expect(server.calls('SubmitEntity')).toHaveLength(1)
})

/** A point that nobody has known, on its three forms, ready to be saved. */
async function fillNewPoint(page: Page, app: App, name = '新滑坡', code = '510181019001') {
  await app.open('pages/application/dataCollection/hazardType/hazardType', { type: 'xpc', projectGUID: 'p1' })
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = await fillRecord(page)
  await tab(page, '申请表').click()
  await giveCode(page, code)
  await form.save.click()
  await said(page, '请输入隐患点名称！')
  const declared = form.form.getByRole('tabpanel', { name: '申请表' })
  const row = (field: string) => declared.locator(`[data-field="${field}"]`)
  await row('DISASTERUNITNAME').locator('input').fill(name)
  await row('DISASTERLEVEL').click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  for (const field of ['WXHS', 'THREATENPEOPLE', 'THREATENASSETS']) await row(field).locator('input').fill('7')
  const typed = { orzLongitude: [103, 36, 0], orzLatitude: [31, 6, 0] }
  for (const [field, parts] of Object.entries(typed))
    for (const [at, part] of parts.entries()) await row(field).locator('input').nth(at).fill(String(part))
  await form.save.click()
  // The survey has all that the declaration has told it; the rest is asked for.
  await expect(tab(page, '调查表')).toHaveAttribute('aria-selected', 'true')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.locator('[data-field="UNIFIEDCODE"]')).toContainText(code)
  await survey.locator('[data-field="TOWNNAME"]').getByRole('button').click()
  await page.getByRole('option').first().click()
  for (const [field, text] of [
    ['LONGITUDE', '103.6'],
    ['LATITUDE', '31'],
  ])
    await survey.locator(`[data-field="${field}"]`).locator('input').fill(text!)
  return form
}

test('a point that nobody has known: patrol and declaration in one call, then its survey', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  // What is no position would leave the point where the map begins.
  const minutes = form.row('orzLongitude').locator('input').nth(1)
  for (const typed of ['96', '36']) {
    await tab(page, '申请表').click()
    await minutes.fill(typed)
    if (typed === '36') continue
    await form.save.click()
    await said(page, '请输入经度！')
  }

  // Stored, but nobody hears of it.
  server.fail('SaveWithSH', { status: 500, times: 1 })
  await form.save.click()
  await said(page, /不确定是否成功/)
  await form.save.click()
  await said(page, '新增成功！')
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

test('input typed after a draft was discarded survives a change of the hazard kind', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  const form = formOn(page, ROUTE)
  const drafts = async () => (await keptValues(page, 'draft:')).join()
  await form.fill('XCINFO', '裂缝加宽')
  await expect.poll(drafts).toContain('裂缝加宽')
  await page.reload()
  for (const name of ['不恢复', '删除']) await page.getByRole('button', { name, exact: true }).click()

  await surveyIsThere(page)
  await villageOn(page).fill('新村')
  await expect.poll(drafts).toContain('新村')
  for (const [kind, village] of [
    ['崩塌', ''],
    ['滑坡', '新村'],
  ] as const) {
    await tab(page, '申请表').click()
    await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="DISASTERTYPE"]').click()
    await page.getByRole('option', { name: kind, exact: true }).click()
    await surveyIsThere(page)
    await expect(villageOn(page)).toHaveValue(village)
  }
})

test('a new point that arrived unheard is left without a question, and goes on as it was begun or as a task', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const add = () => app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  const answers = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const info = () => formOn(page, ROUTE).row('XCINFO').locator('textarea')
  async function leaveUnheard(name: string, code: string) {
    const form = await fillNewPoint(page, app, name, code)
    await page.route(/SaveEntity_XZ/, async (route) => (await route.fetch(), route.abort()), { times: 1 })
    await form.save.click()
    await said(page, /不确定是否成功/)
    await tab(page, '巡排查记录').click()
    await form.fill('XCINFO', `${name}，已立警示牌`)
    await page.goBack()
    await expect(form.form).toHaveCount(0)
  }
  await leaveUnheard('甲滑坡', '510181019001')
  await add()
  await said(page, /“甲滑坡”.*没有收到服务器的答复/)
  await answers('不恢复')
  await answers('删除')
  await expect(info()).toHaveValue('')
  expect((await keptValues(page, 'draft:')).join()).not.toContain('甲滑坡')

  await leaveUnheard('乙滑坡', '510181019002')
  await add()
  await answers('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  await page.goBack()
  await expect(info()).toHaveCount(0)
  const task = find(server, 'TASK_ASSIGNMENT', 'UNIFIEDCODE', '510181019002')
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const listed = { XCRECORDGUID, DECLAREGUID, ISYHDCHANGE, DISASTERUNITNAME: '乙滑坡', ZHLX: '滑坡' }
  await app.open(ROUTE, { type: 'edit', GUID: task.GUID, UNIFIEDCODE: task.UNIFIEDCODE, ...listed })
  await said(page, /“乙滑坡”.*没有收到服务器的答复/)
  await answers('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  await expect(page.getByRole('radio', { name: /手机上的|服务器上的/ })).toHaveCount(0)
  await surveyIsThere(page)
  await formOn(page, ROUTE).save.click()
  await savedIsSaid(page)
  expect(find(server, 'XC_RECORD', 'GUID', XCRECORDGUID)).toMatchObject({ XCINFO: '乙滑坡，已立警示牌' })
  await add()
  await expect(info()).toHaveValue('')
  await expect(page.getByRole('button', { name: '恢复', exact: true })).toHaveCount(0)
})

test("a new point that has not arrived is not taken for a colleague's of the same code, name and place", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await page.route(/SaveEntity_XZ/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await said(page, /不确定是否成功/)
  const save = await saverOf(server, 'xianji')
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
  await said(page, '新增成功！')
  const declared = server.store.rows('DECLARE').filter((row) => row.UNIFIEDCODE === point.UNIFIEDCODE)
  expect(declared).toMatchObject([{ WXHS: '3' }, { WXHS: '7' }])
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[0]!.GUID).XCINFO).toBe('新裂缝')
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[1]!.GUID).XCINFO).toBe('裂缝加宽')
})

/** The patrol of a point that nobody has known, which "has not changed", and its row in the list. */
async function newPoint(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const save = await saverOf(server, 'diaocha')
  const point = { ...server.store.rows('LANDSLIP')[0]!, GUID: undefined }
  const declaration = { ...point, UNIFIEDCODE: '510181019001', DISASTERTYPE: '滑坡', DISASTERUNITNAME: '新滑坡' }
  const { XC_RECORDGUID, DECLAREGUID } = await save('TBL_XC_RECORDApi/SaveEntity_XZ', {
    PROJECTGUID: 'p1',
    XCRecordDto: { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '新裂缝', ISYHDCHANGE: '1' },
    DeclareDto: { ...declaration, DISASTERNAME: '新滑坡', WXHS: '3', THREATENPEOPLE: '9', THREATENASSETS: '50' },
  })

  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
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
    async handIn(UPDATETYPE = 'A') {
      await row.getByRole('button', { name: '提交', exact: true }).click()
      await page.getByRole('button', { name: '确定', exact: true }).click()
      await said(page, '提交成功！')
      expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).AUDITSTATUS).toBe('3')
      expect(find(server, 'AUDITINFO', 'BUSINESSID', DECLAREGUID).UPDATETYPE).toBe(UPDATETYPE)
    },
  }
}

test('a new point that "has not changed" can be corrected, and goes to its approval', async ({ page, app, server }) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, handIn } = await newPoint(page, app, server)
  await edit()
  const { form, ...patrol } = formOn(page, ROUTE)
  await expect(patrol.row('ISYHDCHANGE')).toContainText('无变化')
  await tab(page, '隐患点变更').click()
  const homes = form.getByRole('tabpanel', { name: '隐患点变更' }).locator('[data-field="WXHS"] input')
  await homes.fill('5')
  await surveyIsThere(page)
  await patrol.save.click()
  await savedIsSaid(page)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS).toBe('5')
  expect(find(server, 'XC_RECORD', 'GUID', XC_RECORDGUID)).toMatchObject({ ISYHDCHANGE: 1, DECLAREGUID })
  await handIn()
})

test('a new point whose patrol went on on the phone is still to be handed in, and goes to its approval', async ({
  page,
  app,
  server,
}) => {
  const { row, openList, edit, handIn } = await newPoint(page, app, server)
  await edit()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '新裂缝，已立警示牌')
  await surveyIsThere(page)
  await networkGoes(page)
  await form.save.click()
  await said(page, '已保存在手机上，有网络后请上传！')
  await expect(row).toContainText('已巡查')

  await page.unroute(CALLS)
  await uploadAtHome(page, app)
  await expect(page.getByText(/还没有提交，请在“巡排查”中编辑这条任务/)).toBeVisible()
  await openList()
  await handIn()
})

test('a new point that was written off by mistake stays declared, and goes to its approval as a point', async ({
  page,
  app,
  server,
}) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, handIn } = await newPoint(page, app, server)
  const form = formOn(page, ROUTE)
  async function answerWith(found: string, more: () => Promise<unknown>) {
    await edit()
    await form.pick('ISYHDCHANGE', found)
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
  // Whether the point is new is answered late: he is quicker.
  const comes = server.hold('GetEntityByUNIFIEDCODE')
  await answerWith('无变化', async () => {
    await form.save.click()
    comes()
    await surveyIsThere(page)
  })
  await handIn('U')
})

test('who leaves the question about a change open, and fills in none, declares none', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  const said = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '0', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...said }
  server.store.rows('XC_RECORD').push(record)
  const declared = server.store.rows('DECLARE').length
  const edit = () =>
    app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  await edit()
  await surveyIsThere(page)
  await tab(page, '巡排查记录').click()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '无异常，已告知住户')
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ ...said, XCINFO: '无异常，已告知住户' })
  const isDone = () => find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS
  expect(isDone()).toBe('待巡查')
  await edit()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常，已告知住户')
  await submitAll(page)
  await expect.poll(isDone).toBe('已巡查')
  expect(server.store.rows('DECLARE')).toHaveLength(declared)
})

test('who fills in a change has answered that there is one', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  // Begun in the to-do page, where the question has no star.
  const said = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '裂缝加宽', ISYHDCHANGE: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, DECLAREGUID: '', ...said }
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await surveyIsThere(page)
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: find(server, 'DECLARE', 'WXHS', '12').GUID })
})

test('the network goes while a new point is saved: its forms stay in sight, and all of them go on later', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  await networkGoes(page)
  await form.save.click()
  await tab(page, '申请表').click()
  await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="WXHS"] input').fill('8')
  await tab(page, '调查表').click()
  await villageOn(page).fill('二村')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')

  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await form.save.click()
  await said(page, '新增成功！')
  const { GUID } = find(server, 'DECLARE', 'WXHS', '8')
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', GUID)).toMatchObject({ VILLAGE: '二村' })
})

test('without a network patrols and checks wait on the phone', async ({ page, app, server }) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  const check = server.store.rows('HC')[0]!
  const names = [server.store.find('TASK_ASSIGNMENT', 'GUID', task.GUID)!.DISASTERNAME, check.DISASTERUNITNAME]
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  for (const name of names) await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  await expect(page.getByText('下载完成')).toHaveCount(2)
  await goOnTheHill(page)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/没有网络时不能提交，已填写的内容会保留/)).toBeVisible()
  await form.save.click()
  await said(page, KEPT_IN_PART)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '灾害点范围').click()
  const map = page.locator('.webview iframe')
  await expect(map).toBeVisible()
  const { rowData } = await map.evaluate((frame: BridgeFrame) => frame.bridge!.self.extras.preload)
  expect(rowData).toMatchObject({ UNIFIEDCODE: task.UNIFIEDCODE, LONGITUDE: expect.stringMatching(/^\d/) })
  await tab(page, '巡排查记录').click()
  await form.pick('ISYHDCHANGE', '无变化')
  await form.addPhoto()
  await form.save.click()
  await said(page, '已保存在手机上，有网络后请上传！')
  expect(await localRows(page, 'select STATUS from tbl_task_assignment')).toEqual([{ STATUS: '已巡查' }])

  // A new point has no task that its patrol could wait for.
  await app.open(ROUTE, { type: 'add', DISASTERTYPE: '滑坡' })
  await form.save.click()
  await expect(page.getByText('新增的隐患点需要联网才能保存。')).toHaveCount(2)
  expect(await localRows(page, 'select GUID from tbl_xc_record')).toHaveLength(1)

  const openCheck = () =>
    app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  await openCheck()
  await page.getByText('不通过', { exact: true }).click()
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await said(page, '已保存在手机上，有网络后请上传！')
  expect(saves(server)).toEqual([])

  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // Filed anew, it would stand against the first.
  await openCheck()
  await expect(page.getByText('这次核查已保存在手机上，还没有上传。')).toBeVisible()
  await expect(page.getByPlaceholder('请输入')).toHaveValue('位置不对')
  await page.getByPlaceholder('请输入').fill('位置不对，差80米')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await said(page, '请先保存，再上传')
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  // Stored, but nobody hears of it: the next upload finds it.
  await page.route(
    /AuditHcGL/,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await page.getByRole('button', { name: '继续上传', exact: true }).click()
  await said(page, '全部上传完成。')
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ XCINFO: '裂缝加宽', ISYHDCHANGE: 1 })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
  expect(check).toMatchObject({ HCYJ: '位置不对', HCZT: '3' })
})

/** Nothing of the point has been downloaded. */
async function onUnknownHill(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/dataCollection')
  await expect(page.getByRole('listitem').first()).toBeVisible()
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, DISASTERUNITNAME: '甲坡', type: 'xpc' })
  return { task, form: await fillRecord(page, '变更隐患点信息') }
}

test("without a network a patrol is saved without the survey that isn't on the phone, and its tab says so", async ({
  page,
  app,
  server,
}) => {
  const { form } = await onUnknownHill(page, app, server)
  await tab(page, '调查表').click()
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.getByText(/这个灾害点的调查表不在手机上/)).toBeVisible()
  await form.save.click()
  await said(page, KEPT_IN_PART)
  expect(await localRows(page, 'select XCINFO from tbl_xc_record')).toEqual([{ XCINFO: '裂缝加宽' }])
  expect(await localRows(page, 'select * from tbl_landslip_history')).toEqual([])
  // Its task was not there either: by that the patrol is found on the phone, and named in the upload.
  expect(await localRows(page, 'select DISASTERNAME, STATUS from tbl_task_assignment')).toEqual([
    { DISASTERNAME: '甲坡', STATUS: '待巡查' },
  ])
})

test('a patrol with a change that was filed with a network can be corrected without one, and goes up', async ({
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
  await expect.poll(async () => (await localRows(page, 'select * from tbl_xc_record')).length).toBe(1)

  await goOnTheHill(page)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(IS_ON_SERVER)).toBeVisible()
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await tab(page, '巡排查记录').click()
  await form.fill('XCINFO', '又宽了')
  await form.save.click()
  await said(page, KEPT_IN_PART)

  await uploadAtHome(page, app)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(record.XCINFO).toBe('又宽了')
  // What it says of the survey waits for its declaration, with the photo.
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = record
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, DECLAREGUID, ISYHDCHANGE })
  await tab(page, '调查表').click()
  await expect(form.row('TEAM').locator('input')).toHaveValue('9组')
  await form.save.click()
  await savedIsSaid(page)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.TEAM).toBe('9组')
  expect(find(server, 'DCXM_LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE).TEAM).not.toBe('9组')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
})

test('whoever has handed in a change hears on the next hill day that the point is under approval', async ({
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
  await said(page, '提交成功！')
  const listed = () => localRows(page, 'select AUDITSTATUS from tbl_hazardbasicinfo_history')
  await expect.poll(listed).toEqual([{ AUDITSTATUS: '3' }])
  // Nobody has changed it here, whatever the approval says.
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
  await expect(question).not.toContainText('还没有上传的修改')
  await question.getByRole('button', { name: '覆盖', exact: true }).click()
  await expect(page.getByText('下载完成')).toBeVisible()

  await goOnTheHill(page)
  await app.open('pages/application/dataCollection/dataCollection')
  await page.getByRole('listitem').getByRole('button', { name: '编辑' }).click()
  await expect(page.getByText(/此灾害点存在审核数据，修改后可能无法上传/)).toBeVisible()
})

test('what a patrol says of the survey without a network is in sight there and nowhere else, and comes with its declaration', async ({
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
  const stays = page.getByRole('button', { name: '继续离线', exact: true })
  await page.addLocatorHandler(stays, () => stays.click())
  const { row, form: whole } = formOn(page, ROUTE)
  const team = row('TEAM').locator('input')
  const survey = whole.getByRole('tabpanel', { name: '调查表' })
  const photo = survey.getByRole('button', { name: '后缘.png' })
  async function isInSight() {
    await tab(page, '调查表').click()
    await expect(team).toHaveValue('9组')
    await survey.getByRole('button', { name: '多媒体', exact: true }).click()
    await expect(photo).toBeVisible()
  }

  // In two goes, as somebody who remembers something on the way back.
  for (const [field, text] of [
    ['TEAM', '9组'],
    ['VILLAGE', '新村'],
  ] as const) {
    await app.open(ROUTE, { ...task, type: 'xpc' })
    const form = await fillRecord(page, '变更隐患点信息')
    await tab(page, '调查表').click()
    if (field === 'VILLAGE') await expect(team).toHaveValue('9组')
    await form.fill(field, text)
    if (field === 'TEAM') await form.addPhoto('多媒体', survey)
    await form.save.click()
    await said(page, KEPT_IN_PART)
  }
  await app.open(POINT, { UNIFIEDCODE: task.UNIFIEDCODE, sjly: '3', loginStatus: 'off' })
  const { VILLAGE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(formOn(page, POINT).row('VILLAGE').locator('input')).toHaveValue(VILLAGE)

  await connect('1')
  // It is as it was: nothing asks whether to write over it.
  await download(page, app, DISASTERNAME)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await said(page, '全部上传完成。')
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await isInSight()

  await connect('1')
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await isInSight()
  await expect(row('VILLAGE').locator('input')).toHaveValue('新村')
  // Whoever has only looked at it goes on on the hill, and takes no photo again.
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await isInSight()
})

/** The word of the hill and its photo are in the survey of the declaration, once. */
async function isDeclared(server: StandIn, task: { GUID: string }) {
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.VILLAGE).toBe('新村')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
}
/** A change is filled in without a network, with a word in the survey. */
async function patrolOnHill(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '调查表').click()
  await villageOn(page).fill('新村')
  async function networkIsBack() {
    await page.unroute(CALLS)
    await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  }
  return { task, form, networkIsBack }
}

/** What is declared, and its photo. */
function declarationOn(page: Page) {
  const { form, addPhoto } = formOn(page, ROUTE)
  const part = form.getByRole('tabpanel', { name: '隐患点变更' })
  const photo = part.getByRole('button', { name: '后缘.png' })
  return {
    photo,
    field: (name: string) => part.locator(`[data-field="${name}"] input`),
    async photograph() {
      await addPhoto('', part)
      await expect(photo).toBeVisible()
    },
  }
}
/** A colleague has counted and measured anew, and knows the day, which the phone does not. */
const CORRECTED = { THREATENPEOPLE: '777', LONGITUDE: '103.700000', OCCURTIME: '2020-05-06 00:00:00' }
function correctSurvey(server: StandIn, UNIFIEDCODE: string) {
  for (const table of ['LANDSLIP', 'LANDSLIP_HISTORY', 'HAZARDBASICINFO'])
    for (const row of server.store.rows(table)) if (row.UNIFIEDCODE === UNIFIEDCODE) Object.assign(row, CORRECTED)
}

test('a change is filled in on the hill with what the phone has, and declared with what the server has by then', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOnHill(page, app, server)
  const { field, photo, photograph } = declarationOn(page)
  await tab(page, '隐患点变更').click()
  const { DISASTERUNITNAME, THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(field('DISASTERUNITNAME')).toHaveValue(DISASTERUNITNAME)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  await expect(page.getByText(IS_ON_SERVER)).toHaveCount(0)
  await field('WXHS').fill('12')
  await photograph()
  await form.save.click()
  await said(page, KEPT_IN_PART)
  // It stands there when he looks again.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await expect(photo).toBeVisible()

  correctSurvey(server, task.UNIFIEDCODE)
  await page.unroute(CALLS)
  await uploadAtHome(page, app)
  expect(server.store.rows('mediaBinding')).toEqual([])
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await surveyIsThere(page)
  await submitAll(page)
  await said(page, '提交成功！')
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'DECLARE', 'GUID', DECLAREGUID)
  expect(declared).toMatchObject({ WXHS: '12', ...CORRECTED, STATETYPE: 'U' })
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([DECLAREGUID])
  expect(await localRows(page, 'select * from mediaTable')).toEqual([])
})

test('a change of a point that is not on the phone gets what it lacks when the network is back', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await onUnknownHill(page, app, server)
  await tab(page, '隐患点变更').click()
  const { field, photo, photograph } = declarationOn(page)
  await expect(field('THREATENPEOPLE')).toHaveValue('')
  await field('WXHS').fill('12')
  await photograph()
  await page.unroute(CALLS)
  // The first look at the point gets no answer: the save looks again.
  server.fail('TBL_LANDSLIPApi/GetFormJson', { status: 502, times: 1 })
  const looked = page.waitForResponse(/LANDSLIPApi.GetFormJson/)
  await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  await looked
  await form.save.click()
  const { THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  await expect(photo).toBeVisible()
  await expect.poll(() => server.store.rows('DECLARE').some(({ WXHS }) => WXHS === '12')).toBe(true)
})

test('who forgot the upload is told so where he goes on, and goes on with all that he has said', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOnHill(page, app, server)
  await form.save.click()
  await said(page, KEPT_IN_PART)
  // A second visit is not saved.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await form.fill('XCINFO', '又宽了')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('又宽了')
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // It would go up with the old words.
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByRole('dialog').getByText(/请先在“巡排查”中打开并保存，再上传/)).toBeVisible()
  expect(saves(server)).toEqual([])

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await expect(page.getByText(/还没有上传/)).toBeVisible()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('又宽了')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await said(page, '请先保存，再上传')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/请先上传这次巡查/)).toBeVisible()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  await form.save.click()
  await said(page, KEPT_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await said(page, '全部上传完成。')
  const records = server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)
  expect(records.map(({ XCINFO }) => XCINFO)).toEqual(['又宽了'])
  // The county sees nothing of it yet, and the list cannot hand it in.
  await expect(page.getByRole('dialog').getByText(/还没有提交，请在“巡排查”中编辑这条任务/)).toBeVisible()
  const { DISASTERNAME, PROJECTGUID: projectGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID })
  const listed = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  await expect(listed.locator('button.main')).toHaveText('编辑')
  await listed.locator('button.main').click()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
})

test('the phone closes the app on the hill: the word that was typed and the photo beside it go on in the declaration', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOnHill(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*_doc|_doc.*新村/)
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  await form.save.click()
  await savedIsSaid(page)
  await isDeclared(server, task)
})

test('a patrol that is deleted before it went up takes along what it said of the survey', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOnHill(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.save.click()
  await said(page, KEPT_IN_PART)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByText('调查表', { exact: true }).first().click()
  await page.getByText('巡排查', { exact: true }).last().click()
  await expect(page.getByText('待上传').first()).toBeVisible()
  await page.getByRole('button', { name: '删除', exact: true }).first().click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await said(page, '删除成功！')
  await expect.poll(() => localRows(page, 'select * from mediaTable')).toEqual([])
  expect((await keptValues(page, 'draft:')).join()).not.toContain('新村')
})

test('a check without a network says when the phone has another survey than the one to be checked', async ({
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
  // The second one is what a patrol has declared.
  for (const [origin, sjly, isOther] of [
    [SJLY, SJLYID, false],
    ['2', 'declared', true],
  ]) {
    await app.open('pages/application/onCheck/examine/examine', {
      ...{ type, HCYJ: '', GUID, UNIFIEDCODE },
      ...{ origin, sjly },
    })
    await expect(page.locator('[data-field="DISASTERUNITNAME"]').locator('input, textarea')).not.toHaveValue('')
    await expect(onlyOld).toBeVisible({ visible: isOther })
  }
})

test('a patrol that is given up leaves no photo behind', async ({ page, app, server }) => {
  await app.signIn('field')
  const open = () => app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await open()
  await page.route(CALLS, (call) => call.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await open()
  await formOn(page, ROUTE).addPhoto()
  const photos = () => localRows(page, 'select path from mediaTable').catch(() => [])
  await expect.poll(photos).toHaveLength(1)
  await page.goBack()
  await said(page, '填写的内容和照片还没有保存，确定要离开吗？')
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await expect.poll(photos).toEqual([])
})

test('what a patrol says of the survey on a full phone waits with the point', async ({ page, app, server }) => {
  test.slow()
  const { form } = await patrolOnHill(page, app, server)
  await refuseToKeep(page)
  await form.save.click()
  await said(page, KEPT_IN_PART)
  const rows = await localRows(page, 'select VILLAGE from tbl_landslip_history')
  expect(rows).toEqual([{ VILLAGE: '新村' }])
})

test('a change that a full phone cannot keep is not left behind', async ({ page, app, server }) => {
  test.slow()
  const { form } = await patrolOnHill(page, app, server)
  await refuseToKeep(page)
  await tab(page, '隐患点变更').click()
  const { field } = declarationOn(page)
  await field('WXHS').fill('12')
  await form.save.click()
  await said(page, /申请表还没有保存/)
  await expect(field('WXHS')).toHaveValue('12')
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await said(page, /还没有保存，确定要离开吗/)
})

test('the network is back while a patrol is filled in on the phone: its survey goes to the approval with it', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, networkIsBack } = await patrolOnHill(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.section('滑坡危害').click()
  await form.row('DISASTERLEVEL').last().click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  await networkIsBack()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await submitAll(page)
  await said(page, '提交成功！')
  await isDeclared(server, task)
  // What the declaration reads anew says nothing against it.
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID).DISASTERLEVEL).toBe('D')
})

for (const [end, isOffline, when] of [
  ['恢复', false, 'after the answer'],
  ['不恢复', false, 'after the answer'],
  ['离开', false, 'after the answer'],
  ['不恢复', true, 'before the question'],
] as const)
  test(`the network goes before the survey loads, ${when}: its draft is declared or discarded (${end})`, async ({
    page,
    app,
    server,
  }) => {
    test.slow()
    await app.signIn('field')
    const { task, query } = await declared(server, 2)
    await download(page, app, task.DISASTERNAME)
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    const before = stored.VILLAGE
    await app.open(ROUTE, query)
    const form = formOn(page, ROUTE)
    await form.fill('XCINFO', '又宽了')
    await surveyIsThere(page)
    await villageOn(page).fill('新村')
    await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*后缘|后缘.*新村/)

    const goes = isOffline ? () => {} : server.hold('GetDetailInfoByDc', { silent: true })
    const tap = (name: string) => page.getByRole('button', { name, exact: true }).click()
    const goOffline = async () => {
      await page.route(CALLS, (route) => route.abort())
      goes()
      if (isOffline) await page.reload()
      await tap('离线继续')
    }
    if (isOffline) await goOffline()
    else await page.reload()
    await tap(end === '不恢复' ? end : '恢复')
    if (end === '不恢复') await tap('删除')
    await expect(form.row('XCINFO')).toBeAttached()
    if (!isOffline) await goOffline()
    await surveyIsThere(page)
    await page.unroute(CALLS)
    await page.evaluate(() => void dispatchEvent(new Event('online')))
    await tap('恢复在线')
    if (end === '离开') {
      await tap('取消')
      await tap(end)
      return expect.poll(() => keptValues(page, 'draft:')).toEqual([])
    }
    await form.save.click()
    await savedIsSaid(page)
    if (end === '恢复') return isDeclared(server, task as { GUID: string })
    expect(stored.VILLAGE).toBe(before)
    expect(server.store.rows('mediaBinding')).toEqual([])
  })

test('who gives up a visit when the network is back keeps what he has saved on the phone before', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, networkIsBack } = await patrolOnHill(page, app, server)
  await form.save.click()
  await said(page, KEPT_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  // Whoever is typing is not interrupted.
  await form.row('TEAM').locator('input').blur()
  await networkIsBack()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  const left = async () => (await keptValues(page, 'draft:')).join()
  await expect.poll(left).not.toContain('9组')
  expect(await left()).toContain('新村')
})

test('a check on site is filed once', async ({ page, app, server }) => {
  const check = server.store.rows('HC')[0]!
  await app.signIn('field')
  await app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  const submit = page.getByRole('button', { name: '提交', exact: true })
  await submit.click()
  await said(page, '请选择核查结果！')
  // Nobody would ever see a photo of it.
  await expect(page.getByRole('button', { name: '添加文件' })).toHaveCount(0)
  await page.getByText('通过', { exact: true }).click()
  await page.getByPlaceholder('请输入').fill('  ')
  await submit.click()
  await said(page, '请输入核查意见！')
  await page.getByPlaceholder('请输入').fill(' 属实 ')
  server.fail('AuditHcGL', { json: { Success: true, Result: null }, times: 1 })
  await submit.click()
  await said(page, '提交失败！')
  const arrive = server.hold('AuditHcGL')
  await submit.click()
  await submit.click({ force: true })
  arrive()
  await said(page, '提交成功！')
  expect(server.calls('AuditHcGL').map(({ body }) => body)).toEqual(Array(2).fill({ ISTG: '1', OPTION: ' 属实 ' }))
  expect(check.HCZT).toBe('2')
})

test('the phone closes the app at any moment: nothing typed is lost, nothing is filed twice', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  let form = await fillChange(page, '新村')

  /** One question for all that the page held. */
  async function restart() {
    // What was typed in the last two seconds may go with the app.
    await page.waitForTimeout(2500)
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    form = formOn(page, ROUTE)
    await tab(page, '隐患点变更').click()
    await expect(form.row('WXHS').locator('input')).toHaveValue('12')
    await tab(page, '调查表').click()
    await expect(villageOn(page)).toHaveValue('新村')
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
  }
  await restart()
  server.fail('XC_RECORDApi/SaveEntity', { status: 500, times: 1 })
  await form.save.click()
  await said(page, /不确定是否成功/)
  await restart()
  await form.save.click()
  await savedIsSaid(page)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('DECLARE').filter((r) => r.WXHS === '12')
  expect(declared).toMatchObject([{ GUID: DECLAREGUID, UNIFIEDCODE: task.UNIFIEDCODE }])
  const surveys = server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  expect(surveys).toHaveLength(1)
  expect(surveys[0]!.VILLAGE).toBe('新村')

  // Nothing is left to be asked about.
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'x', ISYHDCHANGE: 2 })
  await expect(tab(page, '隐患点变更')).toBeVisible()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
})

test('the network goes while a patrol is saved: it goes on on the phone', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page)
  await networkGoes(page)
  await form.save.click()
  await said(page, '已保存在手机上，有网络后请上传！')
  const rows = await localRows(page, 'select TASKGUID, XCINFO from tbl_xc_record')
  expect(rows).toEqual([{ TASKGUID: task.GUID, XCINFO: '裂缝加宽' }])
})

test('the network goes while the question about a change is answered: the answer goes up without another', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const said0 = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...said0 }
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常')
  await form.pick('ISYHDCHANGE', '无变化')
  await networkGoes(page)
  await form.save.click()
  await said(page, '已保存在手机上，有网络后请上传！')
  await page.unroute(CALLS)
  await uploadAtHome(page, app)
  expect(String(record.ISYHDCHANGE)).toBe('1')
})

test('the network goes when a declaration has just arrived: the record goes up later, and the survey waits for its person', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  const gone = /\/(api|settings)/
  let isGone = false
  await page.route(gone, async (route) => {
    if (isGone) return route.abort()
    isGone = /DECLAREApi\/SaveBySH/.test(route.request().url())
    return route.continue()
  })
  await form.save.click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await expect(page.getByText(/已保存在手机上/)).toBeVisible()

  await page.unroute(gone)
  await uploadAtHome(page, app)
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({ WXHS: '12' })
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: GUID, ISYHDCHANGE: 2, DECLAREGUID })
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('一村')
})

test('the network goes when only the survey is missing: nobody is sent to an upload that has nothing to take', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  let isGone = false
  await page.route(/\/(api|settings)/, (route) =>
    (isGone ||= /SaveWithSH/.test(route.request().url())) ? route.abort() : route.continue(),
  )
  await form.save.click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await said(page, /巡查记录已保存到服务器，其余内容会保留/)
})

test('half a patrol is not handed in: the list says where to go on', async ({ page, app, server }) => {
  await app.signIn('field')
  const { task, query } = await declared(server, 2)
  const list = () => app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await app.open(ROUTE, query)
  await tab(page, '调查表').click()
  await villageOn(page).fill('一村')
  await page.route(/SaveWithSH/, (route) => route.abort(), { times: 1 })
  await page.getByRole('button', { name: '保存', exact: true }).click()
  await said(page, /不确定是否成功/)
  await list()
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: task.DISASTERNAME })
  await row.getByRole('button', { name: '提交' }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await said(page, /没有保存到服务器/)
  expect(server.calls('SubmitEntity')).toEqual([])

  // Its approval is refused, and something is corrected after that.
  await row.getByRole('button', { name: '编辑' }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('一村')
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await said(page, /没有审批人/)
  await villageOn(page).fill('二村')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')
  await list()
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await submitAll(page)
  await said(page, '提交成功！')
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)).toMatchObject({ VILLAGE: '二村' })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).AUDITSTATUS).toBe('3')
})
