/* Tests of dialogs, action sheets and toasts, and of the keys and taps that answer them. */
import type { Messages, Page as OwnPage, Route } from '../src/platform/types'
import { expect, fingerOn, hears, slowDown, test, type GroundPages } from './fixture'

/**
 * These names have no value in the test process. They exist in the browser, so the tests read them
 * inside callbacks given to page.evaluate.
 */
declare const t: { log: string[]; pages: GroundPages; messages: Messages }
declare const page_b: { page: OwnPage }

// Naming the app fixture makes Playwright set it up before this hook runs, although its value
// isn't used here.
test.beforeEach(async ({ page, app: _ }) => {
  await page.goto('/tests/harness/pages.html')
  await page.getByLabel('a 输入').waitFor()
  // Lines logged while the page was loading would break the tests that compare the whole log, so
  // the log is emptied in place first.
  await page.evaluate(() => t.log.splice(0))
})

test('dialogs are shown one at a time, and are closed together with the page that opened them', async ({ page }) => {
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await page.evaluate(() => {
    // The promise isn't returned. Otherwise page.evaluate would wait for an answer that the test
    // gives later.
    const ask = (by: Messages, text: string) =>
      void by.dialog({ title: '提示', text }).then((answer) => t.log.push(`${text} ${answer}`))
    ask(t.messages, '一')
    ask(t.messages, '二')
    // This dialog belongs to page b and the other two to t.messages, so closing page b must end
    // this one alone.
    ask(page_b.page, '三')
  })
  await expect(page.getByRole('alertdialog')).toHaveText(/一/)
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByRole('alertdialog')).toHaveText(/二/)
  // Page b closes while 二 is open and 三 still waits behind it. 三 ends as "dismissed" without being
  // shown, and 二 stays open for the next click.
  await page.evaluate(() => t.pages.back())
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
  const answers = await page.evaluate(() => t.log.filter((line) => /^[一二三]/.test(line)))
  // Both lists are sorted because the order in which 二 and 三 end doesn't matter here.
  expect(answers.sort()).toEqual(['一 ok', '三 dismissed', '二 cancel'].sort())
})

test('an action sheet returns the index of the selected option, or undefined if the user taps outside the sheet', async ({
  page,
}) => {
  // The returned promise settles once the sheet is answered. Callers must keep it and tap first,
  // because awaiting it at once would block the test.
  const choose = () => page.evaluate(() => t.messages.sheet(['拍照', '从相册选择'], '照片'))
  const first = choose()
  await page.getByRole('button', { name: '从相册选择' }).click()
  // The index counts from zero, so the second option gives 1.
  expect(await first).toBe(1)
  const second = choose()
  await page.getByRole('dialog').waitFor()
  await hears(page)
  await page.mouse.click(100, 60)
  expect(await second).toBeUndefined()
})

test('a double tap on a dialog button does not confirm the next dialog, and presses nothing below the dialog', async ({
  page,
}) => {
  const logged = () => page.evaluate(() => t.log)
  await page.evaluate(() => {
    // The listener sits on the container of the pages, so a click that gets through to a page adds
    // "hit" and makes the exact log comparisons below fail.
    document.querySelector('.pages')!.addEventListener('click', () => t.log.push('hit'))
    for (const text of ['一', '二'])
      void t.messages.dialog({ title: '', text }).then((answer) => t.log.push(`${text} ${answer}`))
  })
  // The first click answers 一. The second lands at the same position, where 二 may already be open,
  // and must not answer it.
  await page.getByRole('button', { name: '确定' }).dblclick()
  await hears(page)
  const next = page.getByRole('alertdialog')
  await expect(next).toHaveText(/二/)
  await expect(next).toBeFocused()
  expect(await logged()).toEqual(['一 ok'])
  // No dialog follows 二, so here the second click could reach the page below and log "hit".
  await page.getByRole('button', { name: '取消' }).dblclick()
  await hears(page)
  await expect(next).toBeHidden()
  expect(await logged()).toEqual(['一 ok', '二 cancel'])
})

test('two quick taps at different positions are not a double tap: the second tap confirms or cancels the next dialog', async ({
  page,
}) => {
  await page.evaluate(() => {
    for (const text of ['一', '二'])
      void t.messages.dialog({ title: '', text }).then((answer) => t.log.push(`${text} ${answer}`))
  })
  await hears(page)
  const question = page.getByRole('alertdialog')
  const { x, y, width, height } = (await question.boundingBox())!
  // The argument is a fraction of the dialog's width, 20 pixels above its bottom edge: 0.75 falls
  // on the confirm button and 0.25 on the cancel button. The box is measured once, which works for
  // both dialogs because their texts are equally long.
  const tap = (part: number) => page.touchscreen.tap(x + width * part, y + height - 20)
  await tap(0.75)
  await expect(question).toHaveText(/二/)
  await tap(0.25)
  await expect(question).toBeHidden({ timeout: 2000 })
  expect(await page.evaluate(() => t.log)).toEqual(['一 ok', '二 cancel'])
})

test('right after a dialog closes, the page below ignores a tap at the same position, but can be scrolled', async ({
  page,
}) => {
  await slowDown(page)
  await page.evaluate(() => {
    document.querySelector('.pages')!.addEventListener('click', () => t.log.push('hit'))
    void t.messages.dialog({ title: '', text: '一' }).then((answer) => t.log.push(answer))
  })
  await hears(page)
  // The position is read while the dialog is open, since the button is gone when the later touches
  // need it.
  const { x, y } = (await page.getByRole('button', { name: '确定' }).boundingBox())!
  const finger = await fingerOn(page)
  // Each number is one finger, given as its height in pixels above the starting point. Two numbers
  // put down two fingers, and no number means that all fingers are lifted.
  const touch = (type: Parameters<typeof finger>[0], ...ups: number[]) =>
    finger(type, ...ups.map((up) => ({ x: x + 20, y: y + 20 - up })))
  // The first tap confirms the dialog, and the second falls on the page that was below it.
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + 20, y + 20)
  await touch('touchStart', 0)
  // Ten moves of 20 pixels raise the finger by 200 pixels, well over the 50 that the list must
  // scroll.
  for (let up = 20; up <= 200; up += 20) await touch('touchMove', up)
  await touch('touchEnd')
  const scroller = page.locator('.page:not([inert]) .page-scroller')
  await expect.poll(() => scroller.evaluate((element) => element.scrollTop), { timeout: 3000 }).toBeGreaterThan(50)

  // Another page opens while the finger is down. Lifting the finger must not press anything on this page.
  await touch('touchStart', 0)
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await touch('touchEnd')
  // Two fingers may zoom a map, but never the whole app.
  await touch('touchStart', 0, 40)
  // The fingers start 40 pixels apart and end at -100 and 140, so 240 pixels apart. That would
  // zoom a page that allows it.
  for (let by = 20; by <= 100; by += 20) await touch('touchMove', -by, 40 + by)
  await touch('touchEnd')
  // A scale of 1 means no zoom. The single "ok" comes from the dialog, and any "hit" from the
  // touches above would appear after it. Other log lines are filtered out.
  expect(
    await page.evaluate(() => [visualViewport!.scale, ...t.log.filter((line) => /^(ok|hit)$/.test(line))]),
  ).toEqual([1, 'ok'])
})

test('the Enter key confirms an open dialog, but never confirms a deletion', async ({ page }) => {
  const { keyboard } = page
  const question = page.getByRole('alertdialog')
  // Without an argument the dialog keeps its default confirm label. The label 删除 is the one thing
  // that sets the deletion below apart from the other dialogs.
  const ask = async (ok?: string) => {
    await page.evaluate((ok) => {
      void t.messages.dialog({ title: '', text: '确定吗', ok }).then((answer) => t.log.push(answer))
    }, ok)
    await expect(question).toBeVisible()
  }
  // Reading also empties the log, so each check sees just the lines added since the previous one.
  const logged = () => page.evaluate(() => t.log.splice(0))
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await page.getByRole('button', { name: '保存' }).focus()
  await logged()

  // The user presses a button with the Enter key and still holds the key down. This must not confirm the dialog that
  // opens.
  await keyboard.down('Enter')
  await ask()
  await hears(page)
  // A second down without an up in between is sent by Playwright as a repeat of the held key.
  await keyboard.down('Enter')
  await expect(question).toBeVisible()
  await keyboard.up('Enter')
  expect(await logged()).toEqual(['b button 1 保存'])
  // The key was released before, so this is a new press and may confirm.
  await keyboard.press('Enter')
  await expect(question).toBeHidden()
  expect(await logged()).toEqual(['ok'])

  await ask('删除')
  await hears(page)
  await keyboard.press('Enter')
  await expect(question).toBeVisible()
  await keyboard.press('Escape')
  await expect(question).toBeHidden()
  expect(await logged()).toEqual(['cancel'])

  // The user moves to the button "取消" with the Tab key. Then the Enter key presses this button, and doesn't confirm.
  await ask()
  await hears(page)
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await expect(question).toBeHidden()
  expect(await logged()).toEqual(['cancel'])

  // The focus is in a text field when the dialog opens, so the typing belongs to the field: "c" is
  // still added, while Enter and Escape leave the dialog open.
  const field = page.getByLabel('b 输入')
  await field.focus()
  await keyboard.type('ab')
  await ask()
  for (const key of ['Enter', 'Escape', 'c']) await keyboard.press(key)
  await expect(field).toHaveValue('abc')
  await expect(question).toBeVisible()
})

test('the Enter key does not confirm a dialog that has only just appeared', async ({ page }) => {
  await page.evaluate(() => {
    const [form, option] = [document.createElement('form'), document.createElement('p')]
    form.innerHTML = '<input aria-label="词">'
    // push returns the new length, which is never 0 here, so the handler returns false and the
    // browser doesn't submit the form and leave the page.
    form.onsubmit = () => !t.log.push('sent')
    option.tabIndex = 0
    option.textContent = '选项'
    option.onkeydown = () => t.log.push('pressed')
    document.querySelector('.page-body')!.prepend(form, option)
    t.log.splice(0)
  })
  await page.evaluate(async () => {
    void t.messages.dialog({ title: '', text: '一' }).then((answer) => t.log.push(answer))
    // The timer lets the dialog be drawn first. The key event follows within the same evaluate
    // call, with no round trip to the test that would give the dialog more time.
    await new Promise((drawn) => setTimeout(drawn))
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  })
  await hears(page)
  // Enter in this field must neither confirm the dialog nor send the form. A "sent" line would
  // show up in the final comparison.
  await page.getByLabel('词').focus()
  await page.keyboard.press('Enter')
  const question = page.getByRole('alertdialog')
  await expect(question).toBeVisible()
  // The focused paragraph isn't a text field, so Enter confirms the dialog. Its own key handler
  // must not run, or "pressed" would be logged.
  await page.getByText('选项').focus()
  await page.keyboard.press('Enter')
  await expect(question).toBeHidden()
  expect(await page.evaluate(() => t.log)).toEqual(['ok'])
})

test('the loading indicator stays until every operation has ended, but is hidden while a dialog is open', async ({
  page,
}) => {
  await page.evaluate(() => {
    const ends = [t.messages.loading('加载中'), t.messages.loading('正在保存')]
    // Functions can't be passed from the browser to the test, so they stay on window and are
    // called by index.
    Object.assign(window, { end: (n: number) => ends[n]!() })
  })
  await expect(page.getByText('正在保存')).toBeVisible()
  const end = (n: number) => page.evaluate((n) => (window as never as { end(n: number): void }).end(n), n)
  await end(1)
  // Ending the same operation twice must count once. Otherwise this call would also end operation
  // 0, and 加载中 would disappear.
  await end(1)
  await expect(page.getByText('加载中')).toBeVisible()
  // Neither the loading indicator nor a toast may cover a dialog.
  await page.evaluate(() => {
    t.messages.toast('没有网络')
    void t.messages.dialog({ title: '提示', text: '再提交一条吗' })
  })
  const question = (await page.getByRole('alertdialog').boundingBox())!
  await expect(page.getByText('加载中')).toHaveCount(0)
  const message = (await page.getByText('没有网络').boundingBox())!
  expect(message.y + message.height).toBeLessThan(question.y)
  await page.getByRole('button', { name: '取消' }).click()
  // Operation 0 hasn't ended, so its indicator returns once the dialog is closed.
  await expect(page.getByText('加载中')).toBeVisible()
  await end(0)
  await expect(page.getByText('加载中')).toHaveCount(0)
})

test('a toast appears in the middle of the screen by default', async ({ page }) => {
  // An option explicitly set to undefined must behave like one that is left out.
  await page.evaluate(() => t.messages.toast('编辑成功！', { at: undefined }))
  const { y, height } = (await page.getByText('编辑成功！').boundingBox())!
  // The centre is compared, so the toast's height doesn't matter: a top of 370 and a height of 40
  // give 390.
  expect(Math.round(y + height / 2)).toBe(390)
})

test('a new toast replaces the previous toast, and the user can still type into the page below', async ({ page }) => {
  await page.evaluate(() => {
    t.messages.toast('旧的')
    t.messages.toast('上传成功！', { icon: 'success' })
  })
  await expect(page.getByText('上传成功！')).toBeVisible()
  await expect(page.getByText('旧的')).toHaveCount(0)
  // Playwright's click fails if another element would receive it, so this also proves that the
  // toast doesn't block the field.
  await page.getByLabel('a 输入').click()
  await expect(page.getByText('上传成功！')).toHaveCount(0)
})

test('messages of a page that is covered by another page are shown only when the covered page is on top again', async ({
  page,
}) => {
  const toast = page.locator('.toast-place')
  const at = (route: string) => expect(page).toHaveURL(new RegExp(`#/${route}$`))
  await page.evaluate(() => t.pages.push('t/b'))
  await page.getByLabel('b 输入').waitFor()
  await page.evaluate(() => {
    t.pages.push('t/c')
    // The covered page shows messages because of late responses. None of these messages may appear on the top page.
    const { toast, dialog, loading } = page_b.page
    toast('缴费成功！')
    loading('正在刷新...')
    void dialog({ title: '提示', text: '还在吗' }).then((answer) => t.log.push(`b ${answer}`))
    // A covered page can't navigate either: the request is held back, and the address stays at t/c
    // until the user returns.
    page_b.page.push('t/slow' as Route, {} as never)
  })
  await at('t/c')
  await expect(page.getByRole('status')).toHaveCount(0)
  await expect(page.getByRole('alertdialog')).toHaveCount(0)

  // When the page is on top again, it shows its toast and opens the next page. Its dialog waits until the user returns.
  await page.goBack()
  await at('t/slow')
  await expect(toast).toHaveText('缴费成功！')
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
  await page.goBack()
  await expect(page.getByRole('alertdialog')).toHaveText(/还在吗/)
  // This operation was never ended, but the open dialog hides its indicator.
  await expect(page.getByText('正在刷新...')).toHaveCount(0)

  // A closed page can neither show messages nor open pages.
  await page.evaluate(() => {
    t.log.splice(0)
    // Page b closes with its dialog still open, which logs "b dismissed". The calls after this
    // come from a closed page.
    t.pages.back()
    page_b.page.toast('太晚了')
    page_b.page.back()
    page_b.page.relaunch('t/c' as Route, {} as never)
    void page_b.page.dialog({ title: '提示', text: '太晚了' }).then((answer) => t.log.push(`late ${answer}`))
  })
  await at('t/a')
  await expect(page.getByText('太晚了')).toHaveCount(0)
  // A dialog asked for by a closed page still settles, as "dismissed", so code waiting for the
  // answer isn't stuck. Other log lines are allowed.
  expect(await page.evaluate(() => t.log)).toEqual(expect.arrayContaining(['b dismissed', 'late dismissed']))
})
