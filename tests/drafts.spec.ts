/* Drafts: when forms offer to restore them, what is restored, and when they are deleted. */
import type { Frame, Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import {
  answer,
  continueOfflineAfter,
  endConnections,
  formOn,
  giveCode,
  keptValues,
  leaveDuringSave,
  stayOffline,
  localRows,
  NOT_KEPT,
  refusedToKeep,
  makeRoom,
  refuseToKeep,
  savedIsSaid,
} from './forms'

const APP = 'pages/application'
const LANDSLIP = `${APP}/dataCollection/common/landSlipForm/landSlipForm`
const REPORT = `${APP}/disasterreport/adddisaster`
const NOTICE = `${APP}/noticemessage/addnoticemessage`

const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * The exact match matters here: without it, 恢复 would also match the button 不恢复. Unlike the
 * locators that start from `top`, this one searches the whole page, including dialogs.
 */
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * These are the parameters for opening a survey that the server knows. `sjlyid` carries the
 * server's identifier; a survey that is opened offline has only its `UNIFIEDCODE`.
 */
const ofList = ({ F_DCXMID, UNIFIEDCODE }: Row) => ({ sjly: '3', sjlyid: F_DCXMID, UNIFIEDCODE, origin: 'st' })
/**
 * Aborting the requests that match this pattern cuts the app off from the server.
 */
const CALLS = /\/(api|settings)/
/**
 * All drafts are joined into one string, so a test can look for a typed text without knowing which
 * draft or field holds it. An empty string means that there is no draft.
 */
const drafts = async (page: Page | Frame) => (await keptValues(page, 'draft:')).join()
/**
 * A draft is stored some time after the input, so the text is polled for. Tests call this before
 * they reload or leave a form; otherwise the last input might not be stored yet.
 */
const isKept = (page: Page | Frame, text: string) => expect.poll(() => drafts(page)).toContain(text)
/** Finds the input element of a field. Its value can be read with `toHaveValue` even if the form is read-only. */
const inputOf = (form: ReturnType<typeof formOn>, field: string) => form.row(field).locator('input, textarea')

/** Opens an existing survey and changes its village. */
async function editSurvey(page: Page, app: App, server: StandIn) {
  // This is the row of the server itself, not a copy. Tests change it to play a colleague, and
  // read it to see what a save has stored.
  const record: Row = server.store.rows('DCXM_LANDSLIP')[0]
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  return { record, form }
}

const restoring = (page: Page) => page.getByRole('button', { name: '恢复', exact: true })
/** Saves the form. The server stores the record, but its response is lost. */
async function saveWithoutResponse(page: Page, button: string, address: RegExp) {
  // The order matters: `fetch` lets the server handle the request, and only then does `abort` drop
  // the response. `times: 1` lets the next attempt through as usual.
  await page.route(address, async (route) => (await route.fetch(), route.abort()), { times: 1 })
  await top(page).getByRole('button', { name: button, exact: true }).click()
  await expect(page.getByText(/请稍后重试，不会重复提交/)).toBeVisible()
}

async function fillReport(page: Page, title: string) {
  const form = formOn(page, REPORT)
  await form.fill('DANGECASETITLE', title)
  await form.pick('ISZAIQINGORXIANQING', '险情')
  // The time field is filled by opening its picker and confirming the value that it proposes.
  await form.row('OCCURTIME').click()
  await tap(page, '确定')
  const point = { DISASTERNAME: '甲', UNIFIEDCODE: '1', DISASTERTYPE: '滑坡', COUNTY: '510181', COUNTYNAME: '都江堰市' }
  // The chosen point is handed to the form directly, so the test needn't go through a page that
  // selects one.
  await answer(page, 'update', point)
  await form.pick('ALARMLEVEL', '特大型')
  return form
}
async function fillSurvey(page: Page, name: string, code: string) {
  const form = formOn(page, LANDSLIP)
  await expect(inputOf(form, 'DISASTERUNITNAME')).toBeVisible()
  // The form may not be ready to take a code yet, so the step is repeated until it succeeds.
  await expect(() => giveCode(page, code)).toPass()
  await form.fill('DISASTERUNITNAME', name)
  await form.pick('TOWNNAME', '灌口街道')
  await form.fill('LONGITUDE', '103.6')
  await form.fill('LATITUDE', '31')
  // The remaining fields belong to this section, so it must be opened before they can be filled
  // in.
  await form.section('滑坡危害').click()
  await form.pick('DISASTERLEVEL', '中型')
  await form.fill('THREATENPEOPLE', '3')
  await form.fill('THREATENASSETS', '5')
  return form
}

test.beforeEach(({ app }) => app.signIn('field'))

test('if a colleague has changed fields that are also in a draft, the user chooses between the draft and the server version', async ({
  page,
  app,
  server,
}) => {
  const { record, form } = await editSurvey(page, app, server)
  await form.fill('MAPNAME', '新图幅')
  await isKept(page, '新图幅')
  // `VILLAGE` is also in the draft, so it is in conflict. `TEAM` is not in the draft, so the
  // server version must simply be taken over.
  Object.assign(record, { VILLAGE: '青龙村', TEAM: '三组' })
  await page.reload()
  await tap(page, '恢复')
  // Two radio buttons mean one question with two answers. The app asks only about `VILLAGE`, not
  // about `MAPNAME` or `TEAM`, which only one side has changed.
  await expect(page.getByRole('radio', { name: /手机上的|服务器上的/ })).toHaveCount(2)
  await page.getByRole('radio', { name: /青龙村/ }).click()
  // The first tap on 恢复 accepted the offer; this one confirms the chosen versions.
  await tap(page, '恢复')
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('青龙村')
  await expect(inputOf(form, 'MAPNAME')).toHaveValue('新图幅')
  await form.save.click()
  await expect.poll(() => record.MAPNAME).toBe('新图幅')
  // The saved record combines both sides: `MAPNAME` comes from the draft, the other two fields
  // from the colleague.
  expect(record).toMatchObject({ VILLAGE: '青龙村', TEAM: '三组' })
})

/** Stores a copy of the record on the phone, switches the app to offline mode and opens the record. */
async function openOffline(page: Page, app: App, record: Row) {
  const columns = (await localRows(page, 'pragma table_info(tbl_landslip_history)')).map(({ name }) => name)
  // The record comes last, so its own values win over these defaults. A caller that passes
  // `ISUPLOAD: '1'` thus replaces the '2'.
  const row: Row = { ISUPLOAD: '2', DATASTATUS: '1', ...record }
  const fields = Object.keys(row).filter((field) => field !== 'id' && columns.includes(field))
  // Column names can't be bound as parameters, so they are written into the statement. The values
  // are bound, in the same order as `fields`.
  const sql = `insert into tbl_landslip_history (${fields.join()}) values (${fields.map(() => '?').join()})`
  await localRows(
    page,
    sql,
    fields.map((field) => row[field]),
  )
  await page.route(CALLS, (route) => route.abort())
  // The value '2' means offline and '1' means online. The setting is written before the form
  // opens, so the form starts in offline mode.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  // The identifier of the server is missing here, unlike in `ofList`. The app must match the
  // survey with its online draft without it.
  await app.open(LANDSLIP, { sjly: '3', UNIFIEDCODE: record.UNIFIEDCODE, origin: 'st' })
}

test('a draft that was started online can be restored offline, and is deleted when the survey is saved', async ({
  page,
  app,
  server,
}) => {
  const { record, form } = await editSurvey(page, app, server)
  await isKept(page, '白果村')
  await openOffline(page, app, record)
  await tap(page, '恢复')
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')
  await form.save.click()
  await expect(page.getByText('编辑成功！')).toBeVisible()
  // The draft may be deleted shortly after the message appears, so the check is repeated.
  await expect.poll(() => drafts(page)).not.toContain('白果村')
})

/**
 * Starts a draft online, continues it offline, and adds a photo there. The next page opens online. Returns the survey,
 * its form, and the photo in the form.
 */
async function addPhotoOffline(page: Page, app: App, server: StandIn) {
  const { record, form } = await editSurvey(page, app, server)
  const photo = form.form.getByRole('button', { name: '后缘.png' })
  await isKept(page, '白果村')
  await openOffline(page, app, record)
  await tap(page, '恢复')
  await form.addPhoto()
  await expect(photo).toBeVisible()
  // The draft must hold the local path of the photo before the form is left. A photo that is only
  // visible in the form would be lost.
  await isKept(page, '"here":["_doc')
  // Requests are let through again before the mode changes, so the next page opens online and can
  // reach the server.
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  return { record, form, photo }
}

test('a draft that was started online and continued offline can be restored and saved online, including its photo', async ({
  page,
  app,
  server,
}) => {
  const { record, form, photo } = await addPhotoOffline(page, app, server)
  await app.open(LANDSLIP, ofList(record))
  await tap(page, '恢复')
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')
  await form.section('多媒体').click()
  await expect(photo).toBeVisible()
  await form.save.click()
  // Exactly one photo is attached, and it belongs to the identifier that the survey has on the
  // server.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([record.F_DCXMID])
  // Once the photo is uploaded, its entry on the phone must be gone, or it could be uploaded
  // again.
  await expect.poll(() => localRows(page, 'select path from mediaTable')).toEqual([])
})

test('a form whose draft has an offline photo waits until the phone database can be read, and keeps what was typed', async ({
  page,
  app,
  server,
}) => {
  const { record, form, photo } = await addPhotoOffline(page, app, server)
  const databaseCode = /db\.worker/
  let refuse = () => {}
  // The function that is given to a promise runs at once, so `refuse` already ends the wait when
  // the route below is set up. The empty function only satisfies the type checker until then.
  const isTyped = new Promise<void>((done) => (refuse = done))
  // The request for the database code hangs until the test has typed something, and then fails.
  // This makes the order certain: the input comes while the form still waits for the database.
  await page.route(databaseCode, (route) => isTyped.then(() => route.abort()))
  await app.open(LANDSLIP, ofList(record))
  await form.fill('MAPNAME', '新图幅')
  refuse()
  const message = page.getByRole('alertdialog').filter({ hasText: '基础数据下载失败' })
  // The message can appear at a moment that the test doesn't know. Playwright runs this handler
  // whenever the message is in the way of an action, so the steps below needn't expect it.
  await page.addLocatorHandler(message, () => message.getByRole('button', { name: '确定', exact: true }).click())
  const retry = page.getByRole('button', { name: '本地数据读取失败，点击重试' })
  await expect(retry).toBeVisible()
  // The draft refers to a photo in the phone database. While this can't be read, the app must
  // offer a retry, not a draft without its photo.
  await expect(restoring(page)).toHaveCount(0)
  await page.unroute(databaseCode)
  // One retry may not be enough, and the button disappears once the database can be read. So a
  // failed click is ignored, and only the offer of the draft ends the loop.
  await expect(async () => {
    await retry.click({ timeout: 1000 }).catch(() => undefined)
    await expect(restoring(page)).toBeVisible({ timeout: 1000 })
  }).toPass()
  await restoring(page).click()
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')
  // This text was typed before the draft could be offered. Restoring must add the older input
  // without overwriting it.
  await expect(inputOf(form, 'MAPNAME')).toHaveValue('新图幅')
  await form.section('多媒体').click()
  await expect(photo).toBeVisible()
})

test('the draft of an offline survey can still be restored after the survey was uploaded', async ({
  page,
  app,
  server,
}) => {
  const UNIFIEDCODE = '510181010901'
  // A survey that was created on the phone has no identifier from the server yet, so both of these
  // fields are empty.
  const fresh = { GUID: 'hill', F_DCXMID: '', SJLYID: '', UNIFIEDCODE, DISASTERUNITNAME: '山上的滑坡' }
  // The phone database is reached through a page of the app, so one must be open before the record
  // can be stored.
  await app.open('pages/index')
  // A record of the server serves as a template for the required fields. The later values replace
  // its identity, and `ISUPLOAD: '1'` makes the survey one that still has to be uploaded.
  await openOffline(page, app, { ...server.store.rows('DCXM_LANDSLIP')[0], ...fresh, ISUPLOAD: '1' })
  const form = formOn(page, LANDSLIP)
  await form.fill('TEAM', '三组')
  await isKept(page, '三组')

  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(`pages/user/offlineData/offlineData`)
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  // The uploaded survey is looked up by its code, the one identifier that is the same before and
  // after the upload.
  const uploaded = server.store.rows('DCXM_LANDSLIP').find((row) => row.UNIFIEDCODE === UNIFIEDCODE)!
  // The form now opens with an identifier that didn't exist when the draft was written. The draft
  // must be found all the same.
  await app.open(LANDSLIP, ofList(uploaded))
  await tap(page, '恢复')
  await expect(inputOf(form, 'TEAM')).toHaveValue('三组')
})

test('if a colleague has deleted a survey, the user can still read their draft of this survey, but not save it', async ({
  page,
  app,
  server,
}) => {
  const surveys = server.store.rows('DCXM_LANDSLIP')
  const [record] = surveys
  await app.open(LANDSLIP, ofList(record!))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  await isKept(page, '白果村')
  // This removes the record from the server's own array, so the next request no longer finds it.
  surveys.shift()
  // The number is taken after the deletion. It must not change, because saving the draft must not
  // create the deleted survey again.
  const before = surveys.length
  await page.reload()
  await tap(page, '恢复')
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')
  await expect(page.getByText(/服务器上已经没有这条记录/)).toHaveCount(1)
  await form.save.click()
  // The first message came with the restored draft, the second one is the answer to the attempt to
  // save.
  await expect(page.getByText(/服务器上已经没有这条记录/)).toHaveCount(2)
  expect(surveys).toHaveLength(before)
  await isKept(page, '白果村')
})

test('if the user starts a report while another report is being saved, the app does not offer the other report as a draft', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${APP}/disasterreport/disasterreport`)
  await tap(page, '新增')
  const form = await fillReport(page, '第一条')
  // The save stays unanswered until `release` is called, so everything in between happens while it
  // is in progress.
  const release = server.hold('DANGECASEINFOApi/SaveForm')
  await top(page).getByRole('button', { name: '提交', exact: true }).click()
  await leaveDuringSave(page)
  await expect(form.form).toHaveCount(0)

  await top(page).getByRole('button', { name: '新增' }).click()
  await form.fill('ALARMDETAIL', '三户九人已转移')
  await isKept(page, '三户九人已转移')
  // The first report has a draft at this moment, but its save is still running. Offering it could
  // lead to the same report being sent twice.
  await expect(page.getByText('是否恢复')).toHaveCount(0)
  release()
  await expect
    .poll(() => server.store.rows('YJZH_DANGECASEINFO').some((row) => row.DANGECASETITLE === '第一条'))
    .toBe(true)
  await expect.poll(() => drafts(page)).not.toContain('第一条')
  // The finished save may delete only its own draft. The input of the second report must survive.
  expect(await drafts(page)).toContain('三户九人已转移')
})

test('if a form has two drafts, the app offers the second draft after the user has saved the first draft', async ({
  page,
  app,
  server,
}) => {
  const notice = `${APP}/noticemessage/addnoticemessage`
  const form = formOn(page, notice)
  async function write(title: string) {
    await form.fill('F_FullHead', title)
    await form.fill('F_AuthorName', '值班室')
    await isKept(page, title)
  }
  await app.open(`${APP}/noticemessage/noticemessagelist`)
  await tap(page, '新增')
  await write('停电')
  // After a silent hold, the app gets no reply at all, so it can't know whether the notice was
  // stored. Its draft must therefore stay.
  const lose = server.hold('NewsApi/SaveForm', { silent: true })
  await top(page).getByRole('button', { name: '提交', exact: true }).click()
  await leaveDuringSave(page)
  await tap(page, '新增')
  await write('停水')
  lose()
  await expect(page.getByText(/“停电”没有收到服务器的答复/)).toBeVisible()

  // Two drafts now exist for the same form: 停电, whose save got no reply, and 停水, which was never
  // sent.
  await app.open(notice)
  await tap(page, '恢复')
  await expect(inputOf(form, 'F_FullHead')).toHaveValue('停电')
  await tap(page, '提交')
  // The form stays open after the save, and only then offers the second draft.
  await tap(page, '恢复')
  await expect(inputOf(form, 'F_FullHead')).toHaveValue('停水')
  await tap(page, '提交')
  await expect(inputOf(form, 'F_FullHead')).toHaveValue('')
  await page.waitForTimeout(1000) // long enough for a draft to be stored
  // The pause above gives the app time to store a draft of the emptied form. Without it, an empty
  // result would prove little.
  expect(await keptValues(page, 'draft:')).toEqual([])
})

// `field` is a text field of the respective form. `as const` keeps each entry a tuple, so that its
// three parts have their own types.
for (const [name, route, field] of [
  ['knowledge article', `${APP}/fzknowledge/addfzknowledge`, 'CONTEND'],
  ['notice', NOTICE, 'text'],
  ['forecast warning', `${APP}/forecastwarning/addforecastwarning`, 'WARNINGCONTENT'],
] as const)
  test(`in the form for a new ${name}, the button "取消" asks before it deletes the input and its draft`, async ({
    page,
    app,
  }) => {
    await app.open(route)
    const form = formOn(page, route)
    await form.fill(field, '雨后先看裂缝')
    await isKept(page, '雨后先看裂缝')
    // The form is incomplete, so this attempt marks the rows with problems. Emptying the form must
    // remove these marks together with the input.
    await tap(page, '提交')
    const markedRows = form.form.locator('[data-problem]')
    await expect(markedRows).not.toHaveCount(0)
    await tap(page, '取消')
    await tap(page, '继续填写')
    await expect(inputOf(form, field)).toHaveValue('雨后先看裂缝')
    await tap(page, '取消')
    await tap(page, '清空')
    await expect(inputOf(form, field)).toHaveValue('')
    await expect(markedRows).toHaveCount(0)
    await expect.poll(() => drafts(page)).toBe('')
    // Without input, there is nothing to ask.
    await tap(page, '取消')
    // The pause gives a dialog time to appear; without it, the check for its absence would pass
    // too early.
    await page.waitForTimeout(500)
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
  })

test('if the user empties a notice whose save got no response, and types it again, it is published once', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${APP}/noticemessage/noticemessagelist`)
  await tap(page, '新增')
  const form = formOn(page, NOTICE)
  const write = async () => {
    await form.fill('F_FullHead', '停电')
    await form.fill('F_AuthorName', '值班室')
  }
  await write()
  const cancel = top(page).getByRole('button', { name: '取消' })
  // The hold keeps the save in progress long enough to see that 取消 is disabled. The route below
  // then loses the response, after `endSave` has let the server finish.
  const endSave = server.hold('NewsApi/SaveForm')
  await page.route(/NewsApi\/SaveForm/, async (route) => (await route.fetch(), route.abort()), { times: 1 })
  await tap(page, '提交')
  await expect(cancel).toBeDisabled()
  endSave()
  await expect(page.getByText(/不会重复提交/)).toBeVisible()
  await cancel.click()
  await tap(page, '清空')
  await expect(inputOf(form, 'F_FullHead')).toHaveValue('')
  // The same values are typed again, so this notice equals the one that the server has already
  // stored.
  await write()
  await tap(page, '提交')
  await expect(form.form).toHaveCount(0)
  // The second tap on 提交 closes the form without sending another save. The app has to recognise
  // the stored notice, or it would be published twice.
  expect(server.calls('NewsApi/SaveForm')).toHaveLength(1)
})

test('a report whose save got no response can be restored from its draft and is stored only once', async ({
  page,
  app,
  server,
}) => {
  // The rows are filtered anew at each call, so the result reflects what the server holds at that
  // moment.
  const reports = () => server.store.rows('YJZH_DANGECASEINFO').filter((row) => row.DANGECASETITLE === '河堤滑坡')
  await app.open(`${APP}/disasterreport/disasterreport`)
  await tap(page, '新增')
  const form = await fillReport(page, '河堤滑坡')
  await saveWithoutResponse(page, '提交', /DANGECASEINFOApi\/SaveForm/)
  await page.goBack()
  await expect(form.form).toHaveCount(0)
  // The list already shows the report, although the app never received the response to its save.
  await expect(top(page).getByText('河堤滑坡').first()).toBeVisible()

  await tap(page, '新增')
  await expect(page.getByText(/“河堤滑坡”.*没有收到服务器的答复.*不会重复保存/)).toBeVisible()
  await restoring(page).click()
  await expect(inputOf(form, 'DANGECASETITLE')).toHaveValue('河堤滑坡')
  // The draft is kept when the user leaves the form again.
  await page.goBack()
  await tap(page, '新增')
  await tap(page, '不恢复')
  // Declining leads to a second question, because the outcome of the save is unknown. It tells the
  // user that a stored record is not affected, and the draft can still be restored from there.
  await expect(page.getByText(/如果服务器已经保存，记录不受影响/)).toBeVisible()
  await restoring(page).click()
  await expect(inputOf(form, 'DANGECASETITLE')).toHaveValue('河堤滑坡')
  await top(page).getByRole('button', { name: '提交' }).click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  await expect(form.form).toHaveCount(0)
  // The report was submitted twice, but the server must hold one record.
  expect(reports()).toHaveLength(1)
})

test('if the save of a new survey got no response, the app offers the draft for this survey, not for the next new survey', async ({
  page,
  app,
  server,
}) => {
  const surveys = () => server.store.rows('DCXM_LANDSLIP').filter((row) => row.UNIFIEDCODE === '510181019001')
  await app.open(`${APP}/dataCollection/dataCollection`, { projectGUID: 'p', PROJECTNAME: '项目' })
  await tap(page, '新增')
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = await fillSurvey(page, '新滑坡', '510181019001')
  await saveWithoutResponse(page, '保存', /SaveBySH/)
  // The server has stored '5', so '58' exists only on the phone. This difference shows later
  // whether the draft was restored or the record was just loaded.
  await form.fill('THREATENASSETS', '58')
  // The quotation marks make the search match a whole value, not the digits 58 inside a longer
  // number.
  await isKept(page, '"58"')
  await page.goBack()
  await expect(form.form).toHaveCount(0)
  await expect(page.getByText('保存成功！')).toHaveCount(0)

  // The survey now exists on the server, so its draft is offered when this survey is edited.
  await top(page).locator('.row-card', { hasText: '新滑坡' }).getByRole('button', { name: '编辑' }).click()
  await restoring(page).click()
  await form.section('滑坡危害').click()
  await expect(inputOf(form, 'THREATENASSETS')).toHaveValue('58')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  // Comparing with an array also checks its length, so the second save must have changed the first
  // survey instead of adding another.
  expect(surveys()).toMatchObject([{ DISASTERUNITNAME: '新滑坡', THREATENASSETS: '58' }])
  await tap(page, '新增')
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  await expect(inputOf(form, 'DISASTERUNITNAME')).toHaveValue('')
  // The next new survey must start empty; the old draft must not be offered there.
  await expect(restoring(page)).toHaveCount(0)
})

/** Fills in a new survey, and starts its first save. `endSave` ends this save. */
async function startFirstSave(page: Page, app: App, server: StandIn) {
  await app.open(`${APP}/dataCollection/dataCollection`, { projectGUID: 'p', PROJECTNAME: '项目' })
  await tap(page, '新增')
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = await fillSurvey(page, '新滑坡', '510181019001')
  // The hold must be in place before the save starts, or the response could arrive before the test
  // continues.
  const endSave = server.hold('SaveBySH')
  await form.save.click()
  // The tests that use this function act during the save, so it returns only when the request has
  // reached the server.
  await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
  return { form, endSave }
}
async function goOfflineDuringFirstSave(page: Page, app: App, server: StandIn) {
  const save = await startFirstSave(page, app, server)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await stayOffline(page)
  return save
}

test('if the user leaves a new survey during its save, the list shows the survey after the save', async ({
  page,
  app,
  server,
}) => {
  const { form, endSave } = await startFirstSave(page, app, server)
  await leaveDuringSave(page)
  await expect(form.form).toHaveCount(0)
  // The list is empty while the save is held. This proves that the row below appears because of
  // the save.
  await expect(top(page).getByText('暂无数据')).toBeVisible()
  endSave()
  await expect(top(page).locator('.row-card', { hasText: '新滑坡' })).toHaveCount(1)
})

test('if the user continues offline during the save of a new survey and types on, this input is saved on the phone and changes the same survey', async ({
  page,
  app,
  server,
}) => {
  const { form, endSave } = await goOfflineDuringFirstSave(page, app, server)
  // This input comes after the request was sent, so it isn't part of the running save and must be
  // stored separately.
  await form.fill('THREATENASSETS', '58')
  endSave()
  await savedIsSaid(page)
  // The phone must hold one record for the survey, so that the input typed later changes this
  // record and not a second one.
  await expect.poll(() => localRows(page, 'select GUID from tbl_landslip_history')).toHaveLength(1)
  await form.save.click()
  await expect(form.form).toHaveCount(0)

  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await tap(page, '上传')
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  const surveys = server.store.rows('DCXM_LANDSLIP').filter((row) => row.UNIFIEDCODE === '510181019001')
  // One survey with '58' shows that the upload has changed the record that the first save created.
  expect(surveys).toMatchObject([{ DISASTERUNITNAME: '新滑坡', THREATENASSETS: '58' }])
})

test('if the user continues offline during the save of a new survey that still succeeds, they read it, and the list shows the survey', async ({
  page,
  app,
  server,
}) => {
  const { endSave } = await goOfflineDuringFirstSave(page, app, server)
  endSave()
  await savedIsSaid(page)
  await expect(top(page).locator('.row-card', { hasText: '新滑坡' })).toHaveCount(1)
})

test('the draft of a survey that was started without a project can be restored and saved in a project', async ({
  page,
  app,
  server,
}) => {
  const form = formOn(page, LANDSLIP)
  // The app is opened online once before the switch, because `localStorage` can only be written on
  // a page of the app.
  await app.open(LANDSLIP)
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(LANDSLIP)
  await form.fill('DISASTERUNITNAME', '路边滑坡')
  await isKept(page, '路边滑坡')
  await page.unroute(/\/(api|settings)/)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // The project is given only now. The draft was written without one, and must be offered anyway.
  await app.open(LANDSLIP, { PROJECTID: 'p', PROJECTNAME: '项目' })
  await expect(page.getByText('“路边滑坡”上次填写的内容没有保存')).toBeVisible()
  await restoring(page).click()
  await expect(inputOf(form, 'DISASTERUNITNAME')).toHaveValue('路边滑坡')
  // The draft contains just the name. The other fields that a save needs are filled in here.
  await fillSurvey(page, '路边滑坡', '510181019001')
  await form.save.click()
  const stored = () => server.store.find('DCXM_LANDSLIP', 'DISASTERUNITNAME', '路边滑坡')
  // The project comes from the parameters of the opened form, because the draft knows none.
  await expect.poll(stored).toMatchObject({ F_PROJECTID: 'p', F_PROJECTNAME: '项目' })
})

test('after an iPhone has ended the connections to its storage, a stored draft is offered and new input is stored', async ({
  page,
  app,
  server,
}) => {
  const { record, form } = await editSurvey(page, app, server)
  await isKept(page, '白果村')
  // The form is left first, so the ended connections affect a later visit and not the input of
  // this one.
  await app.open('pages/user/offlineData/offlineData')
  await endConnections(page)
  // A change of the hash loads no new document. A fresh page would open new connections, and the
  // test would no longer show how the app deals with the ended ones.
  await page.evaluate((hash) => void (location.hash = hash), `#/${LANDSLIP}?${new URLSearchParams(ofList(record))}`)
  await restoring(page).click()
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')

  await form.fill('MAPNAME', '新图幅')
  // The app may replace its frame once more, and then removes the old one.
  await expect(async () => expect(await drafts(page.frames().at(-1)!)).toContain('新图幅')).toPass()
  // Reloading discards everything in memory, so what is restored afterwards must come from the
  // storage.
  await page.reload()
  await restoring(page).click()
  await expect(inputOf(form, 'VILLAGE')).toHaveValue('白果村')
  await expect(inputOf(form, 'MAPNAME')).toHaveValue('新图幅')
})

test('if the phone is too full to store drafts, the app does not promise to keep the input', async ({
  page,
  app,
  server,
}) => {
  const notKept = page.getByText(/手机存储空间不足，已填写的内容无法保留/).first()
  const { record, form } = await editSurvey(page, app, server)
  await isKept(page, '白果村')
  // The first draft was stored normally. From here on, new input can't be kept, so the app may no
  // longer promise it.
  await refuseToKeep(page)
  await form.fill('VILLAGE', '青林村')
  // The answer is fixed now but sent only when `refuse` is called, after the user has left the
  // form. The failure must then be reported on another page.
  const refuse = server.hold('SaveBySH', { json: { Success: false, Result: { message: '项目已关闭' } } })
  await form.save.click()
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  await expect(form.form).toHaveCount(0)
  refuse()
  // The message must name the survey, give the reason of the server, and continue directly with
  // the full storage, without a promise in between.
  await expect(notKept).toHaveText(new RegExp(`“${record.DISASTERUNITNAME}”保存失败！项目已关闭。手机存储`))

  // A form that can't be saved offline shows the promise on its page.
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(NOTICE)
  const notice = formOn(page, NOTICE)
  const warning = notice.form.locator('.page-warning')
  await expect(warning).toContainText('已填写的内容会保留')
  await refuseToKeep(page)
  await notice.fill('F_FullHead', '停水')
  await expect(warning).toContainText('手机存储空间不足，已填写的内容无法保留')
  await makeRoom(page)
  await notice.fill('F_FullHead', '停水通知')
  // Waiting for this draft proves that there is room again before the warning is checked.
  await isKept(page, '停水通知')
  // The text is the one that could not be stored earlier. The warning must follow the present
  // state of the storage, not the earlier refusal.
  await notice.fill('F_FullHead', '停水')
  await expect(warning).toContainText('已填写的内容会保留')
})

test('if the phone is too full to store drafts, the app warns the user only once', async ({ page, app, server }) => {
  const { form } = await editSurvey(page, app, server)
  await isKept(page, '白果村')
  await refuseToKeep(page)
  await form.fill('VILLAGE', '青林村')
  await expect(page.getByText(NOT_KEPT)).toBeVisible()
  // The warning disappears by itself. The test waits for this, so that a later match could only be
  // a second warning.
  await expect(page.getByText(NOT_KEPT)).toBeHidden()
  const before = await refusedToKeep(page)
  await form.fill('VILLAGE', '龙池村')
  // A further refusal must have happened before the next check. Otherwise, the absence of a
  // warning could just mean that the app had not tried to store the new input yet.
  await expect.poll(() => refusedToKeep(page)).toBeGreaterThan(before)
  await expect(page.getByText(NOT_KEPT)).toHaveCount(0)

  // The save gets no response, and there is no draft that would keep the input. So the app asks before the user leaves
  // the form.
  await saveWithoutResponse(page, '保存', /SaveBySH/)
  await page.goBack()
  await expect(page.getByText('填写的内容还没有保存，确定要离开吗？')).toBeVisible()
})
