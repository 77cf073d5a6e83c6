/*
 * Tests of patrols whose save or submission is interrupted: the network fails, the phone closes the app, the user leaves
 * the page, or another user signs in.
 */
import type { Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import {
  answer,
  continueOfflineAfter,
  formOn,
  keptValues,
  leaveDuringSave,
  leaveWhileSaving,
  localRows,
  savedIsSaid,
  signInAgain,
  slowDownCopies,
  stayOffline,
} from './forms'
import {
  CALLS,
  createDeclaredPatrol,
  declareChange,
  download,
  expectDraft,
  expectText,
  fillChange,
  fillRecord,
  find,
  loseNetwork,
  newTask,
  openSurvey,
  openTask,
  ROUTE,
  saves,
  submitAll,
  tab,
  tap,
  taskOf,
  TO_DO,
  uploadAll,
  villageOn,
} from './patrol'

test('if the user leaves the page of a patrol during the save, the patrol is still saved completely', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server, '崩塌')
  /**
   * Returns the village in both survey records of the hazard point itself. The declaration has its own survey record.
   */
  const villages = () =>
    ['AVALANCHE', 'DCXM_AVALANCHE'].map((table) => find(server, table, 'UNIFIEDCODE', task.UNIFIEDCODE).VILLAGE)
  // Read both villages before the change, because the end of the test compares them with the
  // values after the save.
  const before = villages()
  const { DISASTERNAME, PROJECTGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  // The list is a page in an iframe. The locator finds the row anew at each use, so it still works
  // after the list has reloaded.
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  await row.getByRole('button', { name: '巡查' }).click()
  const form = await fillRecord(page)
  await form.addPhoto()
  await form.section('基本信息').click()
  // This choice belongs to the record, and the tabs of the declaration and its survey are used
  // after it.
  await form.pick('ISYHDCHANGE', '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await villageOn(page).fill('新村')
  // The declaration is the first part that is sent. While it is held, the record and the survey
  // still have to follow, so they are sent after the user has left.
  const release = server.hold('SaveBySH')
  await form.save.click()
  await expect(page.getByText('保存中...')).toBeVisible()
  await leaveDuringSave(page)
  release()
  // The three saves are those of the declaration, the record and the survey. The photo is uploaded
  // separately, so it has its own wait.
  await expect.poll(() => saves(server).length).toBe(3)
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('AVALANCHE_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  // The comparison also checks the length of the list, so a second survey for the same declaration
  // would fail here.
  expect(declared).toMatchObject([{ VILLAGE: '新村' }])
  expect(villages(), 'the point itself changes only with the approval').toEqual(before)

  // The list has reloaded, although the user has not left it since.
  await row.getByRole('button', { name: '编辑' }).click()
  // The declaration must open from the reloaded list with the value 12. This shows that the list
  // already knows the DECLAREGUID of the saved record.
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  await openSurvey(page)
  await form.save.click()
  await savedIsSaid(page)
  // Saving again without a change must update the same declaration. A second row with 12 would
  // make the list too long.
  expect(server.store.rows('DECLARE').filter((r) => r.WXHS === '12')).toMatchObject([{ GUID: DECLAREGUID }])
})

test('if the server refuses the survey of a patrol after the user has left, the task list shows that the patrol is saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { DISASTERNAME, PROJECTGUID } = find(server, 'TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  await row.getByRole('button', { name: '巡查' }).click()
  const form = await fillChange(page, '新村')
  // No number of times is given, so the refusal is not limited to one request. The declaration and
  // the record are still accepted.
  server.fail('HISTORYApi/SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } } })
  // The hold is on the declaration, which comes before the survey, so the survey is refused when
  // the form is no longer open.
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
  endSave()
  // The button of the row changes from 巡查 to 编辑 because the record was saved, although the survey
  // was not.
  await expect(row.getByRole('button', { name: '编辑' })).toBeVisible()
})

test('if the server refuses a declaration that the app sent for approval automatically, the user can send it again with a button', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { task, query } = await createDeclaredPatrol(server, 2)
  // Only the request for approval fails. The submission itself reaches the server, so the patrol
  // counts as submitted while its approval is still owed.
  await page.route(/CommitSH/, (route) => route.abort())
  await app.open(ROUTE, query)
  await expect(formOn(page, ROUTE).row('XCINFO')).toBeVisible()
  await openSurvey(page)
  await submitAll(page)
  await expectText(page, '提交成功！申请表会在有网络时自动送审。')
  expect(task.STATUS).toBe('已巡查')

  // Close the app before the network is back, because the app may retry the request at any moment.
  await page.goto('about:blank')
  await page.unroute(/CommitSH/)
  // Here Success is true, and the refusal is in the type 0 of the result. The app must not take
  // such an answer for a success. It is given once, so the tap on the button below gets a normal
  // answer.
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await app.open('pages/index')
  await expectText(page, /申请表没有送审成功！没有审批人/)
  await app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  await page.getByRole('button', { name: '重新送审', exact: true }).click()
  await expectText(page, '提交成功！')
  expect(server.store.rows('AUDITINFO').at(-1)).toMatchObject({ BUSINESSID: query.DECLAREGUID, UPDATETYPE: 'U' })
  // Approvals that are still to be sent are kept under "owed:". After the success none may be
  // left, or the app would send the declaration again.
  expect(await keptValues(page, 'owed:')).toEqual([])
  // Sending the declaration again must not submit the patrol a second time.
  expect(server.calls('SubmitEntity')).toHaveLength(1)
})

test('a patrol is stored only once, even if the phone closes the app after a failed save', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  // The variable is assigned again in restart(), because the test works with the reloaded page
  // after that.
  let form = await fillChange(page, '新村')

  /** Restarts the app and restores the draft. The app must ask only once, and not for each form of the patrol. */
  async function restart() {
    // Wait first: the app may lose input of the last two seconds before it is closed.
    await page.waitForTimeout(2500)
    await page.reload()
    // One tap must restore the record, the declaration and the survey. The checks below look at
    // the input of two forms, then make sure that no further question is open.
    await page.getByRole('button', { name: '恢复', exact: true }).click()
    form = formOn(page, ROUTE)
    await tab(page, '隐患点变更').click()
    await expect(form.row('WXHS').locator('input')).toHaveValue('12')
    await tab(page, '调查表').click()
    await expect(villageOn(page)).toHaveValue('新村')
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
  }
  // The first restart comes before any save, so the input comes back from the draft alone.
  await restart()
  // The declaration has already been created when the record fails. An error 500 does not tell
  // whether the record was stored, so the app can't simply start again with new ids.
  server.fail('XC_RECORDApi/SaveEntity', { status: 500, times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  // After the second restart the draft must still know which declaration was sent. Otherwise the
  // next save would create another one with 12.
  await restart()
  await form.save.click()
  await savedIsSaid(page)
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = server.store.rows('DECLARE').filter((r) => r.WXHS === '12')
  expect(declared).toMatchObject([{ GUID: DECLAREGUID, UNIFIEDCODE: task.UNIFIEDCODE }])
  const surveys = server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === DECLAREGUID)
  // Two surveys for one declaration would mean that a repeated save had added a row instead of
  // changing the first.
  expect(surveys).toHaveLength(1)
  expect(surveys[0]!.VILLAGE).toBe('新村')

  // The app must not offer a draft any more, because all input is saved.
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'x', ISYHDCHANGE: 2 })
  // Wait for the tab before checking that there is no question: on a page that is still loading,
  // that check would pass at once.
  await expect(tab(page, '隐患点变更')).toBeVisible()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
})

test('if the network fails during the save of a patrol, the patrol is saved on the phone', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page)
  // The network fails after the form has loaded and been filled in, so the save is the first step
  // that has to notice it.
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  // The TASKGUID matters as much as the text, as it ties the row on the phone to its task.
  const rows = await localRows(page, 'select TASKGUID, XCINFO from tbl_xc_record')
  expect(rows).toEqual([{ TASKGUID: task.GUID, XCINFO: '裂缝加宽' }])
})

test('if the network fails, a patrol that the user corrected to "no change" is saved on the phone and uploaded later', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '', DECLAREGUID: '' }
  const record: Row = { GUID: 'patrol', TASKGUID: task.GUID, ...saved }
  // The same object is put into the tables of the server and checked at the end, so the upload
  // must change this row and not add another one.
  server.store.rows('XC_RECORD').push(record)
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '' })
  const form = formOn(page, ROUTE)
  // Wait for the stored text, so that the choice below is not overwritten when the record loads.
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常')
  await form.pick('ISYHDCHANGE', '无变化')
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  await page.unroute(CALLS)
  await uploadAll(page, app)
  // The value may arrive as a number or as text, so it is compared as text. The choice 无变化 is
  // stored as 1, where the record had an empty value before.
  expect(String(record.ISYHDCHANGE)).toBe('1')
})

test('if the user continues offline during a save that still succeeds, the whole patrol is on the server', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  await tab(page, '巡排查记录').click()
  // The upload and the declaration are held separately. The upload can then end first, while the
  // save is still waiting for the declaration.
  const endUpload = server.hold('UplodaFile')
  const endSave = server.hold('DECLAREApi/SaveBySH')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '巡排查记录' }))
  await form.save.click()
  await expect.poll(() => server.calls('DECLAREApi/SaveBySH')).toHaveLength(1)
  // The user continues offline while the declaration is still open. Its answer comes afterwards,
  // so the app must finish a save that it began online.
  await continueOfflineAfter(page, server, endUpload)
  endSave()
  await savedIsSaid(page)
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)).toMatchObject({ VILLAGE: '一村' })
  // The photo must be bound once, to the record. A second upload from the phone would add another
  // owner to the list.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([GUID])
  // The whole patrol is on the server, so a draft that stayed would offer the user old input
  // again.
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
})

test('while a patrol is being saved, none of its forms accepts input, unless the user continues offline', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  await tab(page, '隐患点变更').click()
  const households = form.row('WXHS').locator('input')
  const type = async (digit: string) => {
    // Without "force", Playwright would wait until the field can be used, and a locked form would
    // block the test instead of showing that it ignores the digit.
    await households.tap({ force: true })
    await page.keyboard.insertText(digit)
  }
  // The hold is on the record, so the declaration has already been sent with 12 when the user
  // types.
  const endSave = server.hold('XC_RECORDApi/SaveEntity')
  await form.save.click()
  await expect.poll(() => server.calls('XC_RECORDApi/SaveEntity')).toHaveLength(1)
  // The declaration was sent before the record.
  await type('3')
  // The 3 must have no effect. If the field accepted it, the form would show 123 while the server
  // had 12.
  await expect(households).toHaveValue('12')

  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await type('4')
  // Offline, the form accepts input again: 12 and the digit 4 become 124, while the 3 from before
  // stays lost.
  await expect(households).toHaveValue('124')
  endSave()
  await savedIsSaid(page)
  // Leave the field: the app does not ask a user who is typing whether to go online.
  await households.blur()
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await page.getByRole('button', { name: '恢复在线', exact: true }).click()
  await form.save.click()
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  // The first save sent 12, so the end of that save must not mark the 4 as saved. The second save
  // has to send the declaration again to bring 124 to the server.
  await expect.poll(() => String(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS)).toBe('124')
})

test('if the user continues offline during the save of a patrol, a photo that they add to a part that was already sent is uploaded later', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  const endSave = server.hold('LANDSLIP_HISTORYApi/SaveWithSH')
  await form.save.click()
  // The record was sent before the survey.
  await expect.poll(() => server.calls('LANDSLIP_HISTORYApi/SaveWithSH')).toHaveLength(1)
  // The record is already on the server, but the save has not ended, because the survey is still
  // held.
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await stayOffline(page)
  await tab(page, '巡排查记录').click()
  const panel = form.form.getByRole('tabpanel', { name: '巡排查记录' })
  // When the save ends, the phone is still copying the photo, and has not uploaded it.
  const endUpload = server.hold('UplodaFile')
  // Slow copies keep the photo unfinished when the save ends. The app must not conclude from the
  // sent record that nothing is left to upload.
  await slowDownCopies(page, 2000)
  await form.addPhoto('多媒体', panel)
  await expect(panel.getByText('后缘.png')).toBeVisible()
  endSave()
  await savedIsSaid(page)
  // The table does not exist until the form has changed to the phone.
  await expect(async () => expect(await localRows(page, 'select * from mediaTable')).toHaveLength(1)).toPass()
  // The upload is released after the photo has a row in the media table, so it is sent from the
  // data on the phone.
  endUpload()
  await uploadAll(page, app)
  const { GUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  // There is one photo, so one owner is expected: the record that was sent before the photo was
  // added.
  expect(server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([GUID])
})

test('if the user continues offline during the save of a patrol, and the phone closes the app, the patrol opens offline with the input', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  await app.open(ROUTE, query)
  const form = formOn(page, ROUTE)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await tab(page, '巡排查记录').click()
  await form.fill('XCINFO', '又宽了')
  // Wait until the text is stored as a draft, since the page is reloaded later and loses what is
  // only in the form.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('又宽了')
  const endUpload = server.hold('UplodaFile')
  // The function that would release this request is not kept, so the save of the record stays
  // without an answer until the phone closes the app.
  server.hold('XC_RECORDApi/SaveEntity')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '巡排查记录' }))
  await form.save.click()
  await expect.poll(() => server.calls('XC_RECORDApi/SaveEntity')).not.toEqual([])
  await continueOfflineAfter(page, server, endUpload)
  // Both rows must be in the phone database before the reload. Otherwise the test would close the
  // app in the middle of the change to offline, which is a different case.
  for (const table of ['tbl_xc_record', 'tbl_landslip_history'])
    await expect.poll(() => localRows(page, `select GUID from ${table}`)).toHaveLength(1)
  // Block the calls before the reload, so that the page has to take the patrol from the phone.
  await page.route(CALLS, (route) => route.abort())
  await page.reload()
  await tap(page, '恢复')
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('又宽了')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
})

test('if the network fails after the declaration of a patrol was saved, the other parts of the patrol are not lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  const requests = /\/(api|settings)/
  let isOffline = false
  // The flag is checked before it is set. The request for the declaration therefore still gets
  // through, and each matching request after it is aborted.
  await page.route(requests, async (route) => {
    if (isOffline) return route.abort()
    isOffline = /DECLAREApi\/SaveBySH/.test(route.request().url())
    return route.continue()
  })
  await form.save.click()
  // The declaration is already on the server when the user continues offline, so the phone must
  // keep the record and the survey for the same GUID.
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  await expect(page.getByText(/已保存在手机上/)).toBeVisible()

  await page.unroute(requests)
  await uploadAll(page, app)
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({ WXHS: '12' })
  // Open the patrol with the ids from the server, to show that the uploaded survey belongs to the
  // declaration that was sent before the network failed.
  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: GUID, ISYHDCHANGE: 2, DECLAREGUID })
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('一村')
})

test('if the network fails after a patrol record was saved online, a message says that this record is on the server', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillChange(page, '一村')
  let isOffline = false
  // Here the request that sets the flag is aborted too, because the assignment comes before the
  // choice. The survey is therefore the first part that fails, after the declaration and the
  // record were saved.
  await page.route(/\/(api|settings)/, (route) =>
    (isOffline ||= /SaveWithSH/.test(route.request().url())) ? route.abort() : route.continue(),
  )
  await form.save.click()
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  // The message must tell the two groups apart: the record is on the server, and the rest is kept.
  await expectText(page, /巡查记录已保存到服务器，其余内容会保留/)
})

/** The user opens a patrol with a declaration from the list of tasks, and fills in the village of its survey. */
async function editFromList(page: Page, app: App, server: StandIn, village: string) {
  await app.signIn('field')
  const { task } = await createDeclaredPatrol(server, 2)
  await app.open('pages/application/Screen/Screen', { projectGUID: task.PROJECTGUID })
  // The locator is returned with the form, and it finds the row again even if the list has loaded
  // new data since.
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: task.DISASTERNAME })
  // Opening is a function of its own so that a test can open the same patrol again in the same
  // way.
  const edit = async () => {
    await row.getByRole('button', { name: '编辑' }).click()
    await openSurvey(page)
  }
  await edit()
  await villageOn(page).fill(village)
  return { task, row, edit, form: formOn(page, ROUTE) }
}

// The text for XCINFO also selects the case. An empty one leaves the form incomplete, and the test
// takes the second branch at the end.
for (const [XCINFO, end] of [
  ['又宽了', 'the patrol is still saved'],
  ['', 'and a form is incomplete, the user reads that the save has failed, and the input is kept'],
] as const)
  test(`if the user leaves a patrol before its save has sent anything, ${end}`, async ({ page, app, server }) => {
    // The save waits for this answer before it sends a part of the patrol. The hold is set before
    // the patrol is opened, so that no earlier answer is used.
    const answerWhetherNew = server.hold('GetEntityByUNIFIEDCODE')
    const { task, form } = await editFromList(page, app, server, '一村')
    await tab(page, '巡排查记录').click()
    await form.fill('XCINFO', XCINFO)
    await form.save.click()
    await leaveDuringSave(page)
    // The form must be gone before the answer comes, so that the save goes on, or finds the empty
    // field, without an open page.
    await expect(form.form).toHaveCount(0)
    answerWhetherNew()
    if (XCINFO) {
      await expect.poll(() => find(server, 'XC_RECORD', 'TASKGUID', task.GUID).XCINFO).toBe(XCINFO)
      await expectDraft(page, /^$/)
    } else {
      await expectText(page, /的巡查”保存失败！已填写的内容会保留。/)
      // The incomplete record stops the save, so the village must still be in the draft, although
      // its own form was filled in.
      await expectDraft(page, '一村')
    }
  })

/**
 * Tests wait for this text before they call endSave(). That shows that the page was opened during
 * the save and did not simply load afterwards.
 */
const STILL_SAVING = '上次的保存还没有结束，请稍候...'

test('if the user opens a new patrol again during its first save, the page waits, and changes what was saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = newTask(server)
  const open = await openTask(page, app, task)
  const form = await fillChange(page, '一村')
  // The hold is on the record, so the declaration has been sent and the survey has not. The page
  // that opens now must not start a new patrol.
  const endSave = await leaveWhileSaving(page, server, form, 'XC_RECORDApi/SaveEntity')
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  // The task was new, so an empty form would mean that the page did not take over what the save
  // had stored.
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('裂缝加宽')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  const records = server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)
  expect(records).toHaveLength(1)
  // The task list did not show the declaration yet when the user opened the patrol again.
  const surveys = server.store.rows('LANDSLIP_HISTORY').filter(({ VILLAGE }) => /[一二]村/.test(VILLAGE))
  // The filter finds both villages. If the second save had added a survey, 一村 would still be there
  // and the list would have two rows.
  expect(surveys).toMatchObject([{ SJLYID: records[0]!.DECLAREGUID, VILLAGE: '二村' }])
  await expectDraft(page, /^$/)
})

test('if the user opens a patrol from the to-do list during its save, the form waits, and shows what was saved', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = newTask(server)
  await openTask(page, app, task)
  const form = await fillRecord(page)
  const endSave = await leaveWhileSaving(page, server, form, 'XC_RECORDApi/SaveEntity')
  // The function runs in the browser and can't see the variables of the test, so they are passed
  // as arguments. The data is encoded because JSON contains characters that have a meaning in an
  // address.
  await page.evaluate(
    ([route, data]) => void (location.hash = `#/${route}?type=edit&data=${encodeURIComponent(data)}`),
    [TO_DO, JSON.stringify({ GUID: task.GUID })] as const,
  )
  await expectText(page, STILL_SAVING)
  endSave()
  // The form of the to-do list is another page than the one that saved. It must wait for the same
  // save and then show its result.
  await expect(formOn(page, TO_DO).row('XCINFO').locator('textarea')).toHaveValue('裂缝加宽')
})

test('if the user continues offline during the save of a patrol, they can correct the patrol as soon as the save has ended', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  await app.signIn('field')
  const task = newTask(server)
  // Download the task while there is a network, because the patrol is opened again offline below.
  await download(page, app, task.DISASTERNAME)
  const open = await openTask(page, app, task)
  const form = await fillChange(page, '一村')
  // The last argument runs during the save and before the user leaves. The order is therefore: the
  // declaration is sent, the user continues offline, then the user leaves the page.
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH', () =>
    continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined)),
  )
  await stayOffline(page)
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  // The fill waits for the field, so this also shows that the form opens after the save has ended.
  await form.fill('XCINFO', '又下了雨')
  await openSurvey(page)
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  // This save goes to the phone. The draft with 二村 has to stay until the upload, unlike after a
  // save on the server.
  await expectDraft(page, '二村')
  await uploadAll(page, app)
  // One record with the new text means that the upload corrected the record of the first save and
  // did not add a second one.
  expect(server.store.rows('XC_RECORD').filter(({ TASKGUID }) => TASKGUID === task.GUID)).toMatchObject([
    { XCINFO: '又下了雨' },
  ])
})

test('if the user declares a change and opens the patrol again during this save, it has only one declaration', async ({
  page,
  app,
  server,
}) => {
  const { open, form } = await declareChange(page, app, server)
  await villageOn(page).fill('一村')
  // The declaration is held, so the patrol does not refer to it yet when it is opened again. The
  // page must learn about it from the running save.
  const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
  await open()
  await expectText(page, STILL_SAVING)
  endSave()
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await villageOn(page).fill('二村')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  // If the second save did not know the declaration of the first, it would create another one, and
  // two rows would have 12.
  expect(server.store.rows('DECLARE').filter(({ WXHS }) => WXHS === '12')).toHaveLength(1)
})

// The last value lists the requests that may reach the server. With 保存 the first part is held, so
// nothing follows it. With 提交 the last part is held, so what must not follow is the submission.
for (const [button, held, sent] of [
  ['保存', 'DECLAREApi/SaveBySH', ['DECLARE/SaveBySH']],
  ['提交', 'HISTORYApi/SaveWithSH', ['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity', 'LANDSLIP_HISTORY/SaveWithSH']],
] as const)
  test(`if another user signs in after a tap on "${button}" in a patrol, the rest is not sent, and their own draft stays`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const task = newTask(server)
    const open = await openTask(page, app, task)
    const form = await fillChange(page, '一村')
    let endSave = () => {}
    // The function given to a Promise runs at once, so endSave already has its real value before
    // the route or the test uses it.
    const isOver = new Promise<void>((done) => (endSave = done))
    // The request is passed on first, and then its response is held. The server has therefore
    // stored this part for the first user, while the app still waits for the answer.
    await page.route(new RegExp(held), async (route) => {
      const response = await route.fetch()
      await isOver
      await route.fulfill({ response })
    })
    await (button === '提交' ? submitAll(page) : form.save.click())
    await expect.poll(() => server.calls(held)).toHaveLength(1)
    // The save must still be running when the first user signs out, so the user leaves without
    // waiting for its end.
    await leaveDuringSave(page)
    await expect(form.form).toHaveCount(0)
    const go = (address: string) => page.evaluate((address) => void (location.hash = `#/${address}`), address)
    await go('pages/index')
    await page.locator('.menu-bar button').last().click()
    await tap(page, '退出登录')
    await tap(page, '确定')
    await signInAgain(page, 'xianji')
    await go(`pages/application/Screen/Screen?projectGUID=${task.PROJECTGUID}`)
    await open()
    await form.fill('XCINFO', '乙的记录')
    // The second user's draft must be stored before the old save ends. Otherwise the check at the
    // end could not show that the save leaves it alone.
    await expectDraft(page, '乙的记录')
    endSave()
    // There is no event for a request that is not sent, so the test gives the old save two seconds
    // in which it could wrongly go on.
    await page.waitForTimeout(2000)
    expect(saves(server)).toEqual(sent)
    // The end of the old save must not delete this draft, although it belongs to the same task.
    await expectDraft(page, '乙的记录')
  })

test('the question before a sign-out counts the declarations and photos that only this phone can still send', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  const form = await fillChange(page, '一村')
  await tab(page, '巡排查记录').click()
  // Neither request gets an answer. The photo and the approval stay on the phone, while the saves
  // and the submission get through.
  for (const call of ['UplodaFile', 'CommitSH']) server.fail(call, { silent: true })
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '巡排查记录' }))
  await submitAll(page)
  // The photo can't be uploaded, so the user postpones it. The submission then goes on without it.
  await tap(page, '稍后上传')
  await expectText(page, /申请表会在有网络时自动送审/)
  await page.evaluate(() => void (location.hash = '#/pages/index'))
  await page.locator('.menu-bar button').last().click()
  await tap(page, '退出登录')
  // The counts are separate: one declaration that still waits for approval and one photo. The
  // record and the survey are already on the server, so they are not part of the question.
  await expect(page.getByRole('alertdialog')).toContainText('手机上还有 1 份申请表、1 个文件没有上传')
})
