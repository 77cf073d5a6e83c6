import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer } from '../backend/server'
import { expect, test } from './fixture'
import { dist } from './setup'

test.use({ serviceWorkers: 'allow' })

test('a new build is fetched with progress, takes over, and is not asked for again when it bears the old version', async ({
  page,
}) => {
  test.slow() // the whole build goes onto the phone
  const folder = mkdtempSync(join(tmpdir(), 'update-'))
  cpSync(dist, folder, { recursive: true })
  let server = await createServer({ dist: folder })
  const start = async () => {
    await page.goto('about:blank')
    await page.goto(server.origin)
  }
  try {
    await start()
    await page.evaluate(async () => void (await navigator.serviceWorker.ready))

    // The same app, but for a mark in its first file.
    const change = (file: string, from: string | RegExp, to: string) => {
      const path = join(folder, file)
      const text = readFileSync(path, 'utf8')
      expect(text).toMatch(from)
      writeFileSync(path, text.replace(from, to))
    }
    change('index.html', '<title>', '<meta name="build" content="second" /><title>')
    change('sw.js', /"revision":"\w+","url":"index.html"/, '"revision":"second","url":"index.html"')
    // The new build comes with a restart.
    const port = Number(new URL(server.origin).port)
    await server.close()
    server = await createServer({ dist: folder, port })
    server.store.put('version', 'id', { id: 1, VersionCode: '99.0.0' })

    await start()
    await expect(page.getByText('检测到有新版本更新，是否更新?')).toBeVisible()
    await expect(page.locator('meta[name=build]')).toHaveCount(0)
    await page.getByRole('button', { name: '确定' }).click()
    await expect(page.locator('meta[name=build]')).toHaveCount(1, { timeout: 180_000 })
    await expect(page.getByText('安装更新包失败！')).toBeVisible()
    await expect(page.getByText('检测到有新版本更新，是否更新?')).toBeHidden()
    await expect(page.getByPlaceholder('请输入密码')).toBeVisible()
  } finally {
    await server.close()
    rmSync(folder, { recursive: true })
  }
})
