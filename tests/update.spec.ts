import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { createServer, type StandIn } from '../backend/server'
import { expect, test as base } from './fixture'
import { dist } from './setup'

interface Host {
  server: StandIn
  change(file: string, from: string | RegExp, to: string): void
  /** The same app with other revisions of these files. A new build comes with a restart. */
  deploy(revision: string, ...files: string[]): Promise<void>
}

const test = base.extend<{ host: Host }>({
  host: async ({}, use) => {
    const folder = mkdtempSync(join(tmpdir(), 'update-'))
    cpSync(dist, folder, { recursive: true })
    const host: Host = {
      server: await createServer({ dist: folder, record: true }),
      change(file, from, to) {
        const path = join(folder, file)
        const text = readFileSync(path, 'utf8')
        expect(text).toMatch(from)
        writeFileSync(path, text.replace(from, to))
      },
      async deploy(revision, ...files) {
        for (const file of files)
          host.change(
            'sw.js',
            new RegExp(`"revision":"\\w+","url":"${file}"`),
            `"revision":"${revision}","url":"${file}"`,
          )
        const port = Number(new URL(host.server.origin).port)
        await host.server.close()
        host.server = await createServer({ dist: folder, port })
      },
    }
    await use(host)
    await host.server.close()
    rmSync(folder, { recursive: true })
  },
})
test.use({ serviceWorkers: 'allow' })
// The whole build goes onto the phone.
test.beforeEach(() => test.slow())

const start = async (page: Page, origin: string) => {
  await page.goto('about:blank')
  await page.goto(origin)
}
const installed = (page: Page) => page.evaluate(async () => void (await navigator.serviceWorker.ready))

test('a new build is fetched with progress, takes over, and is not asked for again when it bears the old version', async ({
  page,
  host,
}) => {
  await start(page, host.server.origin)
  await installed(page)

  // The same app, but for a mark in its first file.
  host.change('index.html', '<title>', '<meta name="build" content="second" /><title>')
  await host.deploy('second', 'index.html')
  host.server.store.put('version', 'id', { id: 1, VersionCode: '99.0.0' })

  await start(page, host.server.origin)
  await expect(page.getByText('检测到有新版本更新，是否更新?')).toBeVisible()
  await expect(page.locator('meta[name=build]')).toHaveCount(0)
  // Whatever the app asks for meanwhile.
  await page.evaluate(() => {
    const calling = setInterval(() => fetch('settings.json'), 15)
    setTimeout(() => clearInterval(calling), 5000)
  })
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.locator('meta[name=build]')).toHaveCount(1, { timeout: 180_000 })
  await expect(page.getByText('安装更新包失败！')).toBeVisible()
  await expect(page.getByText('检测到有新版本更新，是否更新?')).toBeHidden()
  await expect(page.getByPlaceholder('请输入密码')).toBeVisible()
})

test('a new build that does not take over leaves no frame in the page', async ({ page, host }) => {
  // Pictures that open as a page never come.
  const hang = "e.request.mode === 'navigate' && e.request.url.endsWith('svg') && e.respondWith(new Promise(() => {}))"
  host.change('sw.js', /^/, `addEventListener('fetch', (e) => ${hang});`)
  await host.deploy('first', 'index.html')
  await start(page, host.server.origin)
  await installed(page)
  host.change('sw.js', 'take over', 'stay')
  await host.deploy('second', 'index.html')
  host.server.store.put('version', 'id', { id: 1, VersionCode: '99.0.0' })
  await start(page, host.server.origin)
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.locator('iframe')).not.toHaveCount(0, { timeout: 180_000 })
  await expect(page.getByText('安装更新包失败！')).toBeVisible({ timeout: 20_000 })
  await expect(page.locator('iframe')).toHaveCount(0)
})

test('a page of maintenance takes the place of no file, and the app is whole once the server is back', async ({
  page,
  server,
  context,
}) => {
  // Only the build's way onto the phone asks for these.
  for (const file of ['/index.html', '/assets/store.worker']) {
    server.fail(file, { status: 200, text: '<!doctype html><h1>系统维护中</h1>' })
    await start(page, server.origin)
    await expect.poll(() => server.calls(file).length).toBeGreaterThan(0)
    await page.goto('about:blank')
    server.fail(file, {})
  }
  await start(page, server.origin)
  await installed(page)
  await context.setOffline(true)
  await page.reload()
  await expect(page.getByPlaceholder('请输入密码')).toBeVisible()
  const kept = await page.evaluate(async () => {
    const cache = await caches.open('build')
    const files = (await cache.keys()).map(({ url }) => url).filter((url) => /\.(html|js|css)\?/.test(url))
    return Promise.all(files.map(async (url) => [new URL(url).pathname, await (await cache.match(url))!.text()]))
  })
  expect(kept.length).toBeGreaterThan(100)
  for (const [path, text] of kept) expect(text === readFileSync(join(dist, path!), 'utf8'), path).toBe(true)
})

test('a script that came damaged is fetched anew, although the server says that it has not changed', async ({
  page,
  host,
}) => {
  // Only the build's way onto the phone asks for it. Its size and time stay, and so does what the server knows it by.
  const file = `assets/${readdirSync(join(dist, 'assets')).find((name) => name.startsWith('store.worker'))}`
  host.change(file, 'function', 'funktion')
  await start(page, host.server.origin)
  await expect.poll(() => host.server.calls(file).length).toBeGreaterThan(0)
  await page.goto('about:blank')
  host.change(file, 'funktion', 'function')
  await start(page, host.server.origin)
  await installed(page)
})

test('whoever deploys may name the app and exchange a picture', async ({ page, host }) => {
  // Some hosts call a page whatever they do not know.
  const names = { headers: { 'content-type': 'text/html' }, raw: '{ "name": "地灾通" }' }
  host.server.on('GET', '/manifest.webmanifest', () => names)
  host.change('static/img/app.svg', '#0078ff', '#00a050')
  await start(page, host.server.origin)
  await installed(page)
})

test('a build that takes over while the next one comes leaves that one what has come', async ({ page, host }) => {
  const state = () =>
    page.evaluate(async () => {
      const { installing, waiting, active } = (await navigator.serviceWorker.getRegistration()) ?? {}
      return [installing && 'installing', waiting && 'waiting', active && 'active'].filter(Boolean).join()
    })
  const kept = (revision: string) =>
    page.evaluate(
      async (revision) =>
        (await (await caches.open('build')).keys()).filter(({ url }) => url.includes(revision)).length,
      revision,
    )
  await start(page, host.server.origin)
  await expect.poll(state).toBe('active')
  await host.deploy('second', 'index.html')
  await start(page, host.server.origin)
  await expect.poll(state).toBe('waiting,active')

  // The first file of the list comes last.
  await host.deploy('third', 'index.html', 'static/img/app.svg', 'static/img/home.png')
  const comes = host.server.hold('/index.html')
  await page.reload()
  await expect.poll(state).toBe('installing,waiting,active')
  await expect.poll(() => kept('third')).toBe(2)
  // Closed: the second takes over.
  await page.goto('about:blank')
  await page.waitForTimeout(2000)
  comes()
  await page.waitForTimeout(2000)
  await page.goto(host.server.origin)
  await expect.poll(state).toBe('active')
  expect(await kept('third')).toBe(3)
  await expect.poll(() => kept('second')).toBe(0)
})
