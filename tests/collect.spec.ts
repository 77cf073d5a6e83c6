import type { Page } from '@playwright/test'
import { expect, test } from './fixture'

/** The map inside its frame is drawn and takes taps. */
const mapReady = async (page: Page) => {
  const frame = await (await page.waitForSelector('iframe')).contentFrame()
  await frame!.waitForFunction(() => window.map?.isRendered())
  await expect(page.locator('.webview')).not.toHaveClass(/unseen/)
}

test.describe('maps in pages', () => {
  test.beforeEach(async ({ page, app }) => {
    await app.signIn('field')
    await page.goto('/tests/harness/widgets.html#/w/maps')
  })

  test('a position comes back from the map; the back key closes only the map', async ({ page }) => {
    await page.getByRole('button', { name: '选点' }).click()
    await mapReady(page)
    await page.getByRole('button', { name: '确认' }).click()
    await expect(page.getByText('请先在地图上点选位置')).toBeVisible()
    await page.touchscreen.tap(180, 400)
    await page.waitForTimeout(400)
    await page.getByRole('button', { name: '确认' }).click()
    await expect(page.getByText(/^10\d\.\d{6},3\d\.\d{6}$/)).toBeVisible()
    await expect(page.locator('iframe')).toHaveCount(0)

    await page.getByRole('button', { name: '选点' }).click()
    await mapReady(page)
    await page.goBack()
    await expect(page.locator('iframe')).toHaveCount(0)
    await expect(page.getByRole('button', { name: '选点' })).toBeVisible()
  })

  test('a drawing survives a change of tab, and never shows under another point', async ({ page }) => {
    const tab = (name: string) => page.getByRole('button', { name, exact: true }).click()
    await tab('灾害点范围')
    await mapReady(page)
    const mark = () => page.frames()[1]!.evaluate(() => (document.title = '画了一半'))
    await mark()
    await tab('基本信息')
    await expect(page.locator('iframe')).toBeHidden()
    await tab('灾害点范围')
    await expect(page.locator('iframe')).toBeVisible()
    expect(await page.frames()[1]!.title()).toBe('画了一半')

    await tab('基本信息')
    await tab('另一点')
    await tab('灾害点范围')
    await mapReady(page)
    expect(await page.frames()[1]!.title()).not.toBe('画了一半')
  })
})
