/*
 * Tests deploy/nginx.conf in front of the stand-in back-end: signs in through nginx with the placeholders that a
 * deployed app has. Needs nginx, openssl, Chromium (the headless shell shows no PDF) and a built client:
 * node tools/build.js && npx tsx tools/tryDeployment.ts
 */
import { execFileSync, spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer as createTcpServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, expect } from '@playwright/test'
import { createPdf } from '../backend/pdf'
import { demoPassword } from '../backend/seed/accounts'
import { createServer } from '../backend/server'
import { settings } from '../backend/settings'
import config from '../playwright.config'
import { findBrowser } from './browser.js'

const root = join(import.meta.dirname, '..')
const folder = mkdtempSync(join(tmpdir(), 'qelvora-'))
chmodSync(folder, 0o755) // nginx's workers read the settings as another user
const freePort = () =>
  new Promise<number>((done) => {
    const probe = createTcpServer().listen(0, () => {
      const { port } = probe.address() as AddressInfo
      probe.close(() => done(port))
    })
  })

const server = await createServer({ record: true })
const [plain, secure] = [await freePort(), await freePort()]
const writeConfig = (name: string, text: string) => writeFileSync(join(folder, name), text)

const conf = readFileSync(join(root, 'deploy/nginx.conf'), 'utf8')
  .replaceAll('127.0.0.1:8080', new URL(server.origin).host)
  .replace('listen 80;', `listen ${plain};`)
  .replace('listen 443 ssl', `listen ${secure} ssl`)
  .replaceAll('/etc/ssl/qelvora', join(folder, 'own'))
  .replace('/srv/qelvora', `"${join(root, 'dist-demo')}"`)
  .replace('/etc/qelvora', folder)
  .replaceAll('/var/log/nginx', folder)
const secrets = readFileSync(join(root, 'deploy/secrets.example.conf'), 'utf8')
writeConfig('settings.json', readFileSync(join(root, 'deploy/settings.example.json'), 'utf8'))
writeConfig(
  'nginx.conf',
  `pid ${folder}/pid; error_log stderr; daemon off; events {} http { include /etc/nginx/mime.types; 
client_body_temp_path ${folder}/body; proxy_temp_path ${folder}/proxy; ${secrets}\n${conf} }`,
)
const certificate = ['-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', '-subj', '/CN=localhost']
execFileSync('openssl', ['req', ...certificate, '-keyout', `${folder}/own.key`, '-out', `${folder}/own.crt`], {
  stdio: 'ignore',
})

// On Debian, the `PATH` of an ordinary user lacks the folder of nginx.
const env = { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` }
const nginx = spawn('nginx', ['-p', folder, '-c', join(folder, 'nginx.conf')], { stdio: 'inherit', env })
const ended = new Promise((done) => nginx.once('exit', done))
const browser = await chromium.launch({ ...config.use!.launchOptions, executablePath: findBrowser(true) })
try {
  const page = await (await browser.newContext({ ignoreHTTPSErrors: true })).newPage()
  const origin = `https://localhost:${secure}`
  await expect(async () => void (await page.goto(origin))).toPass({ timeout: 10_000 })
  await page.getByPlaceholder('请输入用户名或手机号').fill('diaocha')
  await page.getByPlaceholder('请输入密码').fill(demoPassword)
  await page.getByPlaceholder('请输入验证码').fill('1234')
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await expect(page.getByRole('button', { name: '我的', exact: true })).toBeVisible({ timeout: 20_000 })

  // Check that browsers must use HTTPS and run only scripts of the build.
  expect((await page.request.get(origin)).headers()['strict-transport-security']).toMatch(/max-age=[1-9]/)
  const runs = (src: string) =>
    page.evaluate(
      (src) =>
        new Promise((done) => {
          const script = Object.assign(document.createElement('script'), { type: 'module', src })
          script.addEventListener('load', () => done(true))
          script.addEventListener('error', () => done(false))
          document.body.append(script)
        }),
      src,
    )
  const ownScript = await page.evaluate(() => document.querySelector<HTMLScriptElement>('script[src]')!.src)
  expect([await runs(ownScript), await runs(`${origin}/sw.js`), await runs('data:text/javascript,')]).toEqual([
    true,
    false,
    false,
  ])

  const status = (path: string) => page.evaluate(async (path) => (await fetch(path)).status, path)
  const keyedTiles = [
    '/tiles/DataServer?T=vec_c&L=3&X=6&Y=1&tk=-',
    '/tiles/vec_c/wmts?LAYER=vec&TileMatrix=3&TileRow=1&TileCol=6&tk=-',
  ]
  for (const tile of keyedTiles) {
    expect(await status(tile)).toBe(200)
    // Requests outside a page lack the header `Sec-Fetch-Site`, like those of old browsers.
    expect((await page.request.get(origin + tile)).status()).toBe(200)
  }
  expect(await status('/Vorandel.Server/Service/DOM/dom.ashx?T=x&L=0&X=0008&Y=0003')).toBe(200)
  const socket = (url: string) =>
    new Promise<boolean>((done) => {
      const socket = new WebSocket(url)
      socket.onopen = () => done(true)
      socket.onerror = () => done(false)
    })
  expect(await page.evaluate(socket, `${origin.replace('http', 'ws')}/im`)).toBe(true)
  expect(server.calls('/blade-auth/oauth/token').at(-1)?.headers.authorization).toBe(settings.gdToken)

  // Check that uploaded files can be opened, but can't access the app's session.
  const token = await page.evaluate(() => JSON.parse(localStorage.getItem('app:access_token')!) as string)
  const media = `${origin}/media/api/Fileimageinfo`
  const headers = { token: `bearer ${token}` }
  async function upload(name: string, mimeType: string, buffer: Buffer): Promise<string> {
    const sent = { headers, multipart: { FileName: name, file: { name, mimeType, buffer } } }
    const [key] = await (await page.request.post(`${media}/UplodaFile`, sent)).json()
    return (await (await page.request.get(`${media}/GetAddress?guid=${key}`, { headers })).json()).originalFileAddress
  }
  const files = {
    'a.html': ['text/html', Buffer.from('<script>document.title = localStorage.length</script>')],
    'a.svg': ['image/svg+xml', Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>')],
    'a.pdf': ['application/pdf', createPdf(['Qelvora'])],
    'a.png': ['image/png', readFileSync(join(root, 'public/static/img/app-192.png'))],
  } as const
  for (const [name, [type, data]] of Object.entries(files)) {
    const other = await page.context().newPage()
    const address = await upload(name, type, data)
    const reply = await other.goto(address)
    expect(reply?.headers()).toMatchObject({ 'content-type': type, 'x-content-type-options': 'nosniff' })
    if (name === 'a.pdf')
      await expect.poll(() => other.frames()[1]?.url()).toMatch(/^chrome-extension:/) // the PDF viewer
    else expect(await other.evaluate(() => self.origin)).toBe('null')
    if (name === 'a.png') expect(await other.evaluate(() => document.images[0]!.naturalWidth)).toBe(192)
    await other.close()
  }

  // Check that a file is sandboxed if its type contains a second type, such as HTML, and if its address is in capitals.
  const { pathname } = new URL(await upload('b.pdf', 'application/pdf', Buffer.from('<script></script>')))
  server.store.rows('mediaFile').at(-1)!.type = 'application/pdf, text/html'
  for (const path of [pathname, pathname.replace(/^\/\w+/, (folder) => folder.toUpperCase())])
    expect((await page.request.get(origin + path)).headers()).toMatchObject({
      'content-type': 'application/pdf, text/html',
      'content-security-policy': 'sandbox',
    })

  // Check that all other pages from the back-ends are sandboxed, too.
  server.fail('/own/page', { status: 200, text: '<script></script>' })
  expect((await page.request.get(`${origin}/own/page`)).headers()).toMatchObject({
    'content-security-policy': 'sandbox',
    'x-content-type-options': 'nosniff',
  })

  // Check that a browser that already has a PDF doesn't open it in a sandbox the next time.
  server.fail('/own/old.pdf', { status: 304 })
  expect((await page.request.get(`${origin}/own/old.pdf`)).headers()).not.toHaveProperty('content-security-policy')

  // Check that another site can't show the app in a frame.
  await page.goto(`${server.origin}/settings.json`)
  await page.evaluate((origin) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src: origin }))
  }, origin)
  await expect.poll(() => page.frames()[1]?.url()).toMatch(/^chrome-error:/)

  // Check that another site can't use the tile key.
  const canShow = (src: string) => page.evaluate((src) => Object.assign(new Image(), { src }).decode(), src)
  for (const tile of keyedTiles) await expect(canShow(origin + tile)).rejects.toThrow('EncodingError')

  // Stop the back-end, so that the next request fails. nginx logs this failure, but must not log the query, which can
  // contain a password.
  await server.close()
  await page.request.get(`${origin}/late?password=sealed-text&token=own-token`)
  const log = () =>
    ['qelvora.log', 'qelvora-error.log'].map((name) => readFileSync(join(folder, name), 'utf8')).join('')
  // nginx writes its log entry after the response, so wait for it.
  await expect.poll(log).toContain('/late 502')
  for (const path of ['/blade-auth/oauth/token 200', 'MD5Helper/- 200']) expect(log()).toContain(path)
  for (const text of ['password=', 'sealed-text', 'own-token', token]) expect(log()).not.toContain(text)
  console.log('Signed in through nginx; tiles and messaging answer; uploads stay apart, and the log tells no secret.')
} finally {
  await browser.close()
  nginx.kill()
  await ended
  await server.close()
  rmSync(folder, { recursive: true, force: true })
}
