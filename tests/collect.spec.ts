/* Tests of the collection of hazard points, of downloads for offline work, and of the upload of offline records. */
import type { Locator, Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { expect, hearsSameTick, test, type App } from './fixture'
import {
  keptValues,
  localRows,
  NOT_KEPT,
  pickToday,
  refusedToKeep,
  refuseToKeep,
  removeCounties,
  stayOffline,
  TOWN_BELOW_CITY,
  typeCode,
} from './forms'

/**
 * `addPhoto` gives this image to the file chooser, and `storeCollected` writes it into the storage
 * of the phone.
 */
const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const LISTS = 'pages/application/dataCollection'

/**
 * Leaves out pages that are marked `inert`, so that a locator doesn't match the same button in a
 * page below. Playwright evaluates a locator at each use, so it follows the user from page to
 * page.
 */
const top = (page: Page): Locator => page.locator('.page:not([inert])')
const rows = (page: Page) => top(page).getByRole('listitem')
/**
 * Without `exact`, Playwright looks for a part of the name, and '滑坡' would also match '滑坡危害'.
 */
const tap = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
/** `tapSheet` taps a button in a sheet or dialog of the page, `tapBar` a button in the page's action bar. */
const tapSheet = (page: Page, name: string) =>
  top(page).getByRole('dialog').getByRole('button', { name, exact: true }).click()
const tapBar = (page: Page, name: string) =>
  top(page).locator('.action-bar').getByRole('button', { name, exact: true }).click()
const openFilter = (page: Page) => top(page).getByRole('button', { name: '筛选' }).click()
/** Taps a button in the dialog that the app shows. */
const answer = (page: Page, name: string) => page.getByRole('alertdialog').getByRole('button', { name }).click()

// ---- the landslide form and its photos, and maps
const row = (page: Page, field: string) => top(page).locator(`[data-field="${field}"]`)
/**
 * The field must contain a single input or textarea, because Playwright refuses to fill a locator
 * that matches several elements.
 */
const fill = (page: Page, field: string, text: string) => row(page, field).locator('input, textarea').fill(text)
/**
 * Fills in the form but doesn't save it, so that the caller can restart the app or add a photo
 * first. With `online` set to false, no town is chosen. The list of hazard points must be open
 * when this is called.
 */
async function newLandslide(page: Page, name: string, online = true) {
  await tap(page, '新增')
  await tap(page, '滑坡')
  await fill(page, 'DISASTERUNITNAME', name)
  await row(page, 'UNIFIEDCODE').click()
  await top(page).getByText('行政区划', { exact: true }).click()
  await tapSheet(page, '确定')
  // A code has twelve digits: here the fixed start 51018101 and a serial number of four digits, as
  // in 510181019001. The app must have proposed it before the tap on '确定' can take it over.
  await expect(top(page).locator('output', { hasText: /^51018101\d{4}$/ })).toBeVisible()
  await tapBar(page, '确定')
  await expect(row(page, 'UNIFIEDCODE')).toContainText('51018101')
  if (online) {
    await row(page, 'TOWNNAME').getByRole('button').click()
    await page.getByRole('option').first().click()
  }
  await fill(page, 'LONGITUDE', '103.6')
  await fill(page, 'LATITUDE', '31')
  await tap(page, '滑坡危害')
  await row(page, 'DISASTERLEVEL').click()
  await page.getByRole('option', { name: '中型', exact: true }).click()
  await fill(page, 'THREATENPEOPLE', '3')
  await fill(page, 'THREATENASSETS', '5')
}
async function addPhoto(page: Page) {
  await tap(page, '多媒体')
  const photos = top(page).locator('.form-media section', { hasText: /照片/ })
  await photos.getByRole('button', { name: '添加文件' }).click()
  // The wait must begin before the tap that opens the file chooser, or the event could be missed.
  // It is therefore awaited only in the line after the tap.
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles({ name: '后缘.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
  await expect(photos.getByRole('button', { name: '后缘.png' })).toBeVisible()
}

/** Waits until the map in the frame is drawn and accepts taps. */
const mapReady = async (page: Page) => {
  const frame = await (await page.waitForSelector('iframe')).contentFrame()
  await frame!.waitForFunction(() => window.map?.isRendered())
  // The map may be drawn while its frame still has the class `unseen`, so both conditions are
  // needed before a test taps the map.
  await expect(page.locator('.webview')).not.toHaveClass(/unseen/)
}

test.describe('maps in pages', () => {
  test.beforeEach(async ({ page, app }) => {
    await app.signIn('field')
    await page.goto('/tests/harness/widgets.html#/w/maps')
  })

  // The first tap on '确认' comes before a position is chosen and must only show a message. The
  // second one closes the map and hands over the coordinates. The last part leaves the map with
  // the back button and expects the page below to be still there.
  test('a map returns the chosen position to the page that opened it', async ({ page }) => {
    await page.getByRole('button', { name: '选点' }).click()
    await mapReady(page)
    await page.getByRole('button', { name: '确认' }).click()
    await expect(page.getByText('请先在地图上点选位置')).toBeVisible()
    await page.touchscreen.tap(180, 400)
    await expect(page.frameLocator('iframe').locator('.css_animation')).toBeVisible()
    await page.getByRole('button', { name: '确认' }).click()
    // Longitude and latitude arrive as one text with six decimals each and a comma between them,
    // for example 103.600000,31.000000.
    await expect(page.getByText(/^10\d\.\d{6},3\d\.\d{6}$/)).toBeVisible()
    await expect(page.locator('iframe')).toHaveCount(0)

    await page.getByRole('button', { name: '选点' }).click()
    await mapReady(page)
    await page.goBack()
    await expect(page.locator('iframe')).toHaveCount(0)
    await expect(page.getByRole('button', { name: '选点' })).toBeVisible()
  })

  test('if the user changes the tab, an unfinished drawing is kept, but it is not shown for another hazard point', async ({
    page,
  }) => {
    const tab = (name: string) => page.getByRole('button', { name, exact: true }).click()
    await tab('灾害点范围')
    await mapReady(page)
    // The title marks the document in the frame. A map that is loaded again has a new document
    // without this title, so the title shows whether the old map was kept. `frames()[0]` is the
    // page itself, and `frames()[1]` is the map.
    const mark = () => page.frames()[1]!.evaluate(() => (document.title = '画了一半'))
    await mark()
    await tab('基本信息')
    // Hidden is not the same as removed: the frame has to stay in the document, because removing
    // it would lose the drawing.
    await expect(page.locator('iframe')).toBeHidden()
    await tab('灾害点范围')
    await expect(page.locator('iframe')).toBeVisible()
    expect(await page.frames()[1]!.title()).toBe('画了一半')

    await tab('基本信息')
    await tab('另一点')
    await tab('灾害点范围')
    await mapReady(page)
    // For another hazard point, the frame must have a new document. The wait for the map above
    // ensures that the title is read after the new map has loaded.
    expect(await page.frames()[1]!.title()).not.toBe('画了一半')
  })
})

// Follows one hazard point through its whole life, so the steps depend on each other: the point
// that is created first is later found, renamed, filtered and deleted. The heading shows the
// number of points, which rises from 53 to 54 with the new one.
test('an online user can add, edit, find and delete a hazard point of a project', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open(`${LISTS}/selectXM`)
  await top(page).getByText('都江堰市10万调查项目').click()
  await expect(page.getByRole('heading', { name: '地灾数据采集（53）' })).toBeVisible()

  await newLandslide(page, '新测的滑坡')
  // The phone closes the app. After the restart, the app first restores the form, and later the list that opened it.
  await page.waitForTimeout(700)
  // The form has not been saved yet, so what the user typed can only come back from a draft on the
  // phone.
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(row(page, 'UNIFIEDCODE')).toContainText('51018101')
  await tap(page, '保存')
  await expect(page.getByText('保存成功！')).toBeVisible()
  await expect(page.getByRole('heading', { name: '地灾数据采集（54）' })).toBeVisible()
  await expect(rows(page).first()).toContainText('新测的滑坡')
  await page.goBack()
  await top(page).getByText('都江堰市10万调查项目(54)').click()
  await expect(rows(page).first()).toContainText('新测的滑坡')

  // If the user leaves a form without saving, the list doesn't reload.
  const countListCalls = () => server.calls('DCXM_HAZARDBASICINFOApi/GetPageListJson').length
  // The number is taken after the list has loaded. Opening the form and going back must leave it
  // unchanged.
  const before = countListCalls()
  await rows(page).first().getByRole('button', { name: '编辑' }).click()
  await expect(row(page, 'DISASTERUNITNAME').locator('input, textarea')).toHaveValue('新测的滑坡')
  await page.goBack()
  await expect(rows(page).first()).toBeVisible()
  expect(countListCalls()).toBe(before)

  await rows(page).first().getByRole('button', { name: '编辑' }).click()
  await fill(page, 'DISASTERUNITNAME', '改名的滑坡')
  await tap(page, '保存')
  await expect(rows(page).first()).toContainText('改名的滑坡')

  // Filter by name, level and number of people, and reset what was chosen in the filter drawer.
  const lastFilter = () => JSON.parse(server.calls('DCXM_HAZARDBASICINFOApi/GetPageListJson').at(-1)!.body.queryJson)
  await top(page).getByPlaceholder('请输入灾情名称').fill('滑坡')
  await tap(page, '搜索')
  await expect(rows(page).nth(1)).toContainText('滑坡')
  await openFilter(page)
  await top(page).getByRole('button', { name: '大型', exact: true }).first().click()
  await top(page).getByLabel('威胁人口(人)下限').fill('20')
  await tapSheet(page, '确定')
  // The pattern accepts a single digit between the brackets, so it doesn't match the heading of
  // the unfiltered list with 54 points. This makes the test wait until the filtered list has
  // arrived.
  await expect(page.getByRole('heading', { name: /采集（\d）/ })).toBeVisible()
  // The server gets codes and not the labels of the buttons: '大型' is sent as 'B'. The text of the
  // search field is sent together with the choices from the drawer.
  expect(lastFilter()).toMatchObject({
    txt_Key: '滑坡',
    DISASTERLEVEL: 'B',
    THREATENPEOPLEBEGIN: '20',
    sidx: 'MODIFYTIME',
  })
  await openFilter(page)
  await tapSheet(page, '重置')
  await expect(rows(page).first()).toContainText('改名的滑坡')
  // After a reset, the field must be missing from the request altogether, not just be empty.
  expect(lastFilter()).not.toHaveProperty('DISASTERLEVEL')

  const point = server.store.find('HAZARDBASICINFO', 'DISASTERNAME', '改名的滑坡')!
  // Puts a copy of the point on the phone by SQL, marked as uploaded. The last check of this test
  // expects that deleting the point on the server removes this copy as well.
  await localRows(
    page,
    `insert into tbl_hazardbasicinfo_history (UNIFIEDCODE, ISUPLOAD) values ('${point.UNIFIEDCODE}', '2')`,
  )
  // With `times: 1`, the server refuses the first deletion only. The second attempt below reaches
  // the store and succeeds.
  server.fail('DeleteEntity', { json: { Success: false, Message: '没有权限', Result: null }, times: 1 })
  const remove = () => rows(page).first().getByRole('button', { name: '删除' }).click()
  await remove()
  await answer(page, '确定')
  await expect(page.getByText('删除失败！没有权限')).toBeVisible()
  await remove()
  await answer(page, '确定')
  await expect(page.getByText('删除成功！')).toBeVisible()
  await expect(rows(page).first()).not.toContainText('改名的滑坡')
  // The list shows rows of HAZARDBASICINFO, while the survey data are in DCXM_LANDSLIP. The
  // deletion has to remove both.
  expect(server.store.find('DCXM_LANDSLIP', 'UNIFIEDCODE', point.UNIFIEDCODE)).toBeUndefined()
  // The local copy is deleted too, so that the deleted point doesn't appear offline.
  const onPhone = () => localRows(page, 'select UNIFIEDCODE from tbl_hazardbasicinfo_history')
  // The local copy may disappear later than the message '删除成功！', so the query is repeated until
  // the table is empty.
  await expect.poll(onPhone).toEqual([])
})

/**
 * Opens the list of hazard points, and returns the record of the first one on the server. By default, this point can be
 * edited.
 */
async function openListWithFirstPoint(page: Page, app: App, server: StandIn, AUDITSTATUS = '') {
  const [first] = server.store.rows('HAZARDBASICINFO')
  // The list is sorted by MODIFYTIME, so a date far in the future puts this point into the first
  // row. Both changes must be made before the list loads.
  Object.assign(first, { AUDITSTATUS, MODIFYTIME: '2030-01-01 00:00:00' })
  await app.signIn('field')
  await app.open(`${LISTS}/dataCollection`, { projectGUID: first.F_PROJECTID })
  await expect(rows(page).first()).toContainText(first.DISASTERNAME)
  // This is the row of the store itself. A test that assigns to it changes the answer of the
  // server while the open list still shows the old data.
  return first
}
// The approval has the status 3, as a number or as text. In the first case it appears only when
// the app asks for the point after the list has loaded. In the second case only the list contains
// it, and the later answer has no status. The app has to respect whichever of the two names an
// approval.
for (const [evenIf, listedStatus, statusOfPoint] of [
  ['this began after the list was loaded', '', 3],
  ['the server returns its status only in the list', '3', undefined],
] as const)
  test(`a hazard point cannot be edited or deleted during its approval, even if ${evenIf}`, async ({
    page,
    app,
    server,
  }) => {
    const first = await openListWithFirstPoint(page, app, server, listedStatus)
    // The list is already on the screen, so this changes only what the server returns from now on.
    first.AUDITSTATUS = statusOfPoint
    for (const name of ['编辑', '删除']) {
      await rows(page).first().getByRole('button', { name }).click()
      await expect(page.getByText('此灾害点存在审核数据，不可操作！')).toBeVisible()
      // The message must disappear before the next round. Otherwise the check for '删除' would be
      // satisfied by the message that '编辑' has left.
      await expect(page.getByText('此灾害点存在审核数据，不可操作！')).toBeHidden()
    }
    // Looking at the point remains allowed during an approval, and it opens the read-only page.
    await rows(page).first().getByRole('button', { name: '详情' }).click()
    await expect(top(page)).toHaveAttribute('data-route', /AuditList/)
  })

test('if another point has the code of a listed point by now, the user reads its name before deleting it', async ({
  page,
  app,
  server,
}) => {
  const first = await openListWithFirstPoint(page, app, server)
  // The list was loaded with the old name, so the new name in the question proves that the app
  // asked the server again before deleting.
  first.DISASTERNAME = '乙的滑坡'
  await rows(page).first().getByRole('button', { name: '删除' }).click()
  await expect(page.getByRole('alertdialog')).toContainText('乙的滑坡')
})

test('for the code of a hazard point, the user chooses a province, a city and a county, but no town', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(`${LISTS}/common/CreateCodeWaterIndex/CreateCodeWaterIndex`, { type: 'AvalancheForm' })
  await top(page).getByText('行政区划', { exact: true }).click()
  const wheels = top(page).locator('.van-picker-column')
  // The columns fill one after the other. Waiting for the county in the last one ensures that the
  // count in the next line is taken when the columns are complete.
  await expect(wheels.last()).toContainText('都江堰市')
  await expect(wheels).toHaveCount(3)
})

// In both cases there is no county to choose. An empty list and a list that contains towns
// directly below the city must lead to the same kind of code.
for (const [below, towns] of [
  ['nothing', []],
  ['its towns', [TOWN_BELOW_CITY]],
] as const)
  test(`a new hazard point in a city without counties gets a code if the server lists ${below} below the city`, async ({
    page,
    app,
  }) => {
    await app.signIn('field')
    // The regions are changed before the form opens, so that its picker works with the changed
    // list.
    await removeCounties(page, towns)
    await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { PROJECTID: 'p1' })
    await row(page, 'UNIFIEDCODE').click()
    await top(page).getByText('行政区划', { exact: true }).click()
    await tapSheet(page, '确定')
    await expect(top(page).getByText('四川省成都市', { exact: true })).toBeVisible()
    // Without a county, the code of the city takes its place: 510100 for the city, 01 for a
    // landslide, then four digits for the serial number.
    await expect(top(page).getByText(/^51010001\d{4}$/)).toBeVisible()
    await tapBar(page, '确定')
    await expect(row(page, 'UNIFIEDCODE')).toContainText(/51010001\d{4}$/)
  })

test('in a city without counties, the filter of a list finds the hazard points of a town', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await removeCounties(page, [TOWN_BELOW_CITY])
  const point = server.store.rows('HAZARDBASICINFO').find((one) => one.F_PROJECTID)!
  // A point in such a city has the code of the city as its county too. The town has a longer code
  // that begins with the digits of the city.
  Object.assign(point, { CITY: '510100', COUNTY: '510100', TOWN: '510100101' })
  await app.open(`${LISTS}/dataCollection`, { projectGUID: point.F_PROJECTID })
  await openFilter(page)
  await tapSheet(page, '展开')
  // The order matters, because each tap opens the next level. The town follows the city directly,
  // since there is no county in between.
  for (const name of ['四川省', '成都市', '石碣镇']) await tapSheet(page, name)
  await tapSheet(page, '确定')
  await expect(rows(page)).toHaveCount(1)
  await expect(rows(page)).toContainText(point.DISASTERNAME)

  // The filter still shows the town when it is opened again.
  await openFilter(page)
  await expect(top(page).getByRole('dialog').getByRole('button', { name: '石碣镇', pressed: true })).toBeVisible()
})

test('if the user changes the county and no new hazard point code can be loaded, the old code is removed', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(`${LISTS}/common/CreateCodeWaterIndex/CreateCodeWaterIndex`, { type: 'AvalancheForm' })
  // Called without names, this accepts the region that the picker shows at first. `last()` takes
  // the last match, because the same text can appear more than once on the page.
  const pick = async (...names: string[]) => {
    await top(page).getByText('行政区划', { exact: true }).click()
    for (const name of names) await top(page).getByText(name, { exact: true }).last().click()
    await tapSheet(page, '确定')
  }
  await pick()
  await expect(top(page).getByText(/^51018102\d{4}$/)).toBeVisible()
  // From here on, each request for a new serial number fails, since no `times` limits the failure.
  server.fail('GetMaxCodeNew', { status: 500 })
  await pick('彭州市')
  await expect(page.getByText('顺序号没有取到，请手动输入')).toBeVisible()
  // The old code belongs to the old county. If it stayed on the page, the user could confirm a
  // code that doesn't fit the new county.
  await expect(top(page).getByText('选择行政区划后自动生成')).toBeVisible()
  await tapBar(page, '确定')
  await expect(page.getByText('请输入顺序号！')).toBeVisible()
  // Looks for an existing point of the newly chosen county with the same kind of code. The digits
  // after position 8 are its serial number: '510182020003'.slice(8) gives '0003'. Typing it
  // produces a code that is already in use.
  const taken = server.store.rows('HAZARDBASICINFO').find((r) => /^51018202/.test(r.UNIFIEDCODE))!
  await top(page).getByLabel('顺序号').fill(taken.UNIFIEDCODE.slice(8))
  await tapBar(page, '确定')
  await expect(page.getByText('统一编号重复！')).toBeVisible()
})

test('after the user has chosen another code for a hazard point, they can take back its own code', async ({
  page,
  app,
  server,
}) => {
  const { F_DCXMID: sjlyid, UNIFIEDCODE, TOWNNAME, LOCATION } = server.store.rows('DCXM_LANDSLIP')[0]!
  const code = row(page, 'UNIFIEDCODE')
  await app.signIn('field')
  await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { sjly: '3', sjlyid, UNIFIEDCODE })
  await expect(code).toContainText(UNIFIEDCODE)
  // Goes through the whole code page: region, proposed serial number, own serial number,
  // confirmation.
  const choose = async (county: string, serial: string) => {
    await code.click()
    await top(page).getByText('行政区划', { exact: true }).click()
    await top(page).getByText(county, { exact: true }).last().click()
    await tapSheet(page, '确定')
    // Waits for the proposed serial number first. If it arrived after `fill`, it could replace the
    // number that the test typed.
    await expect(top(page).getByLabel('顺序号')).toHaveValue(/\d{4}/)
    await top(page).getByLabel('顺序号').fill(serial)
    await tapBar(page, '确定')
  }
  await choose('彭州市', '9001')
  // The parts are 510182 for the county, 01 for a landslide and the typed 9001. The town belongs
  // to the old county, so it must not stay in the form.
  await expect(code).toContainText('510182019001')
  await expect(row(page, 'TOWNNAME')).not.toContainText(TOWNNAME)
  // The last four digits are the serial number of the original code, so this choice builds exactly
  // the code that the record already has. The app must accept it, although the code is in use,
  // because this record itself uses it.
  await choose('都江堰市', UNIFIEDCODE.slice(-4))
  await expect(code).toContainText(UNIFIEDCODE)
  // Town and location were changed together with the county, so they have to come back together
  // with the original code.
  await expect(row(page, 'TOWNNAME')).toContainText(TOWNNAME)
  await expect(row(page, 'LOCATION').locator('textarea')).toHaveValue(LOCATION)
})

/** Returns the code that the app proposes for the open form. */
async function readProposal(page: Page) {
  // Leaves the code page open without confirming anything. The caller has to tap '确定' or '取消'
  // before using the form again.
  await row(page, 'UNIFIEDCODE').click()
  await top(page).getByText('行政区划', { exact: true }).click()
  await tapSheet(page, '确定')
  const proposal = top(page).locator('output', { hasText: /^51018101\d{4}$/ })
  return (await proposal.innerText()).trim()
}
// The code is chosen online but the form is never saved, so no stored record contains it. The
// phone itself has to remember the choice. The last two steps show that this affects only the
// proposal: typing the same serial number still works.
test('offline, the phone proposes no code that the user has chosen online, but the user can still enter such a code', async ({
  page,
  app,
}) => {
  const openForm = () => app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { PROJECTID: 'p', PROJECTNAME: '项目' })
  async function confirm(code: string) {
    await tapBar(page, '确定')
    await expect(row(page, 'UNIFIEDCODE')).toContainText(code)
  }
  await app.signIn('field')
  await openForm()
  const chosenOnline = await readProposal(page)
  await confirm(chosenOnline)
  await stayOffline(page)
  // Cutting the connection is not enough: the app also reads this value from localStorage, and
  // here '2' stands for working offline. It must be set before the next page opens.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await openForm()
  // The first visit has left a draft of the form, and the app offers to restore it before the user
  // can go on.
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  expect(await readProposal(page)).not.toBe(chosenOnline)
  await top(page).getByLabel('顺序号').fill(chosenOnline.slice(8))
  await confirm(chosenOnline)
})

// The phone has no record with this code after the deletion, but the server still has it. If the
// phone proposed the code again, the next upload would run into the existing point.
test('offline, the phone does not propose the code of an uploaded point that the user has deleted from the phone', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/user/offlineData/offlineData')
  // The empty list shows that the page has finished loading. The inserts below need the tables of
  // the phone database to exist.
  await expect(top(page).getByText('暂无数据')).toBeVisible()
  const code = '510181019001'
  // One hazard point has a row in two tables on the phone: one with the survey data and one for
  // the lists. Both rows share GUID and code.
  for (const table of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history'])
    await localRows(page, `insert into ${table} (GUID, UNIFIEDCODE, ISUPLOAD) values ('sent', ?, '2')`, [code])
  await localRows(page, "update tbl_hazardbasicinfo_history set DISASTERTYPE = '滑坡'")
  await localRows(page, "insert into local_downloads values ('tbl_landslip_history', 'sent', 0)")
  await app.open('pages/user/offlineData/offlineData')
  await tap(page, '删除')
  await answer(page, '确定')
  await expect(page.getByText('删除成功！')).toBeVisible()
  await stayOffline(page)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { PROJECTID: 'p', PROJECTNAME: '项目' })
  // The highest serial number that the phone has seen is 9001, so the next proposal must end in
  // 9002, although the tables no longer contain that point.
  expect(await readProposal(page)).toBe('510181019002')
})

test('offline, the phone does not propose the code of a point whose ranges the user has opened', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  const point = { UNIFIEDCODE: '510181019001', sjly: '510181019001', origin: '3', type: '滑坡' }
  await app.open(`${LISTS}/setRange`, point)
  await mapReady(page)
  // The code is stored a moment after the page opens. The test has to wait for that before it goes
  // offline, because otherwise the later proposal could be made without it.
  await expect.poll(() => keptValues(page, 'chosenCode:')).toHaveLength(1)
  await stayOffline(page)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { PROJECTID: 'p', PROJECTNAME: '项目' })
  expect(await readProposal(page)).toBe('510181019002')
})

test('online, the app does not propose the code of a new point that is only on the phone', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { PROJECTID: 'p', PROJECTNAME: '项目' })
  const next = await readProposal(page)
  // The new row is on the phone only, so the server would propose the same code a second time. The
  // app has to compare the proposal with the phone.
  await localRows(page, 'insert into tbl_hazardbasicinfo_history (GUID, UNIFIEDCODE) values (?, ?)', ['new', next])
  await tapBar(page, '取消')
  // Twelve digits fit exactly into a JavaScript number, so adding 1 is precise: 510181019001
  // becomes 510181019002.
  expect(await readProposal(page)).toBe(String(Number(next) + 1))
})

// Ticking all rows covers rows that are not loaded yet, so the download first has to fetch the
// rest of the list with GetPageListJson. The delays and errors in this test hit that step, while
// the calls of GetDataSet show which points are really downloaded.
test('after a tap on "全选" (select all), the user can download a long list without the rows that they untick', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/downLoad/downLoad')
  await top(page).getByRole('tab', { name: '在线数据' }).click()
  // Waits until the first row contains the text, so that the following steps work with the new
  // list and not with the previous one.
  const search = async (text: string) => {
    await top(page).getByPlaceholder('请输入灾情名称').fill(text)
    await tap(page, '搜索')
    await expect(rows(page).first()).toContainText(text)
  }
  await search('地面')
  await tap(page, '编辑')
  const bar = top(page).locator('.action-bar')
  const all = bar.getByRole('checkbox', { name: '全选' })
  const tapAll = async () => {
    await hearsSameTick(page)
    await all.click()
  }
  const download = bar.getByRole('button', { name: '下载' })
  await tapAll()
  // `\1` requires the same number on both sides of the slash, as in '已选 23 / 23'. If a row were
  // not selected, the pattern would not match and the test would fail here.
  const total = Number(/已选 (\d+) \/ \1$/m.exec(await bar.innerText())![1])
  expect(total).toBeGreaterThan(10)
  await rows(page).first().click()
  await expect(bar).toContainText(`已选 ${total - 1} / ${total}`)

  // A second tap on "全选" stops the download. A new search stops it too, and the app shows a message.
  await tapAll()
  // The delay keeps the app loading rows long enough for the next tap to interrupt it.
  server.fail('GetPageListJson', { delay: 4000, times: 1 })
  await download.click()
  await expect(bar).toContainText('加载中')
  await tapAll()
  await expect(bar).toContainText(`已选 0 / ${total}`)
  await tapAll()
  server.fail('GetPageListJson', { delay: 4000, times: 1 })
  await download.click()
  await expect(bar).toContainText('加载中')
  // A new search replaces the rows that the selection referred to, so the app must drop the
  // selection as well as the waiting download.
  await search('滑坡')
  await expect(page.getByText('没有开始下载')).toBeVisible()
  await expect(bar).toContainText('已选 0 /')

  await search('地面')
  await tapAll()
  await rows(page).first().click()
  server.fail('GetPageListJson', { status: 500, times: 1 })
  await download.click()
  await expect(page.getByRole('alertdialog')).toContainText('没有全部加载出来')
  // An incomplete list must not start a partial download. No point has been requested so far, and
  // that also holds for the two downloads stopped above.
  expect(server.calls('GetDataSet')).toHaveLength(0)
  await answer(page, '重试')
  // One row was unticked before the download, so with 23 rows there are 22 requests. The retry
  // must keep that choice.
  await expect.poll(() => server.calls('GetDataSet').length).toBe(total - 1)

  // The download also starts if the user switches to the downloads tab while the rows are still being loaded.
  await top(page).getByRole('tab', { name: '在线数据' }).click()
  await expect(rows(page).first()).toContainText('地面')
  await tap(page, '编辑')
  await tapAll()
  server.fail('GetPageListJson', { delay: 1500, times: 1 })
  await download.click()
  await expect(bar).toContainText('加载中')
  await top(page).getByRole('tab', { name: '下载管理' }).click()
  // The calls add up over the whole test. The first download made `total - 1` and this one,
  // without an unticked row, makes `total`: with 23 rows, 22 + 23 = 45.
  await expect.poll(() => server.calls('GetDataSet').length).toBe(2 * total - 1)
})

test('on the download page, resetting the filter of the hazard points also resets the filter of the tasks', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/downLoad/downLoad')
  // Reads the latest request. `queryJson` is a text with JSON inside the body, so it has to be
  // parsed separately.
  const requestedCategory = () => JSON.parse((server.calls('WorkProgressList').at(-1)!.body as Row).queryJson).CATEGORY
  const section = (name: string) => top(page).getByRole('dialog').getByRole('button', { name, exact: true })
  await openFilter(page)
  await expect(section('开始时间')).toBeVisible()
  await tapSheet(page, '核查')
  await tapSheet(page, '确定')
  await expect.poll(requestedCategory).toBe('核查')

  await top(page).getByRole('tab', { name: '在线数据' }).click()
  await openFilter(page)
  await expect(section('操作类型')).toBeVisible()
  // These sections belong to the tasks only. The drawer for the hazard points must not show them,
  // and yet its reset has to clear them.
  for (const name of ['开始时间', '结束时间', '处理类型']) await expect(section(name)).toHaveCount(0)
  await tapSheet(page, '重置')
  await top(page).getByRole('tab', { name: '待处理' }).click()
  // After the reset, the request names both categories again, which is what the page asks for when
  // nothing is chosen.
  await expect.poll(requestedCategory).toBe('核查,巡排查')
})

test('the list of offline data keeps its filter and its scroll position when the user deletes a row', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/user/offlineData/offlineData')
  await expect(top(page).getByText('暂无数据')).toBeVisible()
  // The Swedish format gives the date as year, month and day with hyphens, like the times in the
  // database. It is taken in the browser, because the test itself may run in another time zone.
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  // Twenty points are from today and the last one is from an earlier year, so the filter must
  // leave twenty. Adding 10 to `n` keeps two digits: point 0 gets the second 10, and point 19 the
  // second 29.
  const points = Array.from({ length: 21 }, (_, n) => {
    const time = n < 20 ? `${today} 00:00:${n + 10}` : '2024-05-01 12:00:00'
    return `('p${n}', '5101810100${n + 10}', '滑坡${n}', '滑坡', '2', '${time}')`
  })
  const columns = 'GUID, UNIFIEDCODE, DISASTERNAME, DISASTERTYPE, ISUPLOAD, MODIFYTIME'
  await localRows(page, `insert into tbl_hazardbasicinfo_history (${columns}) values ${points.join()}`)
  await openFilter(page)
  await pickToday(page)
  await tapSheet(page, '确定')
  await expect(rows(page)).toHaveCount(10)
  // The list shows ten rows at first and loads ten more when the user reaches the end.
  await rows(page).last().scrollIntoViewIfNeeded()
  await expect(rows(page)).toHaveCount(20)

  // Text in the search field has no effect until the user taps the search button.
  await top(page).getByPlaceholder('请输入名称').fill('泥石流')
  // The newest point comes first, so the last row is the oldest one of today. The first deletion
  // hits 滑坡0 (19 - 19) and the second 滑坡1 (19 - 18). If the list jumped back to ten rows, the
  // count would be wrong.
  for (const left of [19, 18]) {
    await rows(page).last().getByRole('button', { name: '删除' }).click()
    await expect(page.getByRole('alertdialog')).toContainText(`滑坡${19 - left}`)
    await answer(page, '确定')
    await expect(rows(page)).toHaveCount(left)
    // With the position kept, the last row is still visible after the deletion, so the user can go
    // on from there.
    await expect(rows(page).last()).toBeInViewport()
  }
})

/** Ticks all fissures on the download page. */
async function tickFissures(page: Page) {
  // Expects the download page to be open, and leaves the rows ticked but the download not started.
  // The callers differ in what they prepare between these two steps.
  await top(page).getByRole('tab', { name: '在线数据' }).click()
  await top(page).getByPlaceholder('请输入灾情名称').fill('地裂缝')
  await tap(page, '搜索')
  await expect(rows(page).first()).toContainText('地裂缝')
  await tap(page, '编辑')
  await top(page).locator('.action-bar').getByRole('checkbox', { name: '全选' }).click()
}

test('the list of offline data shows the points that the user has just downloaded', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/user/offlineData/offlineData')
  await expect(top(page).getByText('暂无数据')).toBeVisible()
  // Opens the download page on top of the list. The list below was loaded when it was empty, so it
  // has to load again when the user comes back.
  await tap(page, '下载')
  await tickFissures(page)
  await tapBar(page, '下载')
  await expect(top(page).getByText('下载完成').first()).toBeVisible()
  // The first '下载完成' may belong to one of several points. The check that nothing is still '下载中'
  // makes the test wait for the last one.
  await expect(top(page).getByText('下载中')).toHaveCount(0)
  await page.goBack()
  await expect(rows(page).first()).toContainText('地裂缝')
})

test('if the phone closes the app during a download, the user can continue the download after a restart of the app', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/application')
  await page.getByRole('navigation', { name: '应用' }).getByRole('button', { name: '下载' }).click()
  await tickFissures(page)
  // Slows each point down, so that some are finished and others still open while the test leaves
  // the page and restarts the app.
  server.fail('GetDataSet', { delay: 1000 })
  await tapBar(page, '下载')
  await expect(top(page).getByText('下载完成').first()).toBeVisible()
  const question = page.getByRole('alertdialog')
  // The browser's back button and the button in the page are separate ways to leave, and both must
  // ask the question. '继续下载' keeps the user on the page, so the loop can try the second way.
  for (const back of [() => page.goBack(), () => top(page).getByRole('button', { name: '返回' }).click()]) {
    await back()
    await expect(question).toContainText(/还有 \d+ 项没有下载到手机上/)
    await question.getByRole('button', { name: '继续下载' }).click()
  }

  await page.evaluate(() => {
    // Defines the property on the document itself, which hides the browser's own value. The event
    // in the next line then tells the app that it has gone into the background, which a phone does
    // before it closes an app.
    Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await page.reload()
  await expect(top(page).getByText('下载完成').first()).toBeVisible()
  await page.waitForTimeout(700)

  // The phone has closed the app, and the user starts it again on the home page.
  await app.open('pages/index')
  await expect(question).toContainText(/还有 \d+ 项没有下载到手机上/)
  // An empty rule replaces the one with the delay, so that the rest of the download runs at normal
  // speed.
  server.fail('GetDataSet', {})
  await question.getByRole('button', { name: '继续下载' }).click()
  await expect(top(page).getByText('下载完成').first()).toBeVisible()
  await expect(top(page).getByText('下载中')).toHaveCount(0)
  const points = server.store.rows('HAZARDBASICINFO').filter((row) => /地裂缝/.test(row.DISASTERNAME))
  // The count has to match the server exactly: a lower number would mean a lost point, and a
  // higher one a point that was stored twice.
  expect(await localRows(page, 'select count(*) n from tbl_hazardbasicinfo_history')).toEqual([{ n: points.length }])
  await page.goBack()
  await expect(top(page).getByText('通知公告', { exact: true })).toBeVisible()

  // The download is complete, so the user is not asked again.
  await app.open('pages/application/application')
  // `toHaveCount(0)` would pass at once if the question simply had not appeared yet. The fixed
  // wait gives a wrong question time to show up.
  await page.waitForTimeout(2000)
  await expect(question).toHaveCount(0)
})

test('a download that stopped because the phone was full can be continued when there is free space again', async ({
  page,
  context,
  app,
  server,
}) => {
  const devtools = await context.newCDPSession(page)
  const { origin } = server
  const question = page.getByRole('alertdialog')
  await app.signIn('field')
  await app.open('pages/application/downLoad/downLoad')
  await tickFissures(page)
  await localRows(page, 'select 1 from tbl_hc')
  await refuseToKeep(page)
  // Leaves one byte for the whole origin, so the browser refuses to store anything more. The rows
  // are ticked and the database has been used before this, so that the lack of space hits the
  // download and not its preparation.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 })
  server.fail('GetDataSet', { delay: 500 })
  await tapBar(page, '下载')
  await expect(question).toContainText('手机存储空间不足')
  await answer(page, '确定')
  await expect(top(page).getByText('下载失败，请重新开始')).toBeVisible()
  await expect(top(page).getByText('暂停下载').first()).toBeVisible()
  await expect(top(page).getByText('下载中')).toHaveCount(0)
  // Taken after the download has stopped. A second later, the number must be the same: trying the
  // remaining points would be useless while the phone is full.
  const callCount = server.calls('GetDataSet').length
  // First makes sure that the app did try to keep something and was refused. Only then does it
  // mean something that neither a second dialog nor the message `NOT_KEPT` appears.
  await expect.poll(() => refusedToKeep(page)).toBeGreaterThan(0)
  await page.waitForTimeout(1000)
  await expect(question).toHaveCount(0)
  await expect(page.getByText(NOT_KEPT)).toHaveCount(0)
  expect(server.calls('GetDataSet')).toHaveLength(callCount)

  // Without `quotaSize`, the browser returns to its normal limit for this origin.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin })
  server.fail('GetDataSet', {})
  await app.open('pages/index')
  await expect(question).toContainText(/还有 \d+ 项没有下载到手机上/)
  await answer(page, '继续下载')
  await expect(top(page).getByText('下载完成').first()).toBeVisible()
  await expect(top(page).getByText(/下载中|暂停下载/)).toHaveCount(0)
  await page.goBack()
  await app.open('pages/index')
  await page.waitForTimeout(2000)
  await expect(question).toHaveCount(0)
})

test.describe('upload of records that were saved offline', () => {
  const CODE = '510181019001'
  // Basis for new points that exist only on the phone. ISUPLOAD '1' marks a row that still has to
  // be uploaded. Tests spread this object and replace the GUID, the code or the author where they
  // need several points.
  const point = { GUID: 'u1', UNIFIEDCODE: CODE, SJLY: '3', ISUPLOAD: '1', DATASTATUS: '1' }
  // Builds the statement from the keys of the row. An array inside a template is joined with
  // commas, so { GUID, TASKGUID } gives `(GUID,TASKGUID) values (?,?)`. The values are passed
  // separately, so quotes in them do no harm.
  const insert = (page: Page, table: string, row: Row) => {
    const keys = Object.keys(row)
    return localRows(page, `insert into ${table} (${keys}) values (${keys.map(() => '?')})`, Object.values(row))
  }

  /** Stores a new hazard point with a photo and a range on the phone, and a patrol, as the offline forms do. */
  async function storeCollected(page: Page, task: Row) {
    await insert(page, 'tbl_landslip_history', { ...point, DISASTERUNITNAME: '离线滑坡' })
    await insert(page, 'tbl_hazardbasicinfo_history', { ...point, DISASTERNAME: '离线滑坡', DISASTERTYPE: '滑坡' })
    await insert(page, 'tbl_spatialinfo_history', {
      GUID: 'r1',
      SPATIALID: 'r1',
      SUBCODE: CODE,
      SPATIALNAME: '威胁范围',
      LAYERID: 'l2',
      BOUNDARY: '[{"GeoType":"Point"}]',
      ISUPLOAD: '1',
      DATASTATUS: '1',
    })
    await insert(page, 'tbl_xc_record', { GUID: 'x1', TASKGUID: task.GUID, XCINFO: '无变化', ISUPLOAD: '1' })
    // Writes the file into the private file system of the browser, at the path that the row in
    // mediaTable names below. Missing folders are created. The file is complete only after
    // `close()`.
    await page.evaluate(async (data) => {
      let folder = await navigator.storage.getDirectory()
      for (const name of ['_doc', 'media']) folder = await folder.getDirectoryHandle(name, { create: true })
      const file = await (await folder.getFileHandle('a.png', { create: true })).createWritable()
      await file.write(Uint8Array.from(atob(data), (c) => c.charCodeAt(0)))
      await file.close()
    }, png)
    // Despite its name, `unifiedcode` contains the GUID of the point here. The link therefore
    // survives when the point gets another code.
    const photo = { unifiedcode: 'u1', name: '照片', path: '_doc/media/a.png', fileName: '后缘.png', ext: 'png' }
    await insert(page, 'mediaTable', { ...photo, type: 'landslip' })
  }

  // Returns as soon as the download was requested, so that the caller can check a question or an
  // error. `download` is the variant that waits for success.
  async function startDownload(page: Page, app: App, code: string) {
    await app.open('pages/application/downLoad/downLoad')
    await top(page).getByRole('tab', { name: '在线数据' }).click()
    await top(page).getByPlaceholder('请输入灾情名称').fill(code)
    await tap(page, '搜索')
    // The rows of the previous list may still be visible. With exactly one row left, the tap below
    // can only hit the wanted point.
    await expect(rows(page)).toHaveCount(1)
    await tap(page, '编辑')
    await rows(page).click()
    await tapBar(page, '下载')
  }
  async function download(page: Page, app: App, code: string) {
    await startDownload(page, app, code)
    await expect(top(page).getByText('下载完成')).toBeVisible()
  }

  test('a download for which the server has no data does not count as complete', async ({ page, app, server }) => {
    await app.signIn('field')
    // The answer is formally a success, but its list is empty. The app has to look at the content
    // and not only at `Success`.
    server.fail('GetDataSet', { json: { Success: true, Result: { 基本信息: [] } } })
    await startDownload(page, app, server.store.rows('DCXM_LANDSLIP')[0]!.UNIFIEDCODE)
    await expect(top(page).getByText('服务器上没有数据')).toBeVisible()
    await expect(top(page).getByText('下载完成')).toHaveCount(0)
  })

  // Returns at any of the three possible ends, so callers have to check which one it was. It is
  // not suited for uploads that stop with a question, because none of these texts appears then;
  // such tests tap '上传' themselves.
  const start = async (page: Page) => {
    await tap(page, '上传')
    await expect(page.getByText(/全部上传完成|部分数据没有上传|网络中断/)).toBeVisible()
  }

  test('after an upload, the list of hazard points below shows what was uploaded', async ({ page, app, server }) => {
    const { UNIFIEDCODE, DISASTERUNITNAME } = server.store.rows('DCXM_LANDSLIP')[0]!
    await app.signIn('field')
    await download(page, app, UNIFIEDCODE)
    await app.open(`${LISTS}/dataCollection`)
    // Simulates an edit on the phone by SQL. ISUPLOAD '1' marks the row as not uploaded, which is
    // why the online list offers '去上传' instead of opening the form.
    await localRows(page, `update tbl_landslip_history set LOCATION = '新地址', ISUPLOAD = '1'`)
    await top(page).getByPlaceholder('请输入灾情名称').fill(DISASTERUNITNAME)
    await tap(page, '搜索')
    await expect(rows(page)).toHaveCount(1)
    await rows(page).getByRole('button', { name: '编辑' }).click()
    await answer(page, '去上传')
    await start(page)
    await tapSheet(page, '关闭')
    await page.goBack()
    // The list was loaded before the upload. It shows the new address only if it loads again after
    // the user returns.
    await expect(rows(page)).toContainText('新地址')
  })

  // First runs an undisturbed upload and counts its calls. Then it repeats the upload once for
  // each call and loses the response of exactly that call, although the server has handled it.
  // After each round, the server must have one copy of everything.
  test('if any response is lost during an upload, a retry does not store anything twice', async ({
    page,
    app,
    server,
  }) => {
    // Triples the time limit, because the upload runs once more than it has calls.
    test.slow()
    const { store } = server
    await app.signIn('field')

    // Download another point, which stays unedited on the phone while its server version changes.
    await app.open('pages/application/downLoad/downLoad')
    await top(page).getByRole('tab', { name: '在线数据' }).click()
    await expect(rows(page).first()).toBeVisible()
    await tap(page, '编辑')
    await rows(page).first().click()
    await tapBar(page, '下载')
    await expect(top(page).getByText('下载完成')).toBeVisible()
    const [downloaded] = await localRows(page, 'select * from tbl_hazardbasicinfo_history')
    const listedPoint = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', downloaded.UNIFIEDCODE)!
    // This happens after the download, so the phone has an older version. The check at the end
    // shows that no round wrote that old version back.
    listedPoint.LOCATION = '后来改的'

    await app.open('pages/user/offlineData/offlineData')
    await expect(rows(page)).toHaveText(/已下载/)
    const task = store.rows('TASK_ASSIGNMENT')[0]
    await storeCollected(page, task)
    // Returns phone and server to the state before the upload, so that each round starts equally.
    // The uploaded state, the ids from the server and the notes about sent files have to go,
    // because the app uses them to recognize what it has already sent.
    const resetData = async () => {
      for (const table of ['tbl_landslip_history', 'tbl_hazardbasicinfo_history'])
        await localRows(page, `update ${table} set ISUPLOAD = '1', SJLYID = '' where UNIFIEDCODE = ?`, [CODE])
      await localRows(page, `update tbl_spatialinfo_history set ISUPLOAD = '1', GUID = 'r1', SJLYID = ''`)
      await localRows(page, `update tbl_xc_record set ISUPLOAD = '1', GUID = 'x1'`)
      await localRows(page, 'update mediaTable set fileKey = null, sent = null')
      // Delete only the data of new records, and keep the hazard point that was downloaded.
      for (const table of ['local_extra', 'local_downloads'])
        await localRows(page, `delete from ${table} where guid in ('u1', 'r1', 'x1')`)
      // The filter by code leaves the other points in these two tables. The tables in the next
      // loop are emptied completely; setting `length` to 0 keeps the same array, which the store
      // continues to use.
      for (const table of ['DCXM_LANDSLIP', 'HAZARDBASICINFO']) store.drop(table, 'UNIFIEDCODE', CODE)
      for (const table of ['mediaBinding', 'mediaFile', 'SPATIALINFO_HISTORY', 'XC_RECORD'])
        store.rows(table).length = 0
    }

    let calls = 0
    let lostCall = 0
    await page.route(/\/(api|media)\//, async (route) => {
      // `calls` is 1 at the first request, so with `lostCall` 0 the comparison never matches and
      // round 0 loses nothing.
      if (++calls !== lostCall) return route.continue()
      // The server handles the request, but its response is lost.
      await route.fetch()
      await route.abort()
    })
    // `total` starts at 1 only so that the loop begins, and round 0 replaces it by the real
    // number. With 12 calls, the loop runs 13 times: once without a loss, then with call 1 to call
    // 12 lost.
    for (let total = 1; lostCall <= total; lostCall++) {
      await resetData()
      calls = 0
      await start(page)
      if (!lostCall) total = calls
      else {
        const continueButton = top(page).getByRole('dialog').getByRole('button', { name: '继续上传', exact: true })
        // If the lost response belongs to a background request, the upload continues without a question to the user.
        await expect(continueButton.or(page.getByText('全部上传完成。'))).toBeVisible()
        // The question depends on which call was lost. Both outcomes have to end in a complete
        // upload.
        if (await continueButton.isVisible()) await continueButton.click()
        await expect(page.getByText('全部上传完成。')).toBeVisible()
      }
      const record = store.rows('DCXM_LANDSLIP').filter((r) => r.UNIFIEDCODE === CODE)
      const callNumber = `call ${lostCall} of ${total}`
      // `toMatchObject` compares arrays with their length, so a second copy fails here and in the
      // checks below. `callNumber` tells in the error message which lost response caused it.
      expect(record, callNumber).toMatchObject([{ GUID: 'u1', DISASTERUNITNAME: '离线滑坡' }])
      // The photo must be linked to the id that the server gave the point, not to the GUID from
      // the phone.
      expect(store.rows('mediaBinding'), callNumber).toMatchObject([{ owner: record[0].F_DCXMID }])
      expect(store.rows('SPATIALINFO_HISTORY'), callNumber).toMatchObject([{ SUBCODE: CODE, LAYERID: 'l2', SJLY: '3' }])
      const patrols = store.rows('XC_RECORD').filter((r) => r.TASKGUID === task.GUID)
      expect(patrols, callNumber).toMatchObject([{ XCINFO: '无变化' }])
      await tapSheet(page, '关闭')
      // The upload does not concern the downloaded point.
      await expect(rows(page).filter({ hasText: '离线滑坡' })).toContainText('已上传')
      await expect(rows(page).filter({ hasText: '已下载' })).toHaveCount(1)
    }
    // After the loop, `lostCall` is `total + 1`, so this requires at least 8 calls. If the route
    // no longer matched the calls of the app, the loop would test next to nothing and still pass
    // without this line.
    expect(lostCall).toBeGreaterThan(8)
    expect(listedPoint.LOCATION).toBe('后来改的')
  })

  test('the upload of a record that was edited offline changes only the edited fields on the server', async ({
    page,
    app,
    server,
  }) => {
    const record = server.store.rows('DCXM_LANDSLIP')[0]
    // Gives the record two more values. They must still be there after the upload, which shows
    // that the app doesn't replace the whole record.
    Object.assign(record, { OWN: [1], FD: '1' })
    // `record` is the live row of the store and changes with the upload, so the comparison needs a
    // deep copy.
    const original = structuredClone(record)
    await app.signIn('field')
    await download(page, app, record.UNIFIEDCODE)
    // This edit doesn't set ISUPLOAD, and the upload must still find it.
    await localRows(page, `update tbl_landslip_history set LOCATION = '现场改的'`)

    await app.open('pages/user/offlineData/offlineData')
    await start(page)
    const [call, ...more] = server.calls('SaveBySH')
    expect(more).toEqual([])
    expect(call.query.keyValue).toBe(original.F_DCXMID)
    // `toEqual` covers each field: apart from the edited location, only the time of the update may
    // differ.
    expect(record).toEqual({ ...original, LOCATION: '现场改的', UPDATETIME: expect.anything() })
  })

  test('if a colleague has changed a field that the user edited offline, the upload asks which value to keep', async ({
    page,
    app,
    server,
  }) => {
    const record = server.store.rows('DCXM_LANDSLIP')[0]
    // The common starting point. The phone then changes VILLAGE, TEAM and DISASTERLEVEL, and the
    // server changes THREATENPEOPLE, SURVEYDEPT, TEAM and DISASTERLEVEL. Only TEAM and
    // DISASTERLEVEL were changed on both sides, so the app may ask about these two and must merge
    // the rest by itself.
    Object.assign(record, { THREATENPEOPLE: '8', VILLAGE: '幸福村', TEAM: '1组', DISASTERLEVEL: 'D' })
    await app.signIn('field')
    await download(page, app, record.UNIFIEDCODE)
    const change = { VILLAGE: '红旗村', TEAM: '2组', DISASTERLEVEL: 'C' }
    for (const [field, value] of Object.entries(change))
      await localRows(page, `update tbl_landslip_history set ${field} = ?`, [value])
    Object.assign(record, { THREATENPEOPLE: '30', SURVEYDEPT: '别的单位', TEAM: '3组', DISASTERLEVEL: 'B' })

    // During the approval of a hazard point, none of its data is uploaded.
    const listed = server.store.find('HAZARDBASICINFO', 'UNIFIEDCODE', record.UNIFIEDCODE)!
    // Status '3' stops the upload before anything is sent. Setting it to '2' further down ends the
    // approval, and the same changes can then be uploaded.
    listed.AUDITSTATUS = '3'
    await app.open('pages/user/offlineData/offlineData')
    await start(page)
    await tapSheet(page, '关闭')
    await expect(rows(page).first()).toContainText('未上传，此灾害点存在审核数据，不可操作！')
    expect(server.calls('SaveBySH')).toEqual([])
    listed.AUDITSTATUS = '2'

    await tap(page, '上传')
    const choice = (name: string) => top(page).getByRole('radiogroup', { name, exact: true })
    await expect(choice('组').getByRole('radio')).toHaveText([/手机上的2组/, /服务器上的3组/])
    await expect(choice('灾情等级').getByRole('radio')).toHaveText([/中型/, /大型/])
    // A third group would mean that the app also asks about a field that only one side has
    // changed.
    await expect(top(page).getByRole('radiogroup')).toHaveCount(2)
    // Takes the phone's value for both fields, and the next line changes one of them back to the
    // server's value. The result is therefore mixed: TEAM '2组' from the phone, DISASTERLEVEL 'B'
    // (大型) from the server.
    await tapSheet(page, '全部用手机上的')
    await choice('灾情等级').getByText('大型').click()
    await tapSheet(page, '以后再选')
    await tapSheet(page, '继续上传')
    // Postponing the decision must not lose it: when the question comes back, both choices are
    // still made.
    await expect(top(page).getByRole('radio', { checked: true })).toHaveText([/2组/, /大型/])
    // If the save gets no response, the retry doesn't ask again which value to keep.
    server.fail('SaveBySH', { silent: true, times: 1 })
    // The upload dialog ignores a second tap within 0.4 seconds, so that a double tap doesn't hit the next button.
    await page.waitForTimeout(500)
    await tapSheet(page, '继续上传')
    await expect(top(page).getByRole('radiogroup')).toHaveCount(0)
    await expect(page.getByText('部分数据没有上传')).toBeVisible()
    await tapSheet(page, '继续上传')
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    const mergedFields = {
      VILLAGE: '红旗村',
      TEAM: '2组',
      DISASTERLEVEL: 'B',
      THREATENPEOPLE: '30',
      SURVEYDEPT: '别的单位',
    }
    // The record contains the phone's village, the chosen value for each conflict, and the two
    // fields that only the colleague changed.
    expect(record).toMatchObject(mergedFields)
    // The local copy equals the server version, and nothing is left to upload.
    expect(await localRows(page, 'select * from tbl_landslip_history')).toMatchObject([mergedFields])
    // A second upload must send nothing. If the local copy differed from the server in any merged
    // field, the app would find a change and save again.
    const saves = server.calls('SaveBySH').length
    await tapSheet(page, '关闭')
    await tap(page, '上传')
    await expect(page.getByText('没有需要上传的数据。')).toBeVisible()
    expect(server.calls('SaveBySH')).toHaveLength(saves)
  })

  test('if an approval is checking a hazard point, a user who edits the point offline is warned', async ({
    page,
    app,
    server,
  }) => {
    const [underApproval, open] = server.store.rows('DCXM_LANDSLIP')
    server.store.find('HAZARDBASICINFO', 'UNIFIEDCODE', underApproval.UNIFIEDCODE)!.AUDITSTATUS = '3'
    await app.signIn('field')
    // Both downloads need the server, so they come before the connection is cut. The phone thus
    // knows of the approval from the downloaded data alone.
    for (const { UNIFIEDCODE } of [underApproval, open]) await download(page, app, UNIFIEDCODE)
    await insert(page, 'tbl_landslip_history', { ...point, DISASTERUNITNAME: '离线滑坡' })
    await insert(page, 'tbl_hazardbasicinfo_history', { ...point, DISASTERNAME: '离线滑坡', DISASTERTYPE: '滑坡' })
    // Aborts calls of the server and of the settings, so the app can't ask for the current status
    // when the user taps '编辑'.
    await page.route(/\/(api|settings)/, (route) => route.abort())
    await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
    const edit = (name: string) =>
      rows(page).filter({ hasText: name }).getByRole('button', { name: '编辑', exact: true }).click()
    const isOpen = (name: string) => expect(row(page, 'DISASTERUNITNAME').locator('input, textarea')).toHaveValue(name)

    // The online list shows the local points when the app is offline, so both lists have to give
    // the same warning.
    for (const list of [`${LISTS}/dataCollection`, 'pages/user/offlineData/offlineData']) {
      await app.open(list)
      // A downloaded point without an approval and a new point must open without a question. This
      // shows that the warning is tied to the approval and not to working offline.
      for (const name of [open.DISASTERUNITNAME, '离线滑坡']) {
        await edit(name)
        await isOpen(name)
        await page.goBack()
      }
      const question = page.getByRole('alertdialog')
      await edit(underApproval.DISASTERUNITNAME)
      await expect(question).toHaveText(/此灾害点存在审核数据，修改后可能无法上传。是否继续编辑？/)
      await answer(page, '取消')
      // The two downloaded points and the new one are still listed, so '取消' has left the user on
      // the list.
      await expect(rows(page)).toHaveCount(3)
      await edit(underApproval.DISASTERUNITNAME)
      await answer(page, '确定')
      await isOpen(underApproval.DISASTERUNITNAME)
    }
  })

  test("if a user uploads a colleague's record from a shared phone, the colleague stays the author of the record", async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    // The point names another user as its creator than the one who is signed in. The separate row
    // in `local_extra` adds the name, which the app needs for its question.
    const colleaguesPoint = { ...point, CREATORUSERID: '77' }
    await insert(page, 'tbl_landslip_history', { ...colleaguesPoint, DISASTERUNITNAME: '何敏的滑坡' })
    await insert(page, 'tbl_hazardbasicinfo_history', {
      ...colleaguesPoint,
      DISASTERNAME: '何敏的滑坡',
      DISASTERTYPE: '滑坡',
    })
    await insert(page, 'local_extra', { tbl: 'author', guid: 'u1', json: JSON.stringify({ id: '77', name: '何敏' }) })

    await tap(page, '上传')
    await expect(top(page).getByText('何敏在这部手机上还有 1 项数据没有上传。')).toBeVisible()
    await tapSheet(page, '先不上传')
    await expect(top(page).getByText('留在手机上，等他自己上传')).toBeVisible()
    // Declining is not a failure: the dialog says that nothing was uploaded, and the progress
    // stays at 0%.
    await expect(top(page).getByText('没有上传数据。')).toBeVisible()
    await expect(top(page).getByText('0%', { exact: true })).toBeVisible()
    await tapSheet(page, '关闭')
    await expect(rows(page).first()).toContainText('未上传，何敏填写')
    expect(server.store.find('DCXM_LANDSLIP', 'GUID', 'u1')).toBeUndefined()

    await tap(page, '上传')
    await tapSheet(page, '替他上传')
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    // The record is sent with the session of the current user, yet both author fields must name
    // the colleague.
    expect(server.store.find('DCXM_LANDSLIP', 'GUID', 'u1')).toMatchObject({ CREATORUSERID: '77', CREATEUSER: '何敏' })
  })

  test("before a download overwrites a colleague's changes on a shared phone, the app names the colleague", async ({
    page,
    app,
    server,
  }) => {
    const { UNIFIEDCODE } = server.store.rows('DCXM_LANDSLIP')[0]!
    await app.signIn('field')
    await download(page, app, UNIFIEDCODE)
    await localRows(page, "update tbl_landslip_history set LOCATION = '现场改的'")
    // Downloading the same point again would replace the edited row, so the app has to ask first.
    // At this stage the phone has no note about another author, and the question names nobody.
    await startDownload(page, app, UNIFIEDCODE)
    await expect(page.getByRole('alertdialog')).toContainText('是否覆盖?手机上还没有上传的修改将会丢失。')
    await answer(page, '不覆盖')
    // The downloaded row has a GUID that the test doesn't know in advance. The note about the
    // author must use the same one, or the app could not match them.
    const [{ GUID }] = (await localRows(page, 'select GUID from tbl_landslip_history')) as [Row]
    await insert(page, 'local_extra', { tbl: 'author', guid: GUID, json: JSON.stringify({ id: '77', name: '何敏' }) })
    await startDownload(page, app, UNIFIEDCODE)
    await expect(page.getByRole('alertdialog')).toContainText('上传的修改将会丢失，包括何敏的修改。')
  })

  test('if a new point on the phone has the same code as another point, the other point can be downloaded after the upload', async ({
    page,
    app,
    server,
  }) => {
    const { store } = server
    const { UNIFIEDCODE } = store.rows('DCXM_LANDSLIP')[0]!
    // Both points also have the same name, and only their positions differ.
    const sameCodeAndName = { UNIFIEDCODE: CODE, DISASTERUNITNAME: '离线滑坡', DISASTERNAME: '离线滑坡' }
    // The point is stored in three tables on the server, and all three must agree on the new code
    // and name.
    for (const table of ['LANDSLIP', 'DCXM_LANDSLIP', 'HAZARDBASICINFO'])
      Object.assign(store.find(table, 'UNIFIEDCODE', UNIFIEDCODE)!, sameCodeAndName)
    const range = { GUID: 'r2', SPATIALID: 'r2', SUBCODE: CODE, SPATIALNAME: '威胁范围', LAYERID: 'l2', BOUNDARY: '[]' }
    store.rows('SPATIALINFO_HISTORY').push(range)
    const other = store.find('DCXM_LANDSLIP', 'UNIFIEDCODE', CODE)!
    // Keeps a copy of the other point and its range. The upload of the new point must leave both
    // untouched, although code and name are equal.
    const before = structuredClone([other, range])
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    await storeCollected(page, store.rows('TASK_ASSIGNMENT')[0]!)
    // The position is the one thing by which the app can tell that these are two points and not
    // one that was uploaded earlier.
    await localRows(page, "update tbl_landslip_history set LONGITUDE = '103.71', LATITUDE = '31.2'")
    await startDownload(page, app, CODE)
    // Storing both points under one code would mix their data on the phone, so the download is
    // refused until the new point has been uploaded.
    await expect(page.getByRole('alertdialog')).toContainText(/统一编号相同.*请先在“离线数据”中上传/)
    await answer(page, '知道了')
    await expect(top(page).getByText('还没有下载任务')).toBeVisible()

    await app.open('pages/user/offlineData/offlineData')
    await tap(page, '上传')
    await tapSheet(page, '改用新编号')
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    const own = store.find('DCXM_LANDSLIP', 'GUID', 'u1')!
    expect(own).toMatchObject({ DISASTERUNITNAME: '离线滑坡', UNIFIEDCODE: expect.not.stringMatching(CODE) })
    expect(store.rows('mediaBinding')).toMatchObject([{ owner: own.F_DCXMID }])
    // The range on the phone refers to its point by the code, so it has to move to the new code
    // together with the point. The server's own range keeps the old one.
    expect(store.rows('SPATIALINFO_HISTORY')).toMatchObject([range, { SUBCODE: own.UNIFIEDCODE }])
    expect([other, range]).toEqual(before)

    await download(page, app, CODE)
    // The comparison gives 0 or 1, so ranges with another code come first and the range with
    // `CODE` comes last. This makes the order in the check below fixed.
    const codes = 'select SPATIALID, SUBCODE from tbl_spatialinfo_history order by SUBCODE = ?'
    expect(await localRows(page, codes, [CODE])).toMatchObject([
      { SUBCODE: own.UNIFIEDCODE },
      { SPATIALID: 'r2', SUBCODE: CODE },
    ])
    expect(await localRows(page, 'select GUID from tbl_landslip_history order by id')).toEqual([
      { GUID: 'u1' },
      { GUID: other.GUID },
    ])
  })

  test('if the server refuses a record, that record stays on the phone and all other records are uploaded', async ({
    page,
    app,
    server,
  }) => {
    const taken = server.store.find('HAZARDBASICINFO', 'DISASTERTYPE', '滑坡')!.UNIFIEDCODE
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    // The first point collides with an existing code, and the second one is valid. The order
    // matters: the refused record comes first and must not block the next one.
    for (const [GUID, UNIFIEDCODE, DISASTERUNITNAME] of [
      ['u1', taken, '编号撞了'],
      ['u2', CODE, '好的'],
    ]) {
      const localPoint = { ...point, GUID, UNIFIEDCODE }
      await insert(page, 'tbl_landslip_history', { ...localPoint, DISASTERUNITNAME })
      await insert(page, 'tbl_hazardbasicinfo_history', {
        ...localPoint,
        DISASTERNAME: DISASTERUNITNAME,
        DISASTERTYPE: '滑坡',
      })
    }
    const range = { GUID: 'r1', SPATIALID: 'r1', LAYERID: 'l2', BOUNDARY: '[]', ISUPLOAD: '1' }
    // Belongs to the refused point and contains its code twice, in SUBCODE and SJLYID. Both have
    // to change when the point gets a new code.
    await insert(page, 'tbl_spatialinfo_history', { ...range, SUBCODE: taken, SJLYID: taken, SJLY: '3' })
    const before = structuredClone(server.store.find('DCXM_LANDSLIP', 'UNIFIEDCODE', taken))
    // Two calls get no answer, so the upload stops with '网络中断' and offers to continue. This
    // differs from a refusal, where the server does answer.
    server.fail('/api/TBL', { silent: true, times: 2 })
    await start(page)
    await expect(page.getByText('网络中断')).toBeVisible()
    await tapSheet(page, '继续上传')
    // Here the user is asked about the code in use and leaves the point on the phone. The reason
    // then appears in the dialog.
    await tapSheet(page, '先不上传')
    await expect(top(page).getByText('统一编号已被其他灾害点使用')).toBeVisible()
    await tapSheet(page, '关闭')
    // Both rows say "未上传" until the list has reloaded.
    await expect(rows(page).filter({ hasText: '未上传' })).toHaveCount(1)
    await expect(rows(page).filter({ hasText: '未上传' })).toContainText('编号撞了')
    await expect(rows(page).filter({ hasText: '已上传' })).toContainText('好的')

    await tap(page, '上传')
    await tapSheet(page, '改用新编号')
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    expect(server.store.find('DCXM_LANDSLIP', 'UNIFIEDCODE', taken)).toEqual(before)
    const moved = server.store.find('DCXM_LANDSLIP', 'GUID', 'u1')!
    // The new code keeps the first eight digits, that is the county and the kind of point, and
    // only the serial number differs.
    expect(moved.UNIFIEDCODE.slice(0, 8)).toBe(taken.slice(0, 8))
    expect(server.store.rows('SPATIALINFO_HISTORY')).toMatchObject([
      { SUBCODE: moved.UNIFIEDCODE, SJLYID: moved.UNIFIEDCODE },
    ])
    await tapSheet(page, '关闭')

    // The code that this point had at first belongs to a point on the server. The deletion must go
    // by the point itself and leave the other local point in place.
    await rows(page).filter({ hasText: '编号撞了' }).getByRole('button', { name: '删除' }).click()
    await answer(page, '确定')
    await expect(rows(page)).toHaveCount(1)
    expect(await localRows(page, 'select GUID from tbl_landslip_history')).toEqual([{ GUID: 'u2' }])
  })

  test('before a user deletes a record from the phone, the app names refused files, and warns of changes that are not uploaded', async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    await storeCollected(page, server.store.rows('TASK_ASSIGNMENT')[0])
    // Status 413 means that the file is too large, which the app shows as '太大'. The point itself
    // is uploaded, but its photo exists only on the phone.
    server.fail('UplodaFile', { status: 413 })
    await start(page)
    await tapSheet(page, '关闭')
    const warning = '服务器上没有这些文件，删除后无法恢复：后缘.png（太大）。'
    // Checks the hint in the list and the question before the deletion, then cancels, so that the
    // point stays for the next check.
    async function expectWarning(question: string) {
      await expect(rows(page)).toHaveText([/未上传的文件：后缘\.png（太大）/])
      await rows(page).getByRole('button', { name: '删除' }).click()
      await expect(page.getByRole('alertdialog')).toContainText(warning + question)
      await answer(page, '取消')
    }
    await expectWarning('确定删除？')
    // A point with a refused file must not look finished, because the user could then delete the
    // only copy of the photo.
    await expect(rows(page)).not.toContainText('已上传')

    await stayOffline(page)
    await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
    await app.open(`${LISTS}/dataCollection`)
    // Here the user would think that the point is deleted on the server, too.
    const localCopyQuestion = '确定从手机上删除？服务器上的数据不受影响。'
    await expectWarning(localCopyQuestion)
    async function expectWarningOfChanges(question: string) {
      await rows(page).getByRole('button', { name: '删除' }).click()
      await expect(page.getByRole('alertdialog')).toContainText(new RegExp(`还没有上传，删除后无法恢复.*${question}`))
      await answer(page, '取消')
    }
    // Now there is an unsent change in addition to the refused file, and the warning has to
    // mention it in the offline list as well.
    await localRows(page, `update tbl_landslip_history set VILLAGE = '白果村', ISUPLOAD = '3'`)
    await expectWarningOfChanges(localCopyQuestion)
    // If the phone database can't be read, the point may have such changes.
    await localRows(page, `update tbl_landslip_history set ISUPLOAD = '2'`)
    // The missing table makes a query fail when the app looks for unsent changes. The app then has
    // to assume that there are some and warn, even though ISUPLOAD says '2'.
    await localRows(page, 'drop table tbl_xc_record')
    await expectWarningOfChanges('确定删除？')
  })

  test('after an upload, only small copies of the photos stay on the phone, except for damaged photos', async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    await insert(page, 'tbl_landslip_history', { ...point, DISASTERUNITNAME: '离线滑坡' })
    await insert(page, 'tbl_hazardbasicinfo_history', { ...point, DISASTERNAME: '离线滑坡', DISASTERTYPE: '滑坡' })
    const names = ['new.jpg', 'old.jpg', 'torn.jpg', 'video.mp4']
    const sizes = await page.evaluate(async (names) => {
      const canvas = new OffscreenCanvas(4000, 3000)
      const pen = canvas.getContext('2d')!
      // Sixty thousand small rectangles give the picture much detail, so the JPEG file is large
      // and a reduced copy is clearly smaller.
      for (let n = 0; n < 60_000; n++) {
        pen.fillStyle = `hsl(${(n * 137) % 360} 60% 50%)`
        pen.fillRect((n * 7919) % 4000, (n * 104_729) % 3000, 40, 30)
      }
      const drawn = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 })
      // Cameras may store a picture sideways, with an Exif tag that says how to turn the picture. Add such a tag.
      const turned = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode('Exif\0\0II*\0')]
      turned.push(8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0)
      // A JPEG file starts with a marker of two bytes, and the tag has to follow directly after
      // it. The picture data behind it stay unchanged.
      const photo = new Blob([drawn.slice(0, 2), new Uint8Array(turned), drawn.slice(2)])
      let folder = await navigator.storage.getDirectory()
      for (const name of ['_doc', 'media']) folder = await folder.getDirectoryHandle(name, { create: true })
      const sizes: number[] = []
      for (const name of names) {
        // Only the first 500 bytes are kept, so the file begins like a photo but can't be decoded.
        const data = name === 'torn.jpg' ? photo.slice(0, 500) : photo
        const file = await (await folder.getFileHandle(name, { create: true })).createWritable()
        await file.write(data)
        await file.close()
        sizes.push(data.size)
      }
      return sizes
    }, names)
    for (const name of names) {
      const file = { path: `_doc/media/${name}`, fileName: name, ext: name.split('.')[1], type: 'landslip' }
      // An earlier version of the app uploaded the photo old.jpg, and left the photo on the phone in full size.
      const upload = name === 'old.jpg' ? { unifiedcode: 'u0', sent: '1' } : { unifiedcode: 'u1' }
      await insert(page, 'mediaTable', { ...file, ...upload, name: '照片' })
    }
    await start(page)
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    // `is not` also finds rows in which `sent` is null, while `!=` would skip them. The copies are
    // made after the upload has reported its end, hence the polling.
    await expect.poll(() => localRows(page, `select id from mediaTable where sent is not 'small'`)).toEqual([])

    const uploadedSizes = server.store.rows('mediaFile').map(({ data }) => Buffer.from(data, 'base64').length)
    // The photo old.jpg is missing here because it counts as sent already. The other three arrive
    // in full size, including the damaged one.
    expect(uploadedSizes, 'the server has the original files').toEqual([sizes[0], sizes[2], sizes[3]])
    const onPhone = await page.evaluate(async (names) => {
      const root = await navigator.storage.getDirectory()
      const folder = await (await root.getDirectoryHandle('_doc')).getDirectoryHandle('media')
      const files = await Promise.all(names.map(async (name) => (await folder.getFileHandle(name)).getFile()))
      const [{ width, height }] = [await createImageBitmap(files[0]!)]
      return { sizes: files.map(({ size }) => size), sides: [width, height] }
    }, names)
    // The picture is stored with 4000 × 3000 pixels and its tag turns it, so it is shown as 3000 ×
    // 4000. Reduced to 2048 on the long side, the short side is 3000 × 2048 / 4000 = 1536. If the
    // tag were ignored, the sides would be swapped.
    expect(onPhone.sides, 'the photo is upright').toEqual([1536, 2048])
    expect(onPhone.sizes[0]).toBeLessThan(sizes[0]! / 2)
    // Both readable photos come from the same data, so their copies have the same size. The
    // damaged photo and the video keep their full size, since no small copy was made of them.
    expect(onPhone.sizes).toEqual([onPhone.sizes[0], onPhone.sizes[0], sizes[2], sizes[3]])
  })

  test('if the user starts an upload before the previous upload has ended, no record is sent twice', async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    const { GUID: TASKGUID } = server.store.rows('TASK_ASSIGNMENT').find(({ STATUS }) => STATUS === '待巡查')!
    await insert(page, 'tbl_xc_record', { GUID: 'x', TASKGUID, XCINFO: '无变化', ISUPLOAD: '1' })
    // The server keeps this call waiting until `release` is called, so the first upload is
    // certainly unfinished when the second one starts.
    const release = server.hold('XC_RECORDApi/SaveEntity')
    await tap(page, '上传')
    await expect(page.getByText('正在上传')).toBeVisible()
    await page.goBack()
    // The second upload has to wait for the first one. After the release, it finds the patrol
    // already sent and has nothing left to do. If it had read the rows too early, there would be
    // two calls.
    await tap(page, '上传')
    release()
    await expect(page.getByText('没有需要上传的数据。')).toBeVisible()
    expect(server.calls('XC_RECORDApi/SaveEntity')).toHaveLength(1)
  })

  test('if the codes of several new hazard points are already taken, the user can replace all of them at once', async ({
    page,
    app,
    server,
  }) => {
    const taken = server.store.rows('HAZARDBASICINFO').filter(({ DISASTERTYPE }) => DISASTERTYPE === '滑坡')
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    for (const [at, DISASTERUNITNAME] of ['东坡', '西坡', '南坡'].entries()) {
      // Each point gets the code of a different existing landslide, so all three collide. The
      // GUIDs u0, u1 and u2 tell them apart later.
      const localPoint = { ...point, GUID: `u${at}`, UNIFIEDCODE: taken[at]!.UNIFIEDCODE }
      await insert(page, 'tbl_landslip_history', { ...localPoint, DISASTERUNITNAME })
      await insert(page, 'tbl_hazardbasicinfo_history', { ...localPoint, DISASTERNAME: DISASTERUNITNAME })
    }
    // The server refuses the first point, which stays on the phone with its new code.
    server.fail('SaveBySH', { json: { Success: true, Result: { type: 0, message: '坐标不在县内' } }, times: 1 })
    await tap(page, '上传')
    // One answer covers all three points, and no further question about a code may appear before
    // the upload ends.
    await tapSheet(page, '全部改用新编号')
    await expect(page.getByText('上传结束')).toBeVisible()
    const rows = await localRows(page, 'select UNIFIEDCODE from tbl_landslip_history')
    // A set drops equal values, so a size of 3 proves that no two points received the same new
    // code, even though the codes were assigned in one go.
    expect(new Set(rows.map(({ UNIFIEDCODE }) => UNIFIEDCODE)).size).toBe(3)
    for (const { UNIFIEDCODE } of rows)
      await expect(top(page).getByRole('dialog')).toContainText(`统一编号改为 ${UNIFIEDCODE}`)
    // Only two of the three are on the server, because the first one was refused for another
    // reason. It still has its new code on the phone, as the dialog shows.
    expect(server.store.rows('DCXM_LANDSLIP').filter(({ GUID }) => /^u\d$/.test(GUID))).toHaveLength(2)
  })

  test('while the upload of a new hazard point with another code is running, the list deletes this point and no other', async ({
    page,
    app,
    server,
  }) => {
    const [taken] = server.store.rows('DCXM_LANDSLIP')
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    // The new point shares its code with a point on the server, so the upload changes the code
    // while the list below still shows the old one.
    const localPoint = { ...point, UNIFIEDCODE: taken!.UNIFIEDCODE }
    await insert(page, 'tbl_landslip_history', { ...localPoint, DISASTERUNITNAME: '离线滑坡' })
    await insert(page, 'tbl_hazardbasicinfo_history', { ...localPoint, DISASTERTYPE: '滑坡', DISASTERNAME: '离线滑坡' })
    await app.open('pages/user/offlineData/offlineData')
    await expect(rows(page)).toHaveCount(1)
    // Stops the upload after the code has been replaced and before the server answers. This is the
    // moment in which the list and the database disagree.
    const release = server.hold('SaveBySH')
    await tap(page, '上传')
    await tapSheet(page, '改用新编号')
    await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
    await page.goBack()
    await tap(page, '删除')
    await answer(page, '确定')
    await expect(page.getByText('删除成功！')).toBeVisible()
    // The list has to find the row by something other than the old code. Otherwise the deletion
    // would report success and leave the point on the phone.
    expect(await localRows(page, 'select GUID from tbl_landslip_history')).toEqual([])
    // Lets the held call finish, so that no request is left waiting at the end of the test.
    release()
  })

  // The second case adds the question whether to upload for a colleague. The check for unsaved
  // input must also come after that answer.
  for (const [whose, author] of [
    ['their', undefined],
    ["a colleague's", { id: '77', name: '何敏' }],
  ] as const)
    test(`${whose} new hazard point gets another code only after the user has saved what they typed`, async ({
      page,
      app,
      server,
    }) => {
      const { UNIFIEDCODE, SJLYID, DISASTERNAME } = server.store.find('HAZARDBASICINFO', 'DISASTERTYPE', '滑坡')!
      await app.signIn('field')
      await app.open('pages/user/offlineData/offlineData')
      await expect(top(page).getByText('暂无数据')).toBeVisible()
      await insert(page, 'tbl_landslip_history', { ...point, UNIFIEDCODE, DISASTERUNITNAME: '离线滑坡' })
      await insert(page, 'tbl_hazardbasicinfo_history', { ...point, UNIFIEDCODE, DISASTERTYPE: '滑坡' })
      if (author) await insert(page, 'local_extra', { tbl: 'author', guid: 'u1', json: JSON.stringify(author) })
      await app.open('pages/user/offlineData/offlineData')
      await tap(page, '编辑')
      await fill(page, 'VILLAGE', '白果村')
      // The input is stored a moment after typing. Leaving the form earlier could lose it, and
      // there would be nothing for the upload to notice.
      await expect.poll(() => keptValues(page, 'draft:')).toHaveLength(1)
      // The form of the other point with this code does not offer to restore that input.
      await app.open(`${LISTS}/common/landSlipForm/landSlipForm`, { sjly: '3', sjlyid: SJLYID, UNIFIEDCODE })
      await expect(row(page, 'DISASTERUNITNAME').locator('input, textarea')).toHaveValue(DISASTERNAME)
      await fill(page, 'VILLAGE', '清水村')
      // Two separate drafts exist now, although both points have the same code. The app must
      // therefore not use the code alone to tell drafts apart.
      await expect.poll(() => keptValues(page, 'draft:')).toHaveLength(2)
      await app.open('pages/user/offlineData/offlineData')
      await tap(page, '上传')
      if (author) await tapSheet(page, '替他上传')
      await expect(top(page).getByRole('dialog')).toContainText('还有填写的内容没有保存')
      // The draft still contains the old code. If the row changed now, saving that draft later
      // could bring the old code back, so the upload must leave the row as it is.
      expect(await localRows(page, 'select UNIFIEDCODE from tbl_landslip_history')).toEqual([{ UNIFIEDCODE }])
    })

  test('a user can correct a new hazard point that the server refused, and upload it again', async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open('pages/user/offlineData/offlineData')
    await expect(top(page).getByText('暂无数据')).toBeVisible()
    // The form checks its required fields when the user saves. These values complete the point, so
    // that the correction of the longitude is all that is left to do.
    const place = { PROVINCE: '51', CITY: '5101', TOWN: '510181001', TOWNNAME: '灌口街道', LOCATION: '灌口街道' }
    const survey = { LONGITUDE: '130.6', LATITUDE: '31', DISASTERLEVEL: 'C', THREATENPEOPLE: '3', THREATENASSETS: '5' }
    const localPoint = { ...point, ...place, LONGITUDE: survey.LONGITUDE, LATITUDE: survey.LATITUDE }
    await insert(page, 'tbl_landslip_history', {
      ...localPoint,
      ...survey,
      COUNTYCODE: '510181',
      DISASTERUNITNAME: '离线滑坡',
    })
    await insert(page, 'tbl_hazardbasicinfo_history', { ...localPoint, DISASTERNAME: '离线滑坡', DISASTERTYPE: '滑坡' })
    const refusal = { Success: true, Result: { type: 0, message: '经纬度不在本县范围内' } }
    // The refusal comes from this rule and happens once, whatever the longitude is. The second
    // upload is handled normally.
    server.fail('SaveBySH', { json: refusal, times: 1 })
    await start(page)
    await tapSheet(page, '关闭')
    await expect(rows(page).first()).toContainText('未上传，经纬度不在本县范围内')

    await rows(page).getByRole('button', { name: '编辑' }).click()
    await expect(row(page, 'LONGITUDE').locator('input')).toHaveValue('130.6')
    await fill(page, 'LONGITUDE', '103.6')
    await tap(page, '保存')
    await expect(rows(page).first()).toBeVisible()
    // The reason belonged to the old values. After the user has saved a correction, it would be
    // misleading, so the row must no longer show it.
    await expect(rows(page).first()).not.toContainText('经纬度')
    await start(page)
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    // The GUID from the phone must appear once on the server, with the corrected longitude.
    expect(server.store.rows('DCXM_LANDSLIP').filter(({ GUID }) => GUID === 'u1')).toMatchObject([
      { LONGITUDE: '103.6', DISASTERUNITNAME: '离线滑坡' },
    ])
  })
})

test.describe('offline', () => {
  // Here the app has to start without a connection, which needs its service worker.
  test.use({ serviceWorkers: 'allow' })

  // `way` is the name of the button that submits the form. Only the online sign-in has a picture
  // code to type. The menu bar appears when the user is signed in.
  const signIn = async (page: Page, way: string) => {
    await top(page).getByPlaceholder('请输入用户名或手机号').fill('diaocha')
    await top(page).getByPlaceholder('请输入密码').fill('demo@2024')
    if (way === '登录') await typeCode(page)
    await tap(page, way)
    await expect(page.locator('.menu-bar button').last()).toBeVisible()
  }

  test('a hazard point that was added and edited offline can be uploaded when the user is online again', async ({
    page,
    app,
    context,
    server,
  }) => {
    test.slow()
    await app.open('pages/login/login')
    await signIn(page, '登录')
    // The service worker has to be ready before the connection is cut, or the app could not load
    // afterwards.
    await page.evaluate(async () => void (await navigator.serviceWorker.ready))
    // The offline sign-in needs the user in the phone database. The table may not exist at first,
    // so an error counts as no rows and the query is repeated.
    await expect.poll(async () => (await localRows(page, 'select * from user').catch(() => [])).length).toBe(1)
    // The phone stores the project list for offline use.
    await app.open(`${LISTS}/selectXM`)
    await expect(rows(page)).toHaveCount(2)
    await expect.poll(() => keptValues(page, 'projects:')).toHaveLength(1)
    const project = server.store.rows('PROJECT')[0]

    await context.setOffline(true)
    // Ends the online session, so that the user has to sign in again. What the phone has stored in
    // its database stays.
    await page.evaluate(() =>
      ['access_token', 'userInfo', 'isOnline'].forEach((k) => localStorage.removeItem(`app:${k}`)),
    )
    await app.open('pages/login/login')
    // The page shows a second button "离线登录" as soon as it detects that it is offline.
    await top(page).getByRole('button', { name: '离线登录' }).first().click()
    // The button that submits the offline form has spaces in its name, unlike the '离线登录' that was
    // tapped to get to this form.
    await signIn(page, '离 线 登 录')

    // Change only the part of the URL after '#', which doesn't restart the app. After a restart, the app would ask for
    // the password.
    const go = (to: string) => page.evaluate((to) => void (location.hash = `#/${to}`), to)
    await go(`${LISTS}/selectXM`)
    await top(page).getByText(project.name).click()
    await newLandslide(page, '离线滑坡', false)
    await addPhoto(page)
    await tap(page, '保存')
    await expect(page.getByText('新增成功！')).toBeVisible()
    await expect(rows(page)).toHaveText([/离线滑坡/])
    // The point exists only on the phone, so the question has to say that it can't be restored.
    // The answer '取消' keeps it for the following steps.
    await rows(page).getByRole('button', { name: '删除' }).click()
    await expect(page.getByText('这条数据还没有上传，删除后无法恢复。确定删除？')).toBeVisible()
    await answer(page, '取消')

    await rows(page).getByRole('button', { name: '范围' }).click()
    await mapReady(page)
    const map = page.frameLocator('iframe')
    await map.getByRole('button', { name: '多边形' }).click()
    // Three corners make the polygon. They are positions on the screen, so they depend on the size
    // of the window and must hit the map, not its buttons.
    for (const [x, y] of [
      [100, 330],
      [210, 340],
      [190, 460],
    ])
      await page.touchscreen.tap(x, y)
    await map.getByRole('button', { name: '结束画图' }).click()
    await map.getByRole('button', { name: '保存' }).click()
    await expect(page.getByText('范围表新增成功！')).toBeVisible()
    await page.goBack()

    await rows(page).getByRole('button', { name: '编辑' }).click()
    // The point is renamed after its range was drawn, so the upload has to bring together a
    // changed record, a photo and a range.
    await fill(page, 'DISASTERUNITNAME', '改名的滑坡')
    await tap(page, '保存')
    await expect(rows(page)).toHaveText([/改名的滑坡/])

    await go('pages/user/offlineData/offlineData')
    await expect(rows(page)).toHaveText([/改名的滑坡.*未上传/])
    await context.setOffline(false)
    // The offline session is not valid for the server. As soon as the connection is back, the app
    // itself asks the user to sign in, and the test waits for that question.
    await answer(page, '去登录')
    await signIn(page, '登录')
    await app.open('pages/user/offlineData/offlineData')
    await tap(page, '上传')
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    await tapSheet(page, '关闭')
    await expect(rows(page)).toHaveText([/已上传/])

    const record = server.store.find('DCXM_LANDSLIP', 'DISASTERUNITNAME', '改名的滑坡')!
    // The project was chosen from the stored list, and the county comes from the code that was
    // proposed offline. '中型' from the form arrives as 'C'.
    expect(record).toMatchObject({ F_PROJECTID: project.id, LONGITUDE: '103.6', COUNTY: '510181', DISASTERLEVEL: 'C' })
    // The array has one element, so the photo was uploaded once, and it belongs to the id that the
    // server gave the point.
    expect(server.store.rows('mediaBinding')).toMatchObject([{ owner: record.F_DCXMID }])
    expect(server.store.find('SPATIALINFO_HISTORY', 'SUBCODE', record.UNIFIEDCODE)).toMatchObject({
      SPATIALNAME: '灾害体范围',
      BOUNDARY: expect.stringContaining('POLYGON'),
    })

    // After the upload, the online list of the project contains the hazard point with its range.
    await app.open(`${LISTS}/dataCollection`, { projectGUID: project.id })
    await rows(page).first().getByRole('button', { name: '范围' }).click()
    await mapReady(page)
    const drawn = () =>
      page.frames()[1]!.evaluate(() => {
        // Runs inside the frame of the map, where `window.map` exists. It looks for the layer by
        // its name and counts the shapes, so the result is 1 when the uploaded polygon is drawn.
        const layer = window.map.getAllLayers().find((one) => one.get('name') === 'drawLayer')!
        return (layer.getSource() as unknown as { getFeatures(): unknown[] }).getFeatures().length
      })
    await expect.poll(drawn).toBe(1)
  })
})
