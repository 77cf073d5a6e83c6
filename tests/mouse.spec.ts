/* Tests of the app on a computer with a mouse and a wide screen. */
import type { Locator, Page } from '@playwright/test'
import { expect, hears, test } from './fixture'
import { formOn } from './forms'

// Without touch and mobile emulation, the browser gets plain mouse input. The width is also the
// basis of the position checked in the first test.
test.use({ isMobile: false, hasTouch: false, viewport: { width: 1280, height: 800 } })

/** Drags the mouse from the middle of an element, with the button held down. */
async function drag(page: Page, element: Locator, ...ways: [right: number, down: number][]) {
  await hears(page)
  const { x, y, width, height } = (await element.boundingBox())!
  const [left, above] = [x + width / 2, y + height / 2]
  await page.mouse.move(left, above)
  await page.mouse.down()
  // Every way is measured from the starting point, not from the previous one: after [80, 30],
  // [-60, 20] moves 140 pixels to the left. The five steps send moves in between, as a real drag
  // would.
  for (const [right, down] of ways) await page.mouse.move(left + right, above + down, { steps: 5 })
  await page.mouse.up()
}

test('on a wide screen the app is centred and as narrow as on a phone, and a date can be picked with the mouse', async ({
  page,
  app,
}) => {
  const route = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
  await app.signIn('field')
  await app.open(route, { sjly: '' })
  const { form, row } = formOn(page, route)
  await row('LANDSLIPTIME').click()
  const sheet = page.locator('.van-popup:visible')
  const years = sheet.locator('.van-picker-column').first()
  const year = years.locator('.van-picker-column__item--selected')
  // The year is read before the drag and then compared, so the test depends on no particular date.
  const yearBefore = await year.innerText()
  await drag(page, years, [0, 100])
  await expect(year).not.toHaveText(yearBefore)
  for (const part of [form, sheet]) {
    const { x, width } = (await part.boundingBox())!
    // A column 480 pixels wide, centred in 1280, starts at (1280 - 480) / 2 = 400. The popup must
    // keep to the same column as the form.
    expect([x, width]).toEqual([400, 480])
  }
})

test('an examiner can sign a marking sheet with the mouse', async ({ page, app, server }) => {
  const examiner = server.accounts.find(({ account }) => account === 'kaoping')!
  const { id, idCard } = server.store.rows('examinee').find(({ name }) => name === '何静')!
  // The face check of this examinee by this examiner is put in the store before the page opens, so
  // the test can go straight to signing.
  server.store.rows('faceCheck').push({ by: examiner.userId, idCard })
  await app.signIn('examiner')
  await app.open('pages/appraisal/detail/Operat', { id })
  await page.getByRole('button', { name: '考评员签字' }).click()
  // The three ways form one stroke, because the button stays down until the last of them.
  await drag(page, page.locator('.van-signature canvas'), [80, 30], [-60, 20], [40, -40])
  await page.getByRole('button', { name: '确认' }).click()
  await expect(page.getByAltText('已签字')).toBeVisible()
})

test('if the user drags a list by one of its rows, the row does not open, but a click on the row opens it', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/application/messageBoard/messageBoardList')
  const row = page.locator('.page:not([inert])').getByRole('listitem').first()
  await expect(row).toBeVisible()
  await drag(page, row, [0, 40])
  // Wait: a click would open the row within this time.
  await page.waitForTimeout(300)
  await expect(page).toHaveURL(/messageBoardList$/)
  // The plain click proves that the row does open, so the unchanged address above was due to the
  // drag.
  await row.click()
  await expect(page).toHaveURL(/messageBoardDetail/)
})

test('the user can drag the list on a map up with the mouse, but using a menu in the list does not move the list', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/application/onCheck/onCheck')
  // The list is inside an iframe, but its bounding box is given relative to the main page, so the
  // mouse can use these coordinates directly.
  const list = page.frameLocator('.webview iframe').locator('.bottom-sheet')
  const menu = list.locator('select').first()
  await expect(menu).toBeVisible()
  const top = async () => (await list.boundingBox())!.y
  const half = await top()

  // The browser draws the open menu itself, so the app isn't told when the user releases the mouse button. The list
  // must not follow the mouse.
  const { x, y } = (await menu.boundingBox())!
  const browser = await page.context().newCDPSession(page)
  // Raw browser events allow moves that report no pressed button, although no release was sent.
  // Spreading false adds nothing, so only the press carries the button fields.
  const mouse = (type: 'mousePressed' | 'mouseMoved', up: number) =>
    browser.send('Input.dispatchMouseEvent', {
      ...{ type, x: x + 20, y: y + 20 - up },
      ...(type === 'mousePressed' && { button: 'left', buttons: 1, clickCount: 1 }),
    })
  await mouse('mousePressed', 0)
  for (const up of [50, 100, 150]) await mouse('mouseMoved', up)
  // The list gets time to move, since a check made at once could pass before a wrong movement
  // shows.
  await page.waitForTimeout(300)
  expect(await top()).toBe(half)
  // The missing release is sent now, so that the next drag starts with the button up.
  await page.mouse.up()

  await drag(page, list.locator('.grip'), [0, -300])
  // The grip is dragged up by 300 pixels, and the list must follow by more than 200 of them.
  await expect.poll(top).toBeLessThan(half - 200)
})

test('a double click that opens a page does not select text on this page', async ({ page, app }) => {
  await app.signIn('examiner')
  await app.open('pages/index')
  // The first click opens the page, and the second may land on its text, where a browser would
  // normally select a word.
  await page.getByRole('button', { name: /第1场/ }).dblclick()
  await expect(page.getByRole('button', { name: '接受', exact: true }).first()).toBeVisible()
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('')
})

test('the Enter key confirms an open dialog', async ({ page, app }) => {
  await app.signIn('examiner')
  await app.open('pages/index')
  await page.getByRole('button', { name: /第1场/ }).click()
  await page.getByRole('button', { name: '接受', exact: true }).first().click()
  await expect(page.getByRole('alertdialog')).toBeVisible()
  await hears(page)
  await page.keyboard.press('Enter')
  await expect(page.getByText('已接受考评任务')).toBeVisible()
})

test('the keyboard puts a ring around the focused button of a dialog, but a new dialog has none', async ({
  page,
  app,
}) => {
  await app.signIn('examiner')
  await app.open('pages/index')
  await page.getByRole('button', { name: /第1场/ }).click()
  // The dialog is opened with the keyboard on purpose: browsers tend to draw a focus ring when
  // focus moves after a key press.
  await page.getByRole('button', { name: '接受', exact: true }).first().press('Enter')
  const dialog = page.getByRole('alertdialog')
  await expect(dialog).toBeFocused()
  await expect(dialog).toHaveCSS('outline-style', 'none')
  await page.keyboard.press('Tab')
  // The first Tab goes from the dialog itself to its cancel button, and "auto" is the outline
  // style of the browser's own ring.
  await expect(dialog.getByRole('button', { name: '取消' })).toHaveCSS('outline-style', 'auto')
})
