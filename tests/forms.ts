/* How a browser test fills in a form. */
import type { Locator, Page } from '@playwright/test'
import type { App } from 'vue'
import { demoPassword } from '../backend/seed/accounts'
import type { Row } from '../src/platform/types'
import { drag, expect, hears, way } from './fixture'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** The form on the page of that route, whatever lies above or below it. */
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
      // A list that has not come yet has no button.
      await row(field).getByRole('button').click()
      for (const name of names) await page.getByRole('option', { name, exact: true }).click()
    },
    /** A photo 后缘.png, in the section of the files; '' where that lies open. `part`: where the page has several forms. */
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

/** Signs on the pad that a button of the page on top opens. */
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

/** Lets go of a wheel so many rows further, where it will stop only much later. Tells what stands there. */
export async function turn(page: Page, wheel: Locator, rows: number): Promise<string> {
  await page.addStyleTag({ content: '.van-picker-column__wrapper { transition-duration: 30s !important }' })
  await hears(page)
  const chosen = wheel.locator('.van-picker-column__item--selected')
  const names = await wheel.locator('li').allInnerTexts()
  const at = names.indexOf(await chosen.innerText())
  const { x, y, height } = (await chosen.boundingBox())!
  // It has rested: the wheel is not thrown.
  await drag(page, way({ x: x + 20, y: y + 20 }, 0, -rows * height * 0.9, 2), 350)
  return names[at + rows]!
}

/** Throws a wheel, which then hardly moves for a while. Tells later what stood in its middle as the next tap began. */
export async function throwWheel(page: Page, wheel: Locator): Promise<() => Promise<string | undefined>> {
  await page.addStyleTag({ content: '.van-picker-column__wrapper { transition-duration: 30s !important }' })
  await hears(page)
  const { x, y, width, height } = (await wheel.boundingBox())!
  await drag(page, way({ x: x + width / 2, y: y + height / 2 }, 0, 100, 3))
  await wheel.evaluate((column) => {
    const off = (one: Element) => {
      const [a, b] = [one, column].map((it) => it.getBoundingClientRect())
      return Math.abs(a!.top + a!.bottom - b!.top - b!.bottom)
    }
    const look = () => {
      const [middle] = [...column.querySelectorAll('li')].sort((a, b) => off(a) - off(b))
      document.body.dataset.seen = middle!.textContent
    }
    window.addEventListener('pointerdown', look, { capture: true, once: true })
  })
  await page.waitForTimeout(200)
  return () => page.evaluate(() => document.body.dataset.seen)
}

/** Chooses today at both ends, in the filters that are open. */
export async function pickToday(page: Page) {
  const sheets = page.locator('.page:not([inert])').getByRole('dialog')
  for (const end of [0, 1]) {
    await sheets.locator('.time').nth(end).getByRole('button').click()
    await hears(page)
    await sheets.last().getByRole('button', { name: '确定', exact: true }).click()
    await expect(sheets).toHaveCount(1)
  }
}

/** Types the code under its picture, which takes away what was typed before it came. After a refusal it is another one. */
export async function typeCode(page: Page, code = '1234') {
  const form = page.locator('.page:not([inert])')
  await expect(page.getByText('正在登录...')).toBeHidden()
  await expect(form.locator('.captcha img')).toBeVisible()
  await form.getByPlaceholder('请输入验证码').fill(code)
}

/** Fills in the sign-in that is on top. */
export async function signInAgain(page: Page, account: string, examiner = false) {
  const form = page.locator('.page:not([inert])')
  if (examiner) await form.getByText('考评员账户').click()
  await form.getByPlaceholder('请输入用户名或手机号').fill(account)
  await form.getByPlaceholder('请输入密码').fill(demoPassword)
  await typeCode(page)
  await form.getByRole('button', { name: '登录', exact: true }).click()
  await page.waitForURL(/pages\/index/)
}

/** That is said for a second only: the page itself looks for it. */
export const savedIsSaid = (page: Page) =>
  page.waitForFunction(() =>
    [...document.querySelectorAll('.messages *')].some(({ textContent }) => textContent?.trim() === '保存成功！'),
  )

/** Back, and back again, while a save is held. */
export async function leaveDuringSave(page: Page) {
  const address = page.url()
  await page.goBack()
  await expect(page.getByText(/再按一次返回将离开/)).toBeVisible()
  // The history goes forward to the form again: a press in this moment would be taken for a part of that.
  await expect(page).toHaveURL(address)
  await page.goBack()
}

/** The members that the app gives to all its components. */
const members = () =>
  (document.querySelector('#app') as unknown as { __vue_app__?: App }).__vue_app__?.config.globalProperties

/** An answer of another page, as if that page had sent it. */
export async function answer(page: Page, event: string, payload: unknown) {
  const all = await page.waitForFunction(members)
  // They come after the first page. No text looks for them: the page's own policy forbids to evaluate it again.
  const hub = await page.waitForFunction((all) => all!.$eventHub, all)
  await hub.evaluate((hub, [event, payload]) => hub.emit(event, payload), [event, payload] as const)
}

/** What the page with the codes answers. */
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

/** What the app has kept for its next start, under keys that begin so. */
export const keptValues = (page: Page, prefix = '') =>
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

/** There is no room for what the app keeps for its next start, until the page is loaded anew. */
export const refuseToKeep = (page: Page) =>
  page.evaluate(() => {
    IDBObjectStore.prototype.put = () => {
      document.body.dataset.refused = String(Number(document.body.dataset.refused ?? 0) + 1)
      throw new DOMException('No room', 'QuotaExceededError')
    }
  })
export const refusedToKeep = (page: Page) => page.evaluate(() => Number(document.body.dataset.refused ?? 0))
export const NOT_KEPT = '手机存储空间不足，没保存的内容可能丢失，请尽快保存'

/** Asks the phone's own tables, as soon as the app has them. */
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
