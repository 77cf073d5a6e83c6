/*
 * Checks a chart in a real browser page: its answer to a tap, its width after a change while it
 * was hidden, scrolling by a drag that starts on it, and the retry after its script failed to
 * load.
 */
import { drag, expect, test, way } from './fixture'

test('a chart adapts to a new width and reacts to a tap, and the user can scroll the page by dragging the chart', async ({
  page,
}) => {
  await page.goto('/tests/harness/widgets.html#/w/chart')
  const chart = page.getByTestId('chart')
  const canvas = chart.locator('canvas')
  await expect(canvas).toBeVisible()
  const box = (await chart.boundingBox())!
  // The canvas ignores taps until the chart is drawn, so repeat the tap until the chart reacts.
  await expect(async () => {
    await page.touchscreen.tap(box.x + box.width / 2, box.y + box.height / 2)
    await expect(page.getByTestId('touched')).not.toBeEmpty({ timeout: 1000 })
  }).toPass()
  // The tap hits the middle of the chart, and the reported value must be between 24 and 36.
  expect(Math.abs(Number(await page.getByTestId('touched').textContent()) - 30)).toBeLessThan(6)

  await page.getByRole('button', { name: '隐藏' }).click()
  // The width changes while the chart is hidden, so the chart has to adapt when it is shown again.
  await page.getByRole('button', { name: '宽度' }).click()
  await page.getByRole('button', { name: '隐藏' }).click()
  await expect.poll(async () => (await canvas.boundingBox())?.width).toBe(200)

  await drag(page, way({ x: box.x + 100, y: box.y + 140 }, 0, -140))
  await expect.poll(async () => (await chart.boundingBox())!.y).toBeLessThan(box.y - 50)
})

test('if the script of a chart fails to load, the user can load it again', async ({ page }) => {
  // `times: 1` aborts one request, so the request after the tap on the retry button gets through.
  await page.route(/\/chartLibrary-[^/]*\.js/, (route) => route.abort(), { times: 1 })
  await page.goto('/tests/harness/widgets.html#/w/chart')
  await page.getByRole('button', { name: '加载失败，点击重试' }).click()
  await expect(page.getByTestId('chart').locator('canvas')).toBeVisible()
})
