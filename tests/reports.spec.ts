import type { Page, Route } from '@playwright/test'
import { expect, hears, test } from './fixture'
import { answer, formOn, removeCounties, signInAgain, TOWN_BELOW_CITY } from './forms'

const LIST = 'pages/application/disasterreport/disasterreport'
const top = (page: Page) => page.locator('.page:not([inert])')
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })

/** Fills in the required fields of a new report, except its region. */
async function fillReport(page: Page) {
  const form = formOn(page, 'pages/application/disasterreport/adddisaster')
  await form.fill('DANGECASETITLE', '前山落石')
  await form.pick('ISZAIQINGORXIANQING', '险情')
  await form.row('OCCURTIME').click()
  await page.getByRole('button', { name: '确定' }).click()
  await form.pick('ALARMLEVEL', '小型')
}
/** Picks the position of a report on the map. `y`: where to tap. */
async function pickPosition(page: Page, y: number) {
  await formOn(page, 'pages/application/disasterreport/adddisaster').row('HAPPENPLACE').click()
  const frame = await (await page.waitForSelector('iframe')).contentFrame()
  await frame!.waitForFunction(() => window.map?.isRendered())
  await expect(page.locator('.webview')).not.toHaveClass(/unseen/)
  await hears(page)
  await page.touchscreen.tap(180, y)
  await expect(page.frameLocator('iframe').locator('.css_animation')).toBeVisible()
  await page.getByRole('button', { name: '确认' }).click()
}

for (const [below, towns, region] of [
  ['nothing', [], { COUNTY: '510100', TOWN: '', XZQHNAME: '成都市' }],
  ['its towns', [TOWN_BELOW_CITY], { COUNTY: '510100', TOWN: '510100101', XZQHNAME: '石碣镇' }],
  [
    'towns whose codes begin with another code',
    [{ F_AreaId: '510101100', F_AreaCode: '510101100', F_AreaName: '新城镇' }],
    { COUNTY: '510100', TOWN: '510101100', XZQHNAME: '新城镇' },
  ],
] as const)
  test(`a user in a city without counties can send a report if the server lists ${below} below the city`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await removeCounties(page, towns)
    await app.open('pages/application/disasterreport/adddisaster')
    await fillReport(page)
    await formOn(page, 'pages/application/disasterreport/adddisaster').row('XZQHNAME').click()
    await page.getByRole('dialog').getByRole('button', { name: '确定', exact: true }).click()
    await button(page, '提交').click()
    await expect.poll(() => server.calls('DANGECASEINFOApi/SaveForm').length).toBe(1)
    expect(server.calls('DANGECASEINFOApi/SaveForm')[0]!.body).toMatchObject(region)
  })

test('a new disaster report is stored only once, even if the user repeats the save because it got no response', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(LIST)
  await expect(page.getByText(/灾情上报（\d+）/)).toBeVisible()
  const before = server.store.rows('YJZH_DANGECASEINFO').length
  await top(page).getByRole('button', { name: '新增' }).click()
  const form = formOn(page, 'pages/application/disasterreport/adddisaster')
  const submit = () => top(page).getByRole('button', { name: '提交' }).click()
  await form.fill('DANGECASETITLE', '河堤裂缝')
  await submit()
  await expect(page.getByText('请选择灾险情类型！')).toBeVisible()
  await form.pick('ISZAIQINGORXIANQING', '险情')
  await form.row('OCCURTIME').click()
  await page.getByRole('button', { name: '确定' }).click()
  await form.row('DISASTRENAME').click()
  await top(page).locator('.row-card').first().click()
  await expect(form.row('DISASTERCODE')).toHaveText(/\d{12}/)
  await expect(form.row('XZQHNAME')).toHaveText(/行政区划.+/)
  await form.pick('ALARMLEVEL', '特大型')
  await form.fill('THREATENMONEY', '12.5')
  // The field for the phone number accepts any text. The field for threatened people also keeps text that is not a
  // number, but a message warns the user, because the server does not store such text.
  await form.fill('PHONE', '028-87101000转3')
  await form.fill('THREATENPERSON', '30-40')
  await form.row('THREATENMONEY').locator('input').focus()
  await expect(page.getByText('“30-40”不是数字')).toBeVisible()
  await form.fill('ALARMDETAIL', '两户已转移。')
  await form.fill('contact', '13800001234')
  await form.row('received').click()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(form.row('THREATENPERSON').locator('input')).toHaveValue('30-40')

  // The server stores the report, but the response is lost.
  await page.route(/DANGECASEINFOApi\/SaveForm/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  await submit()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await page.unroute(/DANGECASEINFOApi\/SaveForm/)
  await submit()
  await expect(top(page).getByText('河堤裂缝')).toBeVisible()
  const created = server.store.rows('YJZH_DANGECASEINFO').filter((row) => row.DANGECASETITLE === '河堤裂缝')
  expect(server.store.rows('YJZH_DANGECASEINFO')).toHaveLength(before + 1)
  expect(created).toMatchObject([
    {
      ISZAIQINGORXIANQING: 'B',
      ALARMLEVEL: 'A',
      THREATENMONEY: 12.5,
      // The region and the position are those of the hazard point.
      COUNTY: '510181',
      LONGITUDE: expect.closeTo(103.6, 0),
      ALARMSOURCE: '',
      THREATENPERSON: null,
      PHONE: '028-87101000转3',
      // The server has no fields for the second phone number and the time of the call.
      ALARMDETAIL: expect.stringMatching(/^两户已转移。\n联系电话：13800001234\n接警时间：20[-\d]{8} [:\d]{8}$/),
    },
  ])
  await top(page).getByText('河堤裂缝').click()
  await expect(page.locator('dd').getByText('险情', { exact: true })).toBeVisible()
  await expect(top(page).getByText('特大型')).toBeVisible()
})

test('when the user selects or removes a hazard point in a disaster report, its name and region change in the form', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/monitorinfo/monitorinfolist')
  await top(page).getByRole('button', { name: '灾险情上报' }).first().click()
  const form = formOn(page, 'pages/application/disasterreport/adddisaster')
  const copied = ['DISASTRENAME', 'DISASTERCODE', 'XZQHNAME'].map((field) => form.row(field).locator('.value'))
  for (const value of copied) await expect(value).not.toHaveText('')
  await button(page, '移除灾害点名称').click()
  for (const value of copied) await expect(value).toHaveText('')
  await answer(page, 'update', { DISASTERNAME: '前山', UNIFIEDCODE: '2', TOWN: '510181001', TOWNNAME: '灌口街道' })
  await expect(form.row('DISASTRENAME')).toContainText('前山')
  await expect(form.row('XZQHNAME')).toContainText('灌口街道')

  // The list below the form does not contain disaster reports, so only a message can confirm the save.
  await fillReport(page)
  await button(page, '提交').click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  expect(server.store.rows('YJZH_DANGECASEINFO').at(-1)).toMatchObject({ DANGECASETITLE: '前山落石', ALARMDETAIL: '' })
})

test('in the form for a disaster report, a line separates all rows', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/disasterreport/adddisaster')
  const rows = top(page).locator('.form-row')
  await expect(rows.first()).toBeVisible()
  const withoutLine = await rows.evaluateAll((all) =>
    all.filter((one) => getComputedStyle(one).borderBottomWidth === '0px').map((one) => one.textContent),
  )
  expect(withoutLine).toEqual(['报警摘要'])
})

test('if the position of the phone arrives late, it does not replace a position that the user has tapped on the map', async ({
  page,
  app,
}) => {
  const route = 'pages/application/disasterreport/adddisaster'
  type TestWindow = { find?: (latitude: number) => void }
  await page.addInitScript(() => {
    Geolocation.prototype.getCurrentPosition = (done) => {
      ;(window as TestWindow).find = (latitude) =>
        done({ coords: { longitude: 104.5, latitude, accuracy: 3000 } } as GeolocationPosition)
    }
  })
  await app.signIn('field')
  await app.open(route)
  const form = formOn(page, route)
  await form.row('HAPPENPLACE').click()
  const map = page.frameLocator('iframe')
  const search = map.getByText('正在定位...')
  // Forget the request of the form itself.
  await page.evaluate(() => delete (window as TestWindow).find)
  await map.getByRole('button', { name: '定位' }).click()
  await page.waitForFunction(() => (window as TestWindow).find)
  await page.evaluate(() => (window as TestWindow).find!(31.2))
  await expect(map.locator('.css_animation')).toBeVisible()
  await expect(search).toBeHidden()

  // During another search, the app does not take the earlier position.
  await map.getByRole('button', { name: '定位' }).click()
  await expect(search).toBeVisible()
  await page.getByRole('button', { name: '确认' }).click()
  await expect(page.getByText('正在定位，请稍候，或在地图上点选位置')).toBeVisible()
  await page.touchscreen.tap(180, 400)
  await expect(search).toBeHidden()
  await page.evaluate(() => (window as TestWindow).find!(30.5))
  await page.getByRole('button', { name: '确认' }).click()
  await expect(form.row('LATITUDE')).toContainText(/\d/)
  await expect(form.row('LATITUDE')).not.toContainText('30.5')
})

test('if the address of a new position fails to load, the form removes the address of the previous position', async ({
  page,
  app,
  server,
}) => {
  const route = 'pages/application/disasterreport/adddisaster'
  await app.signIn('field')
  await app.open(route)
  const form = formOn(page, route)
  await pickPosition(page, 400)
  await expect(form.row('HAPPENPLACE')).toContainText('省')
  const before = await form.row('LATITUDE').innerText()
  server.fail('/api/address', { silent: true })
  await pickPosition(page, 300)
  await expect(form.row('LATITUDE')).not.toHaveText(before)
  await expect(form.row('HAPPENPLACE')).not.toContainText('省')
})

test('if the address arrives after a report got no response, a retry does not take it for another report', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/monitorinfo/monitorinfolist')
  await top(page).getByRole('button', { name: '灾险情上报' }).first().click()
  const form = formOn(page, 'pages/application/disasterreport/adddisaster')
  await fillReport(page)
  const sendAddress = server.hold('/api/address')
  await pickPosition(page, 400)
  await expect.poll(() => server.calls('/api/address')).toHaveLength(1)
  // The save doesn't find the address either. The server stores the report, but the response is lost.
  server.fail('/api/address', { silent: true })
  await page.route(/DANGECASEINFOApi\/SaveForm/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  await button(page, '提交').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  sendAddress()
  await expect(form.row('HAPPENPLACE')).toContainText('省')
  await button(page, '提交').click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  expect(server.store.rows('YJZH_DANGECASEINFO').filter((row) => row.DANGECASETITLE === '前山落石')).toHaveLength(1)
})

for (const next of ['xianji', 'diaocha'])
  test(`if the session expires during the save of a report, ${next === 'xianji' ? 'its author' : 'no other user'} is warned at the next sign-in`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('county')
    await app.open(LIST)
    await button(page, '新增').click()
    const form = formOn(page, 'pages/application/disasterreport/adddisaster')
    await form.fill('DANGECASETITLE', '河堤裂缝')
    await form.pick('ISZAIQINGORXIANQING', '险情')
    await form.row('OCCURTIME').click()
    await page.getByRole('button', { name: '确定', exact: true }).click()
    await form.row('DISASTRENAME').click()
    await top(page).locator('.row-card').first().click()
    await form.pick('ALARMLEVEL', '小型')
    server.sessions.closeAll(server.accounts.find(({ account }) => account === 'xianji')!)
    await button(page, '提交').click()
    await signInAgain(page, next)
    const message = page.getByRole('alertdialog').filter({ hasText: '河堤裂缝' })
    if (next !== 'xianji') {
      await page.waitForTimeout(1000)
      return expect(message).toHaveCount(0)
    }
    await expect(message).toContainText('没有提交')
    await page.getByRole('button', { name: '知道了' }).click()
    await app.open(LIST)
    await button(page, '新增').click()
    await expect(page.getByRole('alertdialog')).toContainText('“河堤裂缝”上次填写的内容没有保存')
  })

test("if the app doesn't know whether the server has stored a question, it tells the user at the next sign-in", async ({
  page,
  app,
  server,
}) => {
  const FORM = 'pages/application/messageBoard/messageBoardAdd'
  const dialog = page.getByRole('alertdialog')
  const openForm = async () => {
    await app.open('pages/application/messageBoard/messageBoardList')
    await button(page, '提问').click()
  }
  await app.signIn('county')
  await openForm()
  const form = formOn(page, FORM)
  await form.fill('PROBLEMNAME', '裂缝计读数')
  await form.fill('DESCRIBTION', '按哪个读')
  const loseResponse = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  await page.route('**/TBL_QZ_FEEDBACK/SaveForm*', loseResponse, { times: 1 })
  await button(page, '提交').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  server.sessions.closeAll(server.accounts.find(({ account }) => account === 'xianji')!)
  await button(page, '提交').click()
  await signInAgain(page, 'xianji')
  await expect(dialog).toContainText('“裂缝计读数”可能已经提交')
  await page.getByRole('button', { name: '知道了' }).click()

  await openForm()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await form.fill('PROBLEMNAME', '水位计读数')
  await button(page, '提交').click()
  await expect(dialog).toContainText('其实已经保存')
  await page.getByRole('button', { name: '取消', exact: true }).last().click()
  await page.goBack()
  await page.getByRole('button', { name: '离开' }).click()
  await expect(top(page).getByText('裂缝计读数')).toBeVisible()
  await button(page, '提问').click()
  await expect(form.row('PROBLEMNAME').locator('input')).toHaveValue('')
  await page.waitForTimeout(500)
  await expect(dialog).toHaveCount(0)
})
