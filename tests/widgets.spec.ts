/* Tests of lists, forms and other components, on the test pages of `tests/harness/widgets/`. */
import type { Page } from '@playwright/test'
import { drag, expect, hears, test, way } from './fixture'

const open = (page: Page, name: string) => page.goto(`/tests/harness/widgets.html#/w/${name}`)
/* eslint-disable @typescript-eslint/no-explicit-any -- global variables of the test page */
const setServer = (page: Page, change: object) =>
  page.evaluate((c) => Object.assign((window as any).t.server, c), change)
/**
 * splice(0) returns the logged requests and empties the same array, so each call gives only the
 * requests since the previous call.
 */
const takeRequests = (page: Page) => page.evaluate(() => (window as any).t.server.asked.splice(0))

test.describe('paged list', () => {
  const rows = (page: Page) => page.getByRole('listitem')

  test('a list loads more rows while the user scrolls, and the user can retry after a failure', async ({ page }) => {
    await open(page, 'list')
    await expect(rows(page)).toHaveCount(10)
    // Bringing the last row into view makes the list ask for the next page, which adds 10 rows.
    await rows(page).last().scrollIntoViewIfNeeded()
    await expect(rows(page)).toHaveCount(20)

    await setServer(page, { fail: true })
    await rows(page).last().scrollIntoViewIfNeeded()
    const retry = page.getByRole('button', { name: '加载失败，点击重试' })
    await expect(retry).toBeVisible()
    await expect(rows(page)).toHaveCount(20)
    // This discards the requests made so far, including the failed one. If the list repeated a
    // failed request by itself, the log would not stay empty during the next 300 ms. An absent
    // request can't be polled for, so the wait has a fixed length.
    await takeRequests(page)
    await page.waitForTimeout(300)
    expect(await takeRequests(page)).toEqual([])

    await setServer(page, { fail: false })
    await retry.click()
    await expect(rows(page)).toHaveCount(30)
    // Two pages of 10 rows are loaded, so the retry must ask for page 3. A list that counted the
    // failed attempt as a page would ask for page 4 and leave a gap.
    expect((await takeRequests(page))[0].page).toBe(3)
  })

  test('a list starts a search when the user taps the icon, presses Enter or clears the field, but not while they type', async ({
    page,
  }) => {
    await open(page, 'list')
    await expect(rows(page)).toHaveCount(10)
    await takeRequests(page)
    const box = page.getByPlaceholder('请输入机构名称')
    // The text ends with a space, and the search below must still find its one row.
    await box.fill('第499 ')
    expect(await takeRequests(page)).toEqual([])
    await page.getByRole('button', { name: '搜索' }).click()
    await expect(rows(page)).toHaveCount(1)
    await expect(page.getByText('共搜索到 1 条结果')).toBeVisible()
    await page.getByRole('button', { name: '清空' }).click()
    await expect(rows(page)).toHaveCount(10)
    await box.fill('没有这个')
    await box.press('Enter')
    await expect(page.getByText('暂无数据')).toBeVisible()
    // The field loses the focus, because the keyboard would cover the results.
    await expect(box).not.toBeFocused()
  })

  test('the back key closes an open menu or filter of a list before it leaves the page', async ({ page }) => {
    // The list is pushed on top of another page, so that the last step back has a page to return
    // to.
    await open(page, 'pieces')
    await page.evaluate(() => (window as any).t.pages.push('w/list'))
    await expect(rows(page)).toHaveCount(10)
    // A double click must leave the menu open, because the next step selects an item in it.
    await page.getByText('培训类型').dblclick()
    await page.getByRole('menuitem', { name: '复训' }).click()
    await expect(page.getByText('共搜索到 250 条结果')).toBeVisible()

    await page.getByText('排序').click()
    await expect(page.getByRole('menuitem', { name: '行政区划' })).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('menuitem', { name: '行政区划' })).toBeHidden()
    await page.getByRole('button', { name: '筛选' }).click()
    await expect(page.getByRole('button', { name: '重置' })).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('button', { name: '重置' })).toBeHidden()
    // The rows are still there after two steps back, so the menu and the filter used up one step
    // each. The third step leaves the list.
    await expect(rows(page).first()).toBeVisible()
    await page.goBack()
    await expect(rows(page)).toHaveCount(0)
  })

  test('a list that was reloaded while another page covered it shows its first rows again', async ({ page }) => {
    await open(page, 'list')
    await expect(rows(page)).toHaveCount(10)
    // The list must be scrolled away from its top first, or the final check would pass without any
    // reset of the position.
    await rows(page).last().scrollIntoViewIfNeeded()
    await expect(rows(page)).toHaveCount(20)
    await page.evaluate(() => (window as any).t.pages.push('w/pieces'))
    await expect(page.getByText('所在地区')).toBeVisible()
    // The list is at the bottom of the stack, so index 0 reaches it while the other page covers
    // it.
    await page.evaluate(() => (window as any).t.pages.stack[0].api.refreshCaseList())
    await page.goBack()
    // A row that is scrolled out of sight still counts as visible, so the test checks the viewport
    // instead.
    await expect(rows(page).first()).toBeInViewport()
  })

  test('the user can reload a list by pulling it down, even if the list has only one row', async ({ page }) => {
    await open(page, 'list')
    await expect(rows(page)).toHaveCount(10)
    // The request of the first load is removed here, so that the check below sees just the one
    // caused by the pull.
    await takeRequests(page)
    await hears(page)
    await drag(page, way({ x: 180, y: 300 }, 0, 220))
    // Each poll empties the log, so this passes only if a single poll finds exactly one request.
    // Two requests in the same poll would fail to match.
    await expect.poll(() => takeRequests(page)).toEqual([{ page: 1, key: '', kind: '' }])
    await expect(rows(page)).toHaveCount(10)

    await page.getByPlaceholder('请输入机构名称').fill('第499')
    await page.getByPlaceholder('请输入机构名称').press('Enter')
    await expect(rows(page)).toHaveCount(1)
    await takeRequests(page)
    await drag(page, way({ x: 180, y: 520 }, 0, 220))
    // The reload starts at page 1 again but keeps the search text.
    await expect.poll(() => takeRequests(page)).toEqual([{ page: 1, key: '第499', kind: '' }])
  })
})

test.describe('form', () => {
  // The spread makes a plain copy of the record, which evaluate then passes to the test.
  const record = (page: Page) => page.evaluate(() => ({ ...(window as any).record }))

  test('a number field ignores letters that the user types, and does not change a value that was loaded', async ({
    page,
  }) => {
    await open(page, 'form')
    const people = page.getByLabel('威胁人数')
    await expect(people).toHaveValue('12.5')
    await people.focus()
    await people.blur()
    // toBe is strict: if focus and blur alone wrote the field's text back, the record would hold
    // the string '12.5' instead of the number.
    expect((await record(page)).PEOPLE).toBe(12.5)
    await people.press('End')
    // This field accepts digits only. The loaded 12.5 keeps its point until the user types: then
    // the point and 人 are dropped, which leaves 125, and the 7 makes it 1257.
    await people.pressSequentially('人7')
    await expect(people).toHaveValue('1257')
    const assets = page.getByLabel('威胁资产')
    // A tap on the label focuses the field.
    await page.getByText('威胁资产', { exact: true }).click()
    await expect(assets).toBeFocused()
    // This field accepts one decimal point. The minus sign, the second point and the letter are
    // dropped, so 12.34 remains.
    await assets.pressSequentially('-12.3.4a')
    await expect(assets).toHaveValue('12.34')
    // The cursor keeps its position when the user types in the middle of the text.
    await assets.evaluate((input: HTMLInputElement) => input.setSelectionRange(1, 1))
    // The cursor stands after the 1. The x is dropped, 9 gives 192.34, the y is dropped, and 8
    // gives 1982.34. If a dropped letter moved the cursor to the end, the digits would land there.
    await assets.pressSequentially('x9y8')
    await expect(assets).toHaveValue('1982.34')
    // Typed values are stored as strings, although PEOPLE was loaded as a number.
    expect(await record(page)).toMatchObject({ PEOPLE: '1257', ASSETS: '1982.34' })
  })

  test('a form stores selected options as codes, and dates as text', async ({ page }) => {
    await open(page, 'form')
    const level = page.getByRole('button', { name: '灾情等级' })
    await expect(level).toHaveText('大型')
    await level.click()
    // The name must match exactly, because 特大型 also contains 大型.
    await expect(page.getByRole('option', { name: '大型', exact: true })).toHaveAttribute('aria-selected', 'true')
    await page.getByRole('option', { name: '小型' }).click()
    await expect(level).toHaveText('小型')

    const objects = page.getByRole('button', { name: '威胁对象' })
    await objects.click()
    await page.getByRole('option', { name: '小型' }).click()
    await page.getByRole('option', { name: '特大型' }).click()
    await page.getByRole('button', { name: '确定' }).click()
    // 小型 was selected first, but the text does not follow the order of the taps. The stored codes
    // are in the same order as the text: A,D.
    await expect(objects).toHaveText('特大型,小型')
    await page.getByRole('radio', { name: '否' }).check()

    await page.getByRole('button', { name: '调查时间' }).click()
    // Only the year is changed, so the month and day of the result are those at which the picker
    // opened.
    await page.getByText('1999', { exact: true }).click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(page.getByRole('button', { name: '调查时间' })).toHaveText('1999-07-16')
    await page.getByRole('button', { name: '发生时间' }).click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(page.getByRole('button', { name: '发生时间' })).toHaveText(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
    // The picker of an empty date field starts at the current date.
    const year = await page.evaluate(() => String(new Date().getFullYear()))
    await expect(page.getByRole('button', { name: '发生时间' })).toContainText(year)
    expect(await record(page)).toMatchObject({ LEVEL: 'D', OBJECTS: 'A,D', HIDDEN: '0', DATE: '1999-07-16' })

    await page.getByRole('button', { name: '发生时间' }).click()
    await page.getByRole('button', { name: '清空' }).click()
    await expect(page.getByRole('button', { name: '发生时间' })).toHaveText('')
    expect(await record(page)).toMatchObject({ MOMENT: '' })
    await page.getByRole('button', { name: '调查时间' }).click()
    // This waits until the picker is open. Without it, the check for a missing clear button would
    // also pass before the picker appears.
    await expect(page.getByRole('button', { name: '确定' })).toBeVisible()
    await expect(page.getByRole('button', { name: '清空' })).toHaveCount(0)
  })

  test('a form creates the fields of a section only when the user opens this section for the first time', async ({
    page,
  }) => {
    await open(page, 'form')
    await expect(page.getByLabel('滑体特征 3.1(m)')).toHaveCount(0)
    const head = (name: string) => page.getByRole('button', { name })
    await head('第 2 部分').click()
    await head('第 3 部分').click()
    await expect(page.getByLabel('滑体特征 3.1(m)')).toBeVisible()
    // Opening part 3 closes part 2 above it, which changes the height of the page. The tapped
    // heading must still be on the screen.
    await expect(head('第 3 部分')).toBeInViewport()
    await expect(page.getByLabel('滑体特征 2.1(m)')).toBeHidden()
    // A closed section is hidden but keeps its fields in the document, in contrast to a section
    // that was never opened, whose count is 0 above.
    await expect(page.getByLabel('滑体特征 2.1(m)')).toHaveCount(1)
  })
})

test.describe('region picker', () => {
  test.beforeEach(({ app }) => app.signIn('field'))
  const events = (page: Page) => page.getByTestId('heard')
  const confirm = (page: Page) => page.getByRole('button', { name: '确定' })

  test('the region picker never combines a province with the towns of another province', async ({ page, server }) => {
    await open(page, 'pieces')
    await page.getByRole('button', { name: '培训地区' }).click()
    await expect(page.getByText('东华门街道')).toBeVisible()
    // The delay is set after the first towns have loaded, so it slows down just the requests that
    // follow the taps on the provinces.
    server.fail('lazy-tree', { delay: 400 })
    await page.getByText('河北省').click()
    await expect(confirm(page)).toBeDisabled()
    // The second province is tapped while the answer for the first may still be on its way. A late
    // answer for 河北省 must not put its regions into the columns of 天津市.
    await page.getByText('天津市').click()
    await expect(confirm(page)).toBeEnabled()
    await confirm(page).click()
    await expect(events(page)).toHaveText('region ["天津市","市辖区","和平区","劝业场街道"]')
    await expect(confirm(page)).toBeHidden()
  })

  test('if the regions of the region picker fail to load, the user can load them again', async ({ page, server }) => {
    server.fail('GetAllByParentCodesExtWithAuth', { status: 500, times: 2 })
    await open(page, 'pieces')
    await page.getByRole('button', { name: '灾害地区' }).click()
    const retry = page.getByText('加载失败，点击重试')
    await expect(retry).toBeVisible()
    // The picker loads the regions again when it opens, unless the first request is still running.
    await expect(async () => {
      // The retry text can disappear between the check and the click, so the click has a short
      // timeout and toPass repeats the whole block.
      if (await retry.isVisible()) await retry.click({ timeout: 1000 })
      await expect(confirm(page)).toBeEnabled({ timeout: 2000 })
    }).toPass()
    await confirm(page).click()
    // The text ends after the county and its quote, so the test leaves open which town follows.
    await expect(events(page)).toContainText('area ["四川省","成都市","都江堰市"')
  })
})

test('offline, the region picker shows the regions that are stored on the phone', async ({ page, app, server }) => {
  await app.signIn('field')
  server.fail('GetAllByParentCodesExtWithAuth', { silent: true })
  await open(page, 'pieces')
  // Local storage belongs to the origin of the page, so a page must be open before the value is
  // written. The reload then starts the app with it.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await page.getByRole('button', { name: '灾害地区' }).click()
  // The picker opens at the user's own region.
  await expect(page.getByText('都江堰市', { exact: true })).toBeVisible()
  // Each tap needs the next column to be filled from the stored regions, because the requests for
  // regions don't succeed here.
  await page.getByText('贵州省').click()
  await page.getByText('六盘水市').click()
  await page.getByText('六枝特区').click()
  await expect(page.getByRole('button', { name: '确定' })).toBeEnabled()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByTestId('heard')).toContainText('area ["贵州省","六盘水市","六枝特区"')
})

test('selecting another certificate object (发证对象) in the filter clears the options that depend on it', async ({
  page,
  app,
}) => {
  await app.signIn('trainee')
  await open(page, 'conditions')
  await page.getByRole('button', { name: '打开' }).click()
  // Names must match exactly, because some contain others: 低压电工作业 contains 电工作业, and 矿山单位主要负责人
  // contains 主要负责人.
  const tile = (name: string) => page.getByRole('button', { name, exact: true })
  // Confirms the filter, reads the result that the test page prints, and opens the filter again.
  // The steps after each call therefore continue in an open filter. Waiting for the button to
  // disappear keeps the last tap from coming too early.
  const chosen = async () => {
    await tile('确认').click()
    await expect(tile('确认')).toBeHidden()
    const result = JSON.parse((await page.getByTestId('chosen').textContent())!)
    await tile('打开').click()
    return result
  }
  // The filter shows six of the seven options, and a button for the rest.
  await expect(tile('旧类型7')).toBeHidden()
  await tile('更多').click()
  await expect(tile('旧类型7')).toBeVisible()

  await tile('特种作业人员').click()
  // The types belong to a category, so their section stays hidden until a category such as 电工作业 is
  // selected.
  await expect(page.getByText('操作/单位类型')).toBeHidden()
  await tile('电工作业').click()
  await tile('低压电工作业').click()
  expect((await chosen()).str_result).toMatchObject({ eligibleTypeId: 'wt-1-1', operTypeId: 'wt-1-1-1' })
  // The user deselects the certificate object (发证对象). All categories are allowed then, so the selected category and
  // its types stay selected.
  const response = page.waitForResponse(/worktype/)
  await tile('特种作业人员').click()
  await response
  expect((await chosen()).str_result).toMatchObject({ certObjectId: '', operTypeId: 'wt-1-1-1' })

  await tile('主要负责人').click()
  await expect(tile('矿山单位主要负责人')).toBeVisible()
  await expect(page.getByText('操作/单位类型')).toBeHidden()
  // The category wt-1-1 and its type belong to the other certificate object, so both become empty
  // when wt-2 is selected.
  expect((await chosen()).str_result).toMatchObject({ certObjectId: 'wt-2', eligibleTypeId: '', operTypeId: '' })

  await tile('主要负责人').click()
  // This filter keeps the order of the taps: 项3 and then 项1 give 3,1.
  await tile('项3').click()
  await tile('项1').click()
  await page.getByLabel('人数下限').fill('9')
  await page.getByLabel('人数上限').fill('3')
  await page.getByLabel('关键字').fill('电')
  // The limits were entered as 9 and 3. They are swapped once the user has moved on to another
  // field, so the lower limit shows 3.
  await expect(page.getByLabel('人数下限')).toHaveValue('3')
  const result = await chosen()
  // result holds lists, with the limits as numbers, while str_result holds the same values as text
  // joined by commas.
  expect(result.result).toMatchObject({ certObjectId: '', many: ['3', '1'], people: [3, 9], peopleMin: '3' })
  expect(result.str_result).toMatchObject({ many: '3,1', people: '3,9', word: '电' })
  expect(result.hasChoose).toBe(true)

  // The Enter key confirms the filter. Before that, the app corrects the typed number, as it does when the user leaves
  // the field.
  await page.getByLabel('人数上限').fill('2')
  await page.getByLabel('人数上限').press('Enter')
  await expect(tile('确认')).toBeHidden()
  // The lower limit is still 3 when the user types 2 as the upper one, so the limits must be
  // swapped before the filter is confirmed.
  await expect(page.getByTestId('chosen')).toContainText('"people": "2,3"')
  await tile('打开').click()

  await tile('重置').click()
  expect((await chosen()).hasChoose).toBe(false)
})

test('a submit button ignores further taps until the first submission has ended', async ({ page }) => {
  await open(page, 'pieces')
  const submit = page.getByRole('button', { name: '提交' })
  await submit.click()
  // click() would wait until the button is enabled. A dispatched event arrives at once, while the
  // first submission is still running.
  await submit.dispatchEvent('click')
  await expect(page.getByTestId('runs')).toHaveText('1')
  // This click waits until the button can be used again, so it starts a second submission and the
  // count goes from 1 to 2.
  await submit.click()
  await expect(page.getByTestId('runs')).toHaveText('2')
})

test('the user can clear a text field, display their password and select a suggestion', async ({ page }) => {
  await open(page, 'pieces')
  const name = page.getByPlaceholder('请输入关键字')
  await expect(page.getByRole('button', { name: '清空' })).toBeHidden()
  await name.fill('张')
  await page.getByRole('button', { name: '清空' }).click()
  await expect(name).toHaveValue('')

  const password = page.getByPlaceholder('请输入密码')
  await expect(password).toHaveAttribute('type', 'password')
  await page.getByRole('button', { name: '显示密码' }).click()
  await expect(password).toHaveAttribute('type', 'text')

  const rock = page.getByPlaceholder('建议输入')
  await rock.fill('岩')
  await expect(page.getByRole('option')).toHaveCount(3)
  await rock.fill('花')
  await page.getByRole('option', { name: '花岗岩' }).click()
  await expect(rock).toHaveValue('花岗岩')
  // Each change of the text asks for suggestions once. Selecting one reports the selected entry
  // and doesn't ask again, although the text of the field changes.
  await expect(page.getByTestId('heard')).toHaveText('suggest ["岩"] suggest ["花"] suggest "花岗岩|3|t"')
})
