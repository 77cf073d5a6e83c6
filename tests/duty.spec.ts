import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { formOn } from './forms'

const top = (page: Page) => page.locator('.page:not([inert])')
const submit = (page: Page) => top(page).getByRole('button', { name: '提交' }).click()

test('when the user chooses the people on duty for a new duty log, the app fills in the phone number of one of them', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/dutylog/dutylogList')
  await expect(page.getByText('值班日志（3）')).toBeVisible()
  await page.getByRole('button', { name: '新增' }).click()
  const form = formOn(page, 'pages/application/dutylog/dutylogAdd')
  const choose = async (field: string, ...names: string[]) => {
    await form.row(field).click()
    // Tap the names in reverse order, to check that the field shows them in the order of the list.
    for (const name of names.toReversed())
      await top(page)
        .getByText(new RegExp(`^${name}`))
        .click()
    await top(page).getByRole('button', { name: '选择' }).click()
    await expect(form.row(field)).toContainText(names.join(','))
  }
  await choose('DUTYNAME', '周建军', '何文涛')
  await expect(form.row('DUTYTEL').locator('input')).toHaveValue('028-87101000')
  await form.fill('DUTYTEL', '119')
  await form.fill('WEATHER', '暴雨')
  await submit(page)
  await expect(page.getByText('请选择接班人！')).toBeVisible()
  await choose('PERSONJJ', '李秀英')
  // A new search clears the ticks, because in this list the user can choose only people who are visible.
  await form.row('PERSONJB').click()
  await top(page)
    .getByText(/^何文涛/)
    .click()
  await top(page).getByRole('searchbox').fill('唐小兵')
  await top(page).getByRole('searchbox').press('Enter')
  await expect(top(page).getByRole('checkbox')).toHaveCount(1)
  await top(page).getByRole('checkbox').click()
  await top(page).getByRole('button', { name: '确定（1）' }).click()
  await expect(form.row('PERSONJB').locator('.value')).toHaveText('唐小兵')
  await choose('PERSONJB', '唐小兵')
  // Choosing people for another field doesn't change the typed phone number.
  await expect(form.row('DUTYTEL').locator('input')).toHaveValue('119')
  await form.row('RBJS_text').click()
  await top(page).locator('.row-card').first().click()
  await top(page).getByRole('button', { name: '选择' }).click()
  await top(page).getByRole('button', { name: '移除接收单位' }).click()
  await expect(form.row('RBJS_text').locator('.value')).toHaveText('')
  await submit(page)
  await expect(page.getByText('值班日志（4）')).toBeVisible()
  expect(server.store.rows('DUTYRECORD').at(-1)).toMatchObject({
    DUTYNAME: '周建军,何文涛',
    DUTYTEL: '119',
    LEADERDUTYDATE: '',
  })
  expect(server.store.rows('DUTYRECORD').at(-1)).not.toHaveProperty('RBJS')
  await top(page).getByText('周建军,何文涛').click()
  await expect(top(page).getByText('暴雨')).toBeVisible()
})

test('the app shows a check-in only after the server has saved it', async ({ page, app, server, context }) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.6, latitude: 31.05 })
  await app.signIn('field')
  await app.open('pages/application/daka/daka')
  server.fail('TBL_QIANDAOApi/SaveForm', { json: { Success: false }, times: 1 })
  await page.getByRole('button', { name: '签到' }).click()
  await expect(page.getByText('签到失败，请重试')).toBeVisible()
  await page.getByRole('button', { name: '签到' }).click()
  await expect(page.getByRole('button', { name: '已签到' })).toBeDisabled()
  await expect(page.getByText(/^打卡时间：/)).toHaveCount(2)
  expect(server.store.rows('QIANDAO').at(-1)).toMatchObject({
    LoginName: 'diaocha',
    LONGITUDE: '103.600000',
    STATUS: 1,
  })
  // The calendar marks the days with check-ins. It gets no response at first.
  server.fail('TBL_QIANDAOApi/Get', { silent: true, times: 2 })
  await page.getByRole('button', { name: '打卡日历' }).click()
  await top(page).getByText('加载失败，点击重试').click()
  await expect(top(page).getByText(/^打卡时间：/)).toHaveCount(1)
  await expect(top(page).getByText('●').first()).toBeVisible()
  await page.screenshot({ path: 'test-results/calendar.png' })
})

test('a check-in page that stays open overnight offers the check-in of the next day', async ({
  page,
  app,
  server,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.6, latitude: 31.05 })
  await page.clock.install({ time: new Date('2026-12-30T23:59:40+08:00') })
  await app.signIn('field')
  await app.open('pages/application/daka/daka')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await expect(page.getByText(/^打卡时间：/)).toHaveCount(1)
  const respond = server.hold('TBL_QIANDAOApi/SaveForm')
  await button('签到').click()
  await expect.poll(() => server.calls('TBL_QIANDAOApi/SaveForm')).toHaveLength(1)
  // If the response arrives after midnight, the check-in still belongs to the day before.
  await page.clock.fastForward('00:30')
  respond()
  await expect(page.getByText(/^打卡时间：/)).toHaveCount(2)
  await button('签到').click()
  await expect(button('已签到')).toBeDisabled()
  await page.clock.fastForward('10:00:00')
  await expect(button('已签到')).toBeDisabled()
  const address = page.locator('.press p')
  await expect(address).toBeVisible()
  await page.clock.fastForward('14:00:00')
  await expect(top(page)).toContainText('2027年01月01日 星期五')
  await expect(button('签到')).toBeEnabled()
  await expect(address).toHaveCount(0)
})

test('the user can check in later if the phone does not answer the first requests for its position', async ({
  page,
  app,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.6, latitude: 31.05 })
  await page.addInitScript(() => {
    const { getCurrentPosition } = Geolocation.prototype
    let unanswered = 3
    Geolocation.prototype.getCurrentPosition = function (...args) {
      if (unanswered-- <= 0) getCurrentPosition.apply(this, args)
    }
  })
  await page.clock.install()
  await app.signIn('field')
  await app.open('pages/application/daka/daka')
  const checkIn = async () => {
    await page.getByRole('button', { name: '签到' }).click()
    await expect(page.getByRole('button', { name: '定位中...' })).toBeVisible()
    // The app asks for this permission first, and requests the position only after the answer.
    await page.evaluate(async () => void (await navigator.permissions.query({ name: 'geolocation' })))
    await page.clock.fastForward(30_000)
  }
  // Each check-in requests an exact position first, and then a less exact one.
  await checkIn()
  await page.clock.fastForward(30_000)
  await expect(page.getByText('没有取到当前位置')).toBeVisible()
  await checkIn()
  await expect(page.getByRole('button', { name: '已签到' })).toBeDisabled()
})

test('if the user allows the position only after 35 seconds, the check-in has the exact position', async ({
  page,
  app,
  server,
}) => {
  // As on a phone, all requests wait for the same permission. The network then finds a position before the satellites do.
  await page.addInitScript(() => {
    const allowed = new Promise((done) => addEventListener('allowed', done))
    Geolocation.prototype.getCurrentPosition = async (done, _, options) => {
      await allowed
      const isExact = !!options?.enableHighAccuracy
      const coords = { longitude: isExact ? 103.6 : 103.62, latitude: 31.05, accuracy: isExact ? 8 : 2000 }
      setTimeout(() => done({ coords } as GeolocationPosition), isExact ? 2000 : 200)
    }
  })
  await page.clock.install()
  await app.signIn('field')
  await app.open('pages/application/daka/daka')
  await page.getByRole('button', { name: '签到' }).click()
  await expect(page.getByRole('button', { name: '定位中...' })).toBeVisible()
  await page.clock.fastForward(35_000)
  await page.evaluate(() => void dispatchEvent(new Event('allowed')))
  await expect(page.getByRole('button', { name: '已签到' })).toBeDisabled()
  expect(server.store.rows('QIANDAO').at(-1)).toMatchObject({ LONGITUDE: '103.600000' })
})

test('a user can add a forecast warning for a hazard point', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/forecastwarning/forecastwarninglist')
  await page.getByRole('button', { name: '新增' }).click()
  const form = formOn(page, 'pages/application/forecastwarning/addforecastwarning')
  await form.row('DISASTERNAME').click()
  await top(page).locator('.row-card').first().click()
  await form.pick('WARNINGLEVEL', '红色预警')
  await form.fill('WARNINGCONTENT', '立即转移')
  await submit(page)
  await expect(form.form).toHaveCount(0)
  await top(page).getByText('红色预警').click()
  await expect(top(page).getByText('立即转移')).toBeVisible()
})
