/* Tests of patrols that the user fills in offline, and of their upload. */
import type { Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { FrameWithBridge, Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import { answer, continueOfflineAfter, formOn, keptValues, localRows, savedIsSaid, stayOffline } from './forms'
import {
  CALLS,
  createDeclaredPatrol,
  declarationOn,
  download,
  expectDeclared,
  expectText,
  fillChange,
  fillRecord,
  find,
  openSurvey,
  patrolOffline,
  ROUTE,
  SAVED_IN_PART,
  saves,
  submitAll,
  tab,
  tap,
  taskOf,
  uploadAll,
  villageOn,
} from './patrol'

const POINT = 'pages/application/dataCollection/common/landSlipForm/landSlipForm'
/** Shown offline above a declaration that was saved online earlier: the phone does not have the saved values. */
const DECLARED_ONLINE = /之前保存的申请表在服务器上/

/** Switches the app to offline mode. This takes effect when the test opens the next page. */
async function goOffline(page: Page) {
  // In `app:isOnline`, 2 means offline and 1 online. Tests that go on with the server after an
  // offline part set it to 1 again.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await stayOffline(page)
}

test('the user can save patrols and on-site checks offline, and upload them later', async ({ page, app, server }) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  const check = server.store.rows('HC')[0]!
  const names = [server.store.find('TASK_ASSIGNMENT', 'GUID', task.GUID)!.DISASTERNAME, check.DISASTERUNITNAME]
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  for (const name of names) await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  await expect(page.getByText('下载完成')).toHaveCount(2)
  await goOffline(page)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  // The answer 变更隐患点信息 calls for a declaration, and this can't be submitted offline, so the first
  // save reports that the patrol is saved in part. Later the test picks 无变化, the declaration is no
  // longer needed, and the save counts as complete: the task becomes 已巡查.
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/没有网络时不能提交，已填写的内容会保留/)).toBeVisible()
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '灾害点范围').click()
  const map = page.locator('.webview iframe')
  await expect(map).toBeVisible()
  // The map runs in a frame, and the test reads what the form handed over to it. LONGITUDE must be
  // a string that starts with a digit, so an empty value from the local data would fail here.
  const { rowData } = await map.evaluate((frame: FrameWithBridge) => frame.bridge!.self.extras.preload)
  expect(rowData).toMatchObject({ UNIFIEDCODE: task.UNIFIEDCODE, LONGITUDE: expect.stringMatching(/^\d/) })
  await tab(page, '巡排查记录').click()
  await form.pick('ISYHDCHANGE', '无变化')
  await form.addPhoto()
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  expect(await localRows(page, 'select STATUS from tbl_task_assignment')).toEqual([{ STATUS: '已巡查' }])

  // A new hazard point can't be saved offline, because its patrol does not belong to a task.
  await app.open(ROUTE, { type: 'add', DISASTERTYPE: '滑坡' })
  await form.save.click()
  await expect(page.getByText('新增的隐患点需要联网才能保存。')).toHaveCount(2)
  // The refused save must leave no trace: the one patrol on the phone is the one saved for the
  // task above.
  expect(await localRows(page, 'select GUID from tbl_xc_record')).toHaveLength(1)

  const openCheck = () =>
    app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  await openCheck()
  await page.getByText('不通过', { exact: true }).click()
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  expect(saves(server)).toEqual([])

  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // The app must not submit the check again online, because that would conflict with the pending upload.
  await openCheck()
  await expect(page.getByText('这次核查已保存在手机上，还没有上传。')).toBeVisible()
  await expect(page.getByPlaceholder('请输入')).toHaveValue('位置不对')
  // An unsaved change must block the upload. With 位置不对，差80米 in the field the app asks the user to
  // save first. Once the text is 位置不对 again, it equals the saved one and the upload page may open.
  await page.getByPlaceholder('请输入').fill('位置不对，差80米')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await expectText(page, '请先保存，再上传')
  await page.getByPlaceholder('请输入').fill('位置不对')
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  // The server stores the check, but the response is lost. The next upload detects that the check is already stored.
  await page.route(
    /AuditHcGL/,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  // The first tap runs into the lost answer. 继续上传 then goes on with what is left, and the photo of
  // the patrol may not be stored twice, hence the single row in mediaBinding.
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await page.getByRole('button', { name: '继续上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({ XCINFO: '裂缝加宽', ISYHDCHANGE: 1 })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
  expect(check).toMatchObject({ HCYJ: '位置不对', HCZT: '3' })
})

/** Starts an offline patrol of a point that was not downloaded. */
async function patrolWithoutDownload(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/dataCollection')
  // The list has to be filled from the server before the requests are blocked. The point itself is
  // not downloaded, so the patrol takes its name from the query: 甲坡 is what the task stored on the
  // phone must show later.
  await expect(page.getByRole('listitem').first()).toBeVisible()
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, DISASTERUNITNAME: '甲坡', type: 'xpc' })
  return { task, form: await fillRecord(page, '变更隐患点信息') }
}

test('offline, a patrol can be saved even if the survey of its hazard point was not downloaded', async ({
  page,
  app,
  server,
}) => {
  const { form } = await patrolWithoutDownload(page, app, server)
  await tab(page, '调查表').click()
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.getByText(/这个灾害点的调查表不在手机上/)).toBeVisible()
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  expect(await localRows(page, 'select XCINFO from tbl_xc_record')).toEqual([{ XCINFO: '裂缝加宽' }])
  expect(await localRows(page, 'select * from tbl_landslip_history')).toEqual([])
  // The task was not on the phone either. The save stores the task, because lists and uploads find a patrol by its
  // task.
  expect(await localRows(page, 'select DISASTERNAME, STATUS from tbl_task_assignment')).toEqual([
    { DISASTERNAME: '甲坡', STATUS: '待巡查' },
  ])
})

test('offline, if the survey of a patrol opens only after a retry, the save waits for the survey and includes its input', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await goOffline(page)
  // The worker script is fetched as it is and gets a prefix that runs before the worker's own
  // code. The prefix is the source text of `refuseSurveys`, so this function can use just its
  // parameter and the worker's globals. A name from the test would be undefined in the worker.
  await page.route(/db\.worker/, async (route) => {
    const response = await route.fetch()
    const refuseSurveys = (scope: { refuses?: boolean }) => {
      scope.refuses = true
      // A request and its answer share an id. The listener notes the ids of selects on the survey
      // table while `refuses` is set, and the new `postMessage` replaces the answers to these ids
      // with a failure. Other statements get their real answers, so the rest of the form can load.
      const refused = new Set<number>()
      addEventListener('message', ({ data: { id, request } }) => {
        if (scope.refuses && /^select.*landslip_history/s.test(request.statement?.sql)) refused.add(id)
      })
      // The original function is bound before it is replaced, because otherwise the new
      // `self.postMessage` would call itself without end.
      const reply = postMessage.bind(self) as (answer: Row) => void
      self.postMessage = (answer: Row) =>
        reply(refused.has(answer.id) ? { id: answer.id, result: { ok: false, error: '' } } : answer)
    }
    await route.fulfill({ response, body: `(${refuseSurveys})(self);${await response.text()}` })
  })
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '调查表').click()
  const retry = page.getByRole('button', { name: '本地数据读取失败，点击重试' })
  await expect(retry).toBeVisible()
  await form.save.click()
  await expectText(page, '内容还没有加载完成，请稍候或点击重试')
  // The last worker in the list is taken as the one of the current page. Clearing the flag affects
  // new reads. A read that was already refused stays refused, so the user still has to tap retry.
  await page
    .workers()
    .at(-1)!
    .evaluate(() => Object.assign(self, { refuses: false }))
  await retry.click()
  await villageOn(page).fill('新村')
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // One draft must remain after the save, with the village and a `saved` mark. The survey input is
  // kept there because the declaration can't be submitted offline.
  expect(await keptValues(page, 'draft:')).toEqual([expect.stringMatching(/新村.*"saved"/)])
})

test('a patrol that was saved online can be corrected offline, and the correction is uploaded later', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  const form = formOn(page, ROUTE)
  await form.fill('WXHS', '12')
  await form.save.click()
  await savedIsSaid(page)
  // The online save also leads to a row for the patrol on the phone. The test waits for this row,
  // because going offline sooner could leave no copy to correct.
  await expect.poll(async () => (await localRows(page, 'select * from tbl_xc_record')).length).toBe(1)

  await goOffline(page)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(DECLARED_ONLINE)).toBeVisible()
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await tab(page, '巡排查记录').click()
  await form.fill('XCINFO', '又宽了')
  await form.save.click()
  await expectText(page, SAVED_IN_PART)

  await uploadAll(page, app)
  const record = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(record.XCINFO).toBe('又宽了')
  // The survey input and its photo stay on the phone until the user saves the declaration again.
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = record
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, DECLAREGUID, ISYHDCHANGE })
  await tab(page, '调查表').click()
  await expect(form.row('TEAM').locator('input')).toHaveValue('9组')
  await form.save.click()
  await savedIsSaid(page)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.TEAM).toBe('9组')
  // The input belongs to the declaration. The survey row linked by SJLYID gets 9组, while the
  // DCXM_LANDSLIP row with the same code must not take it over. The photo is bound to the linked
  // survey as well.
  expect(find(server, 'DCXM_LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE).TEAM).not.toBe('9组')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
})

test('offline, the app warns a user who edits a hazard point while a change of this point waits for approval', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await fillChange(page, '新村')
  await submitAll(page)
  await expectText(page, '提交成功！')
  const listed = () => localRows(page, 'select AUDITSTATUS from tbl_hazardbasicinfo_history')
  await expect.poll(listed).toEqual([{ AUDITSTATUS: '3' }])
  // The save has changed the approval status in the local copy. The app must not treat this change as a pending edit.
  const point = find(server, 'HAZARDBASICINFO', 'UNIFIEDCODE', task.UNIFIEDCODE)
  // `point` is the row in the server's store, so this assignment renames the point on the server.
  // The search below uses the new name, which the copy on the phone does not have yet.
  point.DISASTERNAME = '新名滑坡'
  await app.open('pages/application/downLoad/downLoad')
  await tab(page, '在线数据').click()
  await page.getByPlaceholder('请输入灾情名称').fill(point.DISASTERNAME)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  await page.getByRole('listitem').filter({ hasText: point.DISASTERNAME }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  const question = page.getByRole('alertdialog')
  // The question about overwriting is expected, because the point is already on the phone. A
  // mention of changes that are not uploaded would be false here, since the user has made no edit
  // offline.
  await expect(question).toContainText('是否覆盖')
  await expect(question).not.toContainText('还没有上传的修改')
  await question.getByRole('button', { name: '覆盖', exact: true }).click()
  await expect(page.getByText('下载完成')).toBeVisible()

  await goOffline(page)
  await app.open('pages/application/dataCollection/dataCollection')
  await page.getByRole('listitem').getByRole('button', { name: '编辑' }).click()
  await expect(page.getByText(/此灾害点存在审核数据，修改后可能无法上传/)).toBeVisible()
})

test('survey input of an offline patrol is shown only in that patrol, and not in the record of the hazard point', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  const { DISASTERNAME } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await download(page, app, DISASTERNAME)
  // The inner function runs in the browser and can't see the variables of the test, so the mode is
  // passed to `evaluate` as an argument.
  const connect = (mode: '1' | '2') => page.evaluate((mode) => localStorage.setItem('app:isOnline', mode), mode)
  await connect('2')
  await stayOffline(page)
  const { row, form: patrol } = formOn(page, ROUTE)
  const team = row('TEAM').locator('input')
  const survey = patrol.getByRole('tabpanel', { name: '调查表' })
  const photo = survey.getByRole('button', { name: '后缘.png' })
  async function expectCompleteSurvey() {
    await tab(page, '调查表').click()
    await expect(team).toHaveValue('9组')
    await survey.getByRole('button', { name: '多媒体', exact: true }).click()
    await expect(photo).toBeVisible()
  }

  // The user opens and saves the patrol twice, and fills in one field of the survey each time.
  for (const [field, text] of [
    ['TEAM', '9组'],
    ['VILLAGE', '新村'],
  ] as const) {
    await app.open(ROUTE, { ...task, type: 'xpc' })
    const form = await fillRecord(page, '变更隐患点信息')
    await tab(page, '调查表').click()
    // In the second round the survey must already show the team typed in the first. That proves
    // that the second visit builds on the kept input instead of starting again from the downloaded
    // survey.
    if (field === 'VILLAGE') await expect(team).toHaveValue('9组')
    await form.fill(field, text)
    if (field === 'TEAM') await form.addPhoto('多媒体', survey)
    await form.save.click()
    await expectText(page, SAVED_IN_PART)
  }
  // The record of the hazard point is a different page for the same point. It must show the
  // village from the server and not 新村, which was typed in the patrol.
  await app.open(POINT, { UNIFIEDCODE: task.UNIFIEDCODE, sjly: '3', loginStatus: 'off' })
  const { VILLAGE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(formOn(page, POINT).row('VILLAGE').locator('input')).toHaveValue(VILLAGE)

  await connect('1')
  // The local copy of the point is unchanged, so the download doesn't ask whether to overwrite it.
  await download(page, app, DISASTERNAME)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  // The survey input must still be on the phone after the upload of the patrol. It is checked
  // three times from here on: offline, online and offline again.
  await expectCompleteSurvey()

  await connect('1')
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await expectCompleteSurvey()
  await expect(row('VILLAGE').locator('input')).toHaveValue('新村')
  // Viewing the patrol online must not remove the text and the photo from the phone.
  await connect('2')
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await expectCompleteSurvey()
})

/** Values that a colleague has corrected on the server after the download. */
const CORRECTED = { THREATENPEOPLE: '777', LONGITUDE: '103.700000', OCCURTIME: '2020-05-06 00:00:00' }
/**
 * Overwrites the rows of one point in three tables, so that they agree on the corrected values.
 * The test calls it while the phone still has the older ones, and later expects `CORRECTED` in the
 * submitted declaration.
 */
function correctSurvey(server: StandIn, UNIFIEDCODE: string) {
  for (const table of ['LANDSLIP', 'LANDSLIP_HISTORY', 'HAZARDBASICINFO'])
    for (const row of server.store.rows(table)) if (row.UNIFIEDCODE === UNIFIEDCODE) Object.assign(row, CORRECTED)
}

test('if a declaration was started offline, it gets newer values from the server before the user submits it', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  const { field, photo, photograph } = declarationOn(page)
  await tab(page, '隐患点变更').click()
  const { DISASTERUNITNAME, THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  // Offline, the declaration is filled from the downloaded point. Comparing two of its fields with
  // the server's row shows this before anything is changed.
  await expect(field('DISASTERUNITNAME')).toHaveValue(DISASTERUNITNAME)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  await expect(page.getByText(DECLARED_ONLINE)).toHaveCount(0)
  await field('WXHS').fill('12')
  await photograph()
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The declaration keeps its input when the user opens the patrol again.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await expect(photo).toBeVisible()

  correctSurvey(server, task.UNIFIEDCODE)
  await page.unroute(CALLS)
  await uploadAll(page, app)
  // The upload does not send the photo. It belongs to a declaration that the server does not have
  // yet, so no binding may exist now. After the submit, the same photo must be bound to the new
  // declaration.
  expect(server.store.rows('mediaBinding')).toEqual([])
  const { GUID: XCRECORDGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  // The query has no DECLAREGUID, because the declaration reaches the server with the submit. That
  // is why the patrol is looked up again afterwards.
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID, ISYHDCHANGE })
  await tab(page, '隐患点变更').click()
  await expect(field('WXHS')).toHaveValue('12')
  await openSurvey(page)
  await submitAll(page)
  await expectText(page, '提交成功！')
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'DECLARE', 'GUID', DECLAREGUID)
  // WXHS was typed by the user and must be kept, while the untouched fields must take the
  // corrected values: THREATENPEOPLE becomes 777 instead of the downloaded number.
  expect(declared).toMatchObject({ WXHS: '12', ...CORRECTED, STATETYPE: 'U' })
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([DECLAREGUID])
  expect(await localRows(page, 'select * from mediaTable')).toEqual([])
})

test('if a declaration was started offline without the data of its hazard point, it loads these data online', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolWithoutDownload(page, app, server)
  await tab(page, '隐患点变更').click()
  const { field, photo, photograph } = declarationOn(page)
  await expect(field('THREATENPEOPLE')).toHaveValue('')
  await field('WXHS').fill('12')
  await photograph()
  await page.unroute(CALLS)
  // The declaration and the survey both request the data of the hazard point, in any order, and both requests fail. The
  // user loads the survey again. The save repeats the request of the declaration.
  server.fail('TBL_LANDSLIPApi/GetFormJson', { status: 502, times: 2 })
  await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  await tab(page, '调查表').click()
  await page.getByText('加载失败，点击重试').click()
  await expect(villageOn(page)).toBeVisible()
  await tab(page, '隐患点变更').click()
  // The retry in the survey does not fill the declaration, whose own request also failed. The
  // field is still empty here, so the value seen after the save must come from the request that
  // the save repeats.
  await expect(field('THREATENPEOPLE')).toHaveValue('')
  await form.save.click()
  const { THREATENPEOPLE } = find(server, 'LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE)
  await expect(field('THREATENPEOPLE')).toHaveValue(THREATENPEOPLE)
  await expect(photo).toBeVisible()
  // The declaration is looked up on the server by the typed WXHS. This shows that the same save,
  // after loading the data, also went on to send the declaration.
  await expect.poll(() => server.store.rows('DECLARE').some(({ WXHS }) => WXHS === '12')).toBe(true)
})

test('if the user opens an offline patrol online before its upload, the app asks them to upload it and keeps the input', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The user changes the patrol once more, and doesn't save it.
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await form.fill('XCINFO', '又宽了')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('又宽了')
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  // The app must refuse the upload, because it would send the saved text without the newer draft.
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expect(page.getByRole('dialog').getByText(/请先在“应用”页的“巡排查”中打开并保存，再上传/)).toBeVisible()
  expect(saves(server)).toEqual([])

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await expect(page.getByText(/还没有上传/)).toBeVisible()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('又宽了')
  // Restoring puts the draft text into the form, but does not save it. The saved record still has
  // the older text, so 去上传 is refused until the save below.
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await expectText(page, '请先保存，再上传')
  await tab(page, '隐患点变更').click()
  await expect(page.getByText(/请先上传这次巡查/)).toBeVisible()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  // Even online, this save stays on the phone. The patrol has a pending upload, and that upload
  // must carry the newest text: the server ends up with one record, 又宽了.
  await form.save.click()
  await expectText(page, SAVED_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '去上传', exact: true }).click()
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
  const records = server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)
  expect(records.map(({ XCINFO }) => XCINFO)).toEqual(['又宽了'])
  // The patrol is uploaded, but not submitted. The user can't submit it from the list, because its declaration is
  // missing.
  await expect(page.getByRole('dialog').getByText(/还没有提交，请在“应用”页的“巡排查”中编辑这条任务/)).toBeVisible()
  const { DISASTERNAME, PROJECTGUID: projectGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID })
  const listed = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  // The main button of the row has to offer editing rather than submitting, and it must lead to a
  // form whose declaration can be filled in. Before the upload, the same tab showed a request to
  // upload the patrol first.
  await expect(listed.locator('button.main')).toHaveText('编辑')
  await listed.locator('button.main').click()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
})

test('unsaved survey input of an offline patrol can be restored and saved online after the phone closed the app', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  // Village and photo are two separate inputs, so the test waits until both are in the draft. The
  // pattern takes either order. Without the wait, the next page could restore one without the
  // other.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*_doc|_doc.*新村/)
  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('新村')
  await form.save.click()
  await savedIsSaid(page)
  await expectDeclared(server, task)
})

test('when the user deletes a patrol that is not uploaded, its survey input and photo are deleted from the phone too', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  await app.open('pages/user/offlineData/offlineData')
  await page.getByText('调查表', { exact: true }).first().click()
  await page.getByText('巡排查', { exact: true }).last().click()
  await expect(page.getByText('待上传').first()).toBeVisible()
  await page.getByRole('button', { name: '删除', exact: true }).first().click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
  await expectText(page, '删除成功！')
  // The photo is kept in mediaTable and the survey input in a draft, apart from the patrol. Both
  // must go along with it, or they would stay on the phone without a patrol.
  await expect.poll(() => localRows(page, 'select * from mediaTable')).toEqual([])
  expect((await keptValues(page, 'draft:')).join()).not.toContain('新村')
})

test('when the user leaves a patrol without saving it, its photo is deleted from the phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const open = () => app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await open()
  await page.route(CALLS, (call) => call.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await open()
  await formOn(page, ROUTE).addPhoto()
  // A read that fails counts as an empty list, so the poll for one photo goes on instead of ending
  // the test with an error.
  const photos = () => localRows(page, 'select path from mediaTable').catch(() => [])
  await expect.poll(photos).toHaveLength(1)
  await page.goBack()
  await expectText(page, '填写的内容和照片还没有保存，确定要离开吗？')
  await page.getByRole('button', { name: '离开', exact: true }).click()
  await expect.poll(photos).toEqual([])
})

test('the survey input of a patrol that was started offline is saved when the user submits the patrol online', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, goOnline } = await patrolOffline(page, app, server)
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await form.section('滑坡危害').click()
  // Both the declaration and the survey have a level field. `last()` takes the one of the survey,
  // and 小型 is stored as D, which the end of the test checks.
  await form.row('DISASTERLEVEL').last().click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  await goOnline()
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await submitAll(page)
  await expectText(page, '提交成功！')
  await expectDeclared(server, task)
  // The declaration loads the data of the hazard point again. The level in these data must not replace the level that
  // the user chose in the survey.
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID).DISASTERLEVEL).toBe('D')
})

/**
 * Opens a patrol, types a village into its survey while the app is offline, and goes online. The app can't read the
 * survey again until the test calls the returned function.
 */
async function goOnlineWithoutSurvey(page: Page, app: App, server: StandIn, query: Row, village: string) {
  const reads = () => server.calls('GetDetailInfoByDc').length
  await app.open(ROUTE, query)
  await openSurvey(page)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await villageOn(page).fill(village)
  await villageOn(page).blur()
  // The count is taken before the app goes online. A higher count afterwards proves that the app
  // has asked for the survey again while the failure was in force, so the caller starts from that
  // state.
  const before = reads()
  // No `times` is given, so the failure lasts until the returned function replaces it with an
  // empty setting. The caller decides when that happens.
  server.fail('GetDetailInfoByDc', { status: 502 })
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await expect.poll(reads).toBeGreaterThan(before)
  return () => server.fail('GetDetailInfoByDc', {})
}

test("if a survey that was filled in offline can't be read when the user is online again, its input is kept until a save sends it", async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
  const form = formOn(page, ROUTE)
  let respond = await goOnlineWithoutSurvey(page, app, server, query, '一村')
  await submitAll(page)
  await expectText(page, /保存后再提交/)
  await form.save.click()
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)
  expect(survey.VILLAGE).not.toBe('一村')

  respond()
  await app.open(ROUTE, query)
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await form.save.click()
  await savedIsSaid(page)
  expect(survey.VILLAGE).toBe('一村')

  // If the server responds again, the save itself reads the survey.
  respond = await goOnlineWithoutSurvey(page, app, server, query, '二村')
  respond()
  await submitAll(page)
  await expectText(page, '提交成功！')
  expect(survey.VILLAGE).toBe('二村')
})

test('if only the survey of a patrol is still on the phone after a save, and the user has typed on during this save, the next save sends both', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  const respond = await goOnlineWithoutSurvey(page, app, server, query, '一村')
  await tab(page, '巡排查记录').click()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '又宽了')
  // This local `saves` counts the calls of one request and hides the imported function of the same
  // name inside this test.
  const saves = () => server.calls('XC_RECORDApi/SaveEntity').length
  const before = saves()
  // The held answer gives the user time to type on. 又宽了 is in the request that is under way, and
  // 又宽了一些 is typed before `endSave` lets it finish. The later text must therefore count as unsaved
  // and go out with the next save.
  const endSave = server.hold('XC_RECORDApi/SaveEntity')
  await form.save.click()
  await expect.poll(saves).toBeGreaterThan(before)
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await form.fill('XCINFO', '又宽了一些')
  await form.row('XCINFO').locator('textarea').blur()
  endSave()
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)

  respond()
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await form.save.click()
  await savedIsSaid(page)
  // Both checks are needed: the survey input was held back by the failed read, and the later
  // patrol text by the save in progress. An app that remembered just one of them after the first
  // save would lose the other.
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID).VILLAGE).toBe('一村')
  expect(find(server, 'XC_RECORD', 'GUID', query.XCRECORDGUID).XCINFO).toBe('又宽了一些')
})
