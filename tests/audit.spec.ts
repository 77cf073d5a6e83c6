/* Tests of the approval of declarations (审批), and of their list. */
import type { Page } from '@playwright/test'
import type { Row } from '../src/platform/types'
import { expect, slowDown, tapLate, test } from './fixture'
import { formOn, leaveWhileSaving, pickToday } from './forms'
import { signInAs } from './patrol'

const LIST = 'pages/application/AuditList/AuditList'
/**
 * Matches the page that is not `inert`. The locators below start from it, so they don't match the
 * same button or row on an inert page.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
const cards = (page: Page) => top(page).locator('.row-card')
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const tab = (page: Page, name: string) => top(page).getByRole('tab', { name, exact: true })
const title = (page: Page) => top(page).getByRole('heading', { level: 1 })
/**
 * The list sends its filter as a JSON string in the field `queryJson` of the request body. This
 * throws if there was no such call, so use it after a list has loaded.
 */
const query = (call?: { body?: unknown }): Row => JSON.parse((call!.body as Row).queryJson)

test('the user can search and filter the list of declarations, and reset the filter', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open(LIST)
  await expect(title(page)).toHaveText('审批（17）')
  // A function, because the filter must be read from the latest call at the moment of each check.
  const lastFilter = () => query(server.calls('AUDITINFOApi/GetPageListJson').at(-1))

  await top(page).getByText('修改类型').click()
  await page.getByRole('menuitem', { name: '核销' }).click()
  await expect(title(page)).toHaveText('审批（4）')
  await top(page).getByRole('button', { name: '筛选' }).click()
  await expect(page.getByRole('button', { name: '全部', pressed: true })).toBeVisible()
  await page.getByRole('button', { name: '已审批' }).click()
  await page.getByPlaceholder('请输入...').first().fill('斜坡')
  await page.getByRole('button', { name: '确定' }).click()
  await expect(title(page)).toHaveText('审批（1）')
  // The type chosen in the menu (核销, sent as `D`) must still apply when the dialog adds a status
  // and a name. Together they reduce the 4 items to 1.
  expect(lastFilter()).toMatchObject({ UPDATETYPE: 'D', SPSTATUS: '已审批', DISASTERUNITNAME: '斜坡', sidx: 'GUID' })
  await expect(top(page).getByRole('searchbox')).toHaveValue('斜坡')

  await top(page).getByRole('button', { name: '筛选' }).click()
  await page.getByRole('button', { name: '重置' }).click()
  await expect(title(page)).toHaveText('审批（17）')
  // `GUID` is the sort key from `sidx`. If it is the only value left that isn't empty, the reset
  // has cleared the type from the menu too, not just the fields of the dialog.
  expect(Object.values(lastFilter()).filter(Boolean)).toEqual(['GUID'])

  await top(page).getByRole('button', { name: '筛选' }).click()
  const name = page.getByPlaceholder('请输入...').first()
  await name.fill('滑坡')
  await name.press('Enter')
  await expect(title(page)).toHaveText('审批（8）')
  await expect(name).toBeHidden()
})

test('if the user taps an option of a menu twice, the second tap does not select another option', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(LIST)
  const menu = top(page).getByText('修改类型')
  await menu.waitFor()
  await slowDown(page)
  await menu.tap()
  const choice = page.getByRole('menuitem', { name: '变更' })
  await choice.tap({ trial: true }) // waits until the option has stopped moving
  const { x, y, height } = (await choice.boundingBox())!
  // A fixed point on the screen, not a locator: Playwright would follow the option while it moves,
  // but a finger taps the same place twice.
  const place = { x: x + 100, y: y + height / 2 }
  const firstTap = Date.now()
  await tapLate(page, place, firstTap)
  // The menu is closing, so another option has moved to the position of the tap.
  await expect.poll(async () => (await choice.boundingBox())?.y ?? 0, { intervals: [50] }).toBeLessThan(y - height)
  await tapLate(page, place, firstTap + 150)
  await expect(choice).toBeHidden()
  // The button of the menu now carries the name of the first choice. If the second tap had chosen
  // a neighbour, another name would stand here.
  await expect(top(page).getByRole('button', { name: '变更', exact: true })).toBeVisible()
})

test('on a slow network, a second tap on a status does not open the approval history twice', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('county')
  await app.open(LIST)
  const state = top(page).getByRole('button', { name: '审批中', exact: true }).first()
  await expect(state).toBeVisible()
  // The response comes 2.5 seconds late, which leaves time for a second tap while the page is
  // still opening. The request itself succeeds, because the history opens below.
  server.fail('GetBuzinesGuid', { delay: 2500 })
  await state.click()
  await expect(page.getByText('正在打开...')).toBeVisible()
  await state.click()
  await expect(page.getByText('正在打开，请稍候')).toBeVisible()
  await expect(title(page)).toHaveText('审批详情')
  await expect(page.getByText('正在打开...')).toHaveCount(0)
  expect(server.calls('GetBuzinesGuid')).toHaveLength(1)
})

test('an old list does not hide the opinion of a checker, nor show it for a second check that is still open', async ({
  page,
  app,
  server,
}) => {
  const item = server.store.rows('AUDITINFO').find(({ SJLY, LEVEL }) => SJLY === '2' && LEVEL === 3)!
  // The list is sorted by this key.
  item.GUID = 'z'
  // Decides directly at the server, as another account and without the browser. So the list on the
  // screen stays old, which this test needs. Fields in `decision` override the default `ISTG`.
  const decide = async (account: string, decision: object) =>
    (await signInAs(server, account))(`TBL_AUDITINFOApi/AuditComit?keyValue=${item.GUID}`, { ISTG: '1', ...decision })
  async function check(account: string, OPTION: string) {
    const task = server.store.rows('HC').findLast(({ AUDITGUID }) => AUDITGUID === item.GUID)!
    await (
      await signInAs(server, account)
    )(`TBL_HCApi/AuditHcGL?keyValue=${task.GUID}`, { ISTG: '1', OPTION })
    // Decisions are sorted by time, in whole seconds.
    await page.waitForTimeout(1000)
  }
  const listedItem = cards(page).filter({ hasText: item.DISASTERUNITNAME }).first()
  const checkStep = top(page).getByRole('listitem').filter({ hasText: '核查人' })
  await app.signIn('county')
  await app.open(LIST)
  await expect(listedItem).toBeVisible()
  // While the list stays open, a first check is requested and answered, and then another account
  // requests a second one. The list still shows 审批中, although the second check is open.
  await decide('xianji', { ISHC: '1', HCR: 'diaocha', OPTION: '请甲核查' })
  await check('diaocha', '甲：属实')
  await decide('shiji', { ISHC: '1', HCR: 'xianji', OPTION: '请乙核查' })
  await listedItem.getByRole('button', { name: '审批中' }).click()
  await expect(checkStep).toBeVisible()
  // This opinion belongs to the first check, which has ended. Beside the open second check it
  // would look like the answer of the second checker.
  await expect(checkStep).not.toContainText('甲：属实')

  // The opposite case: the reloaded list shows 核查中, then the check is answered and the next
  // approval follows. The old button still says that a check is open, yet the opinion must appear.
  await app.open(LIST)
  const openCheck = listedItem.getByRole('button', { name: '核查中' })
  await expect(openCheck).toBeVisible()
  await check('xianji', '乙：属实')
  await decide('shengji', { ISHC: '0', OPTION: '同意' })
  await openCheck.click()
  await expect(checkStep).toContainText('乙：属实')
})

test('if a declaration has no status, its approval history shows the status from the list', async ({
  page,
  app,
  server,
}) => {
  const item = server.store.rows('AUDITINFO').find(({ SJLY, LEVEL }) => SJLY === '2' && LEVEL === 3)!
  // The list is sorted by this key.
  item.GUID = 'z'
  // Removes the status from the declaration alone. The row in `AUDITINFO` keeps its own status, so
  // the history can still take it from the list.
  delete server.store.find('DECLARE', 'GUID', item.BUSINESSID)!.AUDITSTATUS
  await app.signIn('county')
  await app.open(LIST)
  await cards(page).first().getByRole('button', { name: '审批中' }).click()
  await expect(top(page).getByText('流程结束')).toBeVisible()
  await expect(top(page).getByText('审批中', { exact: true })).toBeVisible()
})

test("if the response to an approver's decision is lost, a retry does not save the decision twice", async ({
  page,
  app,
  server,
}) => {
  test.setTimeout(180_000)
  await app.signIn('county')
  await app.open(LIST)
  const report = cards(page).filter({ hasText: '速报' }).first()
  await report.getByRole('button', { name: '详情' }).click()
  await expect(tab(page, '速报')).toHaveAttribute('aria-selected', 'true')
  await expect(top(page).getByText('都江堰市自然资源局')).toBeVisible()
  await tab(page, '调查表').click()
  await expect(top(page).getByText('粉质粘土夹碎石').first()).toBeAttached()
  await tab(page, '灾害点范围').click()
  await expect(page.locator('.webview iframe')).toBeVisible()

  await tab(page, '审批').click()
  await expect(page.locator('.webview iframe')).toBeHidden()
  // An incomplete form is stopped with a message: first without a result, then with a requested
  // check but no checker. Neither attempt sends a decision, as the count of calls below confirms.
  await button(page, '提交').click()
  await expect(page.getByText('请选择审批结果！')).toBeVisible()
  await top(page).getByText('通过', { exact: true }).click()
  await top(page).locator('textarea').fill('请到现场核实')
  await top(page).getByText('需要核查').click()
  await button(page, '提交').click()
  await expect(page.getByText('请选择核查人！')).toBeVisible()
  await top(page).getByRole('button', { name: '核查人' }).click()
  await cards(page).filter({ hasText: '刘芳' }).click()
  // Choosing, removing and choosing again checks that the body sent below holds the second checker
  // and nothing of the first.
  await button(page, '移除核查人').click()
  await top(page).getByRole('button', { name: '核查人' }).click()
  await cards(page).filter({ hasText: '陈志强' }).click()

  // The server stores the decision, but its response is lost.
  await page.route(/AuditComit/, async (route) => void (await route.fetch(), await route.abort()), { times: 1 })
  await button(page, '提交').click()
  await expect(page.getByText('提交失败！')).toBeVisible()
  // The route above handles one request, so this retry could reach the server normally. The app
  // must notice that the decision is already stored and report success without sending it again.
  await button(page, '提交').click()
  await expect(page.getByText('提交成功！')).toBeVisible()
  expect(server.calls('AuditComit')).toHaveLength(1)
  expect(server.calls('AuditComit')[0]!.body).toEqual({
    ISTG: '1',
    ISHC: '1',
    HCR: 'diaocha',
    HCRREALNAME: '陈志强',
    OPTION: '请到现场核实',
    HCDATE: '',
  })

  // The list from which the form was opened shows the new status.
  await expect(report.getByRole('button', { name: '核查中' })).toBeVisible()
  // After the submission the frame of the map must be gone, not just hidden as after the change of
  // tab.
  await expect(page.locator('.webview')).toHaveCount(0)
  await report.getByRole('button', { name: '审批', exact: true }).click()
  await expect(page.getByText('当前数据您已审批！')).toBeVisible()
  await report.getByRole('button', { name: '核查中' }).click()
  await expect(top(page).getByRole('listitem').filter({ hasText: '县级审批人' })).toContainText(
    '处置意见：请到现场核实',
  )
  await expect(top(page).getByRole('listitem').first()).toContainText('何敏')

  // The colleague who was chosen for the on-site check finds this check in their task list, and later in their list of
  // processed tasks.
  const check = server.store.rows('HC').at(-1)!
  await app.signIn('field')
  await app.open('pages/application/onCheck/onCheck')
  const tasks = page.frameLocator('.webview iframe')
  await tasks.getByRole('searchbox').fill(check.DISASTERUNITNAME)
  // `fill` has left the focus in the search box inside the frame, so the key press arrives there.
  await page.keyboard.press('Enter')
  await tasks.getByRole('listitem').filter({ hasText: '速报' }).getByRole('button', { name: '详情' }).click()
  await tab(page, '核查').click()
  await top(page).getByText('不通过', { exact: true }).click()
  // The end of the test reads these two lines with `innerText`, because `toHaveText` with a string
  // treats a line break like a space.
  await top(page).getByRole('textbox', { name: '核查意见' }).fill('位置不符\n请重新测量')
  await button(page, '提交').click()
  await expect(page.getByText('提交成功！')).toBeVisible()

  await app.open('pages/user/processed/processed')
  await top(page).getByText('处理类型').click()
  await page.getByRole('menuitem', { name: '核查' }).click()
  await expect(cards(page)).toHaveCount(1)
  await cards(page).getByRole('button', { name: '核查' }).click()
  // The opinion keeps its lines: a refusal often lists several points.
  await expect.poll(() => top(page).getByText('处置意见：位置不符').innerText()).toBe('处置意见：位置不符\n请重新测量')
})

for (const [list, route] of [
  ['processed tasks', 'pages/user/processed/processed'],
  ['tasks to download', 'pages/application/downLoad/downLoad'],
])
  test(`the date filter of the ${list} covers its start date and its end date completely, even if both are the same day`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    await app.open(route)
    await expect(cards(page).first()).toBeVisible()
    await top(page).getByRole('button', { name: '筛选' }).click()
    await pickToday(page)
    await top(page).getByRole('dialog').getByRole('button', { name: '确定', exact: true }).click()
    // The Swedish locale writes a date as year-month-day, the form that the filter uses. The time
    // zone is fixed, because the day can differ from that of the machine: at 17:00 UTC it is
    // already 01:00 of the next day in Shanghai.
    const today = new Date().toLocaleDateString('sv', { timeZone: 'Asia/Shanghai' })
    const lastFilter = () => JSON.parse(server.calls('WorkProgressList').at(-1)!.body.queryJson)
    // Polled, because the request may leave some time after the tap. Start and end are the same
    // day, so without the two times the range would have no length.
    await expect.poll(lastFilter).toMatchObject({ STARTTIME: `${today} 00:00:00`, ENDTIME: `${today} 23:59:59` })
  })

test('if the response to a saved decision was lost, the approver cannot replace this decision with another one', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('county')
  await app.open(LIST)
  const report = cards(page).filter({ hasText: '速报' }).first()
  await report.getByRole('button', { name: '审批', exact: true }).click()
  await top(page).getByText('通过', { exact: true }).click()
  await top(page).locator('textarea').fill('情况属实')
  await page.route(/AuditComit/, async (route) => void (await route.fetch(), await route.abort()), { times: 1 })
  await button(page, '提交').click()
  await expect(page.getByText('提交失败！')).toBeVisible()
  // Now the form holds a decision that contradicts the stored one. Unlike after a plain retry, a
  // message of success would be wrong here: the user must read which decision the server has.
  await top(page).getByText('不通过', { exact: true }).click()
  await button(page, '提交').click()
  await expect(page.getByText('您上次提交的“通过”（情况属实）已经送达')).toBeVisible()
  await page.getByRole('button', { name: '知道了' }).click()
  await report.getByRole('button', { name: '审批', exact: true }).click()
  await expect(page.getByText('当前数据您已审批！')).toBeVisible()
  expect(server.calls('AuditComit')).toHaveLength(1)
})

// An early return is tested at two moments: while the save is running, and after it has ended but
// while the list still shows the old status.
for (const isSaving of [true, false])
  test(`if an approver left during the save of a decision and opens it again ${isSaving ? 'at once' : 'before the list has reloaded'}, they read that it is submitted`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('county')
    await app.open(LIST)
    const report = cards(page).filter({ hasText: '速报' }).first()
    const open = () => report.getByRole('button', { name: '审批', exact: true }).click()
    await open()
    const form = formOn(page, 'pages/user/ShenPi/ShenPi')
    await form.form.getByText('通过', { exact: true }).click()
    await form.fill('OPTION', '情况属实')
    const submit = form.form.getByRole('button', { name: '提交', exact: true })
    const listCalls = () => server.calls('AUDITINFOApi/GetPageListJson').length
    // The base for counting the two reloads: one more call after leaving, two more after the save.
    const callsBefore = listCalls()
    const endSave = await leaveWhileSaving(page, server, { form: form.form, save: submit }, 'AuditComit')
    // The list reloads when the user leaves the form, and again when the save has ended. Delay only the second reload.
    await expect.poll(listCalls).toBe(callsBefore + 1)
    // The order matters: the hold must start after the first reload has been requested and before
    // `endSave` triggers the second.
    const showNewList = server.hold('AUDITINFOApi/GetPageListJson')
    if (isSaving) {
      await open()
      await expect(page.getByText('上次的保存还没有结束，请稍候...')).toBeVisible()
      endSave()
    } else {
      endSave()
      // The second reload has been requested, but its response is held. So the row on the screen
      // is still the old one when the user opens the form again.
      await expect.poll(listCalls).toBe(callsBefore + 2)
      await open()
    }
    await expect(page.getByText('当前数据您已审批！')).toBeVisible()
    await expect(form.form).toHaveCount(0)
    showNewList()
  })

test('when an approver returns to a tab, the tab shows corrections by colleagues and keeps its scroll position', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('county')
  await app.open(LIST)
  await cards(page).filter({ hasText: '速报' }).first().getByRole('button', { name: '详情' }).click()
  await tab(page, '调查表').click()
  const panel = top(page).getByRole('tabpanel', { name: '调查表' })
  const soil = panel.getByText('粉质粘土夹碎石').first()
  await soil.evaluate((line) => line.scrollIntoView({ block: 'center' }))
  const before = (await soil.boundingBox())!.y
  await tab(page, '审批').click()
  await top(page).locator('textarea').fill('情况属实')

  // A colleague corrects the record meanwhile.
  for (const table of ['LANDSLIP', 'LANDSLIP_HISTORY', 'DCXM_LANDSLIP'])
    for (const row of server.store.rows(table))
      for (const [field, value] of Object.entries(row)) if (value === '粉质粘土夹碎石') row[field] = '含砾粉质粘土'
  // The change was made directly in the store, without any notice to the page. So the new value
  // can appear only if the tab loads the record again.
  await tab(page, '调查表').click()
  const changedValue = panel.getByText('含砾粉质粘土').first()
  await expect(changedValue).toBeInViewport()
  // With 0 digits, `toBeCloseTo` accepts a difference below half a pixel.
  expect((await changedValue.boundingBox())!.y).toBeCloseTo(before, 0)
  await tab(page, '审批').click()
  // The opposite rule holds for the form: its unsaved text must survive the change of tabs.
  await expect(top(page).locator('textarea')).toHaveValue('情况属实')
})

test('an approver can open the patrol of a declaration, with its reason and photos', async ({ page, app, server }) => {
  const { DISASTERUNITNAME: name, BUSINESSID: declaration } = server.store
    .rows('AUDITINFO')
    .findLast(({ SJLY }) => SJLY === '2')!
  const data = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  const node = '2f5d3c04-1a3e-4c0c-9a0f-3f2c8d5b7a01'
  const photo = { guid: 'photo', name: '裂缝.svg', node, path: 'photo.svg', type: 'image/svg+xml', data, at: 0 }
  // A photo takes two rows: the file itself, and a binding that ties the file to its owner, here
  // the declaration.
  server.store.rows('mediaFile').push(photo)
  server.store.rows('mediaBinding').push({ guid: 'photo', file: 'photo', owner: declaration, node })
  // Another patrol of the same point.
  const task = server.store.find('TASK_ASSIGNMENT', 'DECLAREGUID', declaration)!
  // The other patrol goes to the front of the table. Code that took the first patrol of the point,
  // instead of the one with this `DECLAREGUID`, would find the wrong one and miss the photo.
  server.store.rows('TASK_ASSIGNMENT').unshift({ ...task, GUID: 'earlier', DECLAREGUID: 'earlier' })
  const field = (name: string) => top(page).locator(`[data-field="${name}"]`).locator('input, textarea')
  await app.signIn('county')
  // The patrol can be reached from the approval form and from the details, where the tab 审批 must
  // be opened first.
  for (const buttonName of ['审批', '详情']) {
    await app.open(LIST)
    await cards(page).filter({ hasText: name }).getByRole('button', { name: buttonName, exact: true }).click()
    if (buttonName === '详情') await tab(page, '审批').click()
    await button(page, '巡查记录').click()
    await expect(field('XCINFO')).toHaveValue(/^后缘裂缝加宽/)
    await tab(page, '隐患点变更').click()
    await expect(field('JBXX')).toHaveValue(/坡脚新增两户居民$/)
    await expect(top(page).getByRole('tabpanel').locator('.tile', { hasText: '裂缝' })).toBeVisible()
  }
})

test('if a declaration was refused, the user who submitted it can see the reason', async ({ page, app, server }) => {
  const task = server.store.find('TASK_ASSIGNMENT', 'STATUS', '已巡查')!
  const [item, step] = [
    server.store.rows('AUDITINFO').find(({ STATUS }) => STATUS === '2')!,
    '坡体仍在变形，不予核销。',
  ]
  // Makes the refused approval belong to the declaration of this patrol, by both keys. The next
  // line sets the status of the declaration as well, so that the two records agree.
  item.BUSINESSID = item.SJLYID = task.DECLAREGUID
  server.store.find('DECLARE', 'GUID', task.DECLAREGUID)!.AUDITSTATUS = '2'
  await app.signIn('field')
  await app.open('pages/user/processed/processed')
  await cards(page).filter({ hasText: task.DISASTERNAME }).getByRole('button', { name: '巡排查', exact: true }).click()
  await expect(top(page).getByText('审批不通过')).toBeVisible()
  await expect(top(page).getByText(step)).toBeVisible()
})

test('if the phone closes the app and restores it, the approval form still shows the name of the hazard point', async ({
  page,
  app,
}) => {
  await app.signIn('county')
  // One list is part of the page, the other is in the frame of a webview. Locators are evaluated
  // at each use, so they can be created before the lists are open.
  for (const [list, rows] of [
    [LIST, top(page)],
    ['pages/user/myTodo/myTodo', page.frameLocator('.webview iframe')],
  ] as const) {
    await app.open(list)
    // The second button, so that a form which fell back to the first row would show another name.
    // The name is then read from the nearest ancestor of the button that contains bold text.
    const decide = rows.getByRole('button', { name: '审批', exact: true }).nth(1)
    // Read `textContent`, because this works even while the list is still moving onto the screen.
    const name = (await decide.locator('xpath=ancestor::*[.//b][1]//b').first().textContent())!
    await decide.click()
    const point = top(page).getByRole('definition').first()
    await expect(point).toHaveText(name)
    // Acts as if the phone put the app into the background, which is the app's chance to save its
    // state. The reload then removes whatever was kept only in memory.
    await page.evaluate(() => {
      Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
      document.dispatchEvent(new Event('visibilitychange'))
    })
    await page.reload()
    await expect(point).toHaveText(name)
  }
})
