import type { StandIn } from '../backend/server'
import { drag, expect, hears, test, way, type App } from './fixture'

/** Signs in as an examiner, and returns the key of an examinee whose marking sheet can be opened. */
async function signInForMarking(app: App, server: StandIn) {
  await app.signIn('examiner')
  const { id, idCard } = server.store.rows('examinee').find((e) => e.name === '何静')!
  const by = server.accounts.find((a) => a.account === 'kaoping')!.userId
  server.store.rows('faceCheck').push({ by, idCard })
  return id as string
}

test('a signature stays whole when the tablet is rotated, and fits into the marking sheet on a phone', async ({
  page,
  app,
  server,
}) => {
  const id = await signInForMarking(app, server)
  await page.setViewportSize({ width: 1280, height: 800 })
  await app.open('pages/appraisal/detail/Operat', { id })
  const pad = page.locator('.van-signature canvas')
  for (const name of ['考评员签字', '考生签字']) {
    await page.getByRole('button', { name }).click()
    await hears(page)
    const { x, y, width } = (await pad.boundingBox())!
    await drag(page, way({ x: x + 20, y: y + 60 }, width - 40, 0))
    const drawn = () =>
      pad.evaluate((canvas: HTMLCanvasElement) => {
        const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
        return data.filter((value, n) => n % 4 === 3 && value).length
      })
    const before = await drawn()
    await page.setViewportSize({ width: 800, height: 1280 })
    await expect(pad).toHaveJSProperty('clientWidth', Math.round(width))
    expect(await drawn()).toBe(before)
    await page.getByRole('button', { name: '确认' }).click()
    await page.setViewportSize({ width: 1280, height: 800 })
  }
  await page.getByRole('button', { name: '提交' }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expect(page.getByText('提交成功')).toBeVisible()
  await page.setViewportSize({ width: 344, height: 882 })
  await app.open('pages/appraisal/detail/detailYPF', { id })
  await page.getByAltText('考生签字').scrollIntoViewIfNeeded()
  await expect(page.getByAltText('考生签字')).toBeInViewport({ ratio: 1 })
})

test('a signature shrinks when a phone is rotated to landscape, where the pad is lower', async ({
  page,
  app,
  server,
}) => {
  const id = await signInForMarking(app, server)
  await app.open('pages/appraisal/detail/Operat', { id })
  await page.getByRole('button', { name: '考评员签字' }).click()
  await hears(page)
  const pad = page.locator('.van-signature canvas')
  const { x, y, width, height } = (await pad.boundingBox())!
  await drag(page, way({ x: x + 20, y: y + 20 }, width - 40, height - 40))
  /** Whether the line reaches the lower edge of the pad, so that its end is missing. */
  const isCutOff = () =>
    pad.evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(0, canvas.height - 1, canvas.width, 1)
      return data.some((value) => value > 0)
    })
  await page.setViewportSize({ width: 740, height: 336 })
  await expect.poll(async () => (await pad.boundingBox())!.height).toBeLessThan(height)
  await expect.poll(isCutOff).toBe(false)
})
