/*
 * Makes the picture in README.md, four pages of the running app side by side: `npx tsx tools/readmePicture.ts`. Check
 * README.webp and commit it. Needs the browser of the browser tests.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { chromium, type Locator, type Page, type Request } from '@playwright/test'
import { createServer } from '../backend/server'
import config from '../playwright.config'
import { signInAgain } from '../tests/forms'

const root = join(import.meta.dirname, '..')
execFileSync(process.execPath, [join(root, 'tools/build.js')], { stdio: 'inherit' })
const server = await createServer({ dist: join(root, 'dist-demo') })
const { launchOptions, ...phone } = config.use!
const browser = await chromium.launch(launchOptions)

const APP = 'pages/application'
const [survey] = server.store.rows('DCXM_LANDSLIP')
const inMap = (page: Page) => page.locator('.webview iframe').contentFrame()
/** The pages to show: user name, route, and the elements to tap. */
const pages: [who: string, route: string, ...taps: ((page: Page) => Locator)[]][] = [
  ['diaocha', 'pages/index?data=5'],
  [
    'diaocha',
    `${APP}/hazardMap/hazardMap`,
    (page) => inMap(page).getByText('请输入您的查询内容'),
    // A tap on the first search result zooms in, so that the map shows single points instead of their number.
    (page) => inMap(page).getByText('地理位置：').first(),
  ],
  [
    'diaocha',
    `${APP}/dataCollection/common/landSlipForm/landSlipForm?sjly=3&sjlyid=${survey!.F_DCXMID}&origin=st`,
    (page) => page.getByRole('button', { name: '变形活动', exact: true }),
  ],
  ['xueyuan', 'pages/index?data=2'],
]

/**
 * Waits until the page is at rest, and returns a screenshot. At rest means: for three seconds, no request was pending,
 * no message was shown and nothing moved.
 */
async function screenshotAtRest(page: Page, awaited: Set<Request>): Promise<Buffer> {
  let last: Buffer = Buffer.of()
  let stillSeconds = 0
  const transient = page.locator('.messages [role=status], .spinner, .van-loading')
  for (let second = 0; stillSeconds < 3; second++) {
    if (second > 180) throw new Error(`${page.url()} does not come to rest.`)
    await page.waitForTimeout(1000)
    const next = await page.screenshot({ animations: 'disabled' })
    const isStill = !awaited.size && !(await transient.count()) && next.equals(last)
    stillSeconds = isStill ? stillSeconds + 1 : 0
    last = next
  }
  return last
}

async function photograph([who, route, ...taps]: (typeof pages)[number]): Promise<Buffer> {
  const context = await browser.newContext({ ...phone, deviceScaleFactor: 1.5 })
  const page = await context.newPage()
  await page.goto(`${server.origin}/#/pages/login/login`)
  await signInAgain(page, who)
  // Reload the app, so that the picture doesn't contain the message about the sign-in.
  await page.goto('about:blank')
  const awaited = new Set<Request>()
  page.on('request', (request) => awaited.add(request))
  page.on('requestfinished', (request) => awaited.delete(request))
  page.on('requestfailed', (request) => awaited.delete(request))
  await page.goto(`${server.origin}/#/${route}`)
  for (const tap of taps) {
    await screenshotAtRest(page, awaited)
    await tap(page).click()
  }
  const picture = await screenshotAtRest(page, awaited)
  await context.close()
  return picture
}

const [EDGE, ROUND, GAP] = [8, 36, 28]
try {
  const screens = []
  for (const pageToShow of pages) screens.push(await loadImage(await photograph(pageToShow)))
  const { width, height } = screens[0]!
  const step = width + 2 * EDGE + GAP
  const sheet = createCanvas(step * screens.length - GAP, height + 2 * EDGE)
  const context = sheet.getContext('2d')
  context.fillStyle = '#1d2733'
  for (const screen of screens) {
    context.save()
    context.beginPath()
    context.roundRect(0, 0, width + 2 * EDGE, height + 2 * EDGE, ROUND + EDGE)
    context.fill()
    context.beginPath()
    context.roundRect(EDGE, EDGE, width, height, ROUND)
    context.clip()
    context.drawImage(screen, EDGE, EDGE)
    context.restore()
    context.translate(step, 0)
  }
  const picture = await sheet.encode('webp', 85)
  writeFileSync(join(root, 'README.webp'), picture)
  console.log(`README.webp: ${sheet.width} x ${sheet.height}, ${Math.round(picture.length / 1000)} kB`)
} finally {
  await browser.close()
  await server.close()
}
