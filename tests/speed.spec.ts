/* Fast on a slow line, light on a cheap phone: what can be counted. `npm run bench` measures times. */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { createServer } from '../backend/server'
import { expect, test } from './fixture'

/** Notes when it is there, since more may be fetched while the test looks. */
const waitFor = (page: Page, shown: string) =>
  page.evaluate(
    (shown) =>
      new Promise<number>((done) => {
        const look = () =>
          document.querySelector(shown)?.checkVisibility() ? done(performance.now()) : requestAnimationFrame(look)
        look()
      }),
    shown,
  )

/** Files of the app; questions to the server have their own answers. */
const files = (page: Page, from: number, until: number) =>
  page.evaluate(
    ([from, until]) =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        .filter(({ startTime, initiatorType }) => startTime >= from! && startTime < until! && initiatorType !== 'fetch')
        .map(({ name }) => name)
        .filter((name) => name.startsWith('http')),
    [from, until] as const,
  )

/** Of these files, compressed as on the line. */
const kilobytes = (page: Page, names: string[]) =>
  page.evaluate(
    (names) =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        .filter(({ name }) => names.includes(name))
        .reduce((sum, { encodedBodySize }) => sum + encodedBodySize / 1024, 0),
    names,
  )

test('few files come before somebody can sign in, and few after it', async ({ page }) => {
  test.slow()
  // The build that people get.
  const root = join(import.meta.dirname, '..')
  execFileSync(process.execPath, [join(root, 'tools/build.js')])
  const server = await createServer({ dist: join(root, 'dist') })
  try {
    await page.goto(server.origin, { waitUntil: 'commit' })
    const first = await files(page, 0, await waitFor(page, 'input[placeholder="请输入用户名或手机号"]'))
    // The page itself is the first.
    expect.soft(first.length + 1, first.join('\n')).toBeLessThanOrEqual(6)
    expect.soft(await kilobytes(page, first)).toBeLessThan(68)

    await page.getByPlaceholder('请输入用户名或手机号').fill('diaocha')
    await page.getByPlaceholder('请输入密码').fill('demo@2024')
    await expect(page.locator('.captcha img')).toBeVisible()
    await page.getByPlaceholder('请输入验证码').fill('1234')
    await page.waitForLoadState('networkidle')
    const tapped = await page.evaluate(() => performance.now())
    await page.getByRole('button', { name: '登录', exact: true }).click()
    const tabs = await files(page, tapped, await waitFor(page, '.menu-bar button'))
    // What the tabs are made of came while the password was typed.
    expect(tabs.filter((name) => /home|kit|login|menu/.test(name))).toEqual([])
    expect(tabs.length, tabs.join('\n')).toBeLessThanOrEqual(10)
  } finally {
    await server.close()
  }
})

test('the code of a map is there before it is opened', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/selectXM')
  const top = page.locator('.page:not([inert])')
  await top.getByText('都江堰市10万调查项目').click()
  const open = top.getByRole('listitem').first().getByRole('button', { name: '范围' })
  await expect(open).toBeVisible()
  // It has come to rest when nothing was fetched for a while.
  let before = -1
  const rests = async () => {
    const last = before
    before = await page.evaluate(() => performance.getEntriesByType('resource').length)
    return before === last
  }
  await expect.poll(rests, { intervals: [3000] }).toBe(true)
  await open.click()
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  await frame.waitForFunction(() => 'map' in window)
  const fetched = await frame.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name, transferSize }) => name.endsWith('.js') && transferSize)
      .map(({ name }) => name),
  )
  expect(fetched).toEqual([])
})

test('the code of the maps is asked for again when the network had gone', async ({ page, app }) => {
  await app.signIn('field')
  await page.route('**/mapSelect/page.html', (route) => route.abort(), { times: 1 })
  const lost = page.waitForEvent('requestfailed', (asked) => asked.url().endsWith('mapSelect/page.html'))
  await app.open('pages/application/dataCollection/selectXM')
  await lost
  const last = page.waitForResponse(/mapView\/page\.html$/)
  await page.locator('.page:not([inert])').getByText('都江堰市10万调查项目').click()
  await last
})
