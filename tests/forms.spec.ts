/* Fills in all fields of the survey forms, saves them online and offline, and reads them again. */
import type { Page } from '@playwright/test'
import type { App as VueApp } from 'vue'
import { kindFacts } from '../src/core/kinds'
import type { Row } from '../src/platform/types'
import type { StandIn } from '../backend/server'
import { expect, test, type App, type GroundPages } from './fixture'

declare const t: {
  pages: GroundPages
  fillForm(kind: string): Promise<Row>
  readForm(kind: string): Promise<Row>
}

const region = {
  PROVINCE: '510000',
  PROVINCENAME: '四川省',
  CITY: '510100',
  CITYNAME: '成都市',
  COUNTY: '510181',
  COUNTYNAME: '都江堰市',
}
const form = (page: Page) => page.locator('.page:has(.record-form)')
const row = (page: Page, field: string) => form(page).locator(`[data-field="${field}"]`)
const open = (page: Page, route: string, query: Row) =>
  page.evaluate(([route, query]) => void t.pages.push(route, query), [route, query] as const)
const save = (page: Page) => form(page).getByRole('button', { name: '保存', exact: true }).click()
const read = (page: Page, kind: string) => page.evaluate((kind) => t.readForm(kind), kind)

/** Sends the code of a hazard point to the form, like the page on which users choose a code. */
const giveCode = (page: Page, code: Row) =>
  page.evaluate((code) => {
    const { $eventHub } = (document.querySelector('#app') as unknown as { __vue_app__: VueApp }).__vue_app__.config
      .globalProperties
    $eventHub.emit('getCODE', code)
  }, code)

/** Fills in every field of a new hazard point. Returns the record that the server should have after the save. */
async function fillAll(page: Page, kind: string, UNIFIEDCODE: string): Promise<Row> {
  await expect(row(page, 'UNIFIEDCODE')).toBeVisible()
  await giveCode(page, { UNIFIEDCODE, ...region })
  if (await row(page, 'TOWNNAME').count()) {
    // The field is a text input until the towns of the county are loaded. Then it is a button.
    await row(page, 'TOWNNAME').locator('button.value').click()
    await page.getByRole('option', { name: '灌口街道' }).click()
  }
  const record: Row = { UNIFIEDCODE }
  const reason = form(page).getByRole('button', { name: '新增原因' })
  // In the survey form for slopes, the user can't change the reason.
  if (await reason.isEnabled()) {
    await reason.click()
    await page.getByRole('option', { name: '其他', exact: true }).click()
    await form(page).getByLabel('其他新增原因').fill('群众报告')
    record.ZHDADDREASON = '群众报告'
  }
  Object.assign(record, await page.evaluate((kind) => t.fillForm(kind), kind))
  // Some forms add the current time to the date, so compare only the date.
  return { ...record, FILLTABLEDATE: expect.stringContaining(String(record.FILLTABLEDATE)) }
}

/** Restarts the app, online (1) or offline (2). */
async function restart(page: Page, mode: 1 | 2) {
  await page.evaluate((mode) => localStorage.setItem('app:isOnline', String(mode)), mode)
  await page.reload()
}

for (const { name, tableCode, directory, typeCode } of kindFacts) {
  const route = `pages/application/dataCollection/common/${directory}/${directory}`
  const code = `510181${typeCode}9001`
  const find = (server: StandIn) => server.store.find(`DCXM_${tableCode}`, 'UNIFIEDCODE', code)!
  const openHarness = async (page: Page, app: App) => {
    await app.signIn('field')
    await page.goto('/tests/harness/survey.html')
    await expect(page.getByText('列表')).toBeVisible()
  }

  test(`every field of the survey form for the hazard kind ${name} is saved online and shown again`, async ({
    page,
    app,
    server,
  }) => {
    test.slow()
    await openHarness(page, app)
    await open(page, route, { PROJECTID: 'p', PROJECTNAME: '项目' })
    const filled = await fillAll(page, name, code)
    const shown = await read(page, name)

    // The phone closes the app, and the draft restores every field.
    await page.waitForTimeout(700)
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    expect(await read(page, name)).toEqual(shown)
    await save(page)
    await expect(form(page)).toHaveCount(0)
    const record = find(server)
    expect(record).toMatchObject(filled)

    const saved = structuredClone(record)
    await open(page, route, { sjly: '3', sjlyid: record.F_DCXMID, UNIFIEDCODE: code })
    await expect(row(page, 'UNIFIEDCODE')).toContainText(code)
    expect(await read(page, name)).toEqual(shown)
    await save(page)
    await expect(form(page)).toHaveCount(0)
    expect(server.calls('SaveBySH').at(-1)!.body).toEqual(saved)
  })

  test(`every field of the survey form for the hazard kind ${name} is saved offline and later uploaded`, async ({
    page,
    app,
    server,
  }) => {
    test.slow()
    await openHarness(page, app)
    await restart(page, 2)
    await open(page, route, { PROJECTID: 'p', PROJECTNAME: '项目' })
    const filled = await fillAll(page, name, code)
    const shown = await read(page, name)
    await save(page)
    await expect(page.getByText('新增成功！')).toBeVisible()
    await expect(form(page)).toHaveCount(0)
    await open(page, route, { UNIFIEDCODE: code })
    await expect(row(page, 'UNIFIEDCODE')).toContainText(code)
    expect(await read(page, name)).toEqual(shown)

    await restart(page, 1)
    await open(page, 'pages/user/offlineData/offlineData', {})
    await page.getByRole('button', { name: '上传', exact: true }).click()
    await expect(page.getByText('全部上传完成。')).toBeVisible()
    expect(find(server)).toMatchObject(filled)
  })
}
