import type { Messages, Pages } from '../src/platform/types'
import { expect, test } from './fixture'

declare const t: { log: string[]; pages: Pages; messages: Messages }

test.beforeEach(async ({ page, app: _ }) => {
  await page.goto('/tests/harness/pages.html')
  await page.getByLabel('a 输入').waitFor()
  await page.evaluate(() => t.log.splice(0))
})

test('dialogs wait for each other, and go with the page that asked', async ({ page }) => {
  await page.evaluate(() => {
    const { messages, pages, log } = t
    const ask = (text: string) => void messages.dialog({ title: '提示', text }).then((it) => log.push(`${text} ${it}`))
    ask('一')
    ask('二')
    pages.push('t/b')
    ask('三')
    log.splice(0)
  })
  await expect(page.getByRole('alertdialog')).toHaveText(/一/)
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByRole('alertdialog')).toHaveText(/二/)
  await page.evaluate(() => t.pages.back())
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
  const answers = await page.evaluate(() => t.log.filter((line) => /^[一二三]/.test(line)))
  expect(answers.sort()).toEqual(['一 ok', '三 dismissed', '二 cancel'].sort())
})

test('a sheet gives the index; a tap beside it gives nothing', async ({ page }) => {
  const choose = () => page.evaluate(() => t.messages.sheet(['拍照', '从相册选择'], '照片'))
  const first = choose()
  await page.getByRole('button', { name: '从相册选择' }).click()
  expect(await first).toBe(1)
  const second = choose()
  await page.getByRole('dialog').waitFor()
  await page.mouse.click(100, 60)
  expect(await second).toBeUndefined()
})

test('the indicator stays until the last call is done', async ({ page }) => {
  await page.evaluate(() => {
    const ends = [t.messages.loading('加载中'), t.messages.loading('正在保存')]
    Object.assign(window, { end: (n: number) => ends[n]!() })
  })
  await expect(page.getByText('正在保存')).toBeVisible()
  const end = (n: number) => page.evaluate((n) => (window as never as { end(n: number): void }).end(n), n)
  await end(1)
  await end(1)
  await expect(page.getByText('加载中')).toBeVisible()
  await end(0)
  await expect(page.getByText('加载中')).toHaveCount(0)
})

test('a toast replaces the one before and keeps nobody from typing', async ({ page }) => {
  await page.evaluate(() => {
    t.messages.toast('旧的')
    t.messages.toast('上传成功！', { icon: 'success' })
  })
  await expect(page.getByText('上传成功！')).toBeVisible()
  await expect(page.getByText('旧的')).toHaveCount(0)
  await page.getByLabel('a 输入').click()
  await expect(page.getByText('上传成功！')).toHaveCount(0)
})
