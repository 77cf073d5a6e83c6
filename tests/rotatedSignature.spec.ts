import { drag, expect, hears, test, way } from './fixture'

test('a signature stays whole when the tablet is rotated, and fits into the marking sheet on a phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('examiner')
  const { id, idCard } = server.store.rows('examinee').find((e) => e.name === '何静')!
  const by = server.accounts.find((a) => a.account === 'kaoping')!.userId
  server.store.rows('faceCheck').push({ by, idCard })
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
