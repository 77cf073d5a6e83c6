import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { signInAgain } from './forms'

const detail = 'pages/main/maindetail'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/** Returns the first card that contains this text. */
const card = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text }).first()

test.beforeEach(({ app }) => app.signIn('trainee'))

test('the home page shows notices and training organisations, and does not load them again when the user returns', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index')
  await expect(page.getByText('关于开展本季度特种作业人员安全技术考试的通知')).toBeVisible()
  await expect(page.locator('.home time')).toHaveCount(4)
  await expect(page.locator('.cards > button')).toHaveCount(6)
  const [notices] = server.calls('/notice/list')
  expect(notices.headers['blade-auth']).toBeFalsy()
  await button(page, '我的考试').click()
  await expect(page.getByText('未缴费').first()).toBeVisible()
  await page.getByRole('button', { name: '首页' }).click()
  await expect(page.locator('.home time')).toHaveCount(4)
  expect(server.calls('/notice/list')).toHaveLength(1)
})

test('notices that failed to load are loaded again when the user returns to the home tab', async ({
  page,
  app,
  server,
}) => {
  server.fail('/notice/list', { silent: true, times: 1 })
  await app.open('pages/index')
  await expect(page.locator('.cards > button')).toHaveCount(6)
  await expect(page.locator('.home time')).toHaveCount(0)
  await expect(page.getByRole('button', { name: '加载失败，点击重试' })).toHaveCount(1)
  await page.getByRole('button', { name: '考试', exact: true }).click()
  await page.getByRole('button', { name: '首页' }).click()
  await expect(page.locator('.home time')).toHaveCount(4)
})

test('a notice is displayed with its formatting, but scripts in its text are removed', async ({
  page,
  app,
  server,
}) => {
  const notice = server.store.find('notice', 'id', 'notice-31')!
  notice.content =
    '<p>请<b>按时</b>参加</p><script>window.hit=1</script><img src="x" onerror="window.hit=2">' +
    '<a href="javascript:window.hit=3">坏链接</a><a href="https://example.com/a">网址</a><iframe src="/"></iframe>'
  await app.open(`${detail}/notice/notice`)
  await expect(page.getByRole('listitem').first()).toBeVisible()
  for (let n = 0; n < 3; n++) {
    await page.getByRole('listitem').last().scrollIntoViewIfNeeded()
    await page.waitForTimeout(150)
  }
  await expect(page.getByRole('listitem')).toHaveCount(31)
  expect(server.calls('/notice/list').map((c) => c.query.current)).toEqual(['1', '2', '3'])

  await page.getByRole('listitem').last().click()
  await expect(page.locator('.rich-text b')).toHaveText('按时')
  await page.getByText('坏链接').click()
  expect(await page.evaluate(() => (window as { hit?: number }).hit)).toBeUndefined()
  await expect(page.locator('.rich-text iframe')).toHaveCount(0)
  await expect(page.getByText('网址')).toHaveAttribute('href', 'https://example.com/a')
})

test('a trainee can search for training organisations by name and with a filter', async ({ page, app, server }) => {
  // The options of the filter fail to load at first. The filter loads them again when it opens.
  server.fail('worktype', { silent: true, times: 3 })
  await app.open(`${detail}/Institutions`)
  await expect(page.getByText('共搜索到 25 条结果')).toBeVisible()
  const filter = page.getByRole('button', { name: '筛选' })
  const colour = () => filter.evaluate((button) => getComputedStyle(button).color)
  const plain = await colour()
  await page.getByPlaceholder('请输入机构名称').fill('恒安')
  expect(server.calls('trainOrganList')).toHaveLength(1)
  await button(page, '搜索').click()
  await expect(page.getByText('共搜索到 1 条结果')).toBeVisible()
  await page.getByPlaceholder('请输入机构名称').fill('')
  expect(server.calls('trainOrganList')).toHaveLength(2)
  expect(await colour()).toBe(plain)

  await filter.click()
  await button(page, '主要负责人').click()
  await button(page, '矿山单位主要负责人').click()
  await button(page, '确认').click()
  await expect.poll(() => server.calls('trainOrganList').length).toBe(3)
  const { certObjectId, eligibleTypeId, operTypeId, auditStatus } = server.calls('trainOrganList')[2].query
  expect([certObjectId, eligibleTypeId, operTypeId, auditStatus]).toEqual(['wt-2', 'wt-2-2', '', '2'])
  // The colour of the button shows that a filter is active.
  await expect.poll(colour).not.toBe(plain)
})

/** Opens the registration for a class, fills in the profile, and continues to the confirmation page. */
async function fillProfile(page: Page) {
  await card(page, '低压电工作业初训班').getByRole('button', { name: '报名' }).click()
  await expect(page.getByText('李晓雨')).toBeVisible()
  const save = button(page, '保存')
  await page.getByLabel('备注').scrollIntoViewIfNeeded()
  await save.click()
  await expect(page.getByText('请选择从事专业')).toBeVisible()
  await expect(page.getByRole('button', { name: /^从事专业/ })).toBeInViewport()
  for (const label of ['从事专业', '专业', '技术职称', '职务', '学历']) {
    await page.getByRole('button', { name: new RegExp(`^${label}`) }).click()
    await page.getByRole('option').first().click()
    await expect(page.getByRole('option').first()).toBeHidden()
  }
  await page.getByLabel('本岗位年限').fill('2.5')
  await page.getByLabel('备注').click()
  await expect(page.getByLabel('本岗位年限')).toHaveValue('2')
  await save.click()
  await expect(page.getByText('机构名称')).toBeVisible()
}

test('a trainee can register for a class, and withdraw the registration', async ({ page, app, server }) => {
  server.store.rows('trainSignup').length = 0
  server.store.find('parameter', 'key', 'BJYQM')!.value = 'true'
  const trainClass = server.store.find('trainClass', 'trainTypeId', 'class-1-1')!
  trainClass.bjInvitationCode = 'BJ0000'
  await app.open(`${detail}/InstitutionsDetail`, { id: 'organ-1' })
  await fillProfile(page)
  // The profile keeps its input after the phone has closed the app.
  await page.reload()
  await expect(page.getByText('机构名称')).toBeVisible()
  await page.goBack()
  await expect(page.getByLabel('本岗位年限')).toHaveValue('2')
  // This button submits nothing: the app only reads the profile again.
  const respond = server.hold('trainSignupMyinfo')
  await button(page, '保存').dblclick({ delay: 80 })
  await expect(page.getByText('正在核对信息，请稍候')).toBeVisible()
  respond()
  await expect(page.getByText('机构名称')).toBeVisible()
  // The trainee goes back to change one field. The other fields must be submitted too.
  await page.goBack()
  await page.getByLabel('所在企业名称').fill('新企业')
  await button(page, '保存').click()
  await expect(page.getByText('机构名称')).toBeVisible()

  const signUp = button(page, '报名')
  // Playwright's `click` could scroll to the field.
  await signUp.dispatchEvent('click')
  await expect(page.getByText('请输入班级邀请码')).toBeVisible()
  await expect(page.getByPlaceholder('请输入班级邀请码')).toBeInViewport()
  await page.getByPlaceholder('请输入班级邀请码').fill(' BJ 1001 ')
  await signUp.click()
  await expect(page.getByText('班级邀请码不正确')).toBeVisible()
  // The office corrects the code of the class while the page is open. Without a response, the app doesn't know that.
  trainClass.bjInvitationCode = 'BJ1001'
  server.fail('getSignupConfirmInfo', { silent: true, times: 1 })
  await signUp.click()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()

  // The server responds to the registration with an error page. The form keeps its input, and the next tap on the
  // button sends this input.
  server.fail('submitTrainSignup', { status: 502, text: '<html>', times: 1 })
  await signUp.click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await expect(page.getByPlaceholder('请输入班级邀请码')).toHaveValue(' BJ 1001 ')

  const release = server.hold('submitTrainSignup')
  await signUp.click()
  await signUp.click()
  await expect(page.getByText('数据已提交，请勿频繁操作')).toBeVisible()
  release()
  await expect(page.getByText('报名成功！')).toBeVisible()
  const sent = server.calls('submitTrainSignup')
  expect(sent).toHaveLength(2)
  expect(sent[1].body).toMatchObject({
    trainTypeId: 'class-1-1',
    bjInvitationCode: 'BJ1001',
    positionYears: 2,
    companyName: '新企业',
    reviewValidDay: 1095,
    certList: [{ id: 'cert-1-1' }],
  })

  const withdraw = card(page, '低压电工作业初训班').getByRole('button', { name: '撤回' })
  await withdraw.click()
  await expect(page.getByText('确认撤回报名培训？')).toBeVisible()
  await button(page, '确定').click()
  await expect(page.getByText('撤回成功！')).toBeVisible()
  await expect(card(page, '低压电工作业初训班').getByRole('button', { name: '报名' })).toBeVisible()
  expect(server.store.rows('trainSignup')).toHaveLength(0)
})

test('the registration form asks for input only in fields that accept it', async ({ page, app }) => {
  await app.open(`${detail}/traininfo`, { trainTypeId: 'class-1-1' })
  const hint = (name: string) => page.getByLabel(name).evaluate((one) => getComputedStyle(one, '::before').content)
  expect(await hint('换证类型')).toBe('"请填写"')
  expect(await hint('证书失效日期')).not.toContain('请填写')
})

test('if the options of a field in the registration form fail to load, the trainee can load them again', async ({
  page,
  app,
  server,
}) => {
  server.store.rows('trainSignup').length = 0
  server.fail('code=major', { silent: true, times: 1 })
  server.fail('code=post', { json: { code: 400, success: false, msg: '没有权限' } })
  await app.open(`${detail}/InstitutionsDetail`, { id: 'organ-1' })
  await card(page, '低压电工作业初训班').getByRole('button', { name: '报名' }).click()
  const retry = page.getByRole('button', { name: '加载失败，点击重试' })
  // The retry button appears in both fields that use these options.
  await expect(retry).toHaveCount(2)
  await retry.last().click()
  await expect(retry).toHaveCount(0)
  await page.getByRole('button', { name: /^从事专业/ }).click()
  await page.getByRole('option', { name: '岩土工程' }).click()
  await expect(page.getByRole('option')).toHaveCount(0)
  await page.getByRole('button', { name: /^职务/ }).click()
  await expect(page.getByText('暂无可选项')).toBeVisible()
})

test('after a trainee has registered for an examination, the list shows the new status', async ({
  page,
  app,
  server,
}) => {
  const theory = server.store.rows('examOffer').find(({ examSubject }) => examSubject === 0)!
  theory.operHours = null
  await app.open(`${detail}/testRegistration/testRegistration`)
  await expect(page.getByRole('article').filter({ hasText: theory.name })).toContainText('理论：≥32 ，实操：≥0')
  const first = page.getByRole('article').first()
  await first.getByRole('button', { name: '报名' }).click()
  await expect(page.getByText('完成规定学时')).toBeVisible()
  await button(page, '报名').click()
  await expect(page.getByText('报名成功！')).toBeVisible()
  await expect(first.getByText('审核中')).toBeVisible()
  await expect(first.getByRole('button', { name: '报名' })).toHaveCount(0)
  expect(server.calls('submitSignupSignup')[0].body).toEqual({
    id: 'offer-1',
    pxjgOrganizaId: 'organ-1',
    sid: 'signup-1',
  })
})

for (const [subject, route] of [
  ['a class', 'applyinfo'],
  ['an examination', 'detailinfo'],
] as const)
  test(`a trainee can't register for ${subject} before its details have loaded`, async ({ page, app, server }) => {
    const responses = ['ignup', 'xamine'].map((part) => server.hold(part))
    await app.open(`${detail}/${route}`, { id: '1' })
    await expect(page.getByText('加载中...')).toBeVisible()
    await expect(button(page, '报名')).toBeDisabled()
    responses.forEach((answer) => answer())
  })

test('if the details of a class fail to load, the app accepts an invitation code only after the server has asked for it', async ({
  page,
  app,
  server,
}) => {
  server.store.rows('trainSignup').length = 0
  const byCode = server.store.find('parameter', 'key', 'BJYQM')!
  byCode.value = 'true'
  await app.open(`${detail}/InstitutionsDetail`, { id: 'organ-1' })
  await fillProfile(page)
  server.fail('getSignupConfirmInfo', { status: 500, json: { code: 500, success: false, msg: '系统维护中' } })
  await page.reload()
  await expect(page.getByText('系统维护中')).toBeVisible()
  await page.getByPlaceholder('请输入班级邀请码').fill('BJ1001')
  await button(page, '报名').click()
  await expect(page.getByText('班级邀请码不正确')).toBeVisible()
  expect(server.calls('submitTrainSignup')).toEqual([])
  // The app doesn't know whether an invitation code is needed. So only the server can ask for the code.
  server.fail('getParamValue', { status: 500 })
  server.fail('submitTrainSignup', { json: { code: 400, success: false, msg: '请填写邀请码' }, times: 1 })
  await page.reload()
  await button(page, '报名').click()
  await expect(page.getByText('请填写邀请码')).toBeVisible()
  await page.getByPlaceholder('请输入班级邀请码').fill('BJ1001')
  await button(page, '报名').click()
  await expect(page.getByText('报名成功！')).toBeVisible()
})

test('if a registration was stored but its response was lost, the next tap on the button reports success', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${detail}/testRegistration/testRegistration`)
  const first = page.getByRole('article').first()
  await first.getByRole('button', { name: '报名' }).click()
  await expect(page.getByText('完成规定学时')).toBeVisible()
  await page.route(
    /submitSignupSignup/,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await button(page, '报名').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await button(page, '报名').click()
  await expect(page.getByText('报名成功！')).toBeVisible()
  await expect(first.getByText('审核中')).toBeVisible()
  expect(server.calls('submitSignupSignup')).toHaveLength(1)
})

test('if the session expires during an action, the trainee is warned after the sign-in that the action may have failed', async ({
  page,
  app,
  server,
}) => {
  const endSession = () => server.sessions.closeAll(server.accounts.find(({ account }) => account === 'xueyuan')!)
  const signInAndRead = async () => {
    await signInAgain(page, 'xueyuan')
    await expect(page.getByRole('alertdialog')).toContainText('刚才的操作可能没有完成')
    await page.getByRole('button', { name: '知道了' }).click()
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
  }
  await app.open(`${detail}/testRegistration/testRegistration`)
  await page.getByRole('article').first().getByRole('button', { name: '报名' }).click()
  await expect(page.getByText('完成规定学时')).toBeVisible()
  endSession()
  await button(page, '报名').click()
  await signInAndRead()

  await page.getByRole('button', { name: '考试', exact: true }).click()
  await page.getByRole('article').first().getByRole('button', { name: '委托缴费' }).click()
  endSession()
  await button(page, '确定').click()
  await signInAndRead()
})

test('if a trainee edits a registration after the server has stored it, the app says that the edit was not submitted', async ({
  page,
  app,
  server,
}) => {
  server.store.rows('trainSignup').length = 0
  server.store.find('parameter', 'key', 'BJYQM')!.value = 'true'
  await app.open(`${detail}/InstitutionsDetail`, { id: 'organ-1' })
  server.fail('getParamValue', { silent: true, times: 2 })
  await fillProfile(page)
  // The app asks the server twice whether an invitation code is needed, and gets no response. So only the server can
  // refuse the registration.
  await expect.poll(() => server.calls('getParamValue').length).toBe(1)
  await button(page, '报名').click()
  await expect(page.getByText('班级邀请码不正确')).toBeVisible()
  expect(server.calls('getParamValue')).toHaveLength(2)
  await page.getByPlaceholder('请输入班级邀请码').fill('BJ1001')
  await page.route(
    /submitTrainSignup/,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await button(page, '报名').click()
  await expect(page.getByText(/不确定是否成功/)).toBeVisible()
  await page.goBack()
  await page.getByLabel('所在企业名称').fill('新企业')
  await button(page, '保存').click()
  await page.getByPlaceholder('请输入班级邀请码').fill('BJ1001')
  await button(page, '报名').click()
  await expect(page.getByText(/报名成功！.*之后的修改没有提交/)).toBeVisible()
  await expect(card(page, '低压电工作业初训班').getByText('待审核')).toBeVisible()
  expect(server.store.rows('trainSignup')).toHaveLength(1)
})

test('a trainee can pay a fee with a QR code, and the app then shows the fee as paid', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index', { data: 2 })
  const first = page.getByRole('article').first()
  await first.getByRole('button', { name: '理论缴费' }).click()
  const code = page.getByRole('img', { name: '缴费二维码' })
  await expect(code).toBeVisible()
  expect(await code.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(100)

  await button(page, '刷新二维码').click()
  await expect(page.getByText(/1[78]\d秒后可重新点击！/)).toBeVisible()
  expect(server.calls('examineCostQr')).toHaveLength(1)

  await button(page, '缴费').click()
  await expect(page.getByText('未缴费或缴费失败!')).toBeVisible()
  await expect(page.getByText(/1\d\d秒后可重新点击！/)).toBeVisible()
  expect(server.calls('examineCostQr')).toHaveLength(1)

  // If the response is lost, the app must not say that the payment has failed.
  server.fail('examineCostQuery', { silent: true, times: 1 })
  await button(page, '缴费').click()
  await expect(page.getByText('网络异常，请稍后重试')).toBeVisible()
  await expect(page.getByText('未缴费或缴费失败!')).toBeHidden()

  const [order] = server.store.rows('payOrder')
  await page.request.post(`${server.origin}/stand-in/pay/${order.id}`)
  // The phone closes the app while the payment app is open. The trainee must not pay twice.
  await page.reload()
  await expect(page.getByText('该费用已缴纳')).toBeVisible()
  await button(page, '缴费').click()
  await expect(page.getByText('缴费成功！')).toBeVisible()
  await expect(first.getByText('￥56(已缴)')).toBeVisible()
  await expect(first.getByRole('button', { name: '理论缴费' })).toHaveCount(0)
})

test('if a trainee has paid in another app, the list of examinations shows the fee as paid, even after the back key', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index', { data: 2 })
  const first = page.getByRole('article').first()
  await first.getByRole('button', { name: '理论缴费' }).click()
  await expect(page.getByRole('img', { name: '缴费二维码' })).toBeVisible()
  await page.request.post(`${server.origin}/stand-in/pay/${server.store.rows('payOrder')[0].id}`)
  await page.goBack()
  await expect(first.getByText('￥56(已缴)')).toBeVisible()
})

test('if the payment QR code of a fee fails to load, the page does not show the QR code of another fee', async ({
  page,
  app,
  server,
}) => {
  const fee = { id: 'examine-1', payFee: 56, xyId: 'student-1', ksname: 'A&payCategory=2', kstype: 0, payCategory: 1 }
  const code = page.getByRole('img', { name: '缴费二维码' })
  // After a lost response, the trainee can immediately request the QR code again.
  server.fail('examineCostQr', { silent: true, times: 1 })
  await app.open('pages/practical/PayCost/PayCost', fee)
  await expect(page.getByRole('alert')).toContainText('网络异常，请稍后重试')
  await button(page, '刷新二维码').click()
  await expect(code).toBeVisible()
  await expect(page.getByText('A&payCategory=2')).toBeVisible()
  const shown = await code.getAttribute('src')

  server.fail('examineCostQr', { json: { code: 500, success: false, msg: '支付系统维护中' } })
  await app.open('pages/practical/PayCost/PayCost', { ...fee, id: 'examine-6' })
  await expect(page.getByText(/支付系统维护中\s*1\d\d秒后可重新获取/)).toBeVisible()
  await expect(code).toHaveCount(0)
  await app.open('pages/practical/PayCost/PayCost', fee)
  await expect(code).toHaveAttribute('src', shown!)
})

test('the app does not replace a payment QR code automatically, because the trainee may have paid with it', async ({
  page,
  app,
  server,
}) => {
  const fee = { id: 'examine-1', payFee: 56, xyId: 'student-1', ksname: '考试', kstype: 0, payCategory: 1 }
  await app.open('pages/practical/PayCost/PayCost', fee)
  await expect(page.getByRole('img', { name: '缴费二维码' })).toBeVisible()
  // The phone closes the app while the payment app is open.
  server.fail('examineCostQr', { silent: true, times: 1 })
  await page.reload()
  await expect(page.getByRole('alert')).toContainText('网络异常，请稍后重试')
  await button(page, '缴费').click()
  await expect(page.getByText('未缴费或缴费失败!')).toBeVisible()
  await page.waitForTimeout(2300)
  expect(server.calls('examineCostQr')).toHaveLength(2)
  // The trainee can request a new QR code immediately.
  await button(page, '刷新二维码').click()
  await expect(page.getByText('是否跳过？')).toBeVisible()
})

test('a trainee can replace a payment order that is not paid yet', async ({ page, app, server }) => {
  const fee = { id: 'examine-1', payFee: 56, xyId: 'student-1', ksname: '考试', kstype: 0, payCategory: 1 }
  await app.open('pages/practical/PayCost/PayCost', fee)
  await expect(page.getByRole('img', { name: '缴费二维码' })).toBeVisible()
  const before = await page.getByRole('img', { name: '缴费二维码' }).getAttribute('src')
  // The phone closes the app while the payment app is open. The QR code is still valid.
  await page.reload()
  await expect(page.getByText('正在等待用户支付')).toBeVisible()
  await button(page, '取消').click()
  await expect(page.getByRole('img', { name: '缴费二维码' })).toHaveAttribute('src', before!)
  await page.reload()
  await button(page, '确定').click()
  await expect(page.getByRole('img', { name: '缴费二维码' })).not.toHaveAttribute('src', before!)
  expect(server.calls('examineCostQr').map((c) => c.query.SkipDDZF)).toEqual(['', '', '', '1'])
  // On another phone, no QR code is stored. So the app shows a message instead of the code.
  await page.evaluate(() => localStorage.removeItem('app:EWIMG'))
  await page.reload()
  await button(page, '取消').click()
  await expect(page.getByRole('alert')).toContainText('正在等待用户支付')
  // The trainee pays while the app asks whether to replace the order. The app must not show another QR code.
  await page.reload()
  await expect(page.getByText('是否跳过？')).toBeVisible()
  await page.request.post(`${server.origin}/stand-in/pay/${server.store.rows('payOrder')[0].id}`)
  await button(page, '确定').click()
  await expect(page.getByText('该费用已缴纳')).toBeVisible()
  await expect(page.getByRole('img', { name: '缴费二维码' })).toHaveCount(0)
})

test('if a trainee has replaced a payment order in another window, the page shows the QR code of the new order', async ({
  page,
  server,
}) => {
  const codeIn = (window: Page) => window.getByRole('img', { name: '缴费二维码' })
  const openPayment = async (window: Page) => {
    await window.goto(`${server.origin}/#/pages/index?data=2`)
    await window.getByRole('button', { name: '理论缴费' }).first().click()
  }
  await page.clock.install()
  await openPayment(page)
  const first = (await codeIn(page).getAttribute('src'))!
  const other = await page.context().newPage()
  await openPayment(other)
  await button(other, '确定').click()
  await expect(codeIn(other)).not.toHaveAttribute('src', first)
  const second = (await codeIn(other).getAttribute('src'))!
  await other.close()

  // The server refuses to create a third QR code.
  server.fail('examineCostQr', { json: { code: 500, success: false, msg: '支付系统维护中' } })
  await page.clock.fastForward('03:01')
  await button(page, '刷新二维码').click()
  await expect(page.getByRole('alert')).toContainText('支付系统维护中')
  await expect(codeIn(page)).toHaveAttribute('src', second)
})

for (const arrives of [true, false])
  test(`if the ${arrives ? 'response' : 'request'} is lost when a trainee replaces a payment order, they can try again`, async ({
    page,
    app,
    server,
  }) => {
    const fee = { id: 'examine-1', payFee: 56, xyId: 'student-1', ksname: '考试', kstype: 0, payCategory: 1 }
    const code = page.getByRole('img', { name: '缴费二维码' })
    const orders = () => server.store.rows('payOrder')
    await app.open('pages/practical/PayCost/PayCost', fee)
    await expect(code).toBeVisible()
    const first = (await code.getAttribute('src'))!
    await page.reload()
    await expect(page.getByText('是否跳过？')).toBeVisible()
    await page.route(
      '**/examineCostQr*',
      async (route) => {
        if (arrives) await route.fetch()
        await route.abort()
      },
      { times: 1 },
    )
    await button(page, '确定').click()
    await expect(page.getByText(/可能已失效/)).toBeVisible()
    // The old QR code stays visible: if the request never arrived, this code is still valid.
    await expect(code).toHaveAttribute('src', first)
    // The trainee may have paid just before they tap "缴费", so the app must not replace the order automatically.
    const before = server.calls('examineCostQr').length
    await button(page, '缴费').click()
    await expect(page.getByText('未缴费或缴费失败!')).toBeVisible()
    await page.waitForTimeout(2300)
    expect(server.calls('examineCostQr')).toHaveLength(before)
    if (!arrives) {
      await page.request.post(`${server.origin}/stand-in/pay/${orders()[0]!.id}`)
      await button(page, '刷新二维码').click()
      await expect(page.getByText('该费用已缴纳')).toBeVisible()
      expect(server.calls('examineCostQr')).toHaveLength(before)
      return
    }
    // When the page opens again, it does not show the old QR code. A trainee who keeps the old order can still request
    // a new QR code.
    expect(await page.evaluate(() => localStorage.getItem('app:EWIMG'))).toBeNull()
    await page.reload()
    await button(page, '取消').click()
    await expect(page.getByRole('alert')).toContainText('请点击刷新二维码')
    await button(page, '刷新二维码').click()
    await button(page, '确定').click()
    await expect(page.getByText(/可能已失效/)).toHaveCount(0)
    await expect(code).not.toHaveAttribute('src', first)
    expect(orders()).toHaveLength(1)
  })

test('an empty list of classes, courses or examinations says where the trainee finds the next step', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/index', { data: 1 })
  await expect(card(page, '培训中')).toBeVisible()
  await page.getByRole('button', { name: '筛选' }).click()
  await button(page, '主要负责人').click()
  await button(page, '确认').click()
  await expect(page.getByText('没有符合条件的培训报名')).toBeVisible()

  for (const table of ['trainSignup', 'examine']) server.store.rows(table).length = 0
  await page.getByRole('button', { name: '筛选' }).click()
  await button(page, '重置').click()
  await button(page, '确认').click()
  await expect(page.getByText('暂无培训报名，报名请到“首页-培训报名”')).toBeVisible()
  await button(page, '考试').click()
  await expect(page.getByText('暂无考试，报名请到“我的-考试报名”')).toBeVisible()
  // Classes and courses only appear after the office has accepted the registration, which the tab 培训 shows.
  for (const shortcut of ['理论学习', '实操预约']) {
    await button(page, '首页').click()
    await button(page, shortcut).click()
    await expect(page.getByText(/暂无.*课程，报名状态请看“培训”/)).toBeVisible()
    await page.goBack()
  }
})

test("a trainee can let their organisation pay a fee, but can't change this in the hour before the examination", async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/exam/exam')
  const first = page.getByRole('article').first()
  const entrust = async () => {
    await first.getByRole('button', { name: '委托缴费' }).click()
    await button(page, '确定').click()
  }
  // The server reports success, but has changed nothing. The app must notice this when it reloads the list.
  server.fail('updataEntrustPay', { json: { code: 200, success: true, data: null, msg: '操作成功' }, times: 1 })
  await entrust()
  await expect.poll(() => server.calls('getMyExamList').length).toBe(2)
  await expect(page.getByText(/成功/)).toHaveCount(0, { timeout: 1 })
  await entrust()
  await expect(page.getByText('委托成功！')).toBeVisible()
  await expect(first.getByText('已委托')).toBeVisible()

  const soon = new Date(Date.now() + 8 * 3_600_000 + 59 * 60_000).toISOString().slice(0, 19).replace('T', ' ')
  const examination = server.store.find('examine', 'examineId', 'examine-1')!
  examination.examTheoryTime = soon
  await page.reload()
  await first.getByRole('button', { name: '取消委托' }).click()
  await button(page, '确定').click()
  await expect(page.getByText('考前一小时不可缴费')).toBeVisible()
  expect(server.calls('updataEntrustPay')).toHaveLength(2)

  // The office postpones the examination while the list is open.
  examination.examTheoryTime = '2099-05-01 09:00:00'
  await first.getByRole('button', { name: '取消委托' }).click()
  await button(page, '确定').click()
  await expect(first.getByText('2099-05-01')).toBeVisible()
  await first.getByRole('button', { name: '取消委托' }).click()
  await button(page, '确定').click()
  await expect(page.getByText('取消成功！')).toBeVisible()
})

test('a trainee can download their admission card, and gets a message if the card is not ready yet', async ({
  page,
  app,
  server,
}) => {
  const admitted = server.store.find('examine', 'examineId', 'examine-2')!
  Object.assign(admitted, { examplanName: '电工A/B班考试', examTheoryTime: '2027-01-07 09:00:00' })
  await app.open('pages/exam/exam')
  const paid = page.getByRole('article').filter({ hasText: '已缴费' }).first()
  for (const [json, message] of [
    [{ code: 400, success: false, msg: '准考证尚未生成' }, '准考证尚未生成'],
    [{ code: 200, success: true, data: '', msg: '操作成功' }, '没有取到准考证'],
  ] as const) {
    server.fail('downloadCard', { json, times: 1 })
    await paid.getByRole('button', { name: '下载准考证' }).click()
    await expect(page.getByText(message)).toBeVisible()
  }
  server.fail('/bladex/card/', { status: 500, text: '', times: 1 })
  await paid.getByRole('button', { name: '下载准考证' }).click()
  await expect(page.getByText('保存失败！')).toBeVisible()
  await paid.getByRole('button', { name: '下载准考证' }).click()
  await expect(page.getByText('已保存在准考证 电工A-B班考试 2027-01-07 09-00.pdf')).toBeVisible()
})

test('a trainee can view their certificates and results, and save the image of a certificate', async ({
  page,
  app,
  server,
}) => {
  await app.open('pages/user/certificate/cardList')
  for (const [json, message] of [
    [{ code: 400, success: false, msg: '证件正在制作' }, '证件正在制作'],
    [{ code: 200, success: true, data: '', msg: '操作成功' }, '没有取到证件图片'],
  ] as const) {
    server.fail('CertificateImage', { json, times: 1 })
    await page.getByText('低压电工作业').click()
    await expect(page.getByText(message)).toBeVisible()
  }
  await page.getByText('低压电工作业').click()
  const picture = page.getByRole('img', { name: '证件图片' })
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(100)
  await button(page, '下载证书').click()
  await expect(page.getByText('是否保存图片到手机？')).toBeVisible()
  const saved = page.waitForEvent('download')
  await button(page, '确定').click()
  await saved
  await expect(page.getByText('保存成功！')).toBeVisible()

  await app.open('pages/user/performance/performance')
  await expect(page.getByText('理论 85分，实操 90分').first()).toBeVisible()
  await page.getByText('考试类型').first().click()
  await page.locator('.van-dropdown-item__option', { hasText: '换证' }).click()
  await expect.poll(() => server.calls('transcript/getPageList').at(-1)!.query.examType).toBe('2')
})
