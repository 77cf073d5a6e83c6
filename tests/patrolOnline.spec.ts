/*
 * Tests of patrols that the user fills in, saves and submits online, also when the server refuses a save or a colleague
 * works on the same task.
 */
import type { Row } from '../src/platform/types'
import { expect, test } from './fixture'
import { answer, formOn, giveCode, holdPhotos, keptValues, savedIsSaid } from './forms'
import {
  createDeclaredPatrol,
  declarationOn,
  expectText,
  fillChange,
  fillRecord,
  find,
  newTask,
  openSurvey,
  openTask,
  ROUTE,
  saves,
  signInAs,
  submitAll,
  tab,
  tap,
  taskOf,
  TO_DO,
  villageOn,
} from './patrol'

// The save is first tried on an untouched form, which the app must refuse with a request for the
// patrol level. The list of saves below counts from the start of the test, so its single entry
// also proves that this refused attempt sent nothing.
test('when the user saves a patrol that found no change, the task of the patrol is marked as done', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = formOn(page, ROUTE)
  await expect(form.row('XCLEVEL')).toBeVisible()
  await form.save.click()
  await expectText(page, '请选择巡查级别！')
  await fillRecord(page)
  // Two quick clicks must lead to one save. A second request would add a second entry to the list
  // below.
  await form.save.dblclick()
  await savedIsSaid(page)
  expect(saves(server)).toEqual(['XC_RECORD/SaveEntity'])
  // A patrol without photos sends no request for files.
  expect(server.calls('BusinessFileinfoRelate')).toEqual([])
  // In the stored record, ISYHDCHANGE is 1 for "no change", 2 for a change and 3 for a write-off.
  // With 1 there is no declaration, so DECLAREGUID stays empty.
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({
    XCLEVEL: 'B',
    XCINFO: '裂缝加宽',
    XCPEOPLE: '陈志强',
    ISYHDCHANGE: 1,
    DECLAREGUID: '',
  })
  // The save alone sets this status; nothing was submitted. It depends on the answer about the
  // hazard point: a later test saves a patrol without that answer, and its task keeps the status
  // 待巡查.
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
})

test('the form of a patrol shows the name of its hazard point, whatever list opened it', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = newTask(server)
  await openTask(page, app, task)
  // The exact match accepts an element whose whole text is the name. A longer text that merely
  // contains the name doesn't count.
  const nameOn = (route: string) => formOn(page, route).form.getByText(task.DISASTERNAME, { exact: true })
  await expect(nameOn(ROUTE)).toBeVisible()
  await app.open('pages/user/myTodo/myTodo')
  // The list is inside an iframe of the page, so its elements can be reached only through the
  // frame. The form that its button opens is an ordinary page again and belongs to the route
  // TO_DO, not ROUTE.
  const list = page.locator('.webview iframe').contentFrame()
  await list.getByPlaceholder('请输入查询关键字').fill(task.DISASTERNAME)
  await list.getByPlaceholder('请输入查询关键字').press('Enter')
  await list.getByRole('button', { name: '巡排查', exact: true }).first().click()
  await expect(nameOn(TO_DO)).toBeVisible()
})

test('if submitting a patrol fails halfway, the retry repeats only the requests that have not succeeded', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await submitAll(page)
  // The app opens the tab in which a required value is missing.
  await expectText(page, '请输入威胁户数！')
  await expect(tab(page, '隐患点变更')).toHaveAttribute('aria-selected', 'true')
  await form.fill('WXHS', '12')
  // The declaration and the survey are tabs of one form, and both have a row with this field name.
  // first() is the one in the declaration, last() the one in the survey.
  await form.row('DISASTERUNITNAME').first().locator('input').fill('老鹰岩滑坡')
  await tab(page, '调查表').click()
  // The survey gets the new name of the hazard point from the declaration.
  await expect(form.row('DISASTERUNITNAME').last().locator('input, textarea')).toHaveValue('老鹰岩滑坡')

  // The refusal applies to one request, so the next attempt gets the normal answer of the server.
  server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } }, times: 1 })
  await submitAll(page)
  await expectText(page, '任务已关闭')
  // This refusal has Success: true. Only the type 0 inside Result and the message tell that the
  // approval was not started, so the app must look at the inner result before it reports a
  // success.
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await expectText(page, '没有审批人')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The attempt with the missing number of households adds nothing here. The next one saves the
  // declaration and is refused at the record (2 requests). The one after that repeats the record,
  // saves the survey, submits the record and is refused at CommitSH (4). The last repeats CommitSH
  // alone (1), which makes 7. The order matters too: all three parts are saved before the first
  // submitting request.
  expect(saves(server)).toEqual([
    'DECLARE/SaveBySH',
    'XC_RECORD/SaveEntity',
    'XC_RECORD/SaveEntity',
    'LANDSLIP_HISTORY/SaveWithSH',
    'XC_RECORD/SubmitEntity',
    'DECLARE/CommitSH',
    'DECLARE/CommitSH',
  ])
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(record.ISYHDCHANGE).toBe(2)
  const declaration = find(server, 'DECLARE', 'GUID', record.DECLAREGUID)
  // The user typed the new name into DISASTERUNITNAME, but the declaration must also carry it as
  // DISASTERNAME. STATETYPE is U for a change and D for a write-off, and AUDITSTATUS is 3 once the
  // approval has started.
  expect(declaration).toMatchObject({
    WXHS: '12',
    STATETYPE: 'U',
    DISASTERNAME: '老鹰岩滑坡',
    AUDITSTATUS: '3',
    ISTASKASSIGNMENT: '1',
    orzLongitude: { degree: expect.any(Number) },
  })
  // The form has a row "place" that shows the address as one text. It belongs to the form and must
  // not be stored with the declaration.
  expect(declaration).not.toHaveProperty('place')
  // Comparing with an array of one element also checks the length, so the repeated attempts must
  // not have stored a second survey for this declaration.
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === record.DECLAREGUID)).toMatchObject([
    { DISASTERUNITNAME: '老鹰岩滑坡', SJLY: '2' },
  ])
})

test('the app reads the status of a patrol while its last part is being saved, but submits the patrol only after this save', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await fillChange(page, '一村')
  // The save of the survey stays unanswered until refuse() is called, and then it is refused once.
  // This leaves time to see what the app does while the request is still running.
  const refuse = server.hold('SaveWithSH', { json: { Success: false, Result: { message: '系统繁忙' } }, times: 1 })
  await submitAll(page)
  // The read must arrive while the save is still held. If the app waited for the save first, this
  // poll would time out.
  await expect.poll(() => server.calls('GetFlowList').length).toBe(1)
  refuse()
  await expectText(page, '系统繁忙')
  // No submitting request follows the refused survey. An app that had submitted too early would
  // show an XC_RECORD/SubmitEntity here.
  expect(saves(server)).toEqual(['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity', 'LANDSLIP_HISTORY/SaveWithSH'])
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The first three entries come from the failed attempt and are skipped. The retry starts at the
  // survey, because the declaration and the record were already saved.
  expect(saves(server).slice(3)).toEqual(['LANDSLIP_HISTORY/SaveWithSH', 'XC_RECORD/SubmitEntity', 'DECLARE/CommitSH'])
})

test('if a longitude in the survey is invalid, the patrol form shows a warning, and a second tap saves the patrol', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  const form = await fillChange(page, '一村')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  // A longitude can't be greater than 180 degrees, so 1036.5 is out of range, as if a decimal
  // point had slipped.
  await survey.locator('[data-field="LONGITUDE"] input').fill('1036.5')
  await form.save.tap()
  await expect(page.getByText(/“1036.5”不是经度/)).toBeVisible()
  // Wait: the second tap saves the patrol only if it comes at least half a second after the warning.
  await page.waitForTimeout(600)
  // Without this check the test would also pass if the first tap had saved the patrol in spite of
  // the warning.
  expect(saves(server)).toEqual([])
  await form.save.tap()
  await savedIsSaid(page)
})

test('a declaration that writes off a hazard point shows all its saved values when the user edits it again', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  // find returns the stored row itself, so this changes the data of the server. It must happen
  // before the form is opened, because the form takes the address from there. The added text is
  // the part of the address below the town.
  find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE).LOCATION += '花溪村三组'
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '核销隐患点')
  await tab(page, '隐患点核销').click()
  await form.fill('DISASTERUNITNAME', '青龙嘴老滑坡')
  await form.row('orzLongitude').getByLabel('经度秒').fill('9')
  await form.row('place').click()
  // Confirm without a choice: the picker already shows the town of the point. The village in the address stays.
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await form.fill('WXHS', '3')
  // The form shows the label, while the server stores a code: this choice is saved as A. When the
  // declaration is opened again, the form must turn A back into the label.
  await form.pick('FHHXTJ', '已完成工程治理')
  await form.save.click()
  await savedIsSaid(page)
  expect(saves(server)).toEqual(['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity'])
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({
    FHHXTJ: 'A',
    STATETYPE: 'D',
    DISASTERLEVEL: /./,
    TOWNNAME: '玉堂街道',
  })

  const { DISASTERNAME: DISASTERUNITNAME } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  // The name passed here comes from the task, but the declaration was saved with the name 青龙嘴老滑坡.
  // The form must show the saved name and not the one it was opened with.
  const saved = { XCRECORDGUID: GUID, DECLAREGUID, DISASTERUNITNAME, ISYHDCHANGE: 3 }
  await app.open(ROUTE, { ...task, type: 'edit', ...saved })
  await expect(form.row('XCINFO')).toBeVisible()
  await tab(page, '隐患点核销').click()
  await expect(form.row('FHHXTJ')).toContainText('已完成工程治理')
  await expect(form.row('DISASTERUNITNAME').locator('input')).toHaveValue('青龙嘴老滑坡')
  await expect(form.row('orzLongitude').getByLabel('经度秒')).toHaveValue('9')
  await expect(form.row('place')).toContainText('都江堰市玉堂街道花溪村三组')
  await form.fill('HXSM', '已搬迁')
  await form.save.click()
  await savedIsSaid(page)
  // Exactly one declaration has the new text, and it is the one from the first save. The second
  // save must therefore update it instead of creating another.
  expect(server.store.rows('DECLARE').filter((r) => r.HXSM === '已搬迁')).toMatchObject([{ GUID: DECLAREGUID }])
})

test("a patrol of a known hazard point can be saved with an incomplete survey, but a patrol of a new point can't", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  // This is the stored row and not a copy, so the checks below see what each save has changed in
  // it.
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
  // An empty town makes the survey incomplete. The first save must accept this, as the hazard
  // point is known to the server.
  Object.assign(survey, { TOWN: '', TOWNNAME: '' })
  const form = formOn(page, ROUTE)
  await app.open(ROUTE, query)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await form.save.click()
  await savedIsSaid(page)
  expect(survey).toMatchObject({ VILLAGE: '一村', TOWNNAME: '' })

  const points = server.store.rows('HAZARDBASICINFO')
  const at = points.findIndex(({ UNIFIEDCODE }) => UNIFIEDCODE === query.UNIFIEDCODE)
  // Without its row in this table the hazard point counts as new. The array is the table itself,
  // so the removal takes effect for the next request.
  points.splice(at, 1)
  await app.open(ROUTE, query)
  await openSurvey(page)
  await villageOn(page).fill('二村')
  await form.save.click()
  await expectText(page, '请选择乡镇！')
  // The refused save must not have changed the survey: it still has the village from the first
  // save, not 二村.
  expect(survey.VILLAGE).toBe('一村')
})

// The values of the declaration can be copied only when there is a survey to copy them to. Each of
// the two tests delays one of the requests that the form needs for this, so that the user's input
// comes first.
for (const [late, call] of [
  ['the survey', 'GetDetailInfoByDc'],
  ['the patrol record', 'XC_RECORDApi/GetFormJson'],
] as const)
  test(`if the declaration is filled in while ${late} is still loading, its values are copied to the survey`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const { query } = await createDeclaredPatrol(server, 2)
    const release = server.hold(call)
    await app.open(ROUTE, query)
    await tab(page, '隐患点变更').click()
    const change = formOn(page, ROUTE)
    const { field } = declarationOn(page)
    await field('THREATENPEOPLE').fill('99')
    await field('THREATENASSETS').fill('88')
    // The level is a choice and the two fields above are typed numbers, so both kinds of input are
    // checked. 中型 is stored as C and 小型 as D.
    await change.row('DISASTERLEVEL').first().click()
    await page.getByRole('option', { name: '中型', exact: true }).click()
    release()

    await openSurvey(page)
    await change.section('滑坡危害').click()
    const survey = change.form.getByRole('tabpanel', { name: '调查表' })
    const row = (name: string) => survey.locator(`[data-field="${name}"]`)
    await expect(row('THREATENPEOPLE').locator('input')).toHaveValue('99')
    await expect(row('THREATENASSETS').locator('input')).toHaveValue('88')
    await expect(row('DISASTERLEVEL')).toContainText('中型')
    // If the user corrects the level in the survey, a restart of the app must not replace it by the level in the
    // declaration.
    await row('DISASTERLEVEL').click()
    await page.getByRole('option', { name: '小型', exact: true }).click()
    // A mere tap into the declaration must not replace the corrected number in the survey, either.
    await row('THREATENASSETS').locator('input').fill('77')
    await tab(page, '隐患点变更').click()
    // The click on the next field takes the focus away from this one without a change. The
    // declaration still has 88 here, and leaving the field must not copy it over the 77 in the
    // survey.
    await field('THREATENASSETS').click()
    await field('THREATENPEOPLE').click()
    await tab(page, '调查表').click()
    // Reload only after the correction is in the kept draft, otherwise the restored form could
    // lack it. The declaration has level C, so a D can come only from the survey.
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('"DISASTERLEVEL":"D"')
    await page.reload()
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    await openSurvey(page)
    await change.save.click()
    await savedIsSaid(page)
    const declared = { THREATENPEOPLE: '99', THREATENASSETS: '88', DISASTERLEVEL: 'C' }
    expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID)).toMatchObject(declared)
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    // The two parts now differ on purpose. 99 was copied and left alone, while 77 and D are the
    // user's corrections in the survey.
    expect(stored).toMatchObject({ THREATENPEOPLE: '99', THREATENASSETS: '77', DISASTERLEVEL: 'D' })
  })

test('if the user takes back the code of a hazard point in a patrol, the declaration has the whole address again', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const point = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  point.LOCATION += '花溪村三组'
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await openSurvey(page)
  await tab(page, '隐患点变更').click()
  const place = form.row('place')
  await expect(place).toContainText(point.LOCATION)
  // The answer has the values of the real point, with the code and county replaced because they
  // come after the spread. The address in the declaration must follow to the other county.
  await answer(page, 'getCODE', { ...point, UNIFIEDCODE: '510182019001', COUNTY: '510182', COUNTYNAME: '彭州市' })
  await expect(place).toContainText('彭州市')
  // The code now belongs to the hazard point again. The address must come back in full, including
  // the part below the town that was added above.
  await giveCode(page, point.UNIFIEDCODE)
  await expect(place).toContainText(point.LOCATION)
})

test('in a saved patrol with another code, the user can take back the code of the hazard point and save it', async ({
  page,
  app,
  server,
}) => {
  const { task, query } = await createDeclaredPatrol(server, 2)
  // Both stored parts get the other code, as if the patrol had been saved with it. The task keeps
  // its own code, which is the one to return to.
  for (const [table, field] of [
    ['DECLARE', 'GUID'],
    ['LANDSLIP_HISTORY', 'SJLYID'],
  ] as const)
    find(server, table, field, query.DECLAREGUID).UNIFIEDCODE = '510181019001'
  await app.signIn('field')
  await app.open(ROUTE, query)
  await openSurvey(page)
  const code = formOn(page, ROUTE).row('UNIFIEDCODE').last()
  await expect(code).toContainText('510181019001')
  await code.click()
  // A page that lies behind another one is inert, so this finds the page on top, where the code is
  // put together.
  const codePage = page.locator('.page:not([inert])')
  await codePage.getByText('行政区划', { exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  // Wait until the page has proposed a number, so that the proposal can't arrive later and replace
  // the input. Then type the last four digits of the task's code; for 510181019001 these would be
  // 9001.
  await expect(codePage.getByLabel('顺序号')).toHaveValue(/\d{4}/)
  await codePage.getByLabel('顺序号').fill(task.UNIFIEDCODE.slice(-4))
  await codePage.locator('.action-bar').getByRole('button', { name: '确定' }).click()
  await expect(code).toContainText(task.UNIFIEDCODE)
  await formOn(page, ROUTE).save.click()
  await savedIsSaid(page)
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).UNIFIEDCODE).toBe(task.UNIFIEDCODE)
})

test("a colleague's correction appears in the declaration after its save, and replaces no input in the survey", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '新村')
  await form.section('滑坡危害').click()
  await form.row('DISASTERLEVEL').last().click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  // The colleague changes the hazard point after the form has loaded it. The user has chosen a
  // level in the survey but has not typed a number of people, so the two values must be treated
  // differently.
  Object.assign(find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE), { DISASTERLEVEL: 'C', THREATENPEOPLE: '30' })
  // The declaration is saved before the record. Refusing the record therefore stops the save
  // halfway and leaves the form open, with the declaration already on the server.
  server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } }, times: 1 })
  await form.save.click()
  await expectText(page, '任务已关闭')
  await tab(page, '隐患点变更').click()
  await expect(declarationOn(page).field('THREATENPEOPLE')).toHaveValue('30')
  await form.save.click()
  await savedIsSaid(page)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).DISASTERLEVEL).toBe('C')
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  // The survey keeps the user's level D although the declaration has C. It takes over the 30
  // people, because the user had entered nothing there.
  expect(survey).toMatchObject({ DISASTERLEVEL: 'D', THREATENPEOPLE: '30' })
})

test('if the task list does not show a declaration yet, the patrol opens with it, and keeps what the user has typed meanwhile', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const showRecord = server.hold('XC_RECORDApi/GetFormJson')
  // The empty DECLAREGUID is what an outdated list would pass on. The form can learn of the
  // declaration only from the patrol record, which is held back until showRecord() is called.
  await app.open(ROUTE, { ...query, DECLAREGUID: '' })
  await tab(page, '隐患点变更').click()
  const form = formOn(page, ROUTE)
  const people = form.row('THREATENPEOPLE').locator('input')
  await people.fill('45')
  // The photo is still being prepared when the saved declaration arrives. It has to end up with
  // that declaration, just like the typed number.
  const preparePhotos = await holdPhotos(page)
  await form.addPhoto('', form.form.getByRole('tabpanel', { name: '隐患点变更' }))
  showRecord()
  await expect(form.row('XCINFO')).toBeAttached()
  await preparePhotos()
  // Only the saved declaration has the number of households.
  await expect(async () => {
    // Loading the declaration can change the form after the tab was opened, so each round opens
    // the tab again. The short timeouts end a failed round early enough for another try.
    await tab(page, '隐患点变更').click({ timeout: 2000 })
    await expect(form.row('WXHS').locator('input')).toHaveValue('3', { timeout: 2000 })
  }).toPass()
  await expect(people).toHaveValue('45')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // A single match with the known GUID shows that the input went into the saved declaration and
  // that no second one was created. String() makes the comparison work for a number as well as for
  // a text.
  expect(server.store.rows('DECLARE').filter(({ THREATENPEOPLE }) => String(THREATENPEOPLE) === '45')).toMatchObject([
    { GUID: query.DECLAREGUID, WXHS: '3' },
  ])
  // The photo must belong to the saved declaration, although it was added before the form knew of
  // it. The poll allows for a binding that is stored after the message about the save.
  await expect.poll(() => server.store.rows('mediaBinding')).toMatchObject([{ owner: query.DECLAREGUID }])
})

test('a declaration that the user corrected from "write-off" to "change" is submitted for approval as a change', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 3)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(form.row('STATETYPE')).toContainText('变更')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The latest approval entry must say U. The declaration was created for a write-off, so a D here
  // would mean that the approval got the old kind.
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
})

test('if the user corrects a patrol from "write-off" to "change" on the to-do page, the app asks for a new declaration', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 3)
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await expectText(page, /保存成功！申请表还没有填写/)
  // The existing declaration is for a write-off and doesn't fit the new answer. The record must
  // drop the link to it, which is why the app asks for another one.
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

test('if a colleague declares a write-off while the user changes the patrol to "change", the patrol is not linked to this declaration', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 3)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const { ISYHDCHANGE, DECLAREGUID } = record
  // Put the record back to the state before the colleague's declaration, and keep the two values
  // to restore them later.
  Object.assign(record, { ISYHDCHANGE: 1, DECLAREGUID: '' })
  await app.open(TO_DO, { data: JSON.stringify({ guid: task.GUID }) })
  const form = formOn(page, TO_DO)
  // The page must have loaded the old answer before the record changes. Otherwise it could already
  // start with the colleague's values, and there would be no conflict to test.
  await expect(form.row('ISYHDCHANGE')).toContainText('无变化')
  Object.assign(record, { ISYHDCHANGE, DECLAREGUID })
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await form.save.click()
  await expectText(page, /保存成功！/)
  // The user's answer is stored, but the write-off that appeared in the meantime must not become
  // the declaration of a change.
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: '' })
})

test('a patrol that a colleague submitted is read-only until the approval refuses it', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 3)
  const record = find(server, 'XC_RECORD', 'GUID', query.XCRECORDGUID)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '没有变化')
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await openSurvey(page)
  // signInAs gives a function that sends requests in the name of this user. The two calls submit
  // the record and then the declaration, in the same order as the app, while the user's form is
  // still open.
  const colleague = await signInAs(server, 'xianji')
  await colleague(`TBL_XC_RECORDApi/SubmitEntity?keyValue=${query.XCRECORDGUID}`)
  await colleague(`TBL_DECLAREApi/CommitSH?keyValue=${query.DECLAREGUID}`)
  await form.save.click()
  await expect(page.getByText(/申请表正在审批.*您填写的内容会保留/)).toBeVisible()
  await tap(page, '打开')
  await expectText(page, /申请表正在审批/)
  const findings = form.row('XCINFO').locator('textarea')
  // After 打开 the form shows the stored text, not the user's 没有变化. That input is kept apart and
  // offered again further down.
  await expect(findings).toHaveValue('已巡查')
  await expect(findings).not.toBeEditable()
  await expect(form.save).toHaveCount(0)
  // The save that came too late must have changed neither the record nor, as the next line checks,
  // the kind of the declaration.
  expect(record).toMatchObject({ XCINFO: '已巡查', ISYHDCHANGE: 3 })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).STATETYPE).toBe('D')

  const [item] = server.store.rows('AUDITINFO').filter(({ BUSINESSID }) => BUSINESSID === query.DECLAREGUID)
  const county = await signInAs(server, 'xianji')
  Object.assign(item!, { REPORTER: 'diaocha' })
  // ISTG 0 refuses the declaration. After that the patrol can be edited again, and the kept input
  // can be restored and saved.
  await county(`TBL_AUDITINFOApi/AuditComit?keyValue=${item!.GUID}`, { ISTG: '0', OPTION: '材料不足' })
  await app.open(ROUTE, query)
  await tap(page, '恢复')
  await expect(findings).toHaveValue('没有变化')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ XCINFO: '没有变化', ISYHDCHANGE: 2 })
})

test('if a colleague has already saved a patrol for the same task, the user can add their input to that patrol', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  // The server stores the declaration, but the request that saves the patrol record never arrives.
  await page.route(/XC_RECORDApi\/SaveEntity/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  // The colleague's patrol is for the same task, so the task now has a record with another GUID
  // than the one the user tried to save.
  const { query } = await createDeclaredPatrol(server, 2, ['xianji', '唐敏'])
  await form.save.click()
  await expectText(page, /^唐敏已经填写了这条任务/)
  await tap(page, '打开')
  await tap(page, '恢复')
  // Both patrols have their own findings, so the user has to choose between them. This picks the
  // user's text, while the name of the colleague stays in XCPEOPLE.
  await page.getByRole('radio', { name: /裂缝加宽/ }).click()
  await tap(page, '恢复')
  await expect(form.row('XCPEOPLE').locator('input')).toHaveValue('唐敏')
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await form.save.click()
  await savedIsSaid(page)
  // The task must have one record, the colleague's, with the chosen findings. A second element
  // would mean that the user's patrol had been stored beside it.
  expect(server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)).toMatchObject([
    { GUID: query.XCRECORDGUID, DECLAREGUID: query.DECLAREGUID, XCPEOPLE: '唐敏', XCINFO: '裂缝加宽' },
  ])
  // The 12 households were typed into the user's own declaration and must have moved to the
  // declaration of the colleague.
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).WXHS).toBe('12')
})

test("if the user doesn't answer whether the hazard point has changed, the patrol is saved without a declaration", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...saved }
  server.store.rows('XC_RECORD').push(record)
  const declared = server.store.rows('DECLARE').length
  const edit = () =>
    app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  await edit()
  // Just looking at the survey must not count as declaring a change. The number of declarations is
  // compared at the end.
  await openSurvey(page)
  await tab(page, '巡排查记录').click()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '无异常，已告知住户')
  await form.save.click()
  await savedIsSaid(page)
  expect(record).toMatchObject({ ...saved, XCINFO: '无异常，已告知住户' })
  const taskStatus = () => find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS
  // Without an answer about the hazard point, a save leaves the task open. Only the submission
  // below marks it as done.
  expect(taskStatus()).toBe('待巡查')
  await edit()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常，已告知住户')
  await submitAll(page)
  await expect.poll(taskStatus).toBe('已巡查')
  expect(server.store.rows('DECLARE')).toHaveLength(declared)
})

test('if the user declares a change but has not chosen the result of the patrol, the patrol is saved with the result "changed"', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  // The patrol was started on the to-do page. There the user doesn't have to answer whether the hazard point has
  // changed.
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '裂缝加宽', ISYHDCHANGE: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, DECLAREGUID: '', ...saved }
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  await tab(page, '隐患点变更').click()
  // One value in the declaration is enough to show that the user declares a change. The question
  // itself stays unanswered, and the save must fill in the 2.
  await form.fill('WXHS', '12')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // The number 12 identifies the new declaration, whose GUID the test can't know beforehand. The
  // record must be linked to it.
  expect(record).toMatchObject({ ISYHDCHANGE: 2, DECLAREGUID: find(server, 'DECLARE', 'WXHS', '12').GUID })
})

test("the user can't submit a patrol from the list while a part of the patrol is not saved", async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task, query } = await createDeclaredPatrol(server, 2)
  const list = () => app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await app.open(ROUTE, query)
  await tab(page, '调查表').click()
  await villageOn(page).fill('一村')
  await page.route(/SaveWithSH/, (route) => route.abort(), { times: 1 })
  await page.getByRole('button', { name: '保存', exact: true }).click()
  await expectText(page, /不确定是否成功/)
  await list()
  // A locator is evaluated again at each use, so this one still finds the row after the dialogs
  // below.
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: task.DISASTERNAME })
  await row.getByRole('button', { name: '提交' }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expectText(page, /没有保存到服务器/)
  // The app must stop before it sends anything: the survey with 一村 is missing on the server, and
  // submitting the patrol would leave it out.
  expect(server.calls('SubmitEntity')).toEqual([])

  await row.getByRole('button', { name: '编辑' }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('一村')
  // The server refuses to start the approval. The user then corrects the survey.
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await expectText(page, /没有审批人/)
  await villageOn(page).fill('二村')
  // Leave the page only after the correction is in the kept draft, because the list must then
  // offer to continue with it.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')
  await list()
  await page.getByRole('button', { name: '继续填写', exact: true }).click()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await submitAll(page)
  await expectText(page, '提交成功！')
  // The server must have the corrected village and not the 一村 that was saved before the refused
  // approval. The status 3 below shows that the approval has started this time.
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)).toMatchObject({ VILLAGE: '二村' })
  expect(find(server, 'DECLARE', 'GUID', query.DECLAREGUID).AUDITSTATUS).toBe('3')
})
