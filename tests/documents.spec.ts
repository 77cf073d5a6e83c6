/*
 * Reading and editing the documents of a hazard point: the prevention plan, the work card, and a card for each
 * household.
 */
import type { Page, Route } from '@playwright/test'
import type { StandIn } from '../backend/server'
import { expect, test } from './fixture'
import { formOn, keptValues, savedIsSaid } from './forms'

const TABS = 'pages/application/disasterreport/disasterdetailtabs/qfqcTab'
const LIST = 'pages/application/qcqf/qcqfList'
const EDITOR = 'pages/application/qcqf/LkybManage/LkybManage'
const CARD = 'pages/application/qcqf/BZDetail/BZDetail'
/**
 * The order matters where tests map over `[PLANS, WORKS]` and destructure the result: the plan
 * comes first, then the work card.
 */
const [PLANS, WORKS, CARDS] = ['QCQF_DISASTERPREVENTIO', 'QCQF_WORKUNDERSTANDCARD', 'QCQF_ESCUNDERSTANDCARD']

/**
 * This reads the first stored plan at the time of the call. A test that adds, removes or moves
 * plans should keep the result in a constant first.
 */
const codeOf = (server: StandIn) => String(server.store.rows(PLANS)[0].UNIFIEDCODE)
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })
/**
 * The text may occur more than once on a page, and an assertion on several matches would fail, so
 * only the first match is checked. `exact` has no effect if `text` is a regular expression.
 */
const expectText = (page: Page, text: string | RegExp) =>
  expect(page.getByText(text, { exact: true }).first()).toBeVisible()
/**
 * Has the body of each save request that reached the server, in order. This includes requests
 * whose response a test drops afterwards, so a save that is repeated after a lost response counts
 * twice.
 */
const saves = (server: StandIn) => server.calls('QCQFSaveForm').map(({ body }) => body)

test('a household card that is opened beside the prevention plan and the work card also shows data from them', async ({
  page,
  app,
  server,
}) => {
  const code = codeOf(server)
  // `&`, `=` and `#` separate the parts of a URL. If this address were passed in a URL without
  // encoding, it would be cut off, and the full text could not appear below.
  server.store.find(CARDS, 'UNIFIEDCODE', code)!.ADDRESS = 'A&B=C#1 组'
  await app.signIn('field')
  await app.open(TABS, { UNIFIEDCODE: code, type: 'detail' })
  await expectText(page, '人员撤离路线')
  await tab(page, '工作明白卡').click()
  await expectText(page, '治安保卫单位')
  await tab(page, '避灾明白卡').click()
  await expect(page.getByRole('listitem')).toHaveCount(12)
  await page.getByText('张世明').click()
  await expectText(page, 'A&B=C#1 组')
  // Finds the group in the description list that has exactly this label and returns its value.
  // Without `exact`, '救护单位' would also match '救护单位联系电话'.
  const value = (label: string) =>
    page.locator('dl > div', { has: page.getByText(label, { exact: true }) }).locator('dd')
  await expect(value('年龄1')).toHaveText('52')
  await expect(value('预警信号')).toHaveText('连续急促锣声')
  await expect(value('救护单位')).toHaveText('镇卫生院')

  // A household card that is opened from its list can't load the prevention plan and the work card, so the rows from
  // these documents stay empty. The household record has copies of the phone numbers in these documents, but the page
  // doesn't show them, because they may be outdated.
  await app.open('pages/application/disasterreport/disasterdetailtabs/bzmblist', { DISASTERCODE: code })
  await page.getByText('张世明').click()
  // An empty row proves nothing while the record is still loading. A filled row shows that the
  // data has arrived, so the check for empty rows below is meaningful.
  await expect(value('撤离路线')).not.toHaveText('')
  for (const label of ['灾害点名称', '监测人联系电话', '救护单位联系电话']) await expect(value(label)).toHaveText('')
})

test('the user can call a watcher from the list of documents and from the prevention plan', async ({
  page,
  app,
  server,
}) => {
  for (const plan of server.store.rows(PLANS)) plan.GROUPMONITORINGSTAFFTEL = '139-0000-0001'
  // The locator is evaluated again at each use, so it works for both pages that the test opens.
  // `:not([inert])` leaves out pages that are inert, which may contain the same number. The
  // visible number keeps its hyphens, but the `tel:` link must not have them.
  const call = page.locator('.page:not([inert])').getByRole('link', { name: '139-0000-0001' }).first()
  await app.signIn('field')
  await app.open(LIST)
  await expect(call).toHaveAttribute('href', 'tel:13900000001')
  await app.open(TABS, { UNIFIEDCODE: codeOf(server), type: 'detail' })
  await expect(call).toHaveAttribute('href', 'tel:13900000001')
})

test('the prevention plan and the work card can be saved only after both have been loaded', async ({
  page,
  app,
  server,
}) => {
  const code = codeOf(server)
  // The test never types into this field. It must come back in `entity2` when the form is saved,
  // which shows that saving does not lose values the user has not touched.
  server.store.find(WORKS, 'UNIFIEDCODE', code)!.OWNFIELD = 'kept'
  server.fail('WORKUNDERSTANDCARDApi/GetEntity', { status: 500, times: 1 })
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: code, type: 'edit' })
  const form = formOn(page, EDITOR)
  const retry = page.getByRole('button', { name: /重试|重新加载/ }).first()
  await expect(retry).toBeVisible({ timeout: 60_000 })
  // The work card has failed to load at this point, so this click must not send anything. The
  // proof comes later: `saves(server)` must contain exactly one body, the one from the save after
  // the restore.
  await form.save.click()
  await retry.click()

  await form.section('防灾预案信息').click()
  await form.fill('plan.ALARMSIGNAL', '三声长锣')
  await form.addPhoto('附件')
  await tab(page, '工作明白卡').click()
  await form.section('监测预报').click()
  await form.fill('work.MONITORMAJORSIGNS', '井水变浑')
  await form.addPhoto('附件')

  // The phone closes the app and restores the page.
  await expect.poll(() => server.calls('UplodaFile').length).toBe(2)
  // A recorded upload only shows that the request has arrived. The pause gives the page time to
  // process the response and keep its state before the reload discards whatever is only in memory.
  await page.waitForTimeout(1000)
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  // The second click of the double click must not start another save, because the check below
  // expects exactly one request.
  await form.save.dblclick()
  await savedIsSaid(page)
  expect(saves(server)).toEqual([
    {
      UNIFIEDCODE: code,
      entity: expect.objectContaining({ ALARMSIGNAL: '三声长锣' }),
      entity2: expect.objectContaining({ MONITORMAJORSIGNS: '井水变浑', OWNFIELD: 'kept' }),
    },
  ])
  // Each call has a list of files as its body. The lists are joined, so the result is the same
  // whether the photos are linked in one call or in two.
  const owners = () =>
    server
      .calls('BusinessFileinfoRelate')
      .flatMap(({ body }) => body.map((file: { belongobjectid: string }) => file.belongobjectid))
  // Each photo must belong to the `GUID` of its own document: one to the plan, one to the work
  // card. Both lists are sorted because the order of linking doesn't matter, and the check polls
  // because linking may end after the message about the save.
  const keys = [PLANS, WORKS].map((table) => server.store.find(table, 'UNIFIEDCODE', code)!.GUID)
  await expect.poll(() => owners().sort()).toEqual(keys.sort())
})

test('if the response to the save of new documents is lost, saving them again creates no duplicates', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(LIST)
  await page.getByRole('button', { name: '新增', exact: true }).click()
  const form = formOn(page, EDITOR)
  await expect(form.row('basic.UNIFIEDCODE')).toBeVisible()
  await tab(page, '工作明白卡').click()
  await form.save.click()
  await expectText(page, '请选择统一编号！')

  // The list of documents also consists of `.row-card` elements, so the route is needed to click a
  // card on the selection page and not one on another page.
  const choose = async (route: string) => page.locator(`.page[data-route="${route}"] .row-card`).first().click()
  await form.row('basic.UNIFIEDCODE').click()
  await choose('pages/application/qcqf/selectBH/selectBH')
  // Waits until the chosen point has filled the row. Six characters without a space are needed, so
  // a five-character label such as '灾害点名称' is not enough on its own.
  await expect(form.row('basic.DISASTERNAME')).toContainText(/\S{6}/)
  await form.section('防灾预案信息').click()
  await form.row('plan.MONITORRESPONSIBLE').click()
  await choose('pages/application/qcqf/selectZRR/selectZRR')
  await form.row('plan.GROUPMONITORINGSTAFF').click()
  await choose('pages/application/qcqf/selectQCQFR/selectQCQFR')
  await expect(form.row('plan.GROUPMONITORINGSTAFFTEL').locator('input')).toHaveValue(/^139/)

  // The server stores the documents, but its response is lost.
  const [plans, works] = [PLANS, WORKS].map((table) => server.store.rows(table).length)
  await page.route(
    '**/QCQFSaveForm*',
    async (route) => {
      // `fetch` passes the request on to the server, which stores the documents, and `abort` then
      // makes the request fail for the page. Because of `times: 1`, the second save gets its
      // response.
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  await form.save.click()
  await expect(page.getByText(/^两卡一表（\d+）$/)).toBeVisible()
  const [first, second] = saves(server)
  expect(first.entity).toMatchObject({ UNIFIEDCODE: first.UNIFIEDCODE, GUID: '', MONITORMETHOD: '' })
  // `exec` returns the province only if it consists of six digits, and otherwise `undefined`. A
  // code such as '510000' is therefore compared with itself, while a name such as '四川省' makes the
  // check fail.
  expect(first.entity2).toMatchObject({
    UNIFIEDCODE: '',
    GUID: '',
    PROVINCE: /^\d{6}$/.exec(first.entity2.PROVINCE)?.[0],
  })
  // The first save had an empty `GUID`, which stands for a new document. The second has to carry
  // the key that the server assigned in the meantime, or the server would get the same documents
  // as new ones again.
  expect(second.entity.GUID).toBe(server.store.find(PLANS, 'UNIFIEDCODE', first.UNIFIEDCODE)!.GUID)
  expect([PLANS, WORKS].map((table) => server.store.rows(table).length)).toEqual([plans + 1, works + 1])
})

test('if a colleague has already created the plan of a hazard point, the user can add their own input to it', async ({
  page,
  app,
  server,
}) => {
  const { store } = server
  await app.signIn('field')
  await app.open(LIST)
  await page.getByRole('button', { name: '新增', exact: true }).click()
  const form = formOn(page, EDITOR)
  await form.row('basic.UNIFIEDCODE').click()
  await page.locator('.page[data-route="pages/application/qcqf/selectBH/selectBH"] .row-card').first().click()
  // `innerText` in the next line reads the row once and doesn't wait. Without this check, it could
  // run before the code is shown, and the `!` after `exec` would hide that there is no match.
  await expect(form.row('basic.UNIFIEDCODE')).toContainText(/\d{8}/)
  const code = /\d{8,}/.exec(await form.row('basic.UNIFIEDCODE').innerText())![0]
  await form.section('防灾预案信息').click()
  await form.fill('plan.ALARMSIGNAL', '三声长锣')
  await form.fill('plan.ALARMPEOPLE', '冯大山')
  await form.addPhoto('附件')
  await expect.poll(() => server.calls('UplodaFile').length).toBe(1)
  const theirs = { ALARMTEL: '13811112222', ALARMPEOPLE: '李秀英' }
  // The documents of the colleague appear only after the user has chosen the point and typed their
  // input, so the form can't know about them until it saves.
  store.rows(PLANS).push({ GUID: 'their-plan', UNIFIEDCODE: code, ...theirs })
  store.rows(WORKS).push({ GUID: 'their-card', UNIFIEDCODE: code })

  await form.save.click()
  await page.getByRole('button', { name: '打开', exact: true }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  // The user and the colleague have entered different names for the person who raises the alarm, so the user has to
  // choose.
  const choosing = page.getByRole('dialog').filter({ hasText: '恢复上次填写的内容' })
  await choosing.getByText('李秀英').click()
  await choosing.getByRole('button', { name: '恢复', exact: true }).click()
  await form.save.click()
  await expect(page.getByText(/^两卡一表（\d+）$/)).toBeVisible()
  // Only one plan may exist for the point. It keeps the phone number and the name from the
  // colleague, the latter because the user chose it in the dialog, and gains the alarm signal,
  // which only the user had entered.
  expect(store.rows(PLANS).filter(({ UNIFIEDCODE }) => UNIFIEDCODE === code)).toMatchObject([
    { GUID: 'their-plan', ALARMSIGNAL: '三声长锣', ...theirs },
  ])
  // The photo was uploaded when the user's plan had no key yet. It must end up with the plan of
  // the colleague and must be linked only once.
  await expect
    .poll(() => server.calls('BusinessFileinfoRelate').flatMap(({ body }) => body))
    .toMatchObject([{ belongobjectid: 'their-plan' }])

  // The draft of the new plan has been deleted, so the form doesn't offer it again.
  await page.getByRole('button', { name: '新增', exact: true }).click()
  // `toHaveCount(0)` also passes on a page that has not loaded yet, so the test first makes sure
  // that the form is there and reacts.
  await expect(form.row('basic.UNIFIEDCODE')).toBeVisible()
  await form.row('basic.UNIFIEDCODE').click()
  await expect(page.getByRole('button', { name: '恢复', exact: true })).toHaveCount(0)
})

test('if the user does not want to move the documents of a hazard point to another point, the form shows the first point again', async ({
  page,
  app,
  server,
}) => {
  const code = codeOf(server)
  const plan = server.store.find(PLANS, 'UNIFIEDCODE', code)!
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: code, type: 'edit' })
  const form = formOn(page, EDITOR)
  const point = form.row('basic.UNIFIEDCODE')
  await expect(point).toContainText(code)
  // The text of the whole form is kept and later compared as a whole. This also finds a field that
  // still shows data from the other point, even if the code itself is correct again.
  const firstPoint = await form.form.innerText()
  await point.click()
  await page.locator('.page[data-route="pages/application/qcqf/selectBH/selectBH"] .row-card').first().click()
  await expect(point).not.toContainText(code)
  await form.section('防灾预案信息').click()
  await form.fill('plan.ALARMSIGNAL', '三声长锣')
  await form.save.click()
  await page.getByRole('alertdialog').getByRole('button', { name: '取消' }).click()
  // The text was recorded before the test switched to another section, so the test returns to the
  // first section before it compares.
  await form.section('基本信息').first().click()
  await expect(point).toContainText(code)
  expect(await form.form.innerText()).toBe(firstPoint)
  expect(saves(server)).toEqual([])

  // Now the documents stay with their point, so the app does not ask.
  await form.save.click()
  // The alarm signal was typed before the user declined the move. Declining must reset the point
  // but not this input.
  await expect.poll(() => plan.ALARMSIGNAL).toBe('三声长锣')
  // The work card must be saved with the location of the first point, not with that of the point
  // which was chosen in between.
  const { PROVINCE, OUTDOORCODE, LOCATION } = server.store.find('HAZARDBASICINFO', 'UNIFIEDCODE', code)!
  expect(saves(server)).toMatchObject([{ UNIFIEDCODE: code, entity2: { PROVINCE, OUTDOORCODE, LOCATION } }])
})

test('documents can move to a hazard point only if it has none, and can be saved again after a move without a response', async ({
  page,
  app,
  server,
}) => {
  const plan = server.store.rows(PLANS)[0]!
  const firstCode = plan.UNIFIEDCODE
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: firstCode, type: 'edit' })
  const form = formOn(page, EDITOR)
  await form.row('basic.UNIFIEDCODE').click()
  await page.locator('.page[data-route="pages/application/qcqf/selectBH/selectBH"] .row-card').first().click()
  await expect(form.row('basic.UNIFIEDCODE')).not.toContainText(firstCode)
  const newCode = (await form.row('basic.UNIFIEDCODE').innerText()).match(/\d+/)![0]

  // The colleague's plan occupies the new point. The app has to notice this after the user
  // confirms the move and before it saves, since no save request may reach the server. Dropping
  // the plan below makes the point free again.
  server.store.put(PLANS, 'GUID', { GUID: 'colleague', UNIFIEDCODE: newCode })
  await form.save.click()
  await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('此灾害点的预案已由他人填写')).toBeVisible()
  expect(saves(server)).toEqual([])
  server.store.drop(PLANS, 'GUID', 'colleague')

  const loseResponse = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  await page.route(/QCQFSaveForm/, loseResponse, { times: 1 })
  // The server carries out this move, but the page doesn't learn of it. The new point now has a
  // plan, namely the user's own, and the next save must not mistake it for the plan of someone
  // else.
  await form.save.click()
  await expect(page.getByText('没有收到服务器的答复')).toBeVisible()
  await form.section('防灾预案信息').click()
  // This text is only in the second save, so finding it in the store proves that the second save
  // was accepted and not just the first.
  await form.fill('plan.ALARMSIGNAL', '三声长锣')
  await form.save.click()
  // The plan is looked up by its `GUID`, because its `UNIFIEDCODE` changes with the move.
  await expect
    .poll(() => server.store.find(PLANS, 'GUID', plan.GUID))
    .toMatchObject({
      UNIFIEDCODE: newCode,
      ALARMSIGNAL: '三声长锣',
    })
})

test('if the user types text into the prevention plan, a new household card contains this text before the plan is saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: codeOf(server), type: 'edit' })
  const editor = formOn(page, EDITOR)
  await editor.section('防灾预案信息').click()
  await editor.fill('plan.ALARMSIGNAL', '三声长锣')
  await tab(page, '避灾明白卡').click()
  await expect(editor.form.locator('.row-card')).toHaveCount(12)
  await editor.form.getByRole('button', { name: '新增', exact: true }).click()
  const card = formOn(page, CARD)
  await card.save.click()
  await expectText(page, '请输入户主姓名！')
  await card.fill('HOUSEHOLDERNAME', '冯大山')
  await card.section('家庭成员基本情况').click()
  await card.fill('AGE18', '30')
  await card.save.click()
  await expect(editor.form.getByText('冯大山')).toBeVisible()
  // The birth date depends on the clock of the browser, so the year is read there and not in the
  // test process.
  const year = await page.evaluate(() => new Date().getFullYear())
  // The alarm signal comes from the unsaved text in the editor. `AGE8` is derived from the age in
  // `AGE18`: with 30 in the year 2025, it is '1995-01-01'. `AGE1`, which the user has not filled,
  // stays empty.
  expect(server.store.find(CARDS, 'HOUSEHOLDERNAME', '冯大山')).toMatchObject({
    UNIFIEDCODE: codeOf(server),
    ALARMSIGNAL: '三声长锣',
    MEDICALCAREUNIT: '镇卫生院',
    AGE18: '30',
    AGE8: `${year - 30}-01-01`,
    AGE1: '',
  })

  // Opening another household card closes the editor with its unsaved input, so the app asks first.
  await editor.form.getByRole('button', { name: '详情' }).first().click()
  await page.getByRole('button', { name: '继续填写' }).click()
  await tab(page, '防灾预案表').click()
  await expect(editor.row('plan.ALARMSIGNAL').locator('textarea')).toHaveValue('三声长锣')
})

test('if the user discards their input in the prevention plan, a household card contains the saved plan again', async ({
  page,
  app,
  server,
}) => {
  const plan = server.store.find(PLANS, 'UNIFIEDCODE', codeOf(server))!
  // Some servers leave out empty fields.
  delete plan.ALARMSIGNAL
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: codeOf(server), type: 'edit' })
  const editor = formOn(page, EDITOR)
  await editor.section('防灾预案信息').click()
  await editor.fill('plan.ALARMSIGNAL', '三声长锣')
  await editor.fill('plan.ALARMTEL', '13900000000')
  await tab(page, '避灾明白卡').click()
  await editor.form.getByRole('button', { name: '编辑' }).first().click()
  await page.getByRole('button', { name: '离开' }).click()
  const card = formOn(page, CARD)
  await card.section('监测与预警').click()
  // The saved phone number shows that the plan has arrived in the card. Only then does the absence
  // of the discarded text in the next check mean anything.
  await expect(card.row('ALARMTEL')).toContainText(String(plan.ALARMTEL))
  // The stored plan has no `ALARMSIGNAL` at all, so no saved value would overwrite a leftover of
  // the discarded input. The card must not show this text even so.
  await expect(card.row('ALARMSIGNAL')).not.toContainText('三声长锣')
})

test('if the prevention plan of a hazard point is not saved yet, the list still shows its new household cards', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(EDITOR)
  const editor = formOn(page, EDITOR)
  await editor.row('basic.UNIFIEDCODE').click()
  await page.locator('.page[data-route="pages/application/qcqf/selectBH/selectBH"] .row-card').first().click()
  await expect(editor.row('basic.UNIFIEDCODE')).toContainText(/\d{8}/)
  await tab(page, '避灾明白卡').click()
  await editor.form.getByRole('button', { name: '新增', exact: true }).click()
  const card = formOn(page, CARD)
  await card.fill('HOUSEHOLDERNAME', '冯大山')
  await card.save.click()
  // The list has one entry, so exactly one card is allowed, and its text must contain the name.
  await expect(editor.form.locator('.row-card')).toHaveText([/冯大山/])

  // The card keeps its point, although the user has not saved the plan in which they have chosen this point.
  await editor.form.getByRole('button', { name: '编辑' }).click()
  await page.getByRole('button', { name: '离开' }).click()
  await card.section('基本情况').click()
  await expect(card.row('UNIFIEDCODE')).toContainText(/\d{8}/)
})

test('if the save of a household card got no response, editing and saving it again creates no second card', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(EDITOR, { UNIFIEDCODE: codeOf(server), type: 'edit' })
  await tab(page, '避灾明白卡').click()
  const editor = formOn(page, EDITOR)
  const card = formOn(page, CARD)
  const restore = page.getByRole('button', { name: '恢复', exact: true })
  const members = card.row('HOUSEHOLDSIZE').locator('input')
  await editor.form.getByRole('button', { name: '新增', exact: true }).click()
  await card.fill('HOUSEHOLDERNAME', '冯大山')
  await card.fill('HOUSEHOLDSIZE', '4')
  await page.waitForTimeout(500) // until the existing cards are loaded
  await page.route(/ESCUNDERSTANDCARD.*SaveForm/, async (route) => (await route.fetch(), route.abort()), {
    times: 1,
  })
  await card.save.click()
  await expectText(page, /不确定是否成功/)
  // The server now has the card with 4 members, while the page doesn't know whether the save
  // succeeded. The changed number distinguishes the user's draft from the stored card.
  await card.fill('HOUSEHOLDSIZE', '5')
  await page.goBack()

  // The card appears in the list because the first save did reach the server. Opening it must
  // offer the draft that was started as a new card, so that the next save updates this row.
  await editor.form.locator('.row-card', { hasText: '冯大山' }).getByRole('button', { name: '编辑' }).click()
  await restore.click()
  await expect(members).toHaveValue('5')
  await card.save.click()
  await savedIsSaid(page)
  expect(server.store.rows(CARDS).filter((row) => row.HOUSEHOLDERNAME === '冯大山')).toMatchObject([
    { HOUSEHOLDSIZE: '5' },
  ])
  // After the successful save, no draft may remain, or the app could offer outdated input again.
  expect(await keptValues(page, 'draft:')).toEqual([])
})

test('a changed filter takes effect only after the user has confirmed it with "确定"', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(LIST)
  // `queryJson` is a JSON string inside the body, so it has to be parsed separately. Only the
  // latest request counts, since the list is loaded again after each confirmed change.
  const lastFilter = () => JSON.parse(server.calls('GetPageListJsonQCQFSearchNew').at(-1)!.body.queryJson)
  const open = () => page.getByRole('button', { name: '筛选' }).click()
  const tile = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  await expect(page.getByText('两卡一表（14）')).toBeVisible()
  // A filter that is not set is sent as an empty string and not left out. `toEqual` therefore
  // checks all ten fields, and a field that keeps an old value is found.
  const blank = Object.fromEntries(
    [
      ...['DISASTERNAME', 'UNIFIEDCODE', 'DISASTERTYPE', 'LOCATION', 'MONITORRESPONSIBLE', 'GROUPMONITORINGSTAFF'],
      ...['PROVINCE', 'CITY', 'COUNTY', 'TOWN'],
    ].map((field) => [field, '']),
  )
  expect(lastFilter()).toEqual(blank)

  await open()
  await tile('滑坡').click()
  await tile('北京市').click()
  await tile('市辖区').click()
  await tile('确定').click()
  // The regions are chosen by name but sent as codes: '北京市' becomes '110000' and '市辖区' becomes
  // '110100'. The county and the town were not chosen and stay empty.
  await expect.poll(lastFilter).toEqual({ ...blank, DISASTERTYPE: '滑坡', PROVINCE: '110000', CITY: '110100' })
  await open()
  await tile('天津市').click()
  await tile('全部').click()
  // Going back closes the dialog without confirming. When it opens again, it must show the
  // confirmed choice and not '天津市' and '全部'.
  await page.goBack()
  await open()
  for (const name of ['滑坡', '北京市', '市辖区']) await expect(tile(name)).toHaveAttribute('aria-pressed', 'true')
  await page.getByPlaceholder('请输入灾害点名称').evaluate((box: HTMLInputElement) => {
    box.value = '青龙嘴'
    box.dispatchEvent(new Event('input', { bubbles: true }))
  })
  // The name was entered but never confirmed. The reset must clear it together with the confirmed
  // filters, so the next request equals `blank` again.
  await tile('重置').click()
  await expect.poll(lastFilter).toEqual(blank)
  await expect(page.getByText('两卡一表（14）')).toBeVisible()

  // The server answers, but reports a failure in the body. The row must stay: the next deletion
  // leads from 14 to 13, not to 12.
  server.fail('RemoveFormTwo', { json: { Success: false }, times: 1 })
  const remove = async () => {
    await page.getByRole('button', { name: '删除' }).first().click()
    await page.getByRole('button', { name: '确定', exact: true }).click()
  }
  await remove()
  await expectText(page, '删除失败！')
  await remove()
  await expect(page.getByText('两卡一表（13）')).toBeVisible()
  // The server deletes the row, but its response is lost. The list reloads and shows that the row is deleted.
  const loseResponse = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  await page.route(/RemoveFormTwo/, loseResponse, { times: 1 })
  await remove()
  await expect(page.getByText('两卡一表（12）')).toBeVisible()
  // The response is lost and the reload fails, too. Deleting the row once more succeeds.
  await page.route(/RemoveFormTwo/, loseResponse, { times: 1 })
  await page.route(/GetPageListJsonQCQFSearchNew/, (route) => route.abort(), { times: 1 })
  await remove()
  await expect(page.getByText('加载失败')).toBeVisible()
  // The list still shows the row that the server has already deleted, so this deletes the same row
  // again. The count falls from 12 to 11, because both attempts together remove only one row.
  await remove()
  await expect(page.getByText('两卡一表（11）')).toBeVisible()
})

for (const [records, list, address] of [
  ['documents', LIST, 'GetPageListJsonQCQFSearchNew'],
  ['surveys', 'pages/application/dataCollection/dataCollection', 'HAZARDBASICINFOApi/GetPageListJson'],
] as const)
  test(`while the list of ${records} reloads after a deletion, the user can delete the next row`, async ({
    page,
    app,
    server,
  }) => {
    for (const row of server.store.rows('HAZARDBASICINFO')) row.AUDITSTATUS = ''
    await app.signIn('field')
    await app.open(list)
    const cards = page.locator('.row-card')
    await expect(cards.nth(1)).toBeVisible()
    const [first, second] = await cards.locator('.title').allInnerTexts()
    // The response to the reload is held back until `release()`, so all steps in between run while
    // the list is still reloading.
    const release = server.hold(address)
    const question = page.getByRole('alertdialog')
    await cards.first().getByRole('button', { name: '删除' }).click()
    await expect(question).toContainText(first!)
    await question.getByRole('button', { name: '确定' }).click()
    // The first row must disappear without waiting for the reload. Otherwise, the next click would
    // hit the deleted row again, which the name in the second question would reveal.
    await expect(cards.first()).toContainText(second!)
    await cards.first().getByRole('button', { name: '删除' }).click()
    await expect(question).toContainText(second!)
    release()
  })

test('a user can add a person who is missing in the list of people', async ({ page, app, server }) => {
  const PEOPLE = 'pages/application/qcqf/selectQCQFR/selectQCQFR'
  await app.signIn('field')
  await app.open(PEOPLE)
  await page.getByRole('button', { name: '新增', exact: true }).click()
  const form = formOn(page, 'pages/application/qcqf/addQCQFR/addQCQFR')
  await form.save.click()
  await expect(form.row('OBSERVATIONPHONE')).toHaveAttribute('data-problem', '请输入电话！')
  await expect(form.row('REGION')).toHaveAttribute('data-problem', '请选择省！')
  await form.fill('OBSERVATIONPEOPLE', '冯大山')
  // The country code is not accepted, although the digits after it are the same as in the valid
  // number below.
  await form.fill('OBSERVATIONPHONE', '+8613908041234')
  await form.save.click()
  await expectText(page, '电话格式不正确！')
  await form.fill('OBSERVATIONPHONE', '13908041234')
  await form.save.click()
  await expectText(page, '请选择省！')
  await form.row('REGION').click()
  // The test confirms the dialog without choosing anything, so the saved region is the one that
  // the dialog offers at first: '510181' with the city '510100'.
  await page.getByRole('dialog').getByRole('button', { name: '确定', exact: true }).click()
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  // The first request came from opening the list. A second one shows that the list was loaded
  // again after the person was added.
  await expect.poll(() => server.calls('TBL_QCQF_OBSERVATIONApi/GetPageListJson').length).toBeGreaterThan(1)
  await page.getByPlaceholder('请输入用户名').fill('冯大')
  await page.getByRole('button', { name: '搜索' }).click()
  await expect(page.getByText('冯大山')).toBeVisible()
  // This is the first request to save a person. If one of the rejected attempts had been sent, its
  // body would be here instead and would lack the region.
  const [{ body }] = server.calls('TBL_QCQF_OBSERVATIONApi/SaveForm')
  expect(body).toMatchObject({
    GUID: '',
    UPDATETIME: '',
    COUNTY: '510181',
    COUNTRYNAME: '都江堰市',
    F_CityId: '510100',
  })
  // `REGION` exists only in the form. The server gets its parts in separate fields such as
  // `COUNTY` and `F_CityId`.
  expect(body).not.toHaveProperty('REGION')
})
