/* Tests of the page stack: events of pages, the back key, and what a reload restores. */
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
const routes = (page: Page) => page.evaluate(() => t.pages.stack.map((entry) => entry.route).join(' '))
/** Waits until the URL contains this route. The URL changes a little later than the page stack. */
const waitForAddress = (page: Page, route: string) => expect(page).toHaveURL(new RegExp(`#/${route}$`))

test.beforeEach(async ({ page, app: _ }) => {
  await page.goto('/tests/harness/pages.html')
  await expect(page.getByLabel('a 输入')).toBeVisible()
  await log(page)
})

test('pages receive their lifecycle events in order, and a page that was covered keeps its input and scroll position', async ({
  page,
}) => {
  await page.getByLabel('a 输入').fill('打了一半')
  await page.locator('.page-scroller').evaluate((el) => el.scrollTo(0, 700))
  await page.evaluate(() => t.pages.push('t/b', { id: 7, 名: '滑坡%20', list: [1] }))
  await expect(page.getByLabel('b 输入')).toBeVisible()
  await expect(page.getByLabel('a 输入')).toBeHidden()
  const query = '{"id":"7","名":"滑坡%20","list":"[1]"}'
  expect(await log(page)).toEqual(['a hide', 'b set-up', 'b mounted', `b load ${query}`, 'b show true', 'b ready'])
  await waitForAddress(page, 't/b')

  await page.getByLabel('返回').click()
  await expect(page.getByLabel('a 输入')).toHaveValue('打了一半')
  expect(await log(page)).toEqual(['b back bar', 'b unload', 'a show false'])
  expect(await page.locator('.page-scroller').evaluate((el) => el.scrollTop)).toBe(700)
})

test('a component that is added to an open page still receives the load and show events of the page', async ({
  page,
}) => {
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

test('the back key first closes an open dialog, then a popup, and closes the page only if the page allows it', async ({
  page,
}) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await waitForAddress(page, 't/b')
  await page.evaluate(() => {
    page_b.popup.value = true
    void t.messages.dialog({ title: '提交', text: '是否提交？' }).then((given) => t.log.push(`dialog ${given}`))
    t.refuse.add('b')
  })
  await page.getByRole('alertdialog').waitFor()
  await log(page)

  await page.goBack()
  await expect(page.getByRole('alertdialog')).toBeHidden()
  await waitForAddress(page, 't/b')
  await page.goBack()
  await expect(page.getByText('弹出')).toBeHidden()
  await waitForAddress(page, 't/b')
  expect(await log(page)).toEqual(['dialog cancel'])
  for (let n = 0; n < 2; n++) {
    await page.goBack()
    await expect.poll(() => log(page)).toEqual(['b back key'])
    await waitForAddress(page, 't/b')
  }
  await page.evaluate(() => t.refuse.clear())
  await page.goBack()
  await waitForAddress(page, 't/a')
  expect(await routes(page)).toBe('t/a')
})

test('the back key closes the top page, not a popup on the page below', async ({ page }) => {
  await page.evaluate(() => {
    page_a.popup.value = true
    t.pages.push('t/b')
  })
  await waitForAddress(page, 't/b')
  await page.goBack()
  await waitForAddress(page, 't/a')
  await expect(page.getByText('弹出')).toBeVisible()
})

test('reloading the app restores all open pages', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/b', { text: '长'.repeat(300_000) })
    t.pages.push('t/c', { id: 3 })
  })
  await waitForAddress(page, 't/c')
  await page.reload()
  await expect(page.getByLabel('c 输入')).toBeVisible()
  // The page below is loaded too, because the top page may return a result to the page below and call its functions.
  await expect.poll(() => page.evaluate(() => Object.keys(page_c.page.pageBelow()!.api))).toEqual(['hello'])
  expect(await page.evaluate(() => t.pages.stack[1]!.query.text!.length)).toBe(300_000)
  await page.goBack()
  await expect(page.getByLabel('b 输入')).toBeVisible()
  await page.goBack()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})

test('after a reload, a page gets back all its stored values, even values that it stored while it was covered', async ({
  page,
}) => {
  await page.evaluate(() => page_a.page.remember({ tab: 1 }))
  await page.evaluate(() => t.pages.push('t/b', { id: 1 }))
  await waitForAddress(page, 't/b')
  await page.evaluate(() => page_a.page.remember({ tab: 2 }))
  await page.goBack()
  await waitForAddress(page, 't/a')
  await page.reload()
  await expect.poll(() => log(page)).toContain('a load {"tab":"2"}')
})

test('when pages open or close, the page stack changes immediately, and the browser history changes to match it', async ({
  page,
}) => {
  const stacks = await page.evaluate(() => {
    const { pages } = t
    const seen: string[] = []
    const note = () => seen.push(pages.stack.map((entry) => entry.route.slice(2)).join(''))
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
  expect(stacks).toEqual(['ab', 'a', 'acb', 'cba'])
  await waitForAddress(page, 't/a')
  await page.evaluate(() => t.pages.back())
  await waitForAddress(page, 't/b')
  await page.goBack()
  await waitForAddress(page, 't/c')
  expect(await routes(page)).toBe('t/c')
})

test('if a page that is already closed tries to close itself, no other page is closed', async ({ page }) => {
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

test('opening the same page twice within half a second opens it only once, and an unknown route opens nothing', async ({
  page,
}) => {
  await page.evaluate(() => {
    t.pages.push('t/b', { id: 1 })
    t.pages.push('t/b', { id: 1 })
    t.pages.push('t/unknown')
  })
  expect(await routes(page)).toBe('t/a t/b')
  await page.evaluate(() => t.pages.push('t/b', { id: 2 }))
  expect(await routes(page)).toBe('t/a t/b t/b')
})

test('if the user types the URL of a page into the browser, the page opens, and its parameters are decoded only once', async ({
  page,
}) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await waitForAddress(page, 't/b')
  await page.goto('/tests/harness/pages.html#/t/c?name=%E5%B4%A9%E5%A1%8C%2525&empty=')
  await waitForAddress(page, 't/c')
  expect(await page.evaluate(() => t.pages.stack.map((entry) => [entry.route, entry.query]))).toEqual([
    ['t/c', { name: '崩塌%25', empty: '' }],
  ])
})

test('if a URL contains parameters that only another page of the app may set, the app ignores these parameters', async ({
  page,
}) => {
  const given = () => page.evaluate(() => t.pages.stack.at(-1)!.query)
  const address = '/tests/harness/pages.html#/t/c?id=1&secret=a&s%65cret=b&typed={"x":1}&asks=x'
  await page.goto(address)
  await waitForAddress(page, 't/c')
  expect(await given()).toEqual({ id: '1' })
  await page.goto('about:blank')
  await page.goto(address)
  await expect(page.getByLabel('c 输入')).toBeVisible()
  expect(await given()).toEqual({ id: '1' })

  // A page of the app may set these parameters, for example for the page that replaces it.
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

test('the back key closes the app from the sign-in page, even if other pages are below that page', async ({ page }) => {
  await page.evaluate(() => {
    t.pages.push('t/b')
    t.pages.push('t/login')
  })
  await waitForAddress(page, 't/login')
  await page.goBack()
  await expect(page).toHaveURL('about:blank')
})

test('if the browser history has no page before the app, the first press on the back key only shows a message', async ({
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
  await waitForAddress(app, 't/a')
})

test('a page that is covered by another page gets no event for scrolling to its end', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.evaluate(() => t.pages.push('t/c'))
  await expect(page.getByLabel('b 输入')).toBeHidden()
  // Simulate a late event: the browser reports a scroll one frame later, when the page may already be covered.
  await page.locator('.page[data-route="t/b"] .page-scroller').dispatchEvent('scroll')
  expect(await log(page)).not.toContain('b bottom')
})

test('a page can change its title and the buttons in its title bar, and gets an event when the user scrolls to its end', async ({
  page,
}) => {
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

test('when the on-screen keyboard opens, the page becomes smaller, and the focused field stays visible', async ({
  page,
}) => {
  const field = page.getByLabel('a 末行')
  await field.focus()
  await page.setViewportSize({ width: 360, height: 430 })
  await expect.poll(() => log(page)).toContain('a resize 360 true')
  await expect(field).toBeInViewport({ ratio: 1 })
  expect((await page.locator('.page').boundingBox())!.height).toBe(430)
})

test('a covered page gets an event about a rotation of the phone when the page is visible again', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await page.setViewportSize({ width: 780, height: 360 })
  await expect.poll(() => log(page)).toContain('b resize 780 false')
  await page.evaluate(() => t.pages.back())
  expect(await log(page)).toEqual(['b unload', 'a show false', 'a resize 780 false'])
})

test('while a page is loading, the user can leave it, or press a button that then works as soon as the page has loaded', async ({
  page,
}) => {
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

test('if the script of a page fails to load because a new version was deployed, the app reloads itself once', async ({
  page,
}) => {
  await page.evaluate(() => t.pages.push('t/gone'))
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()

  let loads = 0
  page.on('load', () => loads++)
  let startPage = '<h1>系统维护中</h1>'
  await page.route('**/pages.html', (route) =>
    route.request().isNavigationRequest() ? route.fallback() : route.fulfill({ body: startPage }),
  )
  await page.getByRole('button', { name: '重试' }).click()
  await page.waitForTimeout(1500)
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()
  expect(loads).toBe(0)
  startPage = '<script src="newer.js">'
  await page.getByRole('button', { name: '重试' }).click()
  await expect.poll(() => loads).toBe(1)
  await expect(page.getByText('页面加载失败，请检查网络后重试')).toBeVisible()
  expect(await routes(page)).toBe('t/a t/gone')
  expect(loads).toBe(1)
})

test('a page that is not available shows a message and a button to return', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/none'))
  await expect(page.getByText('此功能暂未开放')).toBeVisible()
  await page.getByRole('button', { name: '返回' }).last().click()
  await expect(page.getByLabel('a 输入')).toBeVisible()
})
