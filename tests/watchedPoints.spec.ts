/*
 * Checks that patrols, inspections and danger reports of hazard points reach the server once and
 * with the right values. A typical test reads a point from `server.store`, signs in, opens a form
 * with `app.open`, submits it and compares the stored rows with the counts from before.
 * `loseResponse`, `server.fail` and `server.hold` create failures and delays, so they must be set
 * up before the action that sends the request. Tests that replace the geolocation functions or the
 * clock of the browser do so before the app opens.
 */
import type { Page } from '@playwright/test'
import { hazardDictionaries } from '../backend/seed/dictionaries'
import { expect, test } from './fixture'
import type { Row } from '../src/platform/types'
import { answer, formOn, keptValues } from './forms'

const PATROLS = 'pages/application/monitorinfo'
const WATCHED = 'pages/application/qcqf'
/**
 * Buttons with the same name can exist on several pages in the document. Leaving out the inert
 * pages finds the one that the user can tap.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
const submit = (page: Page) => top(page).getByRole('button', { name: '提交' }).click()
/** Lets the server handle the next request to this address, but loses the response. */
const loseResponse = (page: Page, address: RegExp) =>
  page.route(
    address,
    async (route) => {
      // This waits for the answer of the server, so the data is already stored when the page sees
      // a failure. Without this line the request would never arrive, and a retry could not create
      // a duplicate.
      await route.fetch()
      // The page sees a network error. The route then ends after this one request, so a retry gets
      // through.
      await route.abort()
    },
    { times: 1 },
  )

for (const [list, table, text] of [
  [`${PATROLS}/monitorinfolist`, 'QCQF_WATCHED', '没有找到由您监测的隐患点'],
  ['pages/application/qcqf/selectBH/selectBH', 'HAZARDBASICINFO', '没有找到待填写预案的灾害点'],
] as const)
  test(`the empty list ${list} says which points it contains`, async ({ page, app, server }) => {
    await app.signIn('field')
    // `rows` returns the array of the store itself, so setting its length to zero empties the
    // table. This must happen before the list loads.
    server.store.rows(table).length = 0
    await app.open(list)
    await expect(page.getByText(text)).toBeVisible()
  })

test('a patrol of a watched point with a new crack is stored only once, even if several responses of the server were lost', async ({
  page,
  app,
  server,
}) => {
  const { store } = server
  const point = store.rows('HAZARDBASICINFO')[0]!
  // The filter builds a new array on each call, so the function must be called again after a
  // submit to see new rows.
  const rowsOfPoint = (table: string) => store.rows(table).filter((row) => row.UNIFIEDCODE === point.UNIFIEDCODE)
  const [patrols, cracks] = [rowsOfPoint('QCQF_MONITORRECORD').length, rowsOfPoint('QCQF_RELATION').length]
  await app.signIn('field')
  await app.open(`${PATROLS}/monitorinfolist`)
  await expect(page.getByText('群测群防巡查（14）')).toBeVisible()
  await top(page).getByRole('button', { name: '数据采集', exact: true }).first().click()

  const form = formOn(page, `${PATROLS}/monitorinfoaddHP`)
  await form.form.getByLabel('裂缝宽度(mm)').first().fill('31.5')
  await form.form.getByRole('button', { name: '新增' }).click()
  await form.form.getByLabel('裂缝编号').last().fill('LF09')
  await form.form.getByLabel('墙体歪斜').check()
  // The first attempt loses the answer for the new crack. The crack is stored, but the form
  // reports a failure.
  await loseResponse(page, /SaveRelationForm/)
  await submit(page)
  await expect(page.getByText('新增失败!')).toBeVisible()
  // The second attempt loses the answer for the patrol itself. By now both records exist on the
  // server, and the app knows of neither.
  await loseResponse(page, /SaveEntity_All/)
  await submit(page)
  await expect(page.getByText('新增失败!')).toHaveCount(1)
  // The row count proves that the patrol was stored despite the failed response. Otherwise the
  // third attempt would not test a repeated save.
  await expect.poll(() => rowsOfPoint('QCQF_MONITORRECORD').length).toBe(patrols + 1)
  // The phone closes the app before the retry.
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.form.getByLabel('裂缝宽度(mm)').first()).toHaveValue('31.5')
  await submit(page)
  await expect(top(page).getByText('群测群防巡查（14）')).toBeVisible()

  // Three attempts may add one patrol and one crack in total.
  expect(rowsOfPoint('QCQF_MONITORRECORD')).toHaveLength(patrols + 1)
  expect(rowsOfPoint('QCQF_RELATION')).toHaveLength(cracks + 1)
  const created = rowsOfPoint('QCQF_MONITORRECORD').at(-1)!
  // The ticked box 墙体歪斜 is stored as A. `FLOORCRACKS` was left alone and is stored as B. The
  // weather was not touched either, and the detail page below shows its A as 晴天.
  expect(created).toMatchObject({ WALLASKEW: 'A', FLOORCRACKS: 'B', WEATHER: 'A', UPLOADNAME: '陈志强' })
  // A width has no link to the patrol that is used here except the same time of measurement.
  const widths = rowsOfPoint('QCQF_VALUE').filter((row) => row.MONITORTIME === created.MONITORTIME)
  // LF09 was added without a width, so it must not produce a measurement. The two known cracks
  // that were left empty produce none either.
  expect(widths.map((row) => [row.MONITORPOINTCODE, row.MONITORVALUE])).toEqual([['LF01', '31.5']])

  await app.open(`${PATROLS}/monitorinfodetailHP`, { GUID: created.GUID })
  await expect(page.locator('dl > div', { hasText: '天气' }).locator('dd')).toHaveText('晴天')
})

test('a patrol of a watched point can be saved without a measurement, and its record then shows an empty table of measurements', async ({
  page,
  app,
  server,
}) => {
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE } = server.store.rows('HAZARDBASICINFO')[0]!
  const widths = server.store.rows('QCQF_VALUE').length
  await app.signIn('field')
  await app.open(`${PATROLS}/monitorinfoaddHP`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
  // This waits until the known cracks have loaded. The save below then really leaves three empty
  // widths.
  await expect(page.getByLabel('裂缝宽度(mm)')).toHaveCount(3)
  // The field for the weather always has a value. The user can change this value, but not clear it.
  await formOn(page, `${PATROLS}/monitorinfoaddHP`).row('WEATHER').click()
  await expect(page.getByRole('option', { name: '阴天' })).toBeVisible()
  await expect(page.getByRole('button', { name: '清空' })).toHaveCount(0)
  await page.getByRole('option', { name: '晴天' }).click()
  await submit(page)
  await expect(page.getByText('保存成功！')).toBeVisible()
  expect(server.store.rows('QCQF_VALUE')).toHaveLength(widths)
  // New rows are added at the end of the table, so the last row is the patrol just saved.
  await app.open(`${PATROLS}/monitorinfodetailHP`, { GUID: server.store.rows('QCQF_MONITORRECORD').at(-1)!.GUID })
  // The text is the two column headings followed by the message for an empty table, joined without
  // spaces.
  await expect(page.locator('.table')).toHaveText('裂缝编号裂缝宽度(mm)暂无数据')
})

// Each entry makes one test. The first part goes into the title, and the function performs the
// step after which the list of cracks must load.
for (const [event, waitForList] of [
  ['taps 重试', (page: Page) => top(page).getByText('裂缝没有加载出来').click()],
  [
    'restarts the app',
    async (page: Page) => {
      await page.reload()
      await page.getByRole('button', { name: '恢复', exact: true }).click()
    },
  ],
] as const)
  test(`if the cracks of a watched point load only when the user ${event} after an unconfirmed save, each width is stored once, and no known crack is registered again`, async ({
    page,
    app,
    server,
  }) => {
    const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE } = server.store.rows('HAZARDBASICINFO')[0]!
    // The order of the tables matters, because the results are unpacked and compared by position:
    // patrols, cracks, widths.
    const counts = () =>
      ['QCQF_MONITORRECORD', 'QCQF_RELATION', 'QCQF_VALUE'].map((table) => server.store.rows(table).length)
    const [patrols, cracks, widths] = counts()
    await app.signIn('field')
    // The list of cracks must fail from the first request on, so that the user types a crack that
    // the app can't recognize yet.
    server.fail('GetRealtion', { status: 503 })
    await app.open(`${PATROLS}/monitorinfoaddHP`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
    await expect(top(page).getByText('裂缝没有加载出来')).toBeVisible()
    // A double tap adds only one crack.
    await top(page).getByRole('button', { name: '新增' }).dblclick({ delay: 80 })
    // This crack is already registered as LF02. The small letters check that the app finds it
    // regardless of case.
    await top(page).getByLabel('裂缝编号').fill('lf02')
    await top(page).getByLabel('裂缝宽度(mm)').fill('8.6')
    // An empty object ends the failure, so the next attempt to load the cracks succeeds.
    server.fail('GetRealtion', {})
    // The patrol and its width arrive, but the app gets no confirmation. The next submit therefore
    // repeats data that the server already has.
    await loseResponse(page, /SaveEntity_All/)
    await submit(page)
    await expect(page.getByText('新增失败!')).toBeVisible()
    await waitForList(page)
    // The three known cracks join the typed one. The typed entry must survive the loading of the
    // list.
    await expect(top(page).getByLabel('裂缝编号')).toHaveCount(4)
    await submit(page)
    await expect(page.getByText('保存成功！')).toBeVisible()
    // The typed lf02 is the known LF02, so the number of cracks stays the same. Two submits add
    // one patrol and one width.
    expect(counts()).toEqual([patrols! + 1, cracks, widths! + 1])
    expect(server.store.rows('QCQF_VALUE').at(-1)).toMatchObject({ MONITORPOINTCODE: 'LF02', MONITORVALUE: '8.6' })
  })

test('a new crack in the patrol of a watched point comes into sight', async ({ page, app, server }) => {
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.signIn('field')
  await app.open(`${PATROLS}/monitorinfoaddHP`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
  const codes = top(page).getByLabel('裂缝编号')
  await expect(codes).toHaveCount(3)
  await top(page).getByRole('button', { name: '新增' }).click()
  // The new entry must exist before the next check. Otherwise `last()` could still mean the third
  // crack, which may be in sight anyway.
  await expect(codes).toHaveCount(4)
  await expect(codes.last()).toBeInViewport()
})

test('if a colleague has deleted a crack of a watched point, the restored draft of a patrol no longer contains this crack', async ({
  page,
  app,
  server,
}) => {
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.signIn('field')
  const open = () => app.open(`${PATROLS}/monitorinfoaddHP`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
  await open()
  const widths = formOn(page, `${PATROLS}/monitorinfoaddHP`).form.getByLabel('裂缝宽度(mm)')
  for (const [n, width] of ['31.5', '32.5', '33.5'].entries()) await widths.nth(n).fill(width)
  // The draft is stored with a delay. Waiting for the last width ensures that the draft contains
  // all three before the form is opened again.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('33.5')
  // The second row is the crack LF02, which has the width 32.5 in the draft.
  server.store.drop('QCQF_RELATION', 'GUID', server.store.rows('QCQF_RELATION')[1]!.GUID)
  await open()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(page.getByText('裂缝“LF02”已被他人删除。')).toBeVisible()
  await submit(page)
  const stored = () => server.store.rows('QCQF_VALUE').slice(-2)
  // The width 32.5 disappears together with its crack. The other two must stay with their own
  // cracks and not move up by one.
  await expect.poll(() => stored().map((row) => row.MONITORVALUE)).toEqual(['31.5', '33.5'])
})

test('the draft of a patrol is offered only for the watched point that the user selected in the form', async ({
  page,
  app,
  server,
}) => {
  // Both points are landslides, so they use the same form. Only the point itself can then tell
  // their drafts apart.
  const [point, other] = server.store.rows('HAZARDBASICINFO').filter(({ DISASTERTYPE }) => DISASTERTYPE === '滑坡')
  const patrols = () => server.store.rows('QCQF_MONITORRECORD').length
  const before = patrols()
  const route = `${PATROLS}/monitorinfoaddHP`
  const widths = formOn(page, route).form.getByLabel('裂缝宽度(mm)')
  const restore = page.getByRole('button', { name: '恢复', exact: true })
  const openAt = ({ DISASTERNAME, UNIFIEDCODE, DISASTERTYPE }: Row) =>
    app.open(route, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
  await app.signIn('field')
  // The form opens without a point. The draft must therefore be tied to the point selected later,
  // not to the parameters of the route.
  await app.open(route)
  await expect(formOn(page, route).row('DISASTERNAME')).toBeVisible()
  // This passes the point to the form as the selection of the user.
  await answer(page, 'update', point)
  await widths.first().fill('31.5')
  // The patrol is stored, but the form reports a failure and keeps the draft for a retry.
  await loseResponse(page, /SaveEntity_All/)
  await submit(page)
  await expect(page.getByText('新增失败!')).toBeVisible()

  await openAt(other!)
  // Filling a field first ensures that the form is ready. A check for zero buttons would also pass
  // on a page that is still empty.
  await formOn(page, route).fill('REMARKS', '别处')
  await expect(restore).toHaveCount(0)
  await openAt(point!)
  await restore.click()
  await expect(widths.first()).toHaveValue('31.5')
  await submit(page)
  await expect(page.getByText('保存成功！')).toBeVisible()
  // The patrol was submitted once before the draft was restored and once after, but it may exist
  // only once.
  expect(patrols()).toBe(before + 1)
  // After a confirmed save the draft must disappear, or the app would offer a finished patrol
  // again.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).not.toContain('31.5')
})

test('the patrol form for watched points warns of a crack width that is not a number, and a second tap saves the width as typed', async ({
  page,
  app,
  server,
}) => {
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.signIn('field')
  await app.open(`${PATROLS}/monitorinfoaddHP`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE })
  const width = formOn(page, `${PATROLS}/monitorinfoaddHP`).form.getByLabel('裂缝宽度(mm)').first()
  await width.fill('3,5')
  // The second tap comes too soon for the user to have read the message, so it must not count as a
  // confirmation.
  await top(page).getByRole('button', { name: '提交' }).dblclick()
  await expect(page.getByText('“3,5”不是数字')).toBeVisible()
  // The form moves the focus to the field with the invalid width, and doesn't save the patrol.
  await expect(width).toBeFocused()
  // The form also warns after the phone has closed the app and the draft was restored.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('3,5')
  // The reload removes what the page held in memory, including the fact that the user was already
  // warned.
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(width).toHaveValue('3,5')
  await submit(page)
  await expect(page.getByText('“3,5”不是数字')).toBeVisible()
  await expect(width).toBeFocused()
  // Three taps so far, two of them in the double tap, must not have sent anything to the server.
  expect(server.calls('SaveEntity_All')).toEqual([])
  // Wait, because the app ignores a tap that follows the message too quickly.
  await page.waitForTimeout(1000)
  // This tap comes after the warning and the pause, so it confirms the width.
  await submit(page)
  await expect.poll(() => server.store.rows('QCQF_VALUE').at(-1)?.MONITORVALUE).toBe('3,5')
})

test('if the server demands a check of the position, a user can submit the patrol of a watched point only within 2 km of the point', async ({
  page,
  app,
  server,
  context,
}) => {
  // The form opened below is the one for debris flows, so the point must be of this kind.
  const point = server.store.rows('HAZARDBASICINFO').find((row) => row.DISASTERTYPE === '泥石流')!
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE, LONGITUDE, LATITUDE } = point
  // The offset is in degrees of longitude. At a latitude of 30 degrees, 0.05 is about 4.8 km and
  // 0.01 is about 1 km, so the two positions lie on either side of the limit.
  const moveTo = (east: number) =>
    context.setGeolocation({ longitude: Number(LONGITUDE) + east, latitude: Number(LATITUDE), accuracy: 5 })
  await context.grantPermissions(['geolocation'])
  await moveTo(0.05)
  // The server runs in the same process as the test and shares this object. The setting must
  // change before the app signs in.
  hazardDictionaries.isOpenDZWL!.isOpen = '1'
  try {
    await app.signIn('field')
    await app.open(`${PATROLS}/monitorinfoaddNSL`, { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE, LONGITUDE, LATITUDE })
    const form = formOn(page, `${PATROLS}/monitorinfoaddNSL`)
    await form.fill('MUDLEVEL', '1.2')
    await submit(page)
    await expect(page.getByText('距离隐患点超过2KM,无法进行采集上报')).toBeVisible()
    expect(server.calls('MONITORRECORDApi/SaveForm')).toEqual([])
    await moveTo(0.01)
    // Wait, because the app would use a position again that is less than five seconds old.
    await page.waitForTimeout(5500)
    await submit(page)
    await expect(page.getByText('保存成功！')).toBeVisible()
    // The comparison also checks the length of the list, so the rejected attempt must not have
    // left a request. This form sends the weather as text, unlike the landslide form, which stores
    // a letter.
    expect(server.calls('MONITORRECORDApi/SaveForm').map(({ body }) => body)).toMatchObject([
      { GUID: '', MUDLEVEL: '1.2', WEATHER: '晴天', GULLYBOOM: 'B', DEBRISFLOWTYPE: '沟谷型' },
    ])
  } finally {
    // Later tests in the same process share the dictionary. Without this reset they would need a
    // position near the point, even after this test has failed.
    hazardDictionaries.isOpenDZWL!.isOpen = '0'
  }
})

test('a general inspection (宏观巡查) of a watched point and its photo are stored only once, even if the responses of the server were lost', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE, DISASTERNAME: name } = server.store.rows('HAZARDBASICINFO')[0]!
  const inspections = () => server.store.rows('QCQF_AROUNDRECORD')
  const before = inspections().length
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfCollection`, { UNIFIEDCODE })
  await top(page).getByText('宏观巡查', { exact: true }).click()
  const form = formOn(page, `${WATCHED}/qcqfCollectionHGQC`)
  // An inspection without a single entry must be rejected, so this tap creates no row.
  await submit(page)
  await expect(page.getByText('请填写数据后提交！')).toBeVisible()
  await form.form.getByLabel('井塘漏水').check()
  // The wait must begin before the tap that opens the chooser, or the event could be missed. The
  // promise is awaited later, when the file is set.
  const chooser = page.waitForEvent('filechooser')
  await form.row('PHOTOS').getByRole('button', { name: '添加文件' }).click()
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles('public/static/img/zq_hp.png')
  // Two separate responses get lost, the one for the inspection and the one for its photo. Both
  // arrive at the server, so a retry could duplicate either of them.
  await loseResponse(page, /AROUNDRECORDApi\/SaveForm/)
  await loseResponse(page, /ReportMultimedia/)
  await submit(page)
  await expect(page.getByText('保存失败!')).toBeVisible()
  await submit(page)
  await expect(page.getByText('保存成功!')).toBeVisible()
  expect(inspections()).toHaveLength(before + 1)
  // This table stores a ticked box as 1 and an empty one as 0.
  expect(inspections().at(-1)).toMatchObject({ WELLLEAK: 1, NEWSLIT: 0, UNIFIEDCODE, UPLOADNAME: '陈志强' })
  // The photo must belong to the inspection that was stored. The list contains one owner, so a
  // second copy would make this check fail too.
  await expect
    .poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner))
    .toEqual([inspections().at(-1)!.GUID])

  await app.open(`${WATCHED}/qcqfdetail/hgjcdata`, { name, UNIFIEDCODE })
  await expect(page.getByRole('checkbox', { name: '井塘漏水' })).toBeChecked()
  // The photo had already arrived, although its response was lost. The retry must not store the photo twice.
  await expect.poll(() => keptValues(page, 'outbox:')).toEqual([])
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
  await expect(top(page).locator('.report-files img')).toBeVisible()
  // The next inspection has no files. The photo of the previous one must not remain on the page.
  await page.getByRole('button', { name: '下一条' }).click()
  await expect(top(page).locator('.report-files')).toHaveText('暂无数据')
})

test('a danger report stores the names of the people who receive it, and shows its photo before the server lists it', async ({
  page,
  app,
  server,
}) => {
  const point = server.store.rows('HAZARDBASICINFO')[1]!
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfDetail`, { name: point.DISASTERNAME, UNIFIEDCODE: point.UNIFIEDCODE })
  await top(page).getByRole('button', { name: '险情上报' }).click()
  const form = formOn(page, `${WATCHED}/qcqfSB`)
  await form.fill('DANGECASETITLE', '后缘开裂')
  await form.pick('ALARMLEVEL', '中型')
  // The names are tapped in the given order, and the button then confirms the choice and returns
  // to the form.
  const choose = async (...names: string[]) => {
    for (const name of names) await top(page).getByText(name, { exact: true }).click()
    await top(page).getByRole('button', { name: '选择', exact: true }).click()
  }
  await form.row('RECEIVEPERSON').click()
  await top(page).getByText('罗军', { exact: true }).click()
  // The phone closes the app before the user confirms the choice.
  await page.waitForTimeout(1000)
  await page.reload()
  // The field can contain only one person, so the app keeps the last choice.
  await choose('罗军', '何敏')
  // The choice was confirmed while the form was not restored yet. It must still be in the field
  // after the draft is restored.
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('RECEIVEPERSON')).toContainText('何敏')
  // `JSR` is still empty, so the report must be refused even though the other person was chosen.
  await submit(page)
  await expect(page.getByText('请选择接收人！')).toBeVisible()
  await form.row('JSR').click()
  await choose('杨兰', '何敏')
  const chooser = page.waitForEvent('filechooser')
  await form.row('PHOTOS').getByRole('button', { name: '添加文件' }).click()
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles('public/static/img/zq_hp.png')
  // The upload must stay unfinished while the detail page opens. The photo can then come only from
  // the phone.
  const endUpload = server.hold('ReportMultimedia')
  await submit(page)
  // The report counts as saved although its photo is still on the way.
  await expect(page.getByText('保存成功!')).toBeVisible()
  const created = server.store.rows('YJZH_DANGECASEINFO').find((row) => row.DANGECASETITLE === '后缘开裂')
  // The names in `JSR` are not stored in the order of the taps. The level 中型 becomes the number 2,
  // and the code, name and county are taken from the point.
  expect(created).toMatchObject({
    RECEIVEPERSON: '何敏',
    JSR: '何敏,杨兰',
    JSDW: '都江堰市规划和自然资源局,龙池镇人民政府',
    ALARMLEVEL: 2,
    DISASTERCODE: point.UNIFIEDCODE,
    DISASTRENAME: point.DISASTERNAME,
    COUNTY: point.COUNTY,
    ISZAIQINGORXIANQING: '2',
  })

  const route = 'pages/application/disasterreport/disasterdetail'
  // Changing the hash moves to the detail page without loading the document again. A new page load
  // would interrupt the upload that is being held.
  await page.evaluate((to) => void (location.hash = to), `#/${route}?UNIFIEDCODE=${created!.GUID}`)
  const photo = top(page).getByRole('button', { name: 'zq_hp.png' })
  // The label belongs to the pending upload, and the image appears next to it.
  await expect(photo).toHaveText('加载中...')
  await photo.scrollIntoViewIfNeeded()
  await expect(photo.locator('img')).toBeVisible()
  // When the photo has arrived, the list of files can't be read.
  server.fail('GetNodeANDFilebyMark', { silent: true })
  endUpload()
  // The label disappears when the upload ends. The image must stay although the page can't get it
  // from the list of the server.
  await expect(photo).toHaveText('')
  await expect(photo.locator('img')).toBeVisible()
})

test('if the phone gives only an approximate position, a danger report warns the user', async ({
  page,
  app,
  server,
  context,
}) => {
  const { UNIFIEDCODE, LONGITUDE, LATITUDE } = server.store.rows('HAZARDBASICINFO')[0]!
  await context.grantPermissions(['geolocation'])
  // The accuracy is given in meters, so 2600 appears in the warning as 2.6 公里.
  await context.setGeolocation({ longitude: Number(LONGITUDE), latitude: Number(LATITUDE), accuracy: 2600 })
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfSB`, { UNIFIEDCODE })
  await expect(page.getByText('定位不准，可能偏差 2.6 公里')).toBeVisible()
})

test('a danger report asks only once for the position, and the user can answer after two minutes', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  type TestWindow = { requests: { allow: () => void; refuse: () => void }[] }
  await page.addInitScript(() => {
    const requests: TestWindow['requests'] = []
    Object.assign(window, { requests })
    // The replacement only records the callbacks. A request then stays open until the test answers
    // it, like a permission dialog that the user ignores.
    Geolocation.prototype.getCurrentPosition = (done, fail) =>
      void requests.push({
        allow: () => done({ coords: { accuracy: 2600 } } as GeolocationPosition),
        // Code 1 means that the user denied the permission.
        refuse: () => fail?.({ code: 1 } as GeolocationPositionError),
      })
  })
  // The clock must be installed before the app starts, so that its timers follow the simulated
  // time.
  await page.clock.install()
  await app.signIn('field')
  for (const answer of ['refuse', 'allow'] as const) {
    await app.open(`${WATCHED}/qcqfSB`, { UNIFIEDCODE })
    // The form must have loaded its point before the time jumps ahead.
    await expect(formOn(page, `${WATCHED}/qcqfSB`).row('DISASTRENAME')).toContainText('滑坡')
    await page.clock.fastForward('02:00')
    // The first request is answered, even though two minutes have passed. If the app had given up
    // and asked again, the count below would be 2.
    await page.evaluate((answer) => (window as unknown as TestWindow).requests[0]![answer](), answer)
    // A refusal shows nothing to wait for. The pause gives the app time to send a second request
    // by mistake.
    if (answer === 'allow') await expect(page.getByText('定位不准')).toBeVisible()
    else await page.waitForTimeout(500)
    expect(await page.evaluate(() => (window as unknown as TestWindow).requests.length)).toBe(1)
  }
})

test('a danger report also gets its position if the satellites need 25 seconds, even on a phone that always says "prompt"', async ({
  page,
  app,
  server,
  context,
}) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await context.grantPermissions(['geolocation'])
  await page.addInitScript(() => {
    // The app can't learn from this answer that the permission was already granted.
    Permissions.prototype.query = async () => ({ state: 'prompt' }) as PermissionStatus
    let start = 0
    Geolocation.prototype.getCurrentPosition = (done, fail, options) => {
      // The start is set once, so the 25 seconds run on across repeated requests and don't begin
      // again.
      start ||= Date.now()
      const { timeout = 0, enableHighAccuracy } = options!
      const remaining = enableHighAccuracy ? start + 25_000 - Date.now() : Infinity
      // With a timeout of 10 seconds, the first request fails after 10 and the second after 20.
      // The third has 5 seconds left to wait and succeeds. A request without high accuracy waits
      // forever and ends with code 3, which means timeout.
      if (remaining < timeout) setTimeout(() => done({ coords: { accuracy: 2600 } } as GeolocationPosition), remaining)
      else setTimeout(() => fail!({ code: 3 } as GeolocationPositionError), timeout)
    }
  })
  await page.clock.install()
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfSB`, { UNIFIEDCODE })
  await expect(formOn(page, `${WATCHED}/qcqfSB`).row('DISASTRENAME')).toContainText('滑坡')
  await expect(async () => {
    // Each round moves the simulated clock by one second and then looks briefly for the warning.
    // Small steps let the app react to a timeout and ask again, which one large jump would not
    // show.
    await page.clock.runFor(1000)
    await expect(page.getByText('定位不准')).toBeVisible({ timeout: 100 })
  }).toPass({ intervals: [0] })
})

test('a colleague can see the photos of a danger report', async ({ page, app, server }) => {
  const { UNIFIEDCODE } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfSB`, { UNIFIEDCODE })
  const { form, row, fill, pick } = formOn(page, `${WATCHED}/qcqfSB`)
  // The point must have loaded before the other fields are filled.
  await expect(row('DISASTRENAME')).toContainText('滑坡')
  await fill('DANGECASETITLE', '后缘新裂缝')
  await pick('ALARMLEVEL', '中型')
  for (const field of ['RECEIVEPERSON', 'JSR']) {
    await row(field).click()
    await top(page).locator('.row-card').first().click()
    await top(page).getByRole('button', { name: '选择', exact: true }).click()
  }
  await form.getByRole('button', { name: /添加/ }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles('public/static/img/app-192.png')
  await submit(page)
  // The upload can end after the report is saved. It must be complete before the other account
  // opens the report.
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
  await app.signIn('county')
  await app.open('pages/application/disasterreport/disasterreport')
  await page.getByText('后缘新裂缝').click()
  await expect(top(page).getByText('现场照片')).toBeVisible()
  // Only the name up to the dot is checked, so the extension of the stored photo may differ from
  // that of the chosen file.
  await expect(top(page).getByText(/^app-192\./)).toBeVisible()
})

test('the button 数据采集 in the list of watched points also works for kinds without a patrol form', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(`${PATROLS}/monitorinfolist`)
  const fissure = top(page).getByRole('listitem').filter({ hasText: '地裂缝' }).first()
  await fissure.getByRole('button', { name: '数据采集' }).click()
  // For this kind the button leads to the choice of collections instead of a patrol form.
  await expect(top(page).getByText('宏观巡查', { exact: true })).toBeVisible()
})

test('the page of a watched point links to its patrols, charts, measurements and documents', async ({
  page,
  app,
  server,
}) => {
  const { DISASTERNAME: name, UNIFIEDCODE, DISASTERTYPE: type } = server.store.rows('HAZARDBASICINFO')[0]!
  await app.signIn('field')
  await app.open(`${WATCHED}/qcqfDetail`, { name, UNIFIEDCODE, type })
  await page.getByRole('tab', { name: '监测数据' }).click()
  await expect(top(page).getByText('上报人：')).toHaveCount(10)
  await top(page).getByText('上报人：').first().click()
  await top(page).getByRole('button', { name: 'LF01' }).click()
  await expect(page.getByText('裂缝LF01')).toBeVisible()
  // Two steps lead back, first from the crack to the patrol and then to the page of the point.
  await page.goBack()
  await page.goBack()
  await top(page).getByText('地裂02').click()
  await expect(top(page).getByText('监测值：')).toHaveCount(13)
  await page.goBack()
  await top(page).getByRole('button', { name: '裂缝曲线' }).click()
  await expect(top(page).locator('canvas')).toBeVisible()
  // A period until today contains the widths of today.
  const values = server.store.rows('QCQF_VALUE')
  // The Swedish format gives the date as year, month and day with hyphens, like the stored times.
  // It is computed in the browser, so it uses the time zone of the app.
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  // The measurement is at 18:00, so it is missing if the period ends at the start of the last day.
  // The copied fields keep it assigned to the crack of the first row.
  values.push({ ...values[0], MONITORTIME: `${today} 18:00:00`, MONITORVALUE: 31.5 })
  await top(page).getByRole('button', { name: '结束日期' }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await top(page).getByRole('button', { name: '查询' }).click()
  await top(page).getByText('LF01', { exact: true }).click()
  await expect(top(page).getByText('31.5(mm)')).toBeVisible()
  await page.goBack()
  await page.getByRole('tab', { name: '群测群防' }).click()
  await expect(page.getByRole('tab', { name: '工作明白卡' })).toBeVisible()
  await top(page).getByRole('button', { name: '资料' }).click()
  await page.getByRole('button', { name: '应急避险' }).click()
  await expect(top(page).getByText('村小学操场')).toBeVisible()
})
