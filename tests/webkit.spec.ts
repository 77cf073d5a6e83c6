/* Tests of the components that the local web pages of the app can use. The app shows these pages in a frame. */
import type { Frame, Page } from '@playwright/test'
import type { FrameWithBridge, SqlResult } from '../src/platform/types'
import { expect, hearsSameTick, test } from './fixture'

/** Opens a section of the test page in a web view of the app. */
async function open(page: Page, section: string, extras: object = {}): Promise<Frame> {
  await page.goto('/tests/harness/webkit.html')
  // The page defines `show` in its own script. Calling it before that script has run would throw,
  // so the function waits for the property first.
  await page.waitForFunction(() => 'show' in window)
  // The callback runs in the browser, where the variables of this function don't exist. They
  // therefore travel as one serialised argument, and `as const` keeps it a tuple so that both
  // elements have their own type.
  await page.evaluate(
    ([section, extras]) => (window as unknown as { show(s: string, e: object): void }).show(section, extras),
    [section, extras] as const,
  )
  // The tests use the returned frame for the content of the web page, and `page` for what the app
  // shows around it, such as messages and confirmation dialogs.
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  // A child of `#app` means that the section has been rendered. Without this wait, a test that
  // reads from the frame at once could run too early.
  await frame.waitForSelector('#app > *')
  return frame
}
/** Returns the events that the components have emitted since the last call of this function. */
const takeEvents = (frame: Frame) =>
  frame.evaluate(() => (window as unknown as { heard: unknown[][] }).heard.splice(0)) as Promise<unknown[][]>
/**
 * Without `exact`, Playwright matches part of a name and ignores case, so a short name such as
 * `line` could hit several buttons and the click would fail.
 */
const press = (frame: Frame, name: string) => frame.getByRole('button', { name, exact: true }).click()

test('a web page in a frame can use the lists, date pickers and panels of the map pages', async ({ page }) => {
  const frame = await open(page, 'sheets')
  await expect(frame.getByText('地图')).toBeVisible()
  expect(await frame.evaluate(() => localStorage.getItem('statusBar'))).toBe('0')
  await frame.getByText('日期').click()
  await press(frame, '2021-03-09')
  await press(frame, '确认')
  await press(frame, '打开')
  await press(frame, '取消')
  // This assertion retries until the panel is gone, whereas `takeEvents` reads the log a single
  // time. The wait therefore has to come first.
  await expect(frame.getByText('内容')).toBeHidden()
  // The list fixes the number and order of the events as well. The events of the list come first,
  // although the test doesn't click the entry 甲 itself.
  expect(await takeEvents(frame)).toEqual([
    ['list input', true],
    ['list', '甲'],
    ['list', '甲'],
    ['date', '2021-03-09'],
    ['foot', false],
  ])
})

test('charts, progress bars and buttons for loading more rows show the state that the page has set', async ({
  page,
}) => {
  const frame = await open(page, 'display')
  await expect(frame.locator('canvas:visible')).toHaveCount(1)
  await press(frame, 'line')
  await expect(frame.locator('canvas:visible')).toHaveCount(1)
  await press(frame, 'pie')
  // This locator has no `:visible`, so it counts hidden canvases too. Three exist although the
  // checks above find one visible, so the canvas of a chart that is out of view stays in the
  // document.
  await expect(frame.locator('canvas')).toHaveCount(3)

  await press(frame, '进度')
  await expect(frame.getByText('40%')).toBeVisible()
  await press(frame, '超出')
  await expect(frame.getByText('100%')).toBeVisible()

  await press(frame, '加载更多')
  await expect(frame.getByText('加载中', { exact: true }).first()).toBeVisible()
  await press(frame, '到货')
  // The first delivery of rows leaves the button usable. After the second one it disappears, which
  // matches the two `load-next` events at the end.
  await press(frame, '加载更多')
  await press(frame, '到货')
  await expect(frame.getByRole('button', { name: '加载更多' })).toHaveCount(0)
  await press(frame, '过头')
  // The message has to appear and then vanish without a further click. The order of the two checks
  // matters, because a check for a hidden message also passes before the message exists.
  await expect(frame.getByText('已经到底啦~')).toBeVisible()
  await expect(frame.getByText('已经到底啦~')).toBeHidden()
  expect(await takeEvents(frame)).toEqual([['load-next'], ['load-next']])
})

test('input fields remove characters that are not allowed, and then report the text to the page', async ({ page }) => {
  const frame = await open(page, 'fields')
  const name = frame.getByPlaceholder('请输入姓名')
  await name.fill('李四')
  // One change of the text produces two events: one with the new value, and `on-input` with the
  // value and the name of the field. Reading them also empties the log, so the next check sees
  // just the effect of clearing.
  expect(await takeEvents(frame)).toEqual([
    ['name', '李四'],
    ['on-input', '李四', 'name'],
  ])
  await frame.getByRole('button', { name: '清空' }).first().click()
  await expect(name).toBeFocused()
  expect(await takeEvents(frame)).toEqual([
    ['name', ''],
    ['on-input', '', 'name'],
  ])

  const depth = frame.getByLabel('深度')
  await depth.click()
  await depth.press('Backspace')
  // `pressSequentially` sends one key at a time, so the field has to correct every intermediate
  // text. The result `0.56` shows the rules: the minus sign is dropped, a leading point gets a
  // zero, and the digits 7 and 8 after the second decimal place are ignored.
  await depth.pressSequentially('-.5678')
  await expect(depth).toHaveValue('0.56')
  await depth.fill('12.')
  // A trailing point has to be possible while the user is still typing a decimal. Leaving the
  // field turns `12.` into `12`, and the last reported value is the corrected one.
  await depth.blur()
  await expect(depth).toHaveValue('12')
  expect((await takeEvents(frame)).at(-1)).toEqual(['depth', '12'])
  // Several fields have a button named 清空. The filter picks the one whose label contains the depth
  // field.
  await frame.locator('label', { has: depth }).getByRole('button', { name: '清空' }).click()
  await expect(depth).toBeFocused()

  const textField = frame.getByPlaceholder('请输入文本').first()
  // Six characters go into a field that accepts five, so the counter shows 5/5 and the sixth
  // character is cut off.
  await textField.fill('一二三四五六')
  await expect(frame.getByText('5/5')).toBeVisible()
  await press(frame, '给值')
  await expect(textField).toHaveValue('一二三四五')
  await expect(name).toHaveValue('王五')
  await expect(frame.locator('.datetimepicker input')).toHaveValue('2020-01-09')
  // Looking at all `words` events, and not just the last, makes sure that the text with six
  // characters isn't reported even for a moment.
  expect(
    (await takeEvents(frame)).filter(([source]) => source === 'words').every(([, text]) => text === '一二三四五'),
  ).toBe(true)

  await frame.getByRole('switch', { name: '报警' }).click()
  // Playwright normally waits until an element is enabled before it clicks. `force` skips that
  // wait, so the click reaches the switch 停用 and the test can show that it causes no event.
  await frame.getByRole('switch', { name: '停用' }).click({ force: true })
  expect(await takeEvents(frame)).toEqual([['switch', false]])

  await press(frame, '选择日期')
  // The field holds 2020-01-09 at this point, so the calendar shows January 2020 and day 15
  // becomes 2020-01-15. The exact match keeps other texts that contain 15 out.
  await frame.getByText('15', { exact: true }).click()
  await expect(frame.locator('.datetimepicker input')).toHaveValue('2020-01-15')
  expect(await takeEvents(frame)).toEqual([
    ['day', '2020-01-15'],
    ['on-change', '2020-01-15'],
  ])
})

test('select fields, slide shows and tabs tell the page which item is selected or shown', async ({ page }) => {
  const frame = await open(page, 'choice')
  const part = (name: string) => frame.getByTestId(name)
  await press(frame, '选项到了')
  await expect(part('single')).toContainText('Apple')
  // Two select fields are opened one after the other. A single filter box afterwards means that
  // opening the second list has closed the first.
  await part('second').getByRole('combobox').click()
  await part('single').getByRole('combobox').click()
  await expect(frame.getByPlaceholder('过滤...')).toHaveCount(1)
  // The filter ignores case: `a` finds both Apple and banana, but not Cherry. Comparing with an
  // array also checks the number and order of the options.
  await frame.getByPlaceholder('过滤...').fill('a')
  await expect(frame.getByRole('option')).toHaveText(['Apple', 'banana'])
  // A lone `(` is not a valid regular expression, and building one from it would throw. The list
  // has to stay usable with such input, and the next step selects an option from it.
  await frame.getByPlaceholder('过滤...').fill('(')
  await expect(frame.getByRole('option')).toHaveCount(2)
  await frame.getByRole('option', { name: 'banana' }).click()
  await expect(frame.getByRole('option')).toHaveCount(0)

  await press(frame, '给选择')
  await expect(part('many')).toContainText('banana')
  await expect(part('items')).toContainText('崩塌')
  await press(frame, '空码')
  await expect(part('items')).toContainText('崩塌')
  // A click goes to the centre of an element by default. The position moves it to a point near the
  // top edge, 200 pixels from the left.
  await part('many')
    .getByRole('combobox')
    .click({ position: { x: 200, y: 5 } })
  // The list of selected items starts with banana. Selecting Cherry gives banana and Cherry, and
  // selecting banana a second time removes it, so Cherry remains.
  await frame.getByRole('option', { name: 'Cherry' }).click()
  await frame.getByRole('option', { name: 'banana' }).click()
  // The component changes the list of selected items that the page has passed to it.
  await expect(part('picked')).toHaveText('Cherry')
  await part('many')
    .getByRole('combobox')
    .click({ position: { x: 200, y: 5 } })
  await press(frame, '去掉崩塌')
  // The slide show moves on by itself, so its events can land anywhere between the others and
  // would make an exact comparison depend on timing.
  const events = (await takeEvents(frame)).filter(([source]) => !String(source).startsWith('slide'))
  expect(events).toEqual([
    ['single', { name: 'banana' }],
    ['many', [{ name: 'banana' }, { name: 'Cherry' }]],
    ['many', [{ name: 'Cherry' }]],
    ['items', [], 'TYPE'],
  ])

  // The name of this button includes the selected item and changes with it. The pattern finds the
  // button both before and after the selection.
  await frame.getByRole('button', { name: /类型/ }).click()
  await frame.getByRole('option', { name: '滑坡' }).click()
  await expect(frame.getByRole('button', { name: /类型/ })).toContainText('滑坡')
  await frame.getByRole('tab', { name: '三' }).click()
  // The tab that is expected to be selected is 二, not the clicked 三. The click is reported to the
  // page as an event, which the last assertion of this test checks.
  await expect(frame.getByRole('tab', { name: '二' })).toHaveAttribute('aria-selected', 'true')
  const laterEvents: unknown[][] = []
  await expect
    .poll(async () => {
      // `takeEvents` empties the log, so each round of the poll has to keep what it has read.
      // Otherwise the events of earlier rounds would be lost.
      laterEvents.push(...(await takeEvents(frame)))
      return laterEvents.filter(([source]) => source === 'slide').length
    })
    .toBeGreaterThan(3)
  const slides = laterEvents.filter(([source]) => source === 'slide').map(([, index]) => index as number)
  // Because of `slice(1)`, `slides[i]` is the predecessor of `index`. The sequence 1, 2, 0, 1
  // passes, since (2 + 1) % 3 is 0. The first index is left open because earlier slide events have
  // already been taken from the log. At least four events cover a full round with the step from
  // the last slide to the first.
  expect(slides.slice(1).every((index, i) => index === (slides[i]! + 1) % 3)).toBe(true)
  expect(laterEvents).toEqual(
    expect.arrayContaining([
      ['run input', { text: '滑坡' }],
      ['run', { text: '滑坡' }],
      ['tab', 2],
    ]),
  )
})

test('a select field shows the name of the selected item as soon as its options are loaded', async ({ page }) => {
  const frame = await open(page, 'choice')
  // The order is the reverse of the test above: the page sets the selection while the options are
  // still absent, and the name has to appear once they arrive.
  await press(frame, '给选择')
  await press(frame, '选项到了')
  await expect(frame.getByTestId('items')).toContainText('崩塌')
})

test.describe('regions', () => {
  test.beforeEach(({ app }) => app.signIn('field'))
  // The page has several region pickers with buttons of the same name, so a search in the whole
  // frame would be ambiguous. The test id limits it to one picker.
  const tile = (frame: Frame, part: string, name: string) =>
    frame.getByTestId(part).getByRole('button', { name, exact: true })

  test('the user can select one or several regions with buttons for cities, counties and towns', async ({
    page,
    server,
  }) => {
    const frame = await open(page, 'regions')
    await expect(tile(frame, 'one', '成都市')).toBeVisible()
    await expect(tile(frame, 'one', '内江市')).toHaveCount(0)
    // Cities and counties have their own buttons for showing more entries. `first()` refers to the
    // one for cities, and `last()` further down to the one for counties.
    await tile(frame, 'one', '展开').first().click()
    await tile(frame, 'one', '内江市').click()
    await tile(frame, 'one', '收缩').first().click()
    await tile(frame, 'one', '自贡市').click()
    await tile(frame, 'one', '自流井区').click()
    await tile(frame, 'one', '成都市').click()
    await tile(frame, 'one', '展开').last().click()
    await tile(frame, 'one', '都江堰市').click()
    await frame.getByTestId('one').getByText('请选择乡镇').click()
    await tile(frame, 'one', '幸福街道').click()
    await tile(frame, 'one', '都江堰市').click()
    const [city, county] = [
      { name: '成都市', code: '510100' },
      { name: '都江堰市', code: '510181' },
    ]
    // The last four events follow one path down and back: city, county, town, and then the second
    // click on the county, which removes the county together with its town. The earlier clicks on
    // other cities are left out by `slice(-4)`.
    expect((await takeEvents(frame)).slice(-4)).toEqual([
      ['one', { city }],
      ['one', { city, county }],
      ['one', { city, county, town: { name: '幸福街道', code: '510181002' } }],
      ['one', { city }],
    ])

    await tile(frame, 'many', '成都市').click()
    await tile(frame, 'many', '自贡市').click()
    await tile(frame, 'many', '展开').last().click()
    await tile(frame, 'many', '都江堰市').click()
    await frame.getByTestId('many').getByText('请选择乡镇').click()
    await tile(frame, 'many', '幸福街道').click()
    // The selected towns stay selected when the user adds another county, even while the towns of the new county are
    // loading.
    server.fail('510302.json', { delay: 500, times: 1 })
    await tile(frame, 'many', '自流井区').click()
    await tile(frame, 'many', '成都市').click()
    // While a town is selected, the list contains towns and leaves out the county 自流井区, which has
    // none selected. Deselecting 成都市 also drops its county and town. The county 自流井区 then stands
    // for itself in the list.
    const events = (await takeEvents(frame)).slice(-3)
    expect(events).toEqual([
      ['many', [{ name: '幸福街道', code: '510181002' }]],
      ['many', [{ name: '幸福街道', code: '510181002' }]],
      ['many', [{ name: '自流井区', code: '510302' }]],
    ])
  })

  test("if the page clears the value of the region picker, the picker still returns the user's last choice", async ({
    page,
  }) => {
    const frame = await open(page, 'regions')
    await press(frame, '滚轮')
    const wheel = (i: number) => frame.locator('.van-picker-column').nth(i)
    await wheel(0).getByText('四川省').click()
    await wheel(1).getByText('自贡市').click()
    await wheel(0).getByText('贵州省').click()
    await press(frame, '完成')
    // The wheel for cities stays at its second row, which now shows a city of the other province.
    const chosen = { province: { code: '520000', name: '贵州省' }, city: { code: '520200', name: '六盘水市' } }
    expect(await takeEvents(frame)).toEqual([['wheels', chosen]])
    // The page clears the value of the picker. The picker still returns the same choice.
    await press(frame, '重置')
    await press(frame, '滚轮')
    await press(frame, '完成')
    expect(await takeEvents(frame)).toEqual([['wheels', chosen]])
    // The province Beijing has a single city, so the wheel for cities moves to its first row. The wheel stays there
    // when the user selects another province.
    await press(frame, '滚轮')
    // `dispatchEvent` fires the click directly on the element, without scrolling or checking
    // whether something covers it. A row that is turned out of the visible part of the wheel can
    // be selected this way.
    await wheel(0).getByText('北京市').dispatchEvent('click')
    await expect(wheel(1)).toContainText('市辖区')
    await wheel(0).getByText('贵州省').dispatchEvent('click')
    await press(frame, '完成')
    expect((await takeEvents(frame))[0]![1]).toMatchObject({ city: { name: '贵阳市' } })
    await press(frame, '滚轮')
    // Going back has to close the open picker and leave the web page in place, since the next
    // steps go on working in the same frame.
    await page.goBack()
    await expect(frame.getByRole('button', { name: '完成' })).toBeHidden()

    await frame.getByTestId('given').getByText('行政区划').click()
    await tile(frame, 'given', '城市0').click()
    await tile(frame, 'given', '城市3').click()
    // The cities are not in the order of the clicks: 城市0 was clicked first but comes second. In
    // the result, the codes ascend from 510600 to 510900. The entries of this picker use
    // `DistrictCode` and `DistrictName` instead of `code` and `name`.
    expect((await takeEvents(frame)).at(-1)).toEqual([
      'given',
      {
        isMultiple: true,
        city: [
          { DistrictCode: '510600', DistrictName: '城市3' },
          { DistrictCode: '510900', DistrictName: '城市0' },
        ],
      },
    ])
  })

  const choose = async (frame: Frame, label: string, name: string) => {
    // The button of a region level is named after the level alone while nothing is selected, and
    // afterwards also contains the region, as in 县 都江堰市. The exact match therefore finds a level
    // that is still empty.
    await frame.getByRole('button', { name: label, exact: true }).click()
    await frame.getByRole('option', { name, exact: true }).click()
  }

  test("a county user can't change the county of a new hazard point, and the code of the point is filled in", async ({
    page,
    server,
  }) => {
    const frame = await open(page, 'selects', { code: '510181' })
    await press(frame, '编号二')
    const dialog = frame.getByRole('dialog', { name: '生成编号' })
    await expect(dialog.getByRole('button', { name: '县 都江堰市' })).toBeDisabled()
    // The number is filled in after the dialog has opened. Confirming before it is there would
    // test something else, so this check waits for it.
    await expect(dialog.getByLabel('灾害点编号')).not.toHaveValue('')
    await dialog.getByRole('button', { name: '确定' }).click()
    const events = await takeEvents(frame)
    const path = [
      { code: '510000', name: '四川省' },
      { code: '510100', name: '成都市' },
      { code: '510181', name: '都江堰市' },
    ]
    expect(events.filter(([source]) => source === 'two selected').map(([, choice]) => choice)).toEqual(path)
    // The picker `own` on the same page reports the same three regions without a click, together
    // with their level: 0 for the province, 1 for the city and 2 for the county.
    expect(events.filter(([source]) => source === 'own selected')).toEqual(
      path.map((c, level) => ['own selected', c, level]),
    )
    // The code starts with that of the county, 510181, followed by 01 and four digits that the
    // test leaves open, which makes twelve digits in total.
    expect(events.at(-1)).toEqual([
      'two',
      expect.stringMatching(/^51018101\d{4}$/),
      expect.objectContaining({ type: '滑坡' }),
    ])
    expect(server.calls('GetAllByParentCodesExtWithAuth')[0]!.body).toEqual([0])
    await expect(frame.getByRole('button', { name: '清除' })).toBeDisabled()

    await press(frame, '区划')
    const area = frame.getByRole('dialog', { name: '行政区划' })
    await expect(area.getByRole('button', { name: '县： 都江堰市' })).toBeVisible()
    await area.getByRole('button', { name: '确定' }).click()
    // Confirming without selecting anything returns the county that was already filled in.
    expect(await takeEvents(frame)).toEqual([['area', { code: '510181', name: '都江堰市' }]])
  })

  test('the code of a hazard point consists of the code of its town, two numbers that the user types, and the code of its kind', async ({
    page,
  }) => {
    const frame = await open(page, 'selects', { code: '510000' })
    await press(frame, '编号一')
    const dialog = frame.getByRole('dialog', { name: '生成编号' })
    // Nothing has been selected yet, so the dialog stops at the province and shows a message.
    // Further down it stops again, this time at the second number, which is still empty.
    await dialog.getByRole('button', { name: '确定' }).click()
    await expect(page.getByText('请选择省!')).toBeVisible()
    await choose(frame, '省', '四川省')
    await choose(frame, '市', '成都市')
    await choose(frame, '县', '都江堰市')
    await choose(frame, '乡镇', '幸福街道')
    await dialog.getByLabel('灾害点编号').fill('7')
    await dialog.getByRole('button', { name: '确定' }).click()
    await expect(page.getByText('请填写灾害体编号!')).toBeVisible()
    // The typed 7 has been padded to three digits. The second number gets two digits in the
    // finished code.
    await expect(dialog.getByLabel('灾害点编号')).toHaveValue('007')
    await dialog.getByLabel('灾害体编号').fill('3')
    // The selections above have written events of their own. Discarding them here lets the next
    // check expect the result of the dialog alone.
    await takeEvents(frame)
    await dialog.getByRole('button', { name: '确定' }).click()
    // The code is made of the town 510181002, the first number 007, the second number 03 and
    // finally 05, which gives 5101810020070305.
    expect(await takeEvents(frame)).toEqual([
      ['one', '5101810020070305', expect.objectContaining({ town: '幸福街道' })],
    ])
    // Opening the dialog again starts from scratch: the number is empty, and the exact name 省
    // shows that no province is selected.
    await press(frame, '编号一')
    await expect(dialog.getByLabel('灾害点编号')).toHaveValue('')
    await expect(dialog.getByRole('button', { name: '省', exact: true })).toBeVisible()
  })

  test('selecting another province clears the selected city', async ({ page }) => {
    const frame = await open(page, 'selects', { code: '000000' })
    const own = frame.getByTestId('own')
    await own.getByRole('button', { name: /^省/ }).click()
    await frame.getByRole('option', { name: '四川省' }).click()
    await own.getByRole('button', { name: /^市/ }).click()
    await frame.getByRole('option', { name: '成都市' }).click()
    await own.getByRole('button', { name: /^省/ }).click()
    await frame.getByRole('option', { name: '贵州省' }).click()
    await press(frame, '清除')
    const cleared = (level: number) => ['own selected', { code: '', name: '' }, level]
    // The change from 四川省 to 贵州省 is followed by an empty city at level 1. By the time 清除 is
    // pressed, the province is the one level with a value, so level 0 is cleared last and the city
    // is not reported twice.
    expect((await takeEvents(frame)).filter(([source]) => source === 'own selected')).toEqual([
      ['own selected', { code: '510000', name: '四川省' }, 0],
      ['own selected', { code: '510100', name: '成都市' }, 1],
      ['own selected', { code: '520000', name: '贵州省' }, 0],
      cleared(1),
      cleared(0),
    ])
  })
})

test('the user can search for a project, and the page receives the selected project', async ({ page, app, server }) => {
  await app.signIn('field')
  const frame = await open(page, 'forms')
  await press(frame, '项目')
  await press(frame, '确定')
  await expect(page.getByText('请选中项目!')).toBeVisible()
  const { name } = server.store.rows('PROJECT')[0]!
  // These characters have a meaning in JSON or in a URL: the quotation mark would end the string,
  // `&` the parameter and `#` the whole query. The request below has to contain them unchanged.
  await frame.getByPlaceholder('请输入要查询关键字').fill('"&#')
  await press(frame, '查询')
  await expect(frame.getByRole('cell')).toHaveCount(0)
  expect(JSON.parse(server.calls('JYGC_PROJECTBASEINFOApi').at(-1)!.query.queryJson!)).toEqual({ txt_Keyword: '"&#' })
  await frame.getByPlaceholder('请输入要查询关键字').fill(name)
  await press(frame, '查询')
  await frame.getByRole('cell', { name }).click()
  await press(frame, '确定')
  expect(await takeEvents(frame)).toEqual([['project', expect.objectContaining({ PROJECTNAME: name })]])
})

test('the write-off of a hazard point is saved with the reasons that the user has selected', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const [point] = server.store.rows('HAZARDBASICINFO')
  // The point gets a record in `BQBR`, while `ZLGC` is emptied in place. The form offers a reason
  // according to such records, so 完成搬迁避让 can be ticked and 完成治理工程 is disabled.
  server.store.rows('BQBR').push({ GUID: 'b1', UNIFIEDCODE: point!.UNIFIEDCODE })
  server.store.rows('ZLGC').splice(0)
  const frame = await open(page, 'forms', { point: point!.UNIFIEDCODE })
  await press(frame, '销号表')
  await expect(frame.getByLabel('灾害点名称：')).toHaveValue(String(point!.DISASTERNAME))
  await expect(frame.getByRole('checkbox', { name: '完成治理工程' })).toHaveClass(/disabled/)
  await expect(frame.getByLabel('主要防治措施：')).toHaveAttribute('readonly', '')

  await frame.getByRole('checkbox', { name: '完成搬迁避让' }).click()
  await frame.getByLabel('搬迁户数/人数：').fill('12户')
  await frame.getByRole('checkbox', { name: '确认责任主体' }).click()
  await frame.getByLabel('责任主体明确情况：').fill('村委会')
  await hearsSameTick(page)
  // The second click removes the tick, and the text that belongs to this reason has to disappear
  // with it. The saved record below therefore has `ZRZTQK` empty and `ISZRZT` as 0.
  await frame.getByRole('checkbox', { name: '确认责任主体' }).click()
  await expect(frame.getByLabel('责任主体明确情况：')).toHaveValue('')
  // The delay keeps the first request open while the second click of the double click arrives. The
  // comparison with an array of one element then proves that the form was sent once.
  server.fail('SaveForm', { delay: 300, times: 1 })
  await frame.getByRole('button', { name: '销号', exact: true }).dblclick()
  await expect.poll(async () => (await takeEvents(frame))[0]?.[0]).toBe('saved')
  const saves = server.calls('TBL_XIAOHAOApi/SaveForm')
  expect(saves.map(({ body }) => body)).toEqual([
    expect.objectContaining({
      UNIFIEDCODE: point!.UNIFIEDCODE,
      ISZLGC: '0',
      ISBQBR: '1',
      ISZRZT: '0',
      BQBQQK: '12户',
      ZRZTQK: '',
      XZQHCODE: String(point!.UNIFIEDCODE).slice(0, 6),
      FILLTABLEDATE: expect.stringMatching(/^\d{4}-\d\d-\d\d$/),
    }),
  ])

  // The user opens the form again, but the server has deleted the hazard point. The text field still shows its saved
  // value and can be edited.
  server.store.rows('HAZARDBASICINFO').splice(0)
  await press(frame, '销号表')
  await expect(frame.getByRole('checkbox', { name: '完成搬迁避让' })).not.toBeChecked()
  await expect(frame.getByLabel('搬迁户数/人数：')).toHaveValue('12户')
  await expect(frame.getByLabel('搬迁户数/人数：')).toBeEditable()
})

test.describe('attachments', () => {
  test.beforeEach(({ app }) => app.signIn('field'))
  // The file exists in memory, so the tests need no file on disk. Its name appears in the names of
  // the buttons for viewing and deleting it.
  const picture = {
    name: '裂缝.png',
    mimeType: 'image/png',
    buffer: Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
      'base64',
    ),
  }
  async function chooseFiles(page: Page, tap: Promise<unknown>, files = [picture]) {
    // The caller has already started the click when it passes `tap`. Nothing may be awaited before
    // this line: up to the first `await` the function runs without a pause, so the listener is in
    // place before the browser can answer.
    const chooser = page.waitForEvent('filechooser')
    await tap
    await (await chooser).setFiles(files)
  }
  const links = (server: { store: { rows(table: string): { owner?: string }[] } }, owner: string) =>
    server.store.rows('mediaBinding').filter((link) => link.owner === owner)

  test('the user can add, view and delete the files of a record, and each change is saved immediately', async ({
    page,
    server,
  }) => {
    const frame = await open(page, 'media')
    const part = frame.getByTestId('client')
    await expect(part.locator('header')).toHaveText(['多媒体', '照片', '平面图', '剖面图'])
    await part.getByRole('button', { name: '添加照片' }).click()
    await expect(frame.locator('.sources button')).toHaveText(['相册', '拍照'])
    // The failure applies to a single request, so the same step can be repeated successfully. The
    // test presses 相册 again without opening the choice of sources first, because it stays open
    // after a failed upload.
    server.fail('UpdateMediaInfo', { status: 500, times: 1 })
    await chooseFiles(page, press(frame, '相册'))
    await expect(page.getByText('上传失败！')).toBeVisible()
    await chooseFiles(page, press(frame, '相册'))
    await expect(part.getByText('裂缝.png')).toBeVisible()
    expect(links(server, 'record-1')).toHaveLength(1)

    await part.getByRole('button', { name: '查看裂缝.png' }).click()
    // The picture opens in a second web view on top of the first. The index counts from zero, so
    // `nth=1` is the upper one, and going back removes it.
    const viewer = page.frameLocator('.webview iframe >> nth=1')
    await expect(viewer.getByRole('img', { name: '裂缝.png' })).toBeVisible()
    await page.goBack()
    await expect(page.locator('.webview')).toHaveCount(1)

    const remove = async () => {
      await part.getByRole('button', { name: '删除裂缝.png' }).click()
      await page.getByRole('button', { name: '确定' }).click()
    }
    server.fail('RemoveFileInfo', { status: 500, times: 1 })
    await remove()
    await expect(page.getByText('删除失败！')).toBeVisible()
    await remove()
    await expect(part.getByText('裂缝.png')).toHaveCount(0)
    expect(links(server, 'record-1')).toHaveLength(0)
  })

  test('if the user adds or deletes files, the server gets these changes only when the page saves the record', async ({
    page,
    server,
  }) => {
    const frame = await open(page, 'media')
    const part = frame.getByTestId('mobile')
    const add = async () => {
      await part.getByRole('button', { name: '添加多媒体' }).click()
      await chooseFiles(page, press(frame, '相册'))
    }
    // A locator is evaluated anew at every use, so this one follows the list as files are added
    // and removed. Adding the same file twice gives two entries.
    const cross = part.getByRole('button', { name: '删除裂缝.png' })
    await add()
    await expect(cross).toHaveCount(1)
    await add()
    await expect(cross).toHaveCount(2)
    await cross.first().click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(cross).toHaveCount(1)
    expect(links(server, 'record-2')).toHaveLength(0)

    server.fail('UpdateMediaInfo', { status: 500, times: 1 })
    await press(frame, '保存附件')
    await expect(page.getByText('多媒体保存失败')).toBeVisible()
    // The wait has to start before the button is pressed. The response could otherwise arrive
    // before anyone listens for it, and the later `await` would run into its timeout.
    const listed = page.waitForResponse(/FindMedInfoList/)
    await press(frame, '保存附件')
    await expect(page.getByText('多媒体保存成功')).toBeVisible()
    expect(links(server, 'record-2')).toHaveLength(1)
    // After the save, the list from the server replaces the list of files that the user has added.
    await listed
    await expect(cross).toHaveCount(1)
    await cross.click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(cross).toHaveCount(0)
    await press(frame, '保存附件')
    // No message is awaited after this save, so the check polls until the server has removed the
    // link.
    await expect.poll(() => links(server, 'record-2')).toHaveLength(0)
    const last = server.calls('UpdateMediaInfo').at(-1)!.body
    // The request names one deleted file, followed by a comma, and no added ones. The file from
    // the earlier save must not be sent a second time.
    expect(last).toMatchObject({ addData: '', deleteData: expect.stringMatching(/^[^,]+,$/) })
  })

  test('offline, the user can delete a file on the phone, and a message says if its type is not supported', async ({
    page,
  }) => {
    const frame = await open(page, 'media')
    // The SQL runs in the database of the app, which the frame reaches through the `bridge`
    // property on its own `iframe` element. The test can thus prepare and inspect the data on the
    // phone directly.
    const run = (sql: string) =>
      frame.evaluate(
        (sql) => (window.frameElement as FrameWithBridge).bridge!.db.run({ sql }),
        sql,
      ) as Promise<SqlResult>
    await run(
      'create table if not exists mediaTable (id INTEGER PRIMARY KEY, unifiedcode, typeCode, fileName, ext, path)',
    )
    const photos = '0105EAEE-30FE-47F4-92A9-B7F8EAC95C59'
    await run(`insert into mediaTable values (1, 'record-3', '${photos}', '坡脚.docx', 'docx', '_doc/waiting/1.docx')`)
    await press(frame, '离线')
    const part = frame.getByTestId('client')
    await part.getByText('照片').click()
    await part.getByRole('button', { name: '查看坡脚.docx' }).click()
    await expect(page.getByText('暂不支持打开该类型文件！')).toBeVisible()
    await part.getByRole('button', { name: '删除坡脚.docx' }).click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(part.getByText('坡脚.docx')).toHaveCount(0)
    // Deleting the file in the list has to remove its row from the local table as well, not merely
    // hide the entry.
    expect(await run('select * from mediaTable')).toMatchObject({ rows: [] })
  })

  test('if the page uploads an image itself, the image shows the progress, and the user can retry a failed upload', async ({
    page,
  }) => {
    const frame = await open(page, 'media')
    const part = frame.getByTestId('tiles')
    await part.getByRole('button', { name: '添加图片' }).click()
    // The choice of sources belongs to the app here, so the button is searched on `page`. The
    // other components show it inside the frame.
    await chooseFiles(page, page.getByRole('button', { name: '相册' }).click())
    await expect(part).toContainText('0/1')
    await press(frame, '进展')
    await expect(part).toContainText('41%')
    await press(frame, '没成')
    // After the failure, the image itself becomes the button for a retry. Confirming starts the
    // progress again at 0%, while the earlier value was 41%.
    await part.getByRole('button', { name: '上传失败' }).click()
    await page.getByRole('button', { name: '确定' }).click()
    await expect(part).toContainText('0%')
    await press(frame, '完成')
    await expect(part).toContainText('1/1')
    // The first event comes from choosing the file and the second from the retry. They have to be
    // equal, so the page can handle a retry like a new upload.
    const [first, second] = await takeEvents(frame)
    expect(second).toEqual(first)
  })
})
