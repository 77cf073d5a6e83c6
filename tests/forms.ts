/* Helpers for browser tests that fill in forms. */
import type { Frame, Locator, Page } from '@playwright/test'
import type { App } from 'vue'
import { demoPassword } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { drag, expect, hears, way } from './fixture'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** Finds the form on the page with this route, even if other pages cover that page. */
export function formOn(page: Page, route: string) {
  const form: Locator = page.locator(`.page[data-route="${route}"]`)
  const row = (field: string) => form.locator(`[data-field~="${field}"]`)
  const section = (title: string) => form.getByRole('button', { name: title, exact: true })
  return {
    form,
    row,
    section,
    save: form.getByRole('button', { name: '保存', exact: true }),
    fill: (field: string, text: string) => row(field).locator('input, textarea').fill(text),
    async pick(field: string, ...names: string[]) {
      // The row has a button as soon as its options are loaded.
      await row(field).getByRole('button').click()
      for (const name of names) await page.getByRole('option', { name, exact: true }).click()
    },
    /**
     * Opens the section `title` and adds the photo 后缘.png there. Pass '' as `title` if the section is already open.
     * `part`: the form to use if the page has several forms.
     */
    async addPhoto(title = '多媒体', part = form) {
      if (title) await part.getByRole('button', { name: title, exact: true }).click()
      const photos = part.locator('.form-media section', { hasText: /照片/ })
      await photos.getByRole('button', { name: '添加文件' }).click()
      const chooser = page.waitForEvent('filechooser')
      await page.getByText('从相册选择').click()
      await (await chooser).setFiles({ name: '后缘.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
    },
  }
}

/** Taps the button with the name `who` and draws a signature on the pad that opens. */
export async function sign(page: Page, who: string) {
  const button = page.locator('.page:not([inert])').getByRole('button', { name: who, exact: true })
  await button.click()
  const pad = page.locator('.van-signature canvas')
  await expect(pad).toBeVisible()
  await hears(page)
  const { x, y } = (await pad.boundingBox())!
  const stroke = [
    [20, 20],
    [120, 90],
    [200, 40],
  ] as const
  await drag(
    page,
    stroke.map(([right, down]) => ({ x: x + right, y: y + down })),
  )
  await page.getByRole('button', { name: '确认' }).click()
  await expect(button.getByAltText('已签字')).toBeVisible()
  await expect(pad).toHaveCount(0)
}

/**
 * Drags a picker wheel by `rows` rows and releases it. The animation is slowed down, so that the wheel needs 30 seconds
 * to stop. Returns the text of the row at which it will stop.
 */
export async function turn(page: Page, wheel: Locator, rows: number): Promise<string> {
  await page.addStyleTag({ content: '.van-picker-column__wrapper { transition-duration: 30s !important }' })
  await hears(page)
  const chosen = wheel.locator('.van-picker-column__item--selected')
  const names = await wheel.locator('li').allInnerTexts()
  const index = names.indexOf(await chosen.innerText())
  const { x, y, height } = (await chosen.boundingBox())!
  // Stop the finger for a moment before lifting it, so that the wheel doesn't keep spinning.
  await drag(page, way({ x: x + 20, y: y + 20 }, 0, -rows * height * 0.9, 2), 350)
  return names[index + rows]!
}

/**
 * Makes a picker wheel spin very slowly. Returns a function for use after the next tap: it returns the text that was in
 * the middle of the wheel when this tap began.
 */
export async function throwWheel(page: Page, wheel: Locator): Promise<() => Promise<string | undefined>> {
  await page.addStyleTag({ content: '.van-picker-column__wrapper { transition-duration: 30s !important }' })
  await hears(page)
  const { x, y, width, height } = (await wheel.boundingBox())!
  await drag(page, way({ x: x + width / 2, y: y + height / 2 }, 0, 100, 3))
  await wheel.evaluate((column) => {
    const distance = (one: Element) => {
      const [a, b] = [one, column].map((element) => element.getBoundingClientRect())
      return Math.abs(a!.top + a!.bottom - b!.top - b!.bottom)
    }
    const remember = () => {
      const [middle] = [...column.querySelectorAll('li')].sort((a, b) => distance(a) - distance(b))
      document.body.dataset.seen = middle!.textContent
    }
    window.addEventListener('pointerdown', remember, { capture: true, once: true })
  })
  await page.waitForTimeout(200)
  return () => page.evaluate(() => document.body.dataset.seen)
}

/** Chooses today as start and end date in the open filter drawer. */
export async function pickToday(page: Page) {
  const sheets = page.locator('.page:not([inert])').getByRole('dialog')
  for (const end of [0, 1]) {
    await sheets.locator('.time').nth(end).getByRole('button').click()
    await hears(page)
    await sheets.last().getByRole('button', { name: '确定', exact: true }).click()
    await expect(sheets).toHaveCount(1)
  }
}

/**
 * Types the captcha. Waits for the captcha picture first: when a new picture appears, for example after a refused
 * sign-in, the app clears the field.
 */
export async function typeCode(page: Page, code = '1234') {
  const form = page.locator('.page:not([inert])')
  await expect(page.getByText('正在登录...')).toBeHidden()
  await expect(form.locator('.captcha img')).toBeVisible()
  await form.getByPlaceholder('请输入验证码').fill(code)
}

/** Fills in the sign-in form on the top page and submits it. */
export async function signInAgain(page: Page, account: string, examiner = false) {
  const form = page.locator('.page:not([inert])')
  if (examiner) await form.getByText('考评员账户').click()
  await form.getByPlaceholder('请输入用户名或手机号').fill(account)
  await form.getByPlaceholder('请输入密码').fill(demoPassword)
  await typeCode(page)
  await form.getByRole('button', { name: '登录', exact: true }).click()
  await page.waitForURL(/pages\/index/)
}

/** Resets a forgotten password from the sign-in page. The new password is the one that all demo accounts have. */
export async function resetPassword(page: Page, phone: string, examiner = false) {
  const form = page.locator('.page:not([inert])')
  await form.getByText('忘记密码').click()
  await form.getByPlaceholder('请输入手机号').fill(phone)
  await form.getByPlaceholder('请输入短信验证码').fill('123456')
  for (const name of ['请输入设置密码', '请输入确认密码']) await form.getByPlaceholder(name).fill(demoPassword)
  if (examiner) await form.getByText('是否考评员账户').click()
  await form.getByRole('button', { name: '确定', exact: true }).click()
  await expect(page.getByText(/账户名为/)).toBeVisible()
  await page.getByRole('button', { name: '确定', exact: true }).last().click()
  await expect(form.getByPlaceholder('请输入用户名或手机号')).toBeVisible()
}

/** Waits for the message "保存成功！". It is visible for only a second, so a function in the page watches for it. */
export const savedIsSaid = (page: Page) =>
  page.waitForFunction(() =>
    [...document.querySelectorAll('.messages *')].some(({ textContent }) => textContent?.trim() === '保存成功！'),
  )

/**
 * Makes the server fail for a moment, so that the app asks whether to continue offline, and confirms. `endRequest` lets
 * a held request continue: the next request fails.
 */
export async function continueOfflineAfter(page: Page, server: StandIn, endRequest: () => void) {
  const failing = ['GetLoginUserInfo', 'GetByKey']
  for (const call of failing) server.fail(call, { status: 503 })
  endRequest()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  // A form must not change to the phone during a save. Give it the time to do so by mistake.
  await page.waitForTimeout(2500)
  for (const call of failing) server.fail(call, {})
}

/**
 * Lets the test continue offline although the server responds: the app then asks from time to time whether to go online.
 */
export async function stayOffline(page: Page) {
  const stay = page.getByRole('button', { name: '继续离线', exact: true })
  await page.addLocatorHandler(stay, () => stay.click())
}

/** Leaves a form while it is being saved. During a save, the user has to press the back key twice. */
export async function leaveDuringSave(page: Page) {
  const address = page.url()
  await page.goBack()
  await expect(page.getByText(/再按一次返回将离开/)).toBeVisible()
  // After the first press, the app restores the URL of the form. It ignores a second press until the URL is restored.
  await expect(page).toHaveURL(address)
  await page.goBack()
}

/**
 * Saves a form, and leaves it while the server handles `call`. The returned function ends this call. `whileSaving` runs
 * before the form is left.
 */
export async function leaveWhileSaving(
  page: Page,
  server: StandIn,
  { form, save }: Pick<ReturnType<typeof formOn>, 'form' | 'save'>,
  call: string,
  whileSaving = async () => {},
) {
  const endSave = server.hold(call)
  await save.click()
  await expect.poll(() => server.calls(call)).toHaveLength(1)
  await whileSaving()
  await leaveDuringSave(page)
  await expect(form).toHaveCount(0)
  return endSave
}

/** Makes the phone slow at copying files, until the page is reloaded. */
export const slowDownCopies = (page: Page, ms: number) =>
  page.evaluate((ms) => {
    const { createWritable } = FileSystemFileHandle.prototype
    FileSystemFileHandle.prototype.createWritable = async function () {
      await new Promise((soon) => setTimeout(soon, ms))
      return createWritable.call(this)
    }
  }, ms)

/** Makes the phone wait before it prepares photos, until the returned function is called. */
export async function holdPhotos(page: Page) {
  await page.evaluate(() => {
    const decode = window.createImageBitmap
    const isReady = new Promise((done) => addEventListener('photoReady', done))
    window.createImageBitmap = (async (...args: Parameters<typeof decode>) => {
      await isReady
      return decode(...args)
    }) as typeof decode
  })
  return () => page.evaluate(() => void dispatchEvent(new Event('photoReady')))
}

/** Returns the global properties of the Vue app, or `undefined` if the app has not started yet. */
const members = () =>
  (document.querySelector('#app') as unknown as { __vue_app__?: App }).__vue_app__?.config.globalProperties

/** Sends an event to the app, as if another page returned its result. */
export async function answer(page: Page, event: string, payload: unknown) {
  const all = await page.waitForFunction(members)
  // Wait, because the global properties are set only after the first page is shown. Pass functions to the page: its
  // security policy forbids running code that is passed as text.
  const hub = await page.waitForFunction((all) => all!.$eventHub, all)
  await hub.evaluate((hub, [event, payload]) => hub.emit(event, payload), [event, payload] as const)
}

/** Sends the code of a hazard point to the form, like the page on which users choose a code. */
export const giveCode = (page: Page, UNIFIEDCODE: string) =>
  answer(page, 'getCODE', {
    UNIFIEDCODE,
    PROVINCE: '510000',
    PROVINCENAME: '四川省',
    CITY: '510100',
    CITYNAME: '成都市',
    COUNTY: '510181',
    COUNTYNAME: '都江堰市',
  })

/** Reads the values in the app's key-value store whose keys begin with `prefix`. */
export const keptValues = (page: Page | Frame, prefix = '') =>
  page.evaluate(
    (prefix) =>
      new Promise<string[]>((done) => {
        const opened = indexedDB.open('work')
        opened.onsuccess = () => {
          const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
          const found = opened.result.transaction('kept').objectStore('kept').getAll(range)
          found.onsuccess = () => {
            opened.result.close()
            done(found.result)
          }
        }
      }),
    prefix,
  )

/**
 * Ends the connections of the page to the key-value store, as an iPhone does while the app is in the background. New
 * frames and a reloaded page can connect again.
 */
export const endConnections = (page: Page) =>
  page.evaluate(() => {
    const fail = (): never => {
      throw new DOMException('Connection to Indexed Database server lost', 'UnknownError')
    }
    IDBDatabase.prototype.transaction = fail
    IDBFactory.prototype.open = fail
  })

/** Makes every write to the key-value store fail until `makeRoom` or a reload of the page, as on a full phone. */
export const refuseToKeep = (page: Page) =>
  page.evaluate(() => {
    const { put } = IDBObjectStore.prototype
    addEventListener('makeRoom', () => (IDBObjectStore.prototype.put = put), { once: true })
    IDBObjectStore.prototype.put = () => {
      document.body.dataset.refused = String(Number(document.body.dataset.refused ?? 0) + 1)
      throw new DOMException('No room', 'QuotaExceededError')
    }
  })
export const makeRoom = (page: Page) => page.evaluate(() => void dispatchEvent(new Event('makeRoom')))
export const refusedToKeep = (page: Page) => page.evaluate(() => Number(document.body.dataset.refused ?? 0))
export const NOT_KEPT = '手机存储空间不足，没保存的内容可能丢失，请尽快保存'

/** Runs an SQL statement in the phone database, as soon as the app has opened it. */
export const localRows = (page: Page, sql: string, values: unknown[] = []) =>
  page.evaluate<Row[]>(`new Promise((done, failed) => {
    const ask = () => {
      const { $db } = (${members})()
      if (!$db) return setTimeout(ask, 50)
      $db.queryAll(${JSON.stringify(sql)}, ${JSON.stringify(values)}, (ok, found) =>
        ok ? done(found) : failed(new Error(String(found))))
    }
    ask()
  })`)

export const TOWN_BELOW_CITY = { F_AreaId: '510100101', F_AreaCode: '510100101', F_AreaName: '石碣镇' }
/** Makes 成都市 a city without counties. `below`: what the server lists directly below it, such as towns. */
export const removeCounties = (page: Page, below: readonly object[]) =>
  page.route(/GetAllByParentCodesExtWithAuth/, (route) => {
    const of = String(route.request().postDataJSON())
    if (!of.startsWith('5101')) return route.continue()
    return route.fulfill({ json: { Success: true, Result: of === '510100' ? below : [] } })
  })
