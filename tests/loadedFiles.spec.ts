/* Limits for the number and size of the files that the app loads. `npm run bench` measures how long this takes. */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { createServer } from '../backend/server'
import { expect, test } from './fixture'

/**
 * Returns the time at which the element became visible. A function in the page measures it, because a later measurement
 * would include files that the page loads afterwards.
 */
const waitFor = (page: Page, shown: string) =>
  page.evaluate(
    (shown) =>
      new Promise<number>((done) => {
        const check = () =>
          document.querySelector(shown)?.checkVisibility() ? done(performance.now()) : requestAnimationFrame(check)
        check()
      }),
    shown,
  )

/**
 * Returns the names of the app's files that were requested between the two times, without requests to the back-ends.
 */
const files = (page: Page, from: number, until: number) =>
  page.evaluate(
    ([from, until]) =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        .filter(({ startTime, initiatorType }) => startTime >= from! && startTime < until! && initiatorType !== 'fetch')
        .map(({ name }) => name)
        .filter((name) => name.startsWith('http')),
    [from, until] as const,
  )

/** Total compressed size of the files. */
const kilobytes = (page: Page, names: string[]) =>
  page.evaluate(
    (names) =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        .filter(({ name }) => names.includes(name))
        .reduce((sum, { encodedBodySize }) => sum + encodedBodySize / 1024, 0),
    names,
  )

test('the app loads only a few small files before the user can sign in', async ({ page }) => {
  test.slow()
  // Use the production build: in the build for tests, the test pages share code with the app.
  const root = join(import.meta.dirname, '..')
  execFileSync(process.execPath, [join(root, 'tools/build.js')])
  const server = await createServer({ dist: join(root, 'dist-demo') })
  try {
    await page.goto(server.origin, { waitUntil: 'commit' })
    const first = await files(page, 0, await waitFor(page, 'input[placeholder="请输入用户名或手机号"]'))
    // Add 1 for the HTML page.
    expect.soft(first.length + 1, first.join('\n')).toBeLessThanOrEqual(6)
    expect.soft(await kilobytes(page, first)).toBeLessThan(69)

    await page.getByPlaceholder('请输入用户名或手机号').fill('diaocha')
    await page.getByPlaceholder('请输入密码').fill('demo@2024')
    await expect(page.locator('.captcha img')).toBeVisible()
    await page.getByPlaceholder('请输入验证码').fill('1234')
    await page.waitForLoadState('networkidle')
    const tapped = await page.evaluate(() => performance.now())
    await page.getByRole('button', { name: '登录', exact: true }).click()
    const tabs = await files(page, tapped, await waitFor(page, '.menu-bar button'))
    // The scripts of the tabs were loaded while the user typed their password.
    expect(tabs.filter((name) => /home|kit|login|menu/.test(name))).toEqual([])
    expect(tabs.length, tabs.join('\n')).toBeLessThanOrEqual(10)
  } finally {
    await server.close()
  }
})

test('the scripts of a map are already loaded when the user opens the map', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/selectXM')
  const top = page.locator('.page:not([inert])')
  await top.getByText('都江堰市10万调查项目').click()
  const open = top.getByRole('listitem').first().getByRole('button', { name: '范围' })
  await expect(open).toBeVisible()
  // The page is ready when it has loaded nothing for three seconds.
  let before = -1
  const isIdle = async () => {
    const last = before
    before = await page.evaluate(() => performance.getEntriesByType('resource').length)
    return before === last
  }
  await expect.poll(isIdle, { intervals: [3000] }).toBe(true)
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

test('if the preloading of the map scripts fails, the app repeats it when the user opens the next page', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await page.route('**/mapSelect/page.html', (route) => route.abort(), { times: 1 })
  const failure = page.waitForEvent('requestfailed', (request) => request.url().endsWith('mapSelect/page.html'))
  await app.open('pages/application/dataCollection/selectXM')
  await failure
  const last = page.waitForResponse(/mapView\/page\.html$/)
  await page.locator('.page:not([inert])').getByText('都江堰市10万调查项目').click()
  await last
})
