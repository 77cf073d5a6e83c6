/*
 * Kills the browser in the middle of work and checks after a new start what has survived: typed
 * text, a photo being uploaded, a recorded track. Each test gets a `phone` whose `start` gives a
 * page and whose `kill` ends the browser without notice, while the server keeps running and
 * remembers its records and calls. After each start `open` has to put a session in place again
 * before the route is loaded. Waits ahead of a kill matter, since they decide what the app had
 * time to save.
 */
import type { Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import { settings } from '../backend/settings'
import { expect, test as base } from './fixture'
import { formOn, keptValues } from './forms'
import { createKillablePhone, type KillablePhone } from './killablePhone'

const test = base.extend<{ phone: KillablePhone }>({
  // What follows `use` runs after the test even if it failed, so no browser is left behind.
  phone: async ({ launchOptions }, use) => {
    const phone = createKillablePhone(launchOptions)
    await use(phone)
    await phone.end()
  },
})

/**
 * Signs in and opens a page. Tests call this after every start of the browser: if the browser was killed right after a
 * sign-in, the session may be lost.
 */
async function open(page: Page, origin: string, route: string, account = 'xueyuan') {
  const session = await openSession(origin, account, demoPassword, settings.XYD)
  // Loads a plain file of the same origin first, because localStorage can be written only from a
  // page of that origin. The app then finds the session when it starts.
  await page.goto(`${origin}/settings.json`)
  await page.evaluate((session) => {
    for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
  }, session)
  await page.goto(`${origin}/#/${route}`)
}

test('if the phone kills the app, the user loses at most the last two seconds of their typed text', async ({
  phone,
  server: { origin },
}) => {
  test.slow()
  const route = 'pages/user/userInfo/userInfo'
  const field = (page: Page) => page.getByLabel('详细地址')
  let page = await phone.start()
  await open(page, origin, route)
  await expect(field(page)).toBeEditable()
  const before = await field(page).inputValue()
  const inputs: { at: number; text: string }[] = []
  // Adds one character about every 100 ms, so the typing takes at least 4.5 seconds, well over the
  // two seconds that may be lost. The characters all differ, which makes each stage of the text
  // recognisable.
  for (let n = 0, text = ''; n < 45; n++) {
    text += String.fromCharCode(0x4e00 + n)
    await field(page).fill(text)
    inputs.push({ at: Date.now(), text })
    await page.waitForTimeout(100)
  }
  // Taken before the kill, so the time that the kill needs is not counted as typing time.
  const end = Date.now()
  await phone.kill()

  page = await phone.start()
  await open(page, origin, route)
  // Finds the last text typed more than two seconds before the end. If each round took exactly 100
  // ms, the end would be at 4500 and the last input before 2500 at 2400, which is 25 characters.
  // The pattern checks just the beginning, as more may have been saved.
  const storedText = inputs.findLast(({ at }) => at < end - 2000)!.text
  await expect(field(page)).toHaveValue(new RegExp(`^${storedText}`))

  // A link from another app closes the page, but the user has not discarded their input.
  await page.evaluate(() => void (location.hash = '#/pages/index?data=4'))
  const toProfile = () => page.getByRole('button', { name: '个人信息' }).click()
  await toProfile()
  await expect(field(page)).toHaveValue(new RegExp(`^${storedText}`))
  // Leaving by the back button and confirming does discard the input, so the field must show its
  // original value afterwards.
  await page.getByRole('button', { name: '返回', exact: true }).click()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await toProfile()
  await expect(field(page)).toHaveValue(before)
})

test('if the phone kills the app during the upload of a photo, the photo is uploaded after the next start', async ({
  phone,
  server,
}) => {
  test.slow()
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  const FORM = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
  const query = `sjly=3&sjlyid=${record.F_DCXMID}&UNIFIEDCODE=${record.UNIFIEDCODE}&origin=st`
  let page = await phone.start()
  await open(page, server.origin, `${FORM}?${query}`, 'diaocha')
  const form = formOn(page, FORM)
  await expect(form.row('DISASTERUNITNAME')).toBeVisible({ timeout: 60_000 })
  // Holds back the answer for a minute, so the kill surely comes while the photo is on its way.
  server.fail('UplodaFile', { delay: 60_000 })
  await form.addPhoto()
  await page.waitForTimeout(1500)
  await form.save.click()
  // The record itself must have been sent before the kill; just the photo is outstanding.
  await expect.poll(() => server.calls('SaveBySH').length).toBe(1)
  await page.waitForTimeout(1500)
  await phone.kill()

  server.fail('UplodaFile', { delay: 0 })
  page = await phone.start()
  // Opens the home page and not the form, so the upload must resume without the user going back to
  // the record.
  await open(page, server.origin, 'pages/index', 'diaocha')
  // An array in `toMatchObject` must also agree in length, so a photo that was uploaded twice
  // would fail here.
  await expect.poll(() => server.store.rows('mediaBinding')).toMatchObject([{ owner: record.F_DCXMID }])
})

const tracks: [name: string, route: string, begin: (page: Page) => Promise<void>][] = [
  [
    'hazard map',
    'pages/application/hazardMap/hazardMap',
    async (page) => {
      const map = page.frameLocator('.webview iframe')
      await map.getByRole('button', { name: '轨迹', exact: true }).click()
      await map.getByRole('button', { name: '开始', exact: true }).click()
    },
  ],
  [
    'monitoring map',
    'pages/mapview/mapview',
    async (page) => {
      await page.getByRole('radio', { name: '监测预警' }).click()
      await page.getByRole('button', { name: '请输入您的查询内容' }).click()
      await page.getByRole('button', { name: '记录轨迹' }).first().click()
      await page.getByRole('button', { name: '开始记录' }).click()
    },
  ],
]
for (const [name, route, begin] of tracks)
  test(`if the phone kills the app while a track is recorded on the ${name}, the track is not lost`, async ({
    phone,
    server: { origin },
  }) => {
    test.slow()
    // Runs before and after the kill. Permission and position belong to the browser context and
    // are set again each time, before the map opens.
    async function start() {
      const page = await phone.start()
      await page.context().grantPermissions(['geolocation'], { origin })
      await page.context().setGeolocation({ longitude: 103.63, latitude: 31.05 })
      await open(page, origin, route, 'diaocha')
      return page
    }
    const page = await start()
    await begin(page)
    // Waits until the track has been kept on the phone; a kill before that would leave nothing to
    // find.
    await expect.poll(() => keptValues(page, 'track:')).toHaveLength(1)
    await page.waitForTimeout(1000)
    await phone.kill()
    await expect((await start()).getByRole('alertdialog')).toContainText('有 1 条轨迹还没有上传')
  })
