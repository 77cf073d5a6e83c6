/* Tests of app updates, which the service worker loads and stores. */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { createServer, type StandIn } from '../backend/server'
import { expect, test as base } from './fixture'
import { testBuildFolder } from './setup'

interface Host {
  server: StandIn
  change(file: string, from: string | RegExp, to: string): void
  /** Restarts the server with new revisions of these files, like a deployment. */
  deploy(revision: string, ...files: string[]): Promise<void>
}

const test = base.extend<{ host: Host }>({
  host: async ({}, use) => {
    const folder = mkdtempSync(join(tmpdir(), 'update-'))
    cpSync(testBuildFolder, folder, { recursive: true })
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
// The service worker stores the whole build on the phone, which takes time.
test.beforeEach(() => test.slow())

const start = async (page: Page, origin: string) => {
  await page.goto('about:blank')
  await page.goto(origin)
}
const waitForInstall = (page: Page) => page.evaluate(async () => void (await navigator.serviceWorker.ready))

test('if an installed update still has the old version number, the app does not ask for the same update again', async ({
  page,
  host,
}) => {
  await start(page, host.server.origin)
  await waitForInstall(page)

  // The new build differs from the old build only by a mark in `index.html`.
  host.change('index.html', '<title>', '<meta name="build" content="second" /><title>')
  await host.deploy('second', 'index.html')
  host.server.store.put('version', 'id', { id: 1, VersionCode: '99.0.0' })

  await start(page, host.server.origin)
  await expect(page.getByText('检测到有新版本更新，是否更新?')).toBeVisible()
  await expect(page.locator('meta[name=build]')).toHaveCount(0)
  // Other requests that the app sends during the update must not disturb the update.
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

test("if an update can't be activated, the app shows a message and removes the frames of the update", async ({
  page,
  host,
}) => {
  // To activate an update, the app opens an image in a frame. Simulate a server that never sends this image.
  const hang = "e.request.mode === 'navigate' && e.request.url.endsWith('svg') && e.respondWith(new Promise(() => {}))"
  host.change('sw.js', /^/, `addEventListener('fetch', (e) => ${hang});`)
  await host.deploy('first', 'index.html')
  await start(page, host.server.origin)
  await waitForInstall(page)
  host.change('sw.js', 'take over', 'stay')
  await host.deploy('second', 'index.html')
  host.server.store.put('version', 'id', { id: 1, VersionCode: '99.0.0' })
  await start(page, host.server.origin)
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.locator('iframe')).not.toHaveCount(0, { timeout: 180_000 })
  await expect(page.getByText('安装更新包失败！')).toBeVisible({ timeout: 20_000 })
  await expect(page.locator('iframe')).toHaveCount(0)
})

test('a maintenance page that the server sends instead of a file is never stored as part of the app', async ({
  page,
  server,
  context,
}) => {
  // The server sends a maintenance page instead of these two files. Only the service worker requests them.
  for (const file of ['/index.html', '/assets/store.worker']) {
    server.fail(file, { status: 200, text: '<!doctype html><h1>系统维护中</h1>' })
    await start(page, server.origin)
    await expect.poll(() => server.calls(file).length).toBeGreaterThan(0)
    await page.goto('about:blank')
    server.fail(file, {})
  }
  await start(page, server.origin)
  await waitForInstall(page)
  await context.setOffline(true)
  await page.reload()
  await expect(page.getByPlaceholder('请输入密码')).toBeVisible()
  const storedFiles = await page.evaluate(async () => {
    const cache = await caches.open('build')
    const files = (await cache.keys()).map(({ url }) => url).filter((url) => /\.(html|js|css)\?/.test(url))
    return Promise.all(files.map(async (url) => [new URL(url).pathname, await (await cache.match(url))!.text()]))
  })
  expect(storedFiles.length).toBeGreaterThan(100)
  for (const [path, text] of storedFiles)
    expect(text === readFileSync(join(testBuildFolder, path!), 'utf8'), path).toBe(true)
})

test('a script that was damaged during its download is loaded again, even if the server reports it as unchanged', async ({
  page,
  host,
}) => {
  // Damage a file that only the service worker requests. The size, time and ETag of the file stay the same.
  const file = `assets/${readdirSync(join(testBuildFolder, 'assets')).find((name) => name.startsWith('store.worker'))}`
  host.change(file, 'function', 'funktion')
  await start(page, host.server.origin)
  await expect.poll(() => host.server.calls(file).length).toBeGreaterThan(0)
  await page.goto('about:blank')
  host.change(file, 'funktion', 'function')
  await start(page, host.server.origin)
  await waitForInstall(page)
})

test('if the phone has deleted files of the app, the next start downloads them again', async ({
  page,
  host,
  context,
}) => {
  const countFiles = () => page.evaluate(async () => (await (await caches.open('build')).keys()).length)
  await start(page, host.server.origin)
  await waitForInstall(page)
  const all = await countFiles()
  // The start page doesn't need the file of the second case.
  for (const part of ['', 'store.worker']) {
    await page.evaluate(async (part) => {
      const cache = await caches.open('build')
      for (const request of await cache.keys()) if (request.url.includes(part)) await cache.delete(request)
    }, part)
    expect(await countFiles()).toBeLessThan(all)
    await start(page, host.server.origin)
    await expect.poll(countFiles).toBe(all)
  }
  await context.setOffline(true)
  await page.reload()
  await expect(page.getByPlaceholder('请输入密码')).toBeVisible()
})

test('the app can be installed even if an administrator has changed its name and an image on the server', async ({
  page,
  host,
}) => {
  // Some web servers send files of an unknown type as HTML. Simulate this for the manifest of the app.
  const names = { headers: { 'content-type': 'text/html' }, raw: '{ "name": "地灾通" }' }
  host.server.on('GET', '/manifest.webmanifest', () => names)
  host.change('static/img/app.svg', '#0078ff', '#00a050')
  await start(page, host.server.origin)
  await waitForInstall(page)
})

test('when a new build becomes active, it does not delete the files of a newer build that is still loading', async ({
  page,
  host,
}) => {
  const state = () =>
    page.evaluate(async () => {
      const { installing, waiting, active } = (await navigator.serviceWorker.getRegistration()) ?? {}
      return [installing && 'installing', waiting && 'waiting', active && 'active'].filter(Boolean).join()
    })
  const storedFiles = (revision: string) =>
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

  // Delay one of the three changed files, so that the third build is not complete yet.
  await host.deploy('third', 'index.html', 'static/img/app.svg', 'static/img/home.png')
  const release = host.server.hold('/index.html')
  await page.reload()
  await expect.poll(state).toBe('installing,waiting,active')
  await expect.poll(() => storedFiles('third')).toBe(2)
  // The second build becomes active when the app is closed.
  await page.goto('about:blank')
  await page.waitForTimeout(2000)
  release()
  await page.waitForTimeout(2000)
  await page.goto(host.server.origin)
  await expect.poll(state).toBe('active')
  expect(await storedFiles('third')).toBe(3)
  await expect.poll(() => storedFiles('second')).toBe(0)
})
