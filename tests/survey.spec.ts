/*
 * Drives the survey form, and the page that displays a survey, in a browser, and checks what
 * reaches the server and the database on the phone. A typical test changes a row of
 * `server.store`, signs in, opens a page with the query that `ofList` builds, types through the
 * short helpers below, saves, and reads the row again. Rows taken from the store are live objects,
 * so a test that needs an old value copies it before the save. A failure, a held response or a
 * script for the page has to be set up before the step that it should affect.
 */
import type { Page, Route } from '@playwright/test'
import type { Bus, Row } from '../src/platform/types'
import { expect, hears, test, type GroundPages } from './fixture'
import { keptValues, formOn, giveCode, localRows } from './forms'

const FORM = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
const VIEW = 'pages/application/AuditList/common/landSlipForm/landSlipForm'
const CODE_PAGE = 'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'

/**
 * `t` and `host` exist in the browser, not in the test process, so use them inside callbacks of
 * `page.evaluate`. `host` belongs to the page that the patrol test opens under the route `host`.
 */
declare const t: { pages: GroundPages }
declare const host: {
  settings: { value: Row }
  form: { value: { Savedata(): Promise<unknown> } }
  emit: Bus['emit']
}

/** Opens a page above the current page, as a list does. */
async function open(page: Page, route: string, query: Row = {}) {
  // The harness is loaded once. A later call finds its address in the URL and pushes the next page
  // on top, so the pages below stay open and `page.goBack()` can return to them.
  if (!page.url().includes('/tests/harness/')) {
    await page.goto('/tests/harness/survey.html')
    await expect(page.getByText('列表')).toBeVisible()
  }
  // `void` makes the callback return nothing, so `evaluate` neither waits for the result of `push`
  // nor tries to copy it to the test process.
  await page.evaluate(([route, query]) => void t.pages.push(route, query), [route, query] as const)
}
/**
 * The helpers from here to `addPhoto` are tied to the landslide form. A test of another form has
 * to call `formOn` with its own route, as the avalanche test does.
 */
const on = (page: Page) => formOn(page, FORM)
const form = (page: Page) => on(page).form
const row = (page: Page, field: string) => on(page).row(field)
const fill = (page: Page, field: string, text: string) => on(page).fill(field, text)
const section = (page: Page, title: string) => on(page).section(title)
const save = (page: Page) => on(page).save
const pick = (page: Page, field: string, ...names: string[]) => on(page).pick(field, ...names)
const addPhoto = (page: Page) => on(page).addPhoto()
/** Answers the question whether an existing hazard point gets another code. */
const confirmNewCode = (page: Page) => page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
const ofList = (record: Row) => ({
  sjly: '3',
  sjlyid: record.F_DCXMID,
  UNIFIEDCODE: record.UNIFIEDCODE,
  origin: 'st',
})

test('a survey record that is saved without edits is sent to the server unchanged', async ({ page, app, server }) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]
  // These values are easy to damage on the way through a form: a time behind the date, codes with
  // a trailing space, an array and a null. The form shows some of them in another shape, but the
  // save has to send them back as they were.
  Object.assign(record, {
    FILLTABLEDATE: '2024-03-05 08:00:00',
    SURFACETYPE4: 'B',
    LANDSLIPKIND: 'B ',
    SCALELEVEL: 'B ',
    OWN: [1],
    GAP: null,
  })
  // `Z` and `Q,B ` test codes in choice fields. The text of MICROTOPOGRAPHY must end in `,陡坡`, so
  // `B ` finds its name in spite of the space, and the entry before it keeps its place.
  Object.assign(record, { DANGERLEVEL: 'Z', MICROTOPOGRAPHY: 'Q,B ' })
  // `record` is the row in the store, which the save may change. Without this copy, the last check
  // could compare the row with itself.
  const original = structuredClone(record)
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  await expect(row(page, 'FILLTABLEDATE')).toHaveText(/2024-03-05$/)
  await expect(row(page, 'LANDSLIPKIND').getByLabel('碎块石')).toBeChecked()
  await expect(row(page, 'SCALELEVEL')).toHaveText(/大型$/)
  await section(page, '滑坡环境').click()
  await expect(row(page, 'MICROTOPOGRAPHY')).toHaveText(/,陡坡$/)
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  // The array has one element, so this also proves that the form sent exactly one save.
  expect(server.calls('SaveBySH').map((call) => call.body)).toEqual([original])
})

test('if required fields are empty, the save marks all of them and the titles of their sections', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await open(page, FORM, { PROJECTID: 'p1' })
  await save(page).click()
  // Includes text that the style sheet adds.
  const textOf = (field: string) => () => row(page, field).ariaSnapshot()
  // `ariaSnapshot` returns a string for one moment and does not wait, so `expect.poll` takes it
  // again until the message is there.
  await expect.poll(textOf('UNIFIEDCODE')).toContain('请输入统一编号！')
  await expect.poll(textOf('LATITUDE')).toContain('请输入纬度！')
  // `section` looks for the exact accessible name, which must stay the same.
  await expect(section(page, '基本信息')).toContainText('6项待填')
  await expect(section(page, '滑坡危害')).toContainText('3项待填')
  await expect(section(page, '稳定性')).not.toContainText('待填')

  // One valid value takes its field off the count at once, from 6 to 5, without another save.
  await fill(page, 'LATITUDE', '31')
  await expect.poll(textOf('LATITUDE')).not.toContain('请输入纬度！')
  await expect(section(page, '基本信息')).toContainText('5项待填')
  await section(page, '滑坡危害').click()
  await expect.poll(textOf('THREATENPEOPLE')).toContain('请输入威胁人数！')
})

test('if the user types text that is not a date into a date field, a message appears, but the text is saved', async ({
  page,
  app,
  server,
}) => {
  const route = 'pages/application/dataCollection/common/avalancheForm/avalancheForm'
  const record = server.store.rows('DCXM_AVALANCHE')[0]!
  // These names hide the helpers of the same name above, so in this test `row` and `save` belong
  // to the avalanche form.
  const { form, row, save } = formOn(page, route)
  await app.signIn('field')
  await open(page, route, ofList(record))
  const date = row('FILLTABLEDATE')
  await date.click()
  // Confirming the picker without turning a wheel must already fill in a complete date.
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await expect(date.locator('input')).toHaveValue(/^\d{4}-\d\d-\d\d$/)
  await expect(page.getByRole('dialog')).toHaveCount(0)

  await date.getByRole('button', { name: '手动填写' }).click()
  await expect(date.locator('input')).toBeFocused()
  await date.locator('input').fill('去年八月雨季以后大约两周')
  // One tap both shows the message and saves the text.
  await save.tap()
  await expect(page.getByText(/“去年八月雨季以后大约两周”不是/)).toBeVisible()
  await expect(form).toHaveCount(0)
  // The text goes into the record as typed. The message is a warning and does not stop the save.
  expect(record.FILLTABLEDATE).toBe('去年八月雨季以后大约两周')
})

/** Keeps buttons from taking the focus when they are tapped, as on an iPhone. */
const buttonsTakeNoFocus = () =>
  addEventListener(
    'mousedown',
    (event) => {
      // Taps outside a button keep their normal effect on the focus. The listener runs in the
      // capture phase, so it comes before the handlers of the elements inside the page.
      if (!(event.target as Element).closest('button')) return
      // Cancelling `mousedown` keeps the button from getting the focus, but would also leave the
      // focus in the text field. The `blur` call below takes it away, so the field loses the focus
      // and no element gets it.
      event.preventDefault()
      ;(document.activeElement as HTMLElement).blur()
    },
    true,
  )
// The loop registers two tests. The empty string is falsy, so the first one runs without the
// script, and the suffix keeps the two titles different.
for (const phone of ['', ' (on a phone where buttons take no focus)'])
  test(`the survey form warns of invalid coordinates, and a second tap saves them${phone}`, async ({
    page,
    app,
    server,
  }) => {
    // An init script takes effect when a page loads, so it has to be added before the sign-in.
    if (phone) await page.addInitScript(buttonsTakeNoFocus)
    const record = server.store.rows('DCXM_LANDSLIP')[0]!
    // `getByText` looks for part of a text, so `warning('')` finds a warning about any value. The
    // checks for a count of 0 below depend on this.
    const warning = (text: string) => page.getByText(`${text}，地图上不会显示此点`)
    const input = (field: string) => row(page, field).locator('input')
    await app.signIn('field')
    await open(page, FORM, ofList(record))
    // A latitude cannot be greater than 90, so 103.675571 is refused as a latitude, although it is
    // a number and would be a valid longitude.
    await fill(page, 'LATITUDE', '103.675571')
    await input('LONGITUDE').focus()
    await expect(warning('“103.675571”不是纬度')).toBeVisible()
    await expect(warning('')).toHaveCount(0)
    // The message must not appear again if the user only moves from field to field.
    await input('LATITUDE').focus()
    await input('LONGITUDE').focus()
    await expect(warning('')).toHaveCount(0)

    // If the user types another invalid value right after a warning, a new warning appears.
    const expectWarning = async (text: string) => {
      // The texts differ in one digit (31.04, 31.05, 31.06), and the message quotes the value. A
      // warning that is still visible from the value before can therefore not satisfy the check.
      await input('LONGITUDE').fill(text)
      await page.waitForTimeout(600)
      await save(page).click()
      await expect(warning(`“${text}”不是经度`)).toBeVisible()
      // The save stops at the invalid value and puts the cursor in its field, so the user can
      // correct it immediately.
      await expect(input('LONGITUDE')).toBeFocused()
    }
    await input('LONGITUDE').fill('31.04, 103.67')
    // Leaving the field twice with the same value uses up the warning for that value. The next
    // value must still get a warning of its own.
    for (let times = 0; times < 2; times++) {
      await input('LONGITUDE').focus()
      await input('LONGITUDE').blur()
    }
    await expectWarning('31.05, 103.67')
    await expectWarning('31.06, 103.67')
    // Wait, because the app ignores a tap that follows the message too quickly.
    await page.waitForTimeout(1000)
    // The value is the one that the last warning quoted, so this tap saves it. Both invalid
    // coordinates then reach the record unchanged.
    await save(page).click()
    await expect(form(page)).toHaveCount(0)
    expect(record).toMatchObject({ LONGITUDE: '31.06, 103.67', LATITUDE: '103.675571' })
  })

test('when the user corrects the position of a hazard point on the map, the map opens at the typed coordinates', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await app.signIn('field')
  await app.open(FORM, ofList(record))
  await fill(page, 'LONGITUDE', '103.7')
  await fill(page, 'LATITUDE', '31°3′')
  await row(page, 'LATITUDE').locator('.van-icon-location-o').click()
  // The map runs in a frame with its own `window`. Finding the `body` of that frame makes
  // `evaluate` run there, and `.ol-viewport` makes it wait until OpenLayers has built the map.
  const map = page.frameLocator('.webview iframe').locator('body:has(.ol-viewport)')
  const centre = () => map.evaluate(() => window.map.getView().getCenter())
  // The typed latitude 31°3′ is 31 + 3/60 = 31.05 degrees. OpenLayers puts the longitude first.
  await expect.poll(centre).toEqual([103.7, 31.05])
  // A scale in metres, not kilometres, shows that the map opened close to the point and not with a
  // view of the whole region.
  await expect(page.frameLocator('.webview iframe').locator('.ol-scale-line-inner')).toHaveText(/^\d+ m$/)
  // The map opens at the typed position, but the user still has to tap a position on the map.
  await page.getByRole('button', { name: '确认' }).click()
  await expect(page.getByText('请先在地图上点选位置')).toBeVisible()
})

test('several quick taps on a date picker all take effect, and a double tap on a photo does not close the photo again', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(FORM, { sjly: '' })
  await row(page, 'LANDSLIPTIME').tap()
  const years = page.locator('.van-picker-column:visible').first()
  const year = years.locator('.van-picker-column__item--selected')
  const { x, y, width, height } = (await years.boundingBox())!
  // A busy machine may notice that the wheel turns under the finger, and ignore the next tap. So try again.
  await expect(async () => {
    await hears(page)
    // The year is read again on every try, because a try that failed may already have turned the
    // wheel by one or two years.
    const yearBefore = Number(await year.innerText())
    // The tap lands 44 pixels above the middle of the wheel, on the entry before the selected one.
    // Three taps must go back three years, for example from 2024 to 2021. `touchscreen.tap` does
    // not wait for the wheel to stand still, as a tap through a locator would.
    for (let taps = 0; taps < 3; taps++) await page.touchscreen.tap(x + width / 2, y + height / 2 - 44)
    // The short timeout ends a failed try early, so that `toPass` can start the next one.
    await expect(year).toHaveText(String(yearBefore - 3), { timeout: 2000 })
  }).toPass()
  await page.getByRole('button', { name: '取消' }).tap()

  await addPhoto(page)
  const photo = (await form(page).locator('.tile:not(.add) img').first().boundingBox())!
  await hears(page)
  // The first tap opens the photo. The second tap hits the same point of the screen, which the
  // opened photo now covers.
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(photo.x + 20, photo.y + 20)
  // Wait: if the second tap closed the photo, the photo would disappear within this time.
  await page.waitForTimeout(700)
  await expect(page.locator('.van-image-preview').first()).toBeVisible()
})

test('a double tap on the title of a section opens the section, but none of the fields in it', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(FORM, { sjly: '' })
  const title = form(page).getByRole('button', { name: '稳定性', exact: true })
  await title.evaluate((title) => title.scrollIntoView({ block: 'center' }))
  await hears(page)
  // The position is measured once, after scrolling and before the first tap. The second tap must
  // hit the same point even if the opened section has moved the title or put a field there.
  const { x, y, width, height } = (await title.boundingBox())!
  for (let taps = 0; taps < 2; taps++) {
    await page.touchscreen.tap(x + width / 2, y + height / 2)
    await page.waitForTimeout(150)
  }
  // The value `true` also shows that the second tap did not close the section again.
  await expect(title).toHaveAttribute('aria-expanded', 'true')
  // Wait: if the second tap reached a field, the options of the field would open within this time.
  await page.waitForTimeout(500)
  await expect(page.getByRole('dialog')).toHaveCount(0)
})

test('saving a survey overwrites only the fields that the user changed, and keeps the changes of a colleague', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  await fill(page, 'VILLAGE', '白果村')
  // This is the change of the colleague, made while the form is open. VILLAGE is in conflict with
  // the input of the user, and TEAM is not.
  Object.assign(record, { VILLAGE: '青龙村', TEAM: '七组' })
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  // The user typed 白果村, which replaces 青龙村. The user did not touch TEAM, so 七组 stays, although the
  // form was loaded before that value existed.
  expect(server.store.rows('DCXM_LANDSLIP')[0]).toMatchObject({ VILLAGE: '白果村', TEAM: '七组' })
})

test('when a hazard point gets a new code, the ranges drawn for the point on the map get the new code too', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  const { UNIFIEDCODE: SUBCODE } = record
  const layer = { SPATIALNAME: '威胁范围', LAYERID: '24579016-d177-4429-b63d-97b10365a13b' }
  // The range refers to its hazard point by the code, in both SUBCODE and SJLYID. If only one of
  // them changed, the range would still carry the old code.
  const range = { ...layer, BOUNDARY: '[]', SUBCODE, SJLY: '3', SJLYID: SUBCODE }
  const ranges = server.store.rows('SPATIALINFO_HISTORY')
  ranges.push({ ...range, GUID: 'r1' })
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  // The database on the phone gets a range of the same point, so that the test covers both places.
  // The order of the values follows the column list of the statement.
  const localRange = ['r2', SUBCODE, SUBCODE, '1']
  await localRows(
    page,
    'insert into tbl_spatialinfo_history (GUID, SUBCODE, SJLYID, ISUPLOAD) values (?, ?, ?, ?)',
    localRange,
  )
  await giveCode(page, '510181019009')
  // The server stores the record, but the response is lost.
  const loseResponse = async (route: Route) => {
    // `fetch` passes the request on to the server, which stores the record. `abort` then shows the
    // app a broken connection.
    await route.fetch()
    await route.abort()
  }
  await page.route(/SaveBySH/, loseResponse, { times: 1 })
  await save(page).click()
  await confirmNewCode(page)
  await expect(page.getByText('没有收到服务器的答复')).toBeVisible()
  // The server already has the new code, but the app does not know that. This second save must
  // close the form without asking about the code again, and must still move the ranges to the new
  // code.
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  const newCodes = { SUBCODE: '510181019009', SJLYID: '510181019009' }
  await expect.poll(() => ranges).toMatchObject([{ ...range, ...newCodes }])
  expect(await localRows(page, 'select * from tbl_spatialinfo_history')).toMatchObject([newCodes])
})

test('a new hazard point can be saved again after the server refused it, and no input is lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await open(page, FORM, { PROJECTID: 'p', PROJECTNAME: '项目' })
  await expect(row(page, 'F_PROJECTNAME').locator('textarea')).toHaveValue('项目')
  await save(page).click()
  await expect(page.getByText('请输入名称！')).toBeVisible()
  await fill(page, 'DISASTERUNITNAME', '新滑坡')

  await row(page, 'UNIFIEDCODE').click()
  await expect(page.locator(`.page[data-route="${CODE_PAGE}"]`)).toBeVisible()
  // Going back without a code must leave the form usable. `giveCode` then sets the code on a new
  // attempt.
  await page.goBack()
  await giveCode(page, '510181019001')
  await expect(row(page, 'UNIFIEDCODE')).toContainText('510181019001')
  await pick(page, 'TOWNNAME', '灌口街道')
  // The second choice must replace the first one in the address, so LOCATION ends in 银杏街道 and does
  // not contain 灌口街道.
  await pick(page, 'TOWNNAME', '银杏街道')
  await expect(row(page, 'LOCATION').locator('textarea')).toHaveValue('四川省成都市都江堰市银杏街道')
  await row(page, 'LATITUDE').getByRole('button', { name: '在地图上选点' }).click()
  const map = await (await page.waitForSelector('iframe')).contentFrame()
  // A tap before the map is drawn would not choose a position, so wait for the map and for the
  // frame to be shown.
  await map!.waitForFunction(() => window.map?.isRendered())
  await expect(page.locator('.webview')).not.toHaveClass(/unseen/)
  await hears(page)
  await page.touchscreen.tap(180, 400)
  // Gives the map time to handle the tap. If no position were chosen yet, the button would bring
  // up a message instead of returning the coordinates.
  await page.waitForTimeout(400)
  await page.getByRole('button', { name: '确认' }).click()
  await expect(row(page, 'LONGITUDE').locator('input')).toHaveValue(/^10\d\.\d{6}$/)
  await expect(row(page, 'LATITUDE').locator('input')).toHaveValue(/^3\d\.\d{6}$/)
  // The choice 其他 opens a text field, and its text takes the place of the choice: the record gets
  // 群众报告 and not 其他.
  await pick(page, 'ZHDADDREASON', '其他')
  await form(page).getByLabel('其他新增原因').fill('群众报告')

  // When the user saves, the form opens the section in which a required value is missing.
  await save(page).click()
  await expect(page.getByText('请选择灾情等级！')).toBeVisible()
  await pick(page, 'DISASTERLEVEL', '小型')
  // The options are tapped in the order 公路, 县城, but the field shows 县城,公路 and the record gets
  // `A,L`. The order of the list counts, not the order of the taps.
  await pick(page, 'THREATENOBJECT', '公路', '县城')
  await page.getByRole('button', { name: '确定' }).click()
  await expect(row(page, 'THREATENOBJECT')).toContainText('县城,公路')
  // The form drops what does not belong in a number. The number of people is a whole number, so
  // `1-2.5` becomes `125`. The assets may have one decimal point, so `12.3.4a` becomes `12.34`.
  await fill(page, 'THREATENPEOPLE', '1-2.5')
  await fill(page, 'THREATENASSETS', '12.3.4a')
  await addPhoto(page)

  // The response has `Success: true`, and only `type: 0` inside `Result` tells of the refusal. The
  // app must not take it for a successful save.
  server.fail('SaveBySH', { json: { Success: true, Result: { type: 0, message: '统一编号重复！' } }, times: 1 })
  await save(page).click()
  await expect(page.getByText('保存失败！统一编号重复！')).toBeVisible()
  // The response is held back so that the second tap falls into a save that is still running.
  // `force` skips the checks of Playwright, which might otherwise wait until the button can be
  // clicked again.
  const release = server.hold('SaveBySH')
  await save(page).click()
  await save(page).click({ force: true })
  release()
  await expect(form(page)).toHaveCount(0)

  // One call is the refused save and the other is the successful one. The tap during the running
  // save sent nothing.
  expect(server.calls('SaveBySH')).toHaveLength(2)
  // DISTRICTCODE is equal to the first six digits of the code 510181019001. SURFACETYPE1, which
  // the user left alone, is sent as an empty string.
  const point = server.store.find('DCXM_LANDSLIP', 'UNIFIEDCODE', '510181019001')!
  expect(point).toMatchObject({
    DISASTERUNITNAME: '新滑坡',
    F_PROJECTID: 'p',
    DISTRICTCODE: '510181',
    TOWNNAME: '银杏街道',
    THREATENOBJECT: 'A,L',
    THREATENPEOPLE: '125',
    THREATENASSETS: '12.34',
    ZHDADDREASON: '群众报告',
    DISASTERLEVEL: 'D',
    SURFACETYPE1: '',
  })
  // The photo was added before the record existed on the server. It must be bound once to the id
  // of the new record, in spite of the refused save.
  await expect.poll(() => server.store.rows('mediaBinding').map((b) => b.owner)).toEqual([point.F_DCXMID])
})

test('the app asks once before a save gives an existing hazard point another code', async ({ page, app, server }) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  // Copy both values now, because the save at the end changes `record` itself.
  const { DISASTERUNITNAME: name, UNIFIEDCODE: code } = record
  const question = page.getByRole('alertdialog')
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  await fill(page, 'DISASTERUNITNAME', '后山新滑坡')
  await giveCode(page, '510181019001')
  await save(page).click()
  // The question uses the stored name, not the name 后山新滑坡 that was just typed, so the user can
  // recognise the point whose code will change.
  await expect(question).toContainText(`“${name}”的统一编号将由 ${code} 改为 510181019001`)
  await question.getByRole('button', { name: '取消' }).click()
  await expect(question).toHaveCount(0)
  expect(server.calls('SaveBySH')).toEqual([])

  server.fail('SaveBySH', { json: { Success: true, Result: { type: 0, message: '系统繁忙' } }, times: 1 })
  await save(page).click()
  await confirmNewCode(page)
  await expect(page.getByText('保存失败！系统繁忙')).toBeVisible()
  // The user has already agreed to this code. The save after a refusal must therefore go through
  // without the question.
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  expect(record).toMatchObject({ DISASTERUNITNAME: '后山新滑坡', UNIFIEDCODE: '510181019001' })
})

test('a repeated group of fields shows one row for each saved entry, and the user can add rows up to the limit', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]
  // Row 3 has no type, but it has a length, so it counts as saved and must be shown. The fourth
  // row starts out empty, which makes three rows.
  Object.assign(record, {
    SURFACETYPE1: '',
    SURFACETYPE2: '',
    SURFACETYPE3: '',
    SURFACELENGTH3: '7',
    SPACEBETWEEN4: '',
  })
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  await section(page, '滑坡环境').click()
  const types = form(page).getByRole('button', { name: /^类型\d/ })
  await expect(types).toHaveCount(3)
  const add = form(page).getByRole('button', { name: '新增' })
  await add.click()
  await expect(types).toHaveCount(4)
  await fill(page, 'SPACEBETWEEN4', '9')
  await add.click()
  // The group has four rows now. One more tap must bring up the message and add nothing, and the
  // message has to be closed before the form can be saved.
  await expect(page.getByText('最多新增4条数据！')).toBeVisible()
  await page.getByRole('button', { name: '确定' }).click()
  await save(page).click()
  await expect.poll(() => record.SPACEBETWEEN4).toBe('9')
  expect(record).toMatchObject({ SURFACELENGTH3: '7', SURFACETYPE3: '' })
})

test('the user can type a town while the list of towns is loading, and the address then contains the new town', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  const county = '四川省成都市都江堰市'
  // The address consists of the county, the town and the rest. The form has to exchange 旧镇 in the
  // middle and keep 左岸 behind it.
  Object.assign(record, { TOWNNAME: '旧镇', COUNTYNAME: '都江堰市', LOCATION: `${county}旧镇左岸` })
  const town = row(page, 'TOWNNAME')
  const address = row(page, 'LOCATION').locator('textarea')
  const leave = () => row(page, 'VILLAGE').locator('input').focus()
  await app.signIn('field')
  // The list has to be held before the form opens. While it is missing, the town is a text field
  // and not a list of options.
  const release = server.hold('GetAllByParentCodes')
  await open(page, FORM, ofList(record))
  // The user clears the field, leaves it, and types the new town later.
  await town.locator('input').fill('')
  // The address must not lose track of the old town while the field is empty. Otherwise it could
  // not put 新设镇 in the place of 旧镇 afterwards.
  await leave()
  await town.locator('input').fill('新设镇')
  await leave()
  await expect(address).toHaveValue(`${county}新设镇左岸`)
  await town.locator('input').fill('新镇')
  // Start waiting before the release, because the response could otherwise arrive before anyone
  // waits for it.
  const list = page.waitForResponse(/GetAllByParentCodes/)
  release()
  await (await list).finished()
  await page.waitForTimeout(300)
  // The list has arrived, but the field must not turn into a button while the user is typing in
  // it. That happens after the user leaves it, and the button then shows the typed town.
  await expect(town.locator('input')).toBeFocused()
  await leave()
  await expect(town.getByRole('button')).toHaveText(['新镇'])
  await pick(page, 'TOWNNAME', '灌口街道')
  await expect(address).toHaveValue(`${county}灌口街道左岸`)
})

test('typing a town by hand does not remove other text from the address', async ({ page, app, server }) => {
  // Without `times`, the empty list is not limited to one request, so the town remains a text
  // field in the whole test.
  server.fail('GetAllByParentCodes', { json: { Success: true, Result: [] } })
  await app.signIn('field')
  await open(page, FORM, { PROJECTID: 'p', PROJECTNAME: '项目' })
  await expect(row(page, 'F_PROJECTNAME').locator('textarea')).toHaveValue('项目')
  await giveCode(page, '510181019001')
  await fill(page, 'LOCATION', '四川省成都市都江堰市龙溪沟左岸')
  await fill(page, 'TOWNNAME', '龙池镇')
  await row(page, 'VILLAGE').locator('input, textarea').click()
  // In this address, 龙溪沟 stands directly behind the county, where a town could stand. The form had
  // no earlier town to replace, so it must not take this text for one.
  await expect(row(page, 'LOCATION').locator('textarea')).toHaveValue('四川省成都市都江堰市龙溪沟左岸')
})

test('in an old browser, a long address is completely visible, and the Enter key moves to the next field', async ({
  page,
  app,
}) => {
  // The method has to be gone before the app loads, so that the app runs as in a browser that
  // never had it.
  await page.addInitScript(() => Reflect.deleteProperty(Element.prototype, 'checkVisibility'))
  await app.signIn('field')
  await open(page, FORM, { PROJECTID: 'p', PROJECTNAME: '项目' })
  const address = row(page, 'LOCATION').locator('textarea')
  await expect(address).toBeVisible()
  // Turns off the automatic height that the browser can give a text area through the style sheet.
  // The app has to set the height itself.
  await page.addStyleTag({ content: 'textarea { field-sizing: fixed !important }' })
  await address.fill('四川省成都市都江堰市龙池镇云华村六组老林沟左岸三百米')
  // The difference is the height of the text that does not fit. With a content height of 66 and a
  // visible height of 44 pixels, 22 pixels would be hidden.
  const hidden = () => address.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)
  await expect.poll(hidden).toBe(0)
  await address.press('Enter')
  await expect(address).not.toBeFocused()
  await expect(form(page).locator('input:focus, textarea:focus')).toBeVisible()
})

test('the user can clear the choice in an optional field, but not in a required field', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  const clear = page.getByRole('dialog').getByRole('button', { name: '清空' })
  await section(page, '滑坡危害').click()
  await pick(page, 'DANGERLEVEL', '中型')
  await row(page, 'DANGERLEVEL').click()
  await clear.click()
  await expect(row(page, 'DANGERLEVEL').locator('.value')).toHaveText('')
  // Neither field has a button to clear the choice: the first field is already empty, and the second field is required.
  for (const field of ['DANGERLEVEL', 'DISASTERLEVEL']) {
    await row(page, field).click()
    // Wait for the options first. Before the dialog is open, the check for a missing button would
    // succeed without proving anything.
    await expect(page.getByRole('option', { name: '中型' })).toBeVisible()
    await expect(clear).toHaveCount(0)
    await page.getByRole('button', { name: '取消' }).click()
    await expect(page.getByRole('dialog')).toHaveCount(0)
  }
  await save(page).click()
  // Clearing the choice must reach the server as an empty string. If the form left the field out,
  // the old value would stay in the record.
  await expect.poll(() => record.DANGERLEVEL).toBe('')
})

test('the option that the user chose is saved, even if the server sent new options while the form was open', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await app.signIn('field')
  await app.open('pages/index')
  // Without an argument this only reads the stored options, so `expect.poll` can call it directly.
  // With an argument it replaces them first.
  const lists = (kept?: string) =>
    page.evaluate((kept) => {
      if (kept) localStorage.setItem('app:dataItem', kept)
      return localStorage.getItem('app:dataItem')
    }, kept)
  await lists(JSON.stringify({ Result: { XCDYY: { 1: '群众报告', 6: '其他' } } }))
  // The new options are held back so that the form opens with the two old ones stored above.
  const release = server.hold('GetBusinessDataItemDic')
  await app.open('pages/login/login')
  await expect(page.locator('.page[data-route="pages/index"]')).toBeVisible()
  const query = new URLSearchParams(ofList(record)).toString()
  // Changing the hash does not load the page again. A reload would cancel the request that is
  // being held.
  await page.evaluate((to) => void (location.hash = `#/${to}`), `${FORM}?${query}`)
  await expect(row(page, 'UNIFIEDCODE')).toContainText(record.UNIFIEDCODE)
  release()
  await expect.poll(lists).toContain('巡查排查新增')
  await form(page)
    .getByRole('button', { name: /^新增原因/ })
    .click()
  // The new options are already stored, but the open form must still offer the old name. The
  // record then gets this name and not its key `1`.
  await page.getByRole('option', { name: '群众报告' }).click()
  await save(page).click()
  await expect.poll(() => record.ZHDADDREASON).toBe('群众报告')
})

test('offline, the user can save a new hazard point with a photo, view it and edit it', async ({ page, app }) => {
  await app.signIn('field')
  await open(page, 'host')
  // The value `2` means offline. It is set before the form opens, so the form works without the
  // server from the start, and the field for the town is missing.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await open(page, FORM, { PROJECTID: 'p', PROJECTNAME: '项目' })
  await expect(row(page, 'DISASTERUNITNAME')).toBeVisible()
  await expect(row(page, 'TOWNNAME')).toHaveCount(0)
  await giveCode(page, '510181019002')
  await fill(page, 'DISASTERUNITNAME', '离线滑坡')
  await fill(page, 'LONGITUDE', '103.6')
  await fill(page, 'LATITUDE', '31')
  await pick(page, 'FD', '6度分带')
  await section(page, '滑坡危害').click()
  await pick(page, 'DISASTERLEVEL', '中型')
  await fill(page, 'THREATENPEOPLE', '3')
  await fill(page, 'THREATENASSETS', '5')
  await addPhoto(page)
  await expect(form(page).getByRole('button', { name: '后缘.png' })).toBeVisible()
  await save(page).click()
  await expect(page.getByText('新增成功！')).toBeVisible()
  // A second tap right after the success must not store the point twice. The check that `others`
  // is empty depends on this tap.
  await save(page).click({ force: true })
  await expect(form(page)).toHaveCount(0)

  const points = 'select * from tbl_landslip_history'
  const [point, ...others] = await localRows(page, points)
  expect(others).toEqual([])
  expect(point).toMatchObject({ ISUPLOAD: '1', DATASTATUS: '1', MODIFYTYPE: 'A', SJLY: '3', COUNTYCODE: '510181' })
  // In spite of its name, the column `unifiedcode` holds the GUID of the point. The photo
  // therefore stays with the point when the code changes further below.
  expect(await localRows(page, 'select * from mediaTable')).toMatchObject([{ unifiedcode: point.GUID }])
  const listed = 'select * from tbl_hazardbasicinfo_history'
  expect(await localRows(page, listed)).toMatchObject([{ DISASTERNAME: '离线滑坡', DISASTERTYPE: '滑坡' }])

  await open(page, VIEW, { sjly: '3', UNIFIEDCODE: point.UNIFIEDCODE, loginStatus: 'off' })
  const view = page.locator(`.page[data-route="${VIEW}"]`)
  await expect(view.getByText('离线滑坡')).toBeVisible()
  await expect(view.getByText('6度分带')).toBeVisible()
  await expect(view.getByRole('button', { name: '后缘.png' })).toBeAttached()
  await expect(view.getByRole('button', { name: '添加文件' })).toHaveCount(0)
  // The other groups of files may have files on the server. The phone doesn't know that, so the message says only that
  // the phone has none.
  await expect(view.getByText('手机上没有附件')).toHaveCount(3)
  await page.goBack()

  await open(page, FORM, { sjly: '3', UNIFIEDCODE: point.UNIFIEDCODE })
  // The phone also stores values for which the local table has no column.
  await expect(row(page, 'FD')).toContainText('6度分带')
  await expect(row(page, 'F_PROJECTNAME').locator('textarea')).toHaveValue('项目')
  await section(page, '多媒体').click()
  await expect(form(page).getByRole('button', { name: '后缘.png' })).toBeVisible()
  await giveCode(page, '510181019003')
  await save(page).click()
  await confirmNewCode(page)
  await expect(page.getByText('编辑成功！')).toBeVisible()
  // The edit changes the existing row and adds none. DATASTATUS goes from 1 to 2, while ISUPLOAD
  // stays 1.
  expect(await localRows(page, points)).toMatchObject([{ UNIFIEDCODE: '510181019003', ISUPLOAD: '1', DATASTATUS: '2' }])
  expect(await localRows(page, listed)).toMatchObject([{ UNIFIEDCODE: '510181019003' }])
})

test('the app offers to restore unsaved input after a restart, but not after the user saved or discarded the input', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]
  // This reason is not one of the options, so the form has to show it as 其他 with the text beside
  // it.
  record.ZHDADDREASON = '道路施工'
  const reason = form(page).getByRole('button', { name: /^新增原因/ })
  const ownReason = form(page).getByLabel('其他新增原因')
  const chooseReason = async (name: string) => {
    await reason.click()
    await page.getByRole('option', { name, exact: true }).click()
  }
  await app.signIn('field')
  await open(page, FORM, ofList(record))
  await chooseReason('巡查排查新增')
  await expect(ownReason).toHaveCount(0)
  await chooseReason('其他')
  // Choosing another option in between hides the text field, but the reason that the user had must
  // come back with 其他.
  await expect(ownReason).toHaveValue('道路施工')
  await chooseReason('巡查排查新增')
  await fill(page, 'MAPNAME', '新图幅')
  await addPhoto(page)
  await expect.poll(() => server.calls('GetByKey').length).toBe(1)
  // The reload clears the memory of the page, so the input has to be stored before it. Nothing on
  // the page shows when that has happened.
  await page.waitForTimeout(600)
  await page.reload()
  await expect(page.getByText('上次填写的内容没有保存，是否恢复？')).toBeVisible()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(row(page, 'MAPNAME').locator('input')).toHaveValue('新图幅')
  await expect(reason).toHaveText('巡查排查新增')
  await expect(ownReason).toHaveCount(0)

  // There is unsaved input, so the back key brings up a question instead of closing the form. The
  // user decides to stay.
  await page.goBack()
  await page.getByRole('button', { name: '继续填写' }).click()
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  expect(record.MAPNAME).toBe('新图幅')
  const bound = () => server.store.rows('mediaBinding').map((binding) => binding.owner)
  // The photo was added before the reload. It must survive the restart and be bound once to the
  // record.
  await expect.poll(bound).toEqual([record.F_DCXMID])

  await open(page, FORM, ofList(record))
  await fill(page, 'MAPNAME', '又一幅')
  await page.goBack()
  await page.getByRole('button', { name: '离开' }).click()
  await expect(form(page)).toHaveCount(0)
  await open(page, FORM, ofList(record))
  // The value comes from the server and not from the discarded input 又一幅. Waiting for it also
  // makes sure that the form is loaded before the next check looks for the question.
  await expect(row(page, 'MAPNAME').locator('input')).toHaveValue('新图幅')
  await expect(page.getByText('是否恢复')).toHaveCount(0)
  // The user leaves an unchanged form, and the app doesn't ask.
  await page.goBack()
  await expect(form(page)).toHaveCount(0)
})

test('a survey draft with a photo can be restored offline, and restored again online', async ({
  page,
  app,
  server,
}) => {
  const project = { PROJECTID: 'p', PROJECTNAME: '项目' }
  /** Restarts the app, online (1) or offline (2). */
  async function restart(mode: 1 | 2) {
    await page.evaluate((mode) => localStorage.setItem('app:isOnline', String(mode)), mode)
    await page.reload()
  }
  const restore = () => page.getByRole('button', { name: '恢复', exact: true }).click()
  const photo = form(page).getByRole('button', { name: '后缘.png' })
  await app.signIn('field')
  await open(page, FORM, project)
  // The upload fails once, so the photo exists only on the phone and the draft has to refer to
  // that copy.
  server.fail('UplodaFile', { status: 500, times: 1 })
  await fill(page, 'DISASTERUNITNAME', '信号边缘的滑坡')
  await addPhoto(page)
  await expect(page.getByText('上传失败！')).toBeVisible()
  // Wait until the phone has stored the photo, because this takes a moment.
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([expect.stringMatching(/"kept":"_doc/)])

  await restart(2)
  // The back key must not discard the draft.
  await expect(page.getByText('是否恢复')).toBeVisible()
  // The first step back brings up a warning that the input would be deleted. The second one closes
  // the warning, and the input must still be there.
  await page.goBack()
  await expect(page.getByText('上次填写的内容和照片将被删除，无法找回。')).toBeVisible()
  await page.goBack()
  await expect(row(page, 'DISASTERUNITNAME').locator('textarea')).toHaveValue('信号边缘的滑坡')
  await section(page, '多媒体').click()
  await expect(photo).toBeVisible()
  expect(await localRows(page, 'select fileName from mediaTable')).toEqual([{ fileName: '后缘.png' }])

  await restart(1)
  await restore()
  await section(page, '多媒体').click()
  await expect(photo).toBeVisible()
  await giveCode(page, '510181019004')
  await section(page, '基本信息').click()
  await pick(page, 'TOWNNAME', '灌口街道')
  await fill(page, 'LONGITUDE', '103.6')
  await fill(page, 'LATITUDE', '31')
  await section(page, '滑坡危害').click()
  await pick(page, 'DISASTERLEVEL', '小型')
  await fill(page, 'THREATENPEOPLE', '1')
  await fill(page, 'THREATENASSETS', '1')
  // The server creates the record, but the response is lost.
  await page.route(/SaveBySH/, async (route) => {
    // The server creates the record, but the app sees a broken connection and cannot know the
    // result.
    await route.fetch()
    await route.abort()
  })
  await save(page).click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  // Remove the handler before the next save, because it has no limit and would lose that response
  // too.
  await page.unroute(/SaveBySH/)
  await restart(1)
  await restore()
  await save(page).click()
  await expect(form(page)).toHaveCount(0)
  const created = server.store.rows('DCXM_LANDSLIP').filter((one) => one.UNIFIEDCODE === '510181019004')
  // The save after the restart repeats a creation that had already succeeded. It must find the
  // record and not create a second one with the same code.
  expect(created).toHaveLength(1)
  const [point] = created
  await expect.poll(() => server.store.rows('mediaBinding').map((b) => b.owner)).toEqual([point.F_DCXMID])
  // As soon as the server has the photo and its binding, the phone must not keep its own entry.
  expect(await localRows(page, 'select * from mediaTable')).toEqual([])
})

test('the survey form of a patrol starts with the values of the hazard point, and saves them as a separate record', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('LANDSLIP')[0]
  await app.signIn('field')
  await open(page, 'host', { origin: 'st', UNIFIEDCODE: record.UNIFIEDCODE })
  const name = page.locator('[data-field="DISASTERUNITNAME"] textarea')
  await expect(name).toHaveValue(record.DISASTERUNITNAME)
  await page.evaluate(() => {
    host.emit('setName', '声明里的名称')
    // An empty number of people must not overwrite the value in the survey. The saved record is
    // expected to have the THREATENPEOPLE of the hazard point.
    host.emit('setPEO', '')
    host.emit('setDJ', 'A')
    host.emit('setLonlat', { LONGITUDE: '103.7', LATITUDE: '31.1' })
  })
  await expect(name).toHaveValue('声明里的名称')
  // The patrol sets the record key immediately before it saves the survey.
  await page.evaluate(() => {
    // `evaluate` waits for the promise that `Savedata` returns, so the record is stored before the
    // test looks for it under this key.
    host.settings.value.ZhdGuid = 'history-1'
    return host.form.value.Savedata()
  })
  expect(server.store.find('LANDSLIP_HISTORY', 'GUID', 'history-1')).toMatchObject({
    UNIFIEDCODE: record.UNIFIEDCODE,
    DISASTERUNITNAME: '声明里的名称',
    DISASTERLEVEL: 'A',
    LONGITUDE: '103.7',
    THREATENPEOPLE: record.THREATENPEOPLE,
    SJLY: '2',
  })
  // Inside a patrol the form stays open after the save, whereas a form opened from the list
  // closes.
  await expect(name).toBeVisible()

  await page.evaluate(() => void (host.settings.value.type = 'browse'))
  await expect(name).not.toBeEditable()
  await page.locator('[data-field="UNIFIEDCODE"]').click()
  await expect(page.locator(`.page[data-route="${CODE_PAGE}"]`)).toHaveCount(0)
})

test('the page that displays a survey shows its values by section, and selects the tab of the visible section', async ({
  page,
  app,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]
  // Two fields are shown as one value, so 2 and 5 become 2户5间. The codes `A,C` become two names.
  // The third surface has no type, so its line must be missing.
  Object.assign(record, { DESTROYEDHOUSE: '2', DESTROYEDHOME: '5', SURFACETYPE3: '', MASSMONITORING: 'A,C' })
  await app.signIn('field')
  server.fail('TBL_DCXM_LANDSLIPApi/GetFormJson', { status: 500, times: 1 })
  await open(page, VIEW, ofList(record))
  await page.getByRole('button', { name: '加载失败，点击重试' }).click()
  // The label has to match exactly, because 名称 could also be part of a longer label.
  const line = (label: string) => page.locator('dl > div', { has: page.getByText(label, { exact: true }) })
  await expect(line('名称')).toContainText(record.DISASTERUNITNAME)
  await expect(line('损坏房屋')).toContainText('2户5间')
  await expect(line('群测群防')).toContainText('村级监测预警,县级监测预警')
  await expect(line('类型2')).toBeAttached()
  await expect(line('类型3')).toHaveCount(0)

  const tab = (name: string) => page.getByRole('tab', { name, selected: true })
  await page.getByRole('tab', { name: '稳定性' }).click()
  await expect(tab('稳定性')).toBeVisible()
  const top = () => page.getByRole('heading', { name: '稳定性' }).evaluate((el) => el.getBoundingClientRect().top)
  // The page may still be scrolling, so the position is read repeatedly until the heading is less
  // than 150 pixels from the top.
  await expect.poll(top).toBeLessThan(150)
  // A scroll by script sends no touch event. This event makes the scroll below look like one by
  // the user, after which the tab must follow the visible section.
  await page.locator('.record-view').dispatchEvent('touchstart')
  await page
    .locator('.page-scroller')
    .last()
    .evaluate((el) => el.scrollTo(0, 0))
  await expect(tab('基本信息')).toBeVisible()
})
