import type { Page } from '@playwright/test'
import type { Messages, Page as OwnPage } from '../src/platform/types'
import { expect, test, type GroundPages } from './fixture'

declare const t: { log: string[]; refuse: Set<string>; held: Record<string, () => void> } & {
  pages: GroundPages
  messages: Messages
}
declare const page_b: { page: OwnPage; late: { value: boolean }; popup: { value: boolean } }
declare const page_a: typeof page_b
declare const page_c: typeof page_b

const log = (page: Page) => page.evaluate(() => t.log.splice(0))
const routes = (page: Page) => page.evaluate(() => t.pages.stack.map((it) => it.route).join(' '))
/** The address follows the stack in its own time. */
const settled = (page: Page, route: string) => expect(page).toHaveURL(new RegExp(`#/${route}$`))

test.beforeEach(async ({ page, app: _ }) => {
  await page.goto('/tests/harness/pages.html')
  await expect(page.getByLabel('a 输入')).toBeVisible()
  await log(page)
})

test('pages are told in order, and the covered one stays as it was left', async ({ page }) => {
  await page.getByLabel('a 输入').fill('打了一半')
  await page.locator('.page-scroller').evaluate((el) => el.scrollTo(0, 700))
  await page.evaluate(() => t.pages.push('t/b', { id: 7, 名: '滑坡%20', list: [1] }))
  await expect(page.getByLabel('b 输入')).toBeVisible()
  await expect(page.getByLabel('a 输入')).toBeHidden()
  const query = '{"id":"7","名":"滑坡%20","list":"[1]"}'
  expect(await log(page)).toEqual(['a hide', 'b set-up', 'b mounted', `b load ${query}`, 'b show true', 'b ready'])
  await settled(page, 't/b')

  await page.getByLabel('返回').click()
  await expect(page.getByLabel('a 输入')).toHaveValue('打了一半')
  expect(await log(page)).toEqual(['b back bar', 'b unload', 'a show false'])
  expect(await page.locator('.page-scroller').evaluate((el) => el.scrollTop)).toBe(700)
})

test('a component that joins an open page hears what it missed, and nothing after it left', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b', { id: 1 }))
  await page.getByLabel('b 输入').waitFor()
  await log(page)
  await page.evaluate(() => (page_b.late.value = true))
  await expect(page.getByText('late')).toBeVisible()
  await page.evaluate(() => page_b.page.bus.emit('news'))
  expect(await log(page)).toEqual(['late load 1', 'late show true', 'late ready', 'late news'])
  await page.evaluate(() => (page_b.late.value = false))
  await expect(page.getByText('late')).toBeHidden()
  await page.evaluate(() => page_b.page.bus.emit('news'))
  expect(await log(page)).toEqual([])
})

test('the back key closes what is open first, asks the page, and can be refused again and again', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await settled(page, 't/b')
  await page.evaluate(() => {
    page_b.popup.value = true
    void t.messages.dialog({ title: '提交', text: '是否提交？' }).then((given) => t.log.push(`dialog ${given}`))
    t.refuse.add('b')
  })
  await page.getByRole('alertdialog').waitFor()
  await log(page)

  await page.goBack()
  await expect(page.getByRole('alertdialog')).toBeHidden()
  await settled(page, 't/b')
  await page.goBack()
  await expect(page.getByText('弹出')).toBeHidden()
  await settled(page, 't/b')
  expect(await log(page)).toEqual(['dialog cancel'])
  for (let n = 0; n < 2; n++) {
    await page.goBack()
    await expect.poll(() => log(page)).toEqual(['b back key'])
    await settled(page, 't/b')
  }
  await page.evaluate(() => t.refuse.clear())
  await page.goBack()
  await settled(page, 't/a')
  expect(await routes(page)).toBe('t/a')
})

test('what is open on a covered page does not take the back press of the page above', async ({ page }) => {
  await page.evaluate(() => {
    page_a.popup.value = true
    t.pages.push('t/b')
  })
  await settled(page, 't/b')
  await page.goBack()
  await settled(page, 't/a')
  await expect(page.getByText('弹出')).toBeVisible()
})

test('a reload in a deep stack comes back with the stack', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/b', { text: '长'.repeat(300_000) })
    t.pages.push('t/c', { id: 3 })
  })
  await settled(page, 't/c')
  await page.reload()
  await expect(page.getByLabel('c 输入')).toBeVisible()
  // A page beneath must hear the answer of the one on top, and can be called by it.
  await expect.poll(() => page.evaluate(() => Object.keys(page_c.page.below()!.api))).toEqual(['hello'])
  expect(await page.evaluate(() => t.pages.stack[1]!.query.text!.length)).toBe(300_000)
  await page.goBack()
  await expect(page.getByLabel('b 输入')).toBeVisible()
  await page.goBack()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})

test('a page comes back with what it has remembered, also while it was covered', async ({ page }) => {
  await page.evaluate(() => page_a.page.remember({ tab: 1 }))
  await page.evaluate(() => t.pages.push('t/b', { id: 1 }))
  await settled(page, 't/b')
  await page.evaluate(() => page_a.page.remember({ tab: 2 }))
  await page.goBack()
  await settled(page, 't/a')
  await page.reload()
  await expect.poll(() => log(page)).toContain('a load {"tab":"2"}')
})

test('the stack changes at once and the history catches up, whatever the order', async ({ page }) => {
  const now = await page.evaluate(() => {
    const { pages } = t
    const seen: string[] = []
    const note = () => seen.push(pages.stack.map((it) => it.route.slice(2)).join(''))
    pages.push('t/b')
    pages.push('t/c')
    pages.back()
    note()
    pages.push('t/c', { again: 1 })
    pages.back(2)
    note()
    pages.push('t/b')
    pages.replace('t/c')
    pages.push('t/b')
    note()
    pages.back(9)
    pages.relaunch('t/c')
    pages.push('t/b')
    pages.push('t/a')
    note()
    return seen
  })
  expect(now).toEqual(['ab', 'a', 'acb', 'cba'])
  await settled(page, 't/a')
  await page.evaluate(() => t.pages.back())
  await settled(page, 't/b')
  await page.goBack()
  await settled(page, 't/c')
  expect(await routes(page)).toBe('t/c')
})

test('a page that goes back late closes itself and no other', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/c')
    t.pages.push('t/b')
  })
  await page.getByLabel('b 输入').waitFor()
  const after = await page.evaluate(() => {
    t.pages.back()
    page_b.page.back()
    return t.pages.stack.length
  })
  expect(after).toBe(2)
})

test('a second tap opens nothing, and nor does a route that does not exist', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/b', { id: 1 })
    t.pages.push('t/b', { id: 1 })
    t.pages.push('t/unknown')
  })
  expect(await routes(page)).toBe('t/a t/b')
  await page.evaluate(() => t.pages.push('t/b', { id: 2 }))
  expect(await routes(page)).toBe('t/a t/b t/b')
})

test('an address typed into the running app opens its page, read once', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await settled(page, 't/b')
  await page.goto('/tests/harness/pages.html#/t/c?name=%E5%B4%A9%E5%A1%8C%2525&empty=')
  await settled(page, 't/c')
  expect(await page.evaluate(() => t.pages.stack.map((it) => [it.route, it.query]))).toEqual([
    ['t/c', { name: '崩塌%25', empty: '' }],
  ])
})

test('what only the page before may say comes from it and from the history, not from an address', async ({ page }) => {
  const given = () => page.evaluate(() => t.pages.stack.at(-1)!.query)
  const address = '/tests/harness/pages.html#/t/c?id=1&secret=a&s%65cret=b&typed={"x":1}&asks=x'
  await page.goto(address)
  await settled(page, 't/c')
  expect(await given()).toEqual({ id: '1' })
  await page.goto('about:blank')
  await page.goto(address)
  await expect(page.getByLabel('c 输入')).toBeVisible()
  expect(await given()).toEqual({ id: '1' })

  // Also from a page that closes as it opens the next.
  await page.evaluate(() => {
    t.pages.relaunch('t/b')
    t.pages.replace('t/c', { secret: 'a' })
  })
  await expect(page.getByLabel('c 输入')).toBeVisible()
  await page.evaluate(() => page_c.page.remember({ typed: { x: 1 } }))
  await page.reload()
  await expect(page.getByLabel('c 输入')).toBeVisible()
  expect(await given()).toEqual({ secret: 'a', typed: '{"x":1}' })
})

test('back leaves the app from a page that says so, however deep it lies', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/b')
    t.pages.push('t/login')
  })
  await settled(page, 't/login')
  await page.goBack()
  await expect(page).toHaveURL('about:blank')
})

test('with nothing before the app, the first back press says that the next one closes it', async ({
  page,
  context,
}) => {
  const opening = context.waitForEvent('page')
  await page.evaluate(() => void window.open(location.pathname))
  const app = await opening
  await app.getByLabel('a 输入').waitFor()
  await app.goBack()
  await expect(app.getByText('再按一次退出应用')).toBeVisible()
  await app.getByLabel('a 输入').tap()
  await settled(app, 't/a')
})

test('a covered page has not reached its bottom', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.evaluate(() => t.pages.push('t/c'))
  await expect(page.getByLabel('b 输入')).toBeHidden()
  // The browser tells a scroll in its next frame, when the page may be covered already.
  await page.locator('.page[data-route="t/b"] .page-scroller').dispatchEvent('scroll')
  expect(await log(page)).not.toContain('b bottom')
})

test('the title bar: buttons, texts that the page changes, the end of the page', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByRole('button', { name: '保存' }).click()
  expect(await log(page)).toContain('b button 1 保存')
  await page.evaluate(() => {
    page_b.page.setTitle('审批（3）')
    page_b.page.setButtons([])
    page_b.page.scrollTo(99_999)
  })
  await expect(page.getByRole('heading', { name: '审批（3）' })).toBeVisible()
  await expect(page.getByRole('button', { name: '保存' })).toHaveCount(0)
  await expect.poll(() => log(page)).toEqual(['b bottom'])
})

test('the soft keyboard makes the page smaller and leaves the field in sight', async ({ page }) => {
  const field = page.getByLabel('a 末行')
  await field.focus()
  await page.setViewportSize({ width: 360, height: 430 })
  await expect.poll(() => log(page)).toContain('a resize 360 true')
  await expect(field).toBeInViewport({ ratio: 1 })
  expect((await page.locator('.page').boundingBox())!.height).toBe(430)
})

test('a covered page is told of a turned phone when it shows again', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await page.setViewportSize({ width: 780, height: 360 })
  await expect.poll(() => log(page)).toContain('b resize 780 false')
  await page.evaluate(() => t.pages.back())
  expect(await log(page)).toEqual(['b unload', 'a show false', 'a resize 780 false'])
})

test('a page waits for what its route needs, can be left meanwhile, and heeds an early press', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/slow'))
  await expect(page.getByRole('heading', { name: '慢' })).toBeVisible()
  await expect(page.getByLabel('加载中')).toBeVisible()
  await page.getByLabel('返回').click()
  await expect(page.getByLabel('a 输入')).toBeVisible()
  await page.evaluate(() => t.held.slow!())
  expect(await log(page)).toEqual(['a hide', 'a show false'])
  await page.evaluate(() => t.pages.push('t/slow'))
  await page.getByRole('button', { name: '新增' }).click()
  await page.evaluate(() => t.held.slow!())
  await expect(page.getByLabel('slow 输入')).toBeVisible()
  expect(await log(page)).toContain('slow button 0 新增')
})

test('a page without its file says so; after a deployment the app loads itself anew, once', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/gone'))
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()

  let loads = 0
  page.on('load', () => loads++)
  await page.route('**/pages.html', (route) =>
    route.request().isNavigationRequest() ? route.fallback() : route.fulfill({ body: '<script src="newer.js">' }),
  )
  await page.getByRole('button', { name: '重试' }).click()
  await expect.poll(() => loads).toBe(1)
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()
  expect(await routes(page)).toBe('t/a t/gone')
  expect(loads).toBe(1)
})

test('a page that is not offered says so and leads back', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/none'))
  await expect(page.getByText('此功能暂未开放')).toBeVisible()
  await page.getByRole('button', { name: '返回' }).last().click()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})
