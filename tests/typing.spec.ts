/* Tests of how text fields correct typed and pasted text, and text from an input method for Chinese characters. */
import type { Locator, Page } from '@playwright/test'
import { expect, inputMethod, test } from './fixture'
import { formOn } from './forms'

/**
 * Pages with the `inert` attribute are left out. A placeholder that occurs on several pages then
 * matches only in the page that can take input.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * With nothing selected, `selectionStart` is the number of characters before the cursor. It is
 * null for input types that have no text selection.
 */
const cursorPosition = (box: Locator) => box.evaluate((input: HTMLInputElement) => input.selectionStart)

test('a pasted number keeps all its digits, and typed digits are inserted at the cursor', async ({
  page,
  app,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  // The text goes through the real clipboard, so the field handles a genuine paste. This needs the
  // clipboard permissions granted above.
  const paste = async (box: Locator, text: string) => {
    await page.evaluate((text) => navigator.clipboard.writeText(text), text)
    // This also moves the focus into the field. The paste then replaces the old text instead of
    // adding to it.
    await box.selectText()
    await page.keyboard.press('Control+V')
  }
  // The prefix must be recognized as such: cutting the digits of `+86 138-1234-5678` after eleven
  // would give 86138123456. The marks U+202D and U+202C are invisible and must disappear too. The
  // login field also takes names, so the spaces in `Li Wei 2` must stay.
  const steps: [route: string, box: string, pasted: string, expected: string][] = [
    ['login/common/Forget', '请输入手机号', '138 1234 5678', '13812345678'],
    ['login/common/Forget', '请输入手机号', '+86 138-1234-5678', '13812345678'],
    ['login/common/Forget', '请输入手机号', '138 1234 5678 9', '13812345678'],
    ['login/phoneLogin', '请输入手机号', '+86 138-1234-5678', '13812345678'],
    ['login/phoneLogin', '请输入验证码', ' 123 456 ', '123456'],
    ['login/login', '请输入用户名或手机号', '\u202d138 1234 5678\u202c', '13812345678'],
    ['login/login', '请输入用户名或手机号', 'Li Wei 2', 'Li Wei 2'],
  ]
  for (const [route, box, pasted, expected] of steps) {
    await app.open(`pages/${route}`)
    await paste(top(page).getByPlaceholder(box, { exact: true }), pasted)
    await expect(top(page).getByPlaceholder(box, { exact: true }), pasted).toHaveValue(expected)
  }

  await app.open('pages/login/common/Forget')
  const phone = top(page).getByPlaceholder('请输入手机号')
  await phone.fill('13812345678')
  await phone.evaluate((input: HTMLInputElement) => input.setSelectionRange(3, 3))
  // The number is complete, so the field ignores the new digit and keeps all other digits.
  await page.keyboard.type('9')
  // Inserting the 9 and cutting the text to eleven digits would give 13891234567, which loses the
  // last digit.
  await expect(phone).toHaveValue('13812345678')
  expect(await cursorPosition(phone)).toBe(3)
  // Backspace removes the 8 and leaves 1312345678 with the cursor after 13. The x is dropped, and
  // the 9 fills the gap, which puts the cursor at 3 again.
  await page.keyboard.press('Backspace')
  await page.keyboard.type('x9')
  await expect(phone).toHaveValue('13912345678')
  expect(await cursorPosition(phone)).toBe(3)

  await top(page).getByRole('tab', { name: '身份证修改密码' }).click()
  const identity = top(page).getByPlaceholder('请输入身份证号码')
  // Without the marks and spaces, 17 digits and the x remain. The expected value has a capital X.
  await paste(identity, '\u202d510102 19900307 123x\u202c')
  await expect(identity).toHaveValue('51010219900307123X')
})

test('a text field corrects its text only after the input method has completed the text', async ({ page, app }) => {
  await app.open('pages/login/common/Forget')
  await top(page).getByRole('tab', { name: '身份证修改密码' }).click()
  // `compose` shows unfinished text in the focused field, and `choose` completes it. The field
  // therefore needs the focus before the first `compose`.
  const { compose, choose } = await inputMethod(page)

  const name = top(page).getByPlaceholder('请输入姓名')
  await name.focus()
  for (const text of ['l', 'li', "li'h", "li'hua"]) await compose(text)
  await choose('李华')
  await expect(name).toHaveValue('李华')

  const identity = top(page).getByPlaceholder('请输入身份证号码')
  await identity.focus()
  for (const text of ['5', '51 0', '5101 0219 9003 0712 3']) {
    await compose(text)
    // The spaces must still be there during the composition. A correction at this point would
    // disturb the text that the input method is editing.
    await expect(identity).toHaveValue(text)
  }
  // Without spaces this text has 19 characters. The field keeps the first 18, up to the X, and
  // drops the 8.
  await choose('5101 0219 9003 0712 3X8')
  await expect(identity).toHaveValue('51010219900307123X')
})

test('a number field of the filter converts full-width digits into normal digits, and ignores other characters', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/dataCollection')
  await top(page).getByRole('button', { name: '筛选' }).click()
  const people = top(page).getByLabel('威胁人口(人)下限')
  await people.focus()
  const { compose, choose } = await inputMethod(page)
  for (const text of ['１', '１２']) await compose(text)
  await choose('１２')
  await expect(people).toHaveValue('12')
  // This character is not on a US keyboard, so Playwright sends only an input event for it. A
  // filter that listens to key presses alone would let it through.
  await page.keyboard.type('人')
  await expect(people).toHaveValue('12')
})

test('the Enter key first completes a word of the input method, and only a second press leaves the field', async ({
  page,
  app,
}) => {
  const route = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
  await app.signIn('field')
  await app.open(route, { sjly: '' })
  const village = formOn(page, route).row('VILLAGE').locator('input')
  await village.focus()
  const { compose, choose } = await inputMethod(page)
  await compose('baiguo')
  // The word is still unfinished here, so this Enter belongs to the input method and the field
  // must keep the focus.
  await page.keyboard.press('Enter')
  await expect(village).toBeFocused()
  await choose('白果村')
  await page.keyboard.press('Enter')
  await expect(village).not.toBeFocused()
  await expect(village).toHaveValue('白果村')
})

test('when the on-screen keyboard is open, the text at the cursor stays visible above the buttons of the form', async ({
  page,
  app,
  server,
}) => {
  const { GUID = '', UNIFIEDCODE = '' } = server.store.rows('TASK_ASSIGNMENT')[0] as Record<string, string>
  const route = 'pages/application/Screen/tabForm/tabForm'
  await app.signIn('field')
  await app.open(route, { GUID, UNIFIEDCODE, ZHLX: '滑坡', type: 'xpc' })
  const { form, row } = formOn(page, route)
  const bar = async () => (await form.locator('.action-bar').boundingBox())!.y
  const bottomOf = async (field: Locator) => {
    const { y, height } = (await field.boundingBox())!
    return y + height
  }
  await row('XCUNITNAME').locator('input').click()
  // The smaller height simulates the space that an open keyboard leaves.
  await page.setViewportSize({ width: 360, height: 330 })
  await expect.poll(bar).toBeLessThan(330)
  const people = row('XCPEOPLE').locator('input')
  await page.keyboard.press('Enter')
  await expect(people).toBeFocused()
  // The position of the bar is read once, while the field is measured repeatedly, because
  // scrolling takes time.
  await expect.poll(() => bottomOf(people)).toBeLessThan(await bar())

  const findings = row('XCINFO').locator('textarea')
  await page.keyboard.press('Enter')
  await expect(findings).toBeFocused()
  await findings.fill(Array(30).fill('裂缝长约三米').join('\n'))
  await page.keyboard.type('。')
  // Subtract the 12 px of padding between the text and the lower edge of the field.
  await expect.poll(async () => (await bottomOf(findings)) - 12).toBeLessThanOrEqual(await bar())
  // The text area must grow with its 30 lines. If it scrolled inside instead, its lower edge would
  // not show where the cursor is.
  expect(await findings.evaluate((area) => area.scrollHeight - area.clientHeight)).toBe(0)
})
