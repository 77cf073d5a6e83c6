/* Thirty photos of a phone's camera on one page: a cheap phone closes an app that takes too much memory. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import type { Measure } from './bench'

const PHOTOS = 30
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
  const data = Buffer.from(photo, 'base64')

  // A phone of its own for each: what the first leaves behind would be counted for the second.
  const phone = async () => {
    const { page, context } = await open()
    // All of them are in sight.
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
    const before = await megabytes(page)

    const measure = async (what: string, work: () => Promise<unknown>) => {
      let [most, over] = [0, false]
      const watched = (async () => {
        while (!over) {
          most = Math.max(most, await megabytes(page))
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
      over = true
      await watched
      report(`${PHOTOS} photos ${what}: at most beyond the empty page`, most - before, 'MB', 100)
      report('  and when they are drawn', (await megabytes(page)) - before, 'MB', 100)
    }
    return { page, context, show, measure }
  }

  // Files as a camera leaves them: what the test hands over by itself would be counted as the app's.
  const folder = mkdtempSync(join(tmpdir(), 'photos-'))
  const taking = Array.from({ length: AT_ONCE }, (_, n) => join(folder, `${n}.jpg`))
  for (const path of taking) writeFileSync(path, data)
  const { page, context, show, measure } = await phone()
  await measure('just taken', async () => {
    await show('offline?id=full')
    const group = page.locator('.page section', { has: page.getByRole('heading', { name: '照片' }) })
    for (let there = AT_ONCE; there <= PHOTOS; there += AT_ONCE) {
      await group.getByRole('button', { name: '添加文件' }).click()
      const chooser = page.waitForEvent('filechooser')
      await page.getByText('从相册选择').click()
      await (await chooser).setFiles(taking)
      await page
        .locator('.tile img[draggable]')
        .nth(there - 1)
        .waitFor()
    }
  })
  rmSync(folder, { recursive: true })
  await measure('of the phone again', () => show('offline?id=full'))
  await context.close()

  for (let n = 0; n < PHOTOS; n++) {
    const [guid, path] = [`photo-${n}`, `${n}.jpg`]
    server.store.rows('mediaFile').push({ guid, name: path, node: '', path, type: 'image/jpeg', data, at: 0 })
    server.store.rows('mediaBinding').push({ guid: `link-${n}`, file: guid, owner: 'full', node: '' })
  }
  const other = await phone()
  await other.measure('of the server', () => other.show('stored?guid=full'))
  await other.measure('of the server again', () => other.show('stored?guid=full'))
}

export default photos
