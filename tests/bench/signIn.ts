/* Measures the sign-in on a normal and on a slow connection. Counts only files of the app, not server calls. */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { createServer } from '../../backend/server'
import { demoPassword } from '../../backend/seed/accounts'
import { measureShortestRun, measureTapUntil, type Measure } from './bench'

const account = 'input[placeholder="请输入用户名或手机号"]'
/** 1.6 Mbit/s with a latency of 150 ms. */
const slow = { offline: false, latency: 150, downloadThroughput: 200_000, uploadThroughput: 200_000 }

/** Number and transferred size of the files that the page requested between two moments. */
const filesBetween = (page: Page, from: number, until: number) =>
  page.evaluate(
    ([from, until]) => {
      const all = [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
      const files = (all as PerformanceResourceTiming[]).filter(
        ({ name, initiatorType, startTime }) =>
          startTime >= from! && startTime < until! && initiatorType !== 'fetch' && name.startsWith(location.origin),
      )
      return { files: files.length, KB: files.reduce((sum, file) => sum + file.transferSize, 0) / 1024 }
    },
    [from, until] as const,
  )

const signIn: Measure = async ({ open, report }) => {
  // Use the production build: in the build for tests, the test pages share code with the app.
  const root = join(import.meta.dirname, '../..')
  execFileSync(process.execPath, [join(root, 'tools/build.js')], { stdio: ['ignore', 'ignore', 'inherit'] })
  const server = await createServer({ dist: join(root, 'dist-demo') })
  try {
    for (const network of [undefined, slow]) {
      let first = { files: 0, KB: 0 }
      let tabs = first
      let tapped = Infinity
      const ready = await measureShortestRun(5, async () => {
        const { page, cdp, context } = await open()
        if (network) await cdp.send('Network.emulateNetworkConditions', network)
        await page.addInitScript((account) => {
          const checkInput = () => {
            const input = document.querySelector<HTMLInputElement>(account)
            if (!input?.checkVisibility() || input.disabled) return requestAnimationFrame(checkInput)
            const readyAt = performance.now()
            requestAnimationFrame(() => Object.assign(window, { input: { readyAt, drawn: performance.now() } }))
          }
          checkInput()
        }, account)
        await page.goto(server.origin, { waitUntil: 'commit' })
        // The first query from the test adds a script to the page, which takes 80 ms. So that this time is not measured,
        // wait until the form is ready.
        await page.waitForTimeout(3000)
        const input = await page.waitForFunction(() => (window as { input?: { readyAt: number; drawn: number } }).input)
        const { readyAt, drawn } = (await input.jsonValue())!
        first = await filesBetween(page, 0, readyAt)

        await page.locator(account).fill('xueyuan')
        await page.getByPlaceholder('请输入密码').fill(demoPassword)
        await page.getByPlaceholder('请输入验证码').fill('1234')
        await page.locator('img[src^="data:image/svg"]').waitFor()
        // Even a fast user needs this time to type their account and password.
        await page.waitForTimeout(4000)
        const from = await page.evaluate(() => performance.now())
        const tapTime = await measureTapUntil(page.getByRole('button', { name: '登录', exact: true }), 'nav')
        tapped = Math.min(tapped, tapTime)
        tabs = await filesBetween(page, from, from + tapTime)
        await context.close()
        return drawn
      })
      const title = network ? 'sign-in, slow network' : 'sign-in'
      report(`${title}: time until the form accepts input`, ready, 'ms', 1000)
      report(`${title}: files loaded until then`, first.files, 'files', 6)
      report(`${title}: size of these files`, first.KB, 'KB')
      report(`${title}: time from the tap to the tabs`, tapped, 'ms', 700)
      report(`${title}: files loaded after the tap`, tabs.files, 'files', 10)
    }
  } finally {
    await server.close()
  }
}

export default signIn
