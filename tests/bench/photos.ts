/* Measures the memory for thirty camera photos on one page: a cheap phone closes an app that takes too much memory. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type { Measure } from './bench'

const PHOTOS = 30
const AT_ONCE = 6

/**
 * Returns the memory that all processes of the browser use. Memory that several processes share counts once. Works only
 * on Linux.
 */
async function megabytes(page: Page): Promise<number> {
  const cdp = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await cdp.send('SystemInfo.getProcessInfo')
  await cdp.detach()
  const memoryOf = ({ id }: { id: number }) =>
    Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1])
  return processInfo.reduce((sum, one) => sum + memoryOf(one), 0) / 1024
}

const photos: Measure = async ({ server, open, report }) => {
  const { page: camera, context: cameraContext } = await open()
  const photo = await camera.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 })
    const pen = canvas.getContext('2d')!
    for (let i = 0; i < 3000; i++) {
      pen.fillStyle = `hsl(${(i * 47) % 360} 60% 50%)`
      pen.fillRect((i * 97) % 4000, (i * 61) % 3000, 300, 90)
    }
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  })
  await cameraContext.close()
  const data = Buffer.from(photo, 'base64')

  // Each measurement has its own browser. Otherwise the second result would include memory that the first measurement
  // has not released.
  const openPhone = async () => {
    const { page, context } = await open()
    // Make the window high enough for all photos, so that the browser draws all of them.
    await page.setViewportSize({ width: 360, height: 1600 })
    const session = await openSession(server.origin, 'diaocha', demoPassword, '')
    await page.addInitScript((session) => {
      for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
    }, session)
    const show = async (address: string) => {
      await page.goto('about:blank')
      await page.goto(`${server.origin}/tests/harness/media.html#/m/${address}`)
    }
    await show('offline?id=empty')
    await page.getByRole('heading', { name: '照片' }).waitFor()
    await page.waitForTimeout(3000)
    const emptyPage = await megabytes(page)

    const measure = async (what: string, work: () => Promise<unknown>) => {
      let [peak, isOver] = [0, false]
      const watched = (async () => {
        while (!isOver) {
          peak = Math.max(peak, await megabytes(page))
          await page.waitForTimeout(100)
        }
      })()
      await work()
      await page.waitForFunction(
        (count) =>
          [...document.querySelectorAll<HTMLImageElement>('.tile img[draggable]')].filter((image) => image.naturalWidth)
            .length === count,
        PHOTOS,
      )
      await page.waitForTimeout(1000)
      isOver = true
      await watched
      report(`${PHOTOS} photos ${what}: peak above the empty page`, peak - emptyPage, 'MB', 100)
      report('  after they are drawn', (await megabytes(page)) - emptyPage, 'MB', 100)
    }
    return { page, context, show, measure }
  }

  // Store the photos as files on the disk, like a camera. If the test passed their data to the page, these data would
  // count as memory of the app.
  const folder = mkdtempSync(join(tmpdir(), 'photos-'))
  const photoPaths = Array.from({ length: AT_ONCE }, (_, n) => join(folder, `${n}.jpg`))
  for (const path of photoPaths) writeFileSync(path, data)
  const { page, context, show, measure } = await openPhone()
  await measure('just taken', async () => {
    await show('offline?id=full')
    const group = page.locator('.page section', { has: page.getByRole('heading', { name: '照片' }) })
    for (let expected = AT_ONCE; expected <= PHOTOS; expected += AT_ONCE) {
      await group.getByRole('button', { name: '添加文件' }).click()
      const chooser = page.waitForEvent('filechooser')
      await page.getByText('从相册选择').click()
      await (await chooser).setFiles(photoPaths)
      await page
        .locator('.tile img[draggable]')
        .nth(expected - 1)
        .waitFor()
    }
  })
  rmSync(folder, { recursive: true })
  await measure('loaded from the phone', () => show('offline?id=full'))
  await context.close()

  for (let n = 0; n < PHOTOS; n++) {
    const [guid, path] = [`photo-${n}`, `${n}.jpg`]
    server.store.rows('mediaFile').push({ guid, name: path, node: '', path, type: 'image/jpeg', data, at: 0 })
    server.store.rows('mediaBinding').push({ guid: `link-${n}`, file: guid, owner: 'full', node: '' })
  }
  const other = await openPhone()
  await other.measure('loaded from the server', () => other.show('stored?guid=full'))
  await other.measure('loaded from the server again', () => other.show('stored?guid=full'))
}

export default photos
