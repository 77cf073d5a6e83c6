/* Thirty photos of a phone's camera on one page: a cheap phone closes an app that takes too much memory. */
import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type { Measure } from './bench'

const ROUNDS = 5
const AT_ONCE = 6

/** What all processes of the browser hold, pages that they share counted once. Linux tells it. */
async function megabytes(page: Page): Promise<number> {
  const cdp = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await cdp.send('SystemInfo.getProcessInfo')
  await cdp.detach()
  const held = ({ id }: { id: number }) =>
    Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1])
  return processInfo.reduce((sum, one) => sum + held(one), 0) / 1024
}

const photos: Measure = async ({ server, open, report }) => {
  const { page: camera, context: taken } = await open()
  const photo = await camera.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 })
    const pen = canvas.getContext('2d')!
    for (let i = 0; i < 3000; i++) {
      pen.fillStyle = `hsl(${(i * 47) % 360} 60% 50%)`
      pen.fillRect((i * 97) % 4000, (i * 61) % 3000, 300, 90)
    }
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  })
  await taken.close()

  const { page } = await open()
  const session = await openSession(server.origin, 'diaocha', demoPassword, '')
  await page.addInitScript((session) => {
    for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
  }, session)
  const show = async (record: string) => {
    await page.goto('about:blank')
    await page.goto(`${server.origin}/tests/harness/media.html#/m/offline?id=${record}`)
    await page.getByRole('heading', { name: '照片' }).waitFor()
    await page.waitForTimeout(3000)
  }
  await show('empty')
  const before = await megabytes(page)

  await show('full')
  const group = page.locator('.page section', { has: page.getByRole('heading', { name: '照片' }) })
  const pictures = group.locator('img[loading]')
  for (let round = 1; round <= ROUNDS; round++) {
    await group.getByRole('button', { name: '添加文件' }).click()
    const chooser = page.waitForEvent('filechooser')
    await page.getByText('从相册选择').click()
    const file = { name: '现场.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(photo, 'base64') }
    await (await chooser).setFiles(Array(AT_ONCE).fill(file))
    await pictures.nth(round * AT_ONCE - 1).waitFor()
  }
  const drawn = () =>
    page.waitForFunction(
      (count) =>
        [...document.querySelectorAll<HTMLImageElement>('img[loading]')].filter((image) => image.naturalWidth)
          .length === count,
      ROUNDS * AT_ONCE,
    )
  // Below the edge of the screen they wait until they are scrolled to.
  await pictures.evaluateAll((all) => all.forEach((image) => image.setAttribute('loading', 'eager')))
  await drawn()
  await page.waitForTimeout(1000)
  report(
    `${ROUNDS * AT_ONCE} photos just taken: memory beyond the empty page`,
    (await megabytes(page)) - before,
    'MB',
    100,
  )

  await show('full')
  await pictures.evaluateAll((all) => all.forEach((image) => image.setAttribute('loading', 'eager')))
  await drawn()
  await page.waitForTimeout(1000)
  report('the same page opened again', (await megabytes(page)) - before, 'MB', 100)
}

export default photos
