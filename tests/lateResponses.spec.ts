/*
 * Checks what the user sees and can do while the app waits for the server or the phone. A test
 * usually calls `server.hold` before the action that sends the request, lets the user leave, tap
 * again or type, and then calls the returned function to release the response. To show that a late
 * response changes nothing, a test waits until it has arrived before it looks at the page. The
 * loops over tables run the same steps for different users and pages.
 */
import type { Page } from '@playwright/test'
import { demoPassword } from '../backend/seed/accounts'
import { expect, hears, test } from './fixture'
import { turn } from './forms'

/*
 * Until a late response arrives, the user has to see that the app is working. The response must affect only the page
 * that sent the request, because the user may have left this page meanwhile.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * Narrows the cards by one text after another, so a card has to contain all of them: `card(page,
 * '何静', '安全用具使用')` skips a card of 何静 for another subject. If several remain, the first one is
 * taken.
 */
const card = (page: Page, ...texts: string[]) =>
  texts.reduce((cards, hasText) => cards.filter({ hasText }), top(page).getByRole('article')).first()
/**
 * Call this before the response is released and await the result afterwards. A response that
 * arrives before the call is missed, and the wait would run into its timeout.
 */
const responseFrom = (page: Page, address: string) => page.waitForResponse((r) => r.url().includes(address))

// The face checks use the camera. Granting it here keeps a permission prompt from blocking them.
test.use({ permissions: ['camera'] })

test('if the examiner leaves a face check before its response arrives, no marking sheet opens', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('examiner')
  await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
  await card(page, '何静', '安全用具使用').getByRole('button').click()
  await expect(top(page).getByText('切换摄像头')).toBeVisible()
  // The hold has to be in place before the tap that sends the request.
  const release = server.hold('faceAuth')
  const response = responseFrom(page, 'faceAuth')
  await top(page).getByRole('button', { name: '开始验证' }).click()
  await page.goBack()
  // Opens the check of another person on the same kind of page, so the late response for 何静 meets
  // a page that could mistake it for its own.
  await card(page, '冯军').getByRole('button').click()
  await expect(top(page).getByText('冯军')).toBeVisible()
  release()
  await response
  // The response has arrived, but the page may react a little later. Without the pause, the checks
  // would pass before a wrong change could show.
  await page.waitForTimeout(500)
  // Both checks share this address, so the address alone can't tell them apart. The name on the
  // page is checked too.
  await expect(page).toHaveURL(/appraisal\/detail\/identityAuth$/)
  await expect(top(page).getByText('冯军')).toBeVisible()

  // If the examiner discards the marks of a marking sheet, the sheet is empty when they open it again.
  await page.goBack()
  // The first visit marks one error, which lowers the score from 100 to 85, and then discards it.
  // The second visit must start at 100 again and stops there.
  for (const visit of ['first', 'second']) {
    await card(page, '何静', '安全用具使用').getByRole('button').click()
    await expect(top(page).getByText('切换摄像头')).toBeVisible()
    await top(page).getByRole('button', { name: '开始验证' }).click()
    await expect(top(page).getByText('工具选择错误')).toBeVisible()
    await expect(top(page).getByText('100', { exact: true })).toBeVisible()
    if (visit === 'second') break
    await top(page).getByText('工具选择错误').click()
    await expect(top(page).getByText('85', { exact: true })).toBeVisible()
    // Gives the page time to store the marks, so that the discarding has something to remove.
    await page.waitForTimeout(1000)
    await page.goBack()
    await page.getByRole('button', { name: '离开' }).click()
  }
})

test('if the response to a payment check arrives late, the page that the user has opened meanwhile does not change', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  await app.open('pages/index', { data: 2 })
  await page.getByRole('button', { name: '理论缴费' }).first().click()
  await expect(page.getByRole('img', { name: '缴费二维码' })).toBeVisible()
  const [order] = server.store.rows('payOrder')
  // Pays the order directly on the server, because the test can't scan the QR code. The payment
  // check that follows therefore concerns an order that is already paid.
  await page.request.post(`${server.origin}/stand-in/pay/${order!.id}`)
  const release = server.hold('examineCostQuery')
  const response = responseFrom(page, 'examineCostQuery')
  await top(page).getByRole('button', { name: '缴费', exact: true }).click()
  await page.goBack()
  await page.getByRole('button', { name: '我的', exact: true }).click()
  await page.getByText('个人信息').click()
  await expect(top(page).getByRole('button', { name: '保存' })).toBeVisible()
  release()
  await response
  await page.waitForTimeout(500)
  await expect(page).toHaveURL(/userInfo$/)
  // `and` requires both conditions, so only a status message about the payment counts and other
  // texts with 缴费 don't matter.
  await expect(page.getByText(/缴费/).and(page.getByRole('status'))).toHaveCount(0)
})

test('if a user leaves the page while their registration is being saved, a message still says that it succeeded', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/login/login')
  await top(page).getByRole('button', { name: '立即注册' }).click()
  const values = {
    用户名: 'xinxueyuan',
    手机号: '13912345678',
    短信验证码: '123456',
    设置密码: 'Xin&2024ab',
    确认密码: 'Xin&2024ab',
    姓名: '新学员',
    证件号码: '51018120010203451X',
  }
  // The keys of `values` are the names of the text fields, so each entry says where its value is
  // typed.
  for (const [name, value] of Object.entries(values))
    await top(page).getByRole('textbox', { name, exact: true }).fill(value)
  await top(page).getByRole('button', { name: '获取验证码' }).click()
  await expect(page.getByText('发送短信成功')).toBeVisible()
  await top(page).getByRole('button', { name: '下一步，人脸识别' }).click()
  await expect(top(page).getByText('切换摄像头')).toBeVisible()
  const release = server.hold('temuserinfo/save')
  await top(page).getByRole('button', { name: '开始验证' }).click()
  // The user may leave only after the request has reached the server. If they went back earlier,
  // the face check might not have sent the registration at all.
  await expect.poll(() => server.calls('temuserinfo/save').length).toBe(1)
  await page.goBack()
  release()
  await expect(page.getByText('注册成功')).toBeVisible()
  // Going back has led to the sign-in page, which the late response fills with the new user name.
  await expect(top(page).getByPlaceholder('请输入用户名或手机号')).toHaveValue('xinxueyuan')
})

test('if a captcha arrives late, the user can sign in with a newer one, and what they have typed stays', async ({
  page,
  app,
  server,
}) => {
  await app.open('')
  const field = top(page).getByPlaceholder('请输入验证码')
  const signIn = async (captcha: string) => {
    await field.fill(captcha)
    await top(page).getByRole('button', { name: '登录', exact: true }).click()
  }
  const refresh = top(page).getByRole('button', { name: '点击刷新验证码' })
  await expect(refresh.getByRole('presentation')).toBeVisible()
  await top(page).getByPlaceholder('请输入用户名或手机号').fill('xueyuan')
  await top(page).getByPlaceholder('请输入密码').fill(demoPassword)

  // The opening of the page has already loaded one captcha. This holds the next one, which the app
  // requests after the failed sign-in with 99.
  const sendCaptcha = server.hold('/oauth/captcha')
  await signIn('99')
  await expect.poll(() => server.calls('/oauth/captcha')).toHaveLength(2)
  // Requests a newer picture while the previous one is still held. The newer one arrives first,
  // empties the field and ends the loading message.
  await refresh.click()
  await expect(field).toHaveValue('')
  await expect(page.getByText(/正在登录|加载中/)).toHaveCount(0)
  await field.fill('1234')
  // The older picture arrives only now, after the user has typed 1234 for the newer one. It must
  // not empty the field.
  const response = responseFrom(page, '/oauth/captcha')
  sendCaptcha()
  await response
  // If no new picture arrives, the old one stays, and so does its text.
  server.fail('/oauth/captcha', { silent: true, times: 1 })
  await refresh.click()
  await expect(page.getByText('连接不上服务器')).toBeVisible()
  await expect(field).toHaveValue('1234')
  await signIn('1234')
  await expect(page).toHaveURL(/pages\/index/)
})

// Each row gives the user, the page, the label of the region field and the call that loads the
// regions.
for (const [who, route, label, call] of [
  [
    'field',
    'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex',
    '行政区划',
    'GetAllByParentCodes',
  ],
  ['trainee', 'pages/user/userInfo/userInfo', '所在地区', 'region/lazy-tree'],
] as const)
  test(`while the regions for ${label} are loading, the sheet says so, and the loaded wheels turn`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn(who)
    await app.open(route, { type: 'LandSlipForm' })
    // The name is matched only at its start, so the locator still finds the button when the chosen
    // region follows the label.
    const row = top(page).getByRole('button', { name: new RegExp(`^${label}`) })
    const confirm = top(page).getByRole('dialog').getByRole('button', { name: '确定' })
    const wheels = top(page).locator('.van-picker-column')
    // Of two holds on the same call, the one made last takes the first request. So `sendProvinces`
    // releases the provinces, which load first, and `sendCities` releases the request after them.
    const sendCities = server.hold(call)
    const sendProvinces = server.hold(call)
    await row.click()
    await expect(wheels.first()).toHaveText('加载中...')
    await hears(page)
    // `force` skips Playwright's checks of whether the button can be clicked, so the tap happens
    // even while the sheet is loading.
    await confirm.click({ force: true })
    await expect(page.getByText('正在加载，请稍候')).toBeVisible()
    sendProvinces()
    await expect(wheels.first()).toContainText('四川省')
    await expect(wheels.nth(1)).toHaveText('加载中...')
    const province = await turn(page, wheels.first(), 1)
    // The tap stops the wheel. Only now the phone requests the cities of this province.
    await confirm.click({ force: true })
    // The sheet is still open after the first tap. The test waits until the wheel rests on the
    // chosen province before it confirms again.
    await expect(wheels.first().locator('.van-picker-column__item--selected')).toHaveText(province)
    await confirm.click()
    // The cities are still held here, so the province alone has to be enough for the choice.
    await expect(row).toContainText(province)
    sendCities()
  })

for (const [who, action, message] of [
  ['county', '审批', '当前数据您已审批！'],
  ['field', '核查', '当前数据您已核查！'],
] as const)
  test(`until the to-do list has reloaded after a ${action}, a tap on the same item says that it is done`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn(who)
    await app.open('pages/user/myTodo/myTodo')
    // The list is a web page inside an iframe, while the form and the messages belong to the app
    // around it. That is why the locators start from different places.
    const list = page.frameLocator('.webview iframe')
    await list.getByRole('combobox', { name: '数据类型' }).selectOption(action)
    const openForm = list.getByRole('button', { name: action, exact: true }).first()
    await openForm.click()
    await top(page).getByText('通过', { exact: true }).click()
    await top(page).getByRole('textbox').fill('情况属实')
    // Set only after the list has loaded, so it holds the reload that follows the submission.
    // Until then the finished item is still on the screen and can be tapped.
    const showNewList = server.hold('WorkProgressList')
    await top(page).getByRole('button', { name: '提交', exact: true }).click()
    await expect(page.getByText('提交成功！')).toBeVisible()
    await openForm.click()
    await expect(page.getByText(message)).toBeVisible()
    // The address shows that the second tap has not opened the form again.
    await expect(page).toHaveURL(/myTodo$/)
    showNewList()
  })

for (const [action, who, route, query, call, message] of [
  ['删除', 'field', 'pages/application/qcqf/qcqfList', {}, 'RemoveFormTwo', '删除中...'],
  ['委托缴费', 'trainee', 'pages/exam/exam', {}, 'updataEntrustPay', '提交中...'],
  ['撤回', 'trainee', 'pages/main/maindetail/InstitutionsDetail', { id: 'organ-2' }, 'returnTrainSignup', '撤回中...'],
  ['接受', 'examiner', 'pages/mainkpy/kpyDetail/examTask', {}, 'arrangeexaminer/update', '提交中...'],
] as const)
  test(`after the user has confirmed ${action}, the page shows that the app is working, and a second tap does not repeat it`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn(who)
    await app.open(route, query)
    // With `silent`, the call ends without a response when it is released, so the app has to
    // report a network error and remove its working message.
    const endCall = server.hold(call, { silent: true })
    const button = top(page).getByRole('button', { name: action, exact: true }).first()
    await button.click()
    await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
    await expect(page.getByText(message)).toBeVisible()
    // The first call is still open, so this tap must be answered with a message instead of a
    // second confirmation.
    await button.click()
    await expect(page.getByText('数据已提交，请勿频繁操作')).toBeVisible()
    endCall()
    await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
    await expect(page.getByText(message)).toHaveCount(0)
  })

for (const [who, route, query] of [
  ['trainee', 'pages/train/SignIn/SignIn', { kind: 'practical', id: 'course-1' }],
  ['examiner', 'pages/train/SignIn/SignIn', { kind: 'examiner', id: 'arrange-3' }],
  ['field', 'pages/application/daka/daka', {}],
] as const)
  test(`while the phone looks for its position, a second tap does not say that the clock-in was submitted: ${who}`, async ({
    page,
    app,
    context,
  }) => {
    // With the permission granted, the app really starts to look for the position instead of being
    // refused at once.
    await context.grantPermissions(['geolocation'])
    // Runs before the scripts of each page that is loaded afterwards, so it has to come before
    // `app.open`. The replacement calls neither the success nor the error callback, so the search
    // never ends.
    await page.addInitScript(() => (Geolocation.prototype.getCurrentPosition = () => undefined))
    await app.signIn(who)
    await app.open(route, query)
    await top(page).getByRole('button', { name: '签到' }).click()
    // Finds the button by its busy state, so the test doesn't depend on the label it shows during
    // the search.
    await top(page).locator('button[aria-busy=true]').click()
    await expect(page.getByText('正在签到，请稍候')).toBeVisible()
  })
