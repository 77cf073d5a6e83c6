/* Tests of the drafts of patrols: when the user restores or discards them, and when the phone has no space for them. */
import type { Row } from '../src/platform/types'
import { expect, test } from './fixture'
import { formOn, keptValues, leaveDuringSave, leaveWhileSaving, localRows, refuseToKeep, savedIsSaid } from './forms'
import {
  CALLS,
  createDeclaredPatrol,
  declarationOn,
  declareChange,
  download,
  expectDeclared,
  expectDraft,
  expectText,
  fillChange,
  fillRecord,
  find,
  openSurvey,
  openTask,
  patrolOffline,
  ROUTE,
  SAVED_IN_PART,
  tab,
  tap,
  taskOf,
  villageOn,
} from './patrol'

// The test types no village itself: the expected value 新村 is part of the input that patrolOffline
// has already put into the form.
test('if the phone has no space for drafts, the survey input of a patrol is saved in the phone database', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  // The refusal starts after the form is filled in, so that it affects the save and not the
  // preparation.
  await refuseToKeep(page)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)
  // The query has no condition, so the comparison with one row also shows that the save did not
  // add a second row.
  const rows = await localRows(page, 'select VILLAGE from tbl_landslip_history')
  expect(rows).toEqual([{ VILLAGE: '新村' }])
})

test('if the phone has no space for drafts, a user who leaves a declaration is warned that it is not saved', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { form } = await patrolOffline(page, app, server)
  await refuseToKeep(page)
  await tab(page, '隐患点变更').click()
  const { field } = declarationOn(page)
  await field('WXHS').fill('12')
  // The declaration differs from the survey here: the tap on save ends with a message that it is
  // not saved yet, so leaving must still lead to a question.
  await form.save.click()
  await expectText(page, /申请表还没有保存/)
  // A save that fails must not empty the form, because with no space for a draft the open page
  // holds this input.
  await expect(field('WXHS')).toHaveValue('12')
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await expectText(page, /还没有保存，确定要离开吗/)
})

test('if the phone has no space for drafts, a user who left a patrol during its save reads that the input is lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await refuseToKeep(page)
  const form = await fillRecord(page)
  // Register the hold before the tap, or the answer could arrive while the user is still on the
  // page. The request stays open until refuse() is called.
  const refuse = server.hold('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } } })
  await form.save.click()
  await expectText(page, '保存中...')
  // A change of the hash leaves the page without a tap on the cancel button of the form.
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  // Wait until the form is gone before the refusal arrives. Otherwise the message could come from
  // a form that is still open, which is a different case.
  await expect(form.form).toHaveCount(0)
  refuse()
  // The message must contain both the reason that the server gave and the loss of the input.
  await expectText(page, /任务已关闭。手机存储空间不足，已填写的内容无法保留/)
})

test('if the phone has no space for drafts, a user who left a patrol before its save has found a draft reads that the input is lost', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { query } = await createDeclaredPatrol(server, 2)
  // The save of another declaration gets no response. Other declarations then ask the server whether it has created them.
  await app.open(ROUTE, { ...taskOf(server, '崩塌'), type: 'xpc' })
  const form = await fillChange(page, '一村')
  // The request is aborted in the browser and does not reach the server. Because of the limit of
  // one, later saves of declarations get through.
  await page.route(/DECLAREApi\/SaveBySH/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  // Opens the declaration that createDeclaredPatrol made. Its value 3 tells it apart from the
  // other declaration, which has 12, and shows that the form has loaded.
  const openDeclaration = async () => {
    await app.open(ROUTE, query)
    await tab(page, '隐患点变更').click()
    await expect(form.row('WXHS').locator('input')).toHaveValue('3')
  }
  // Each kept draft is JSON text. The draft with 12 belongs to the declaration without a response,
  // and its id finds the requests that ask about it.
  const unsaved = (await keptValues(page, 'draft:')).map((draft) => JSON.parse(draft) as Row)
  const { id } = unsaved.find(({ fields }) => fields.WXHS === '12')!
  await openDeclaration()
  // The aborted save is not in the list of calls, so the one call with this id is the question
  // whether the server has created the declaration.
  await expect.poll(() => server.calls(id)).toHaveLength(1)
  // The poll above sees the request, not the end of its handling. This pause gives the page time
  // to finish before the user types.
  await page.waitForTimeout(500)
  await form.fill('JBXX', '甲')
  // The draft 甲 must be stored while the phone still has space, so that the later save has an
  // older draft to find.
  await expectDraft(page, '甲')

  // From here the question about the other declaration gets no answer, which stops the next save
  // at an early point. The user can then leave before it goes on.
  const endSearch = server.hold(id)
  await openDeclaration()
  // The order matters: 甲 is already stored, but 乙 can't be. The old draft must not make the app
  // say that the new input is kept.
  await refuseToKeep(page)
  await form.fill('JBXX', '乙')
  await form.save.click()
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  await expect(form.form).toHaveCount(0)
  endSearch()
  await expectText(page, /保存失败！手机存储空间不足，已填写的内容无法保留/)
})

// The first value is the name of the button that decides the case, and the last one completes the
// title. 不恢复 occurs twice, once with the network lost before the question about the draft and once
// after it.
for (const [end, isOffline, result] of [
  ['恢复', false, 'restores its draft, they can save the draft when the network is back'],
  ['不恢复', false, 'discards its draft, a later save does not contain this draft'],
  ['离开', false, 'leaves the form without saving, the draft of the survey is deleted'],
  ['不恢复', true, 'discards its draft offline, a later save does not contain this draft'],
] as const)
  test(`if a survey fails to load and the user ${result}`, async ({ page, app, server }) => {
    test.slow()
    await app.signIn('field')
    const { task, query } = await createDeclaredPatrol(server, 2)
    await download(page, app, task.DISASTERNAME)
    const stored = find(server, 'LANDSLIP_HISTORY', 'SJLYID', query.DECLAREGUID)
    // Read the village before the user types, as the cases that discard the draft compare it with
    // the village after the save.
    const before = stored.VILLAGE
    await app.open(ROUTE, query)
    const form = formOn(page, ROUTE)
    await form.fill('XCINFO', '又宽了')
    await openSurvey(page)
    await villageOn(page).fill('新村')
    await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
    // The drafts are joined into one text, so the pattern accepts the village and the photo in
    // either order. Both must be stored before the page reloads.
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/新村.*后缘|后缘.*新村/)

    // With a network, the survey request of the reloaded page is held, so the survey can fail
    // after the user has answered the question about the draft. Offline, the blocked calls make it
    // fail already.
    const failSurveyRequest = isOffline ? () => {} : server.hold('GetDetailInfoByDc', { silent: true })
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    const failAndContinue = async () => {
      // Block the calls before the held request is released. Otherwise the app could still reach
      // the server when it reacts to the failure.
      await page.route(CALLS, (route) => route.abort())
      failSurveyRequest()
      if (isOffline) await page.reload()
      await press('离线继续')
    }
    if (isOffline) await failAndContinue()
    else await page.reload()
    // The case 离开 restores the draft first too, because the user can then leave a form that has
    // unsaved input.
    await press(end === '不恢复' ? end : '恢复')
    if (end === '不恢复') await press('删除')
    // The record must have loaded before the network fails, so that the survey is the part that is
    // missing.
    await expect(form.row('XCINFO')).toBeAttached()
    if (!isOffline) await failAndContinue()
    await openSurvey(page)
    await page.unroute(CALLS)
    // Removing the route does not cause a browser event, so the test sends the one that tells the
    // app about the network.
    await page.evaluate(() => void dispatchEvent(new Event('online')))
    await press('恢复在线')
    if (end === '离开') {
      await press('取消')
      await press(end)
      return expect.poll(() => keptValues(page, 'draft:')).toEqual([])
    }
    await form.save.click()
    await savedIsSaid(page)
    if (end === '恢复') return expectDeclared(server, task as { GUID: string })
    // Just the two cases with 不恢复 get here. Neither the village nor the photo of the discarded
    // draft may reach the server.
    expect(stored.VILLAGE).toBe(before)
    expect(server.store.rows('mediaBinding')).toEqual([])
  })

test('if a user discards their unsaved survey input, the input that they saved offline before is kept', async ({
  page,
  app,
  server,
}) => {
  test.slow()
  const { task, form, goOnline } = await patrolOffline(page, app, server)
  await form.save.click()
  await expectText(page, SAVED_IN_PART)

  await app.open(ROUTE, { ...task, type: 'xpc' })
  await tab(page, '调查表').click()
  await form.fill('TEAM', '9组')
  // Leave the field first: while the user is typing, the app doesn't ask whether to go online.
  await form.row('TEAM').locator('input').blur()
  await goOnline()
  await page.getByRole('button', { name: '取消', exact: true }).click()
  await page.getByRole('button', { name: '离开', exact: true }).click()
  const drafts = async () => (await keptValues(page, 'draft:')).join()
  // Wait until the new input is gone before checking what is left. The input that was saved
  // offline is also kept under "draft:", so deleting by this prefix alone would lose 新村.
  await expect.poll(drafts).not.toContain('9组')
  expect(await drafts()).toContain('新村')
})

for (const [when, isAfterSave, isAsked] of [
  ['before the phone closed the app', false, false],
  ['before the phone closed the app, even if the user has just tapped "恢复"', false, true],
  ['after an earlier save was refused', true, false],
] as const)
  test(`if the user leaves a patrol whose survey has not loaded, the survey keeps the input that was stored ${when}`, async ({
    page,
    app,
    server,
  }) => {
    await app.signIn('field')
    const { task } = await createDeclaredPatrol(server, 2)
    const open = await openTask(page, app, task)
    const form = formOn(page, ROUTE)
    // This gives the record a draft too. In this case the page asks about drafts after the reload,
    // and the test taps 恢复 below.
    if (isAsked) await form.fill('XCUNITNAME', '巡查队')
    await openSurvey(page)
    await villageOn(page).fill('一村')
    await expectDraft(page, isAsked ? /巡查队.*一村|一村.*巡查队/ : '一村')
    const refuse = server.hold('LANDSLIP_HISTORYApi/SaveWithSH', { json: { Success: false } })
    if (isAfterSave) {
      await form.save.click()
      // The survey request must have reached the server before the user leaves, so that the
      // refusal concerns the survey.
      await expect.poll(() => server.calls('LANDSLIP_HISTORYApi/SaveWithSH')).toHaveLength(1)
      await leaveDuringSave(page)
      await expect(form.form).toHaveCount(0)
    }
    const surveyRequest = /GetDetailInfoByDc/
    await page.route(surveyRequest, (route) => route.fulfill({ status: 502 }))
    // After a save, the patrol is opened again while the survey request is still held. The refusal
    // then arrives when the page is already open. In the other cases refuse() has no request to
    // release.
    await (isAfterSave ? open() : page.reload())
    refuse()
    if (isAsked) await tap(page, '恢复')
    await tab(page, '巡排查记录').click()
    // The note is unsaved input in a form that did load, so the cancel button leads to the
    // question that is answered with 离开.
    await form.fill('NOTE', '备注')
    // This hides the tab of the survey, whose input the user still has not seen.
    if (isAsked) await form.pick('ISYHDCHANGE', '无变化')
    await expect(page.getByRole('dialog')).toHaveCount(0)
    await tap(page, '取消')
    await tap(page, '离开')
    await expect(form.form).toHaveCount(0)
    await page.unroute(surveyRequest)
    await open()
    await tap(page, '恢复')
    await openSurvey(page)
    await expect(villageOn(page)).toHaveValue('一村')
    // Leaving discards the note, which the user saw, but not the village, which was never shown to
    // them.
    await expect(form.row('NOTE').locator('textarea')).toHaveValue('')
  })

for (const how of ['leaves the form', 'declines the draft'] as const)
  test(`if a declaration was saved without its patrol, and the user then ${how}, a later save declares nothing`, async ({
    page,
    app,
    server,
  }) => {
    const { open, form } = await declareChange(page, app, server)
    // The declaration is sent before the record, so this single refusal leaves a declaration on
    // the server that the patrol does not refer to.
    server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
    if (how === 'leaves the form') {
      await form.save.click()
      await expectText(page, /服务器忙/)
      await tap(page, '取消')
      await tap(page, '离开')
      await open()
    } else {
      // The save is held at the declaration. The refusal of the record therefore arrives after the
      // user has left, and the input comes back as a draft to decline.
      const endSave = await leaveWhileSaving(page, server, form, 'DECLAREApi/SaveBySH')
      endSave()
      await expectText(page, /服务器忙/)
      await open()
      await tap(page, '不恢复')
      await tap(page, '删除')
    }
    await form.fill('NOTE', '只加备注')
    await form.save.click()
    await expect(form.form).toHaveCount(0)
    // An empty DECLAREGUID shows that the later save did not pick up the declaration from the
    // failed one.
    expect(find(server, 'XC_RECORD', 'GUID', 'patrol')).toMatchObject({ NOTE: '只加备注', DECLAREGUID: '' })
  })

test('if only the survey of a patrol was refused, and the user discards it, the patrol keeps its declaration, even if the task list is still old', async ({
  page,
  app,
  server,
}) => {
  const { open, form } = await declareChange(page, app, server)
  await openSurvey(page)
  await villageOn(page).fill('一村')
  server.fail('HISTORYApi/SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
  await form.save.click()
  await expectText(page, /服务器忙/)
  // The record was saved before the survey was refused, so it already refers to the new
  // declaration. The end of the test compares with this value.
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'GUID', 'patrol')
  // Hold the list before leaving, so that the patrol is opened again from a row without the
  // declaration.
  const showNewList = server.hold('TASK_ASSIGNMENTApi/GetPageListJson')
  await tap(page, '取消')
  await tap(page, '离开')
  await open()
  await expect(form.row('XCINFO').locator('textarea')).toHaveValue('无异常')
  await openSurvey(page)
  await tab(page, '隐患点变更').click()
  await expect(form.row('WXHS').locator('input')).toHaveValue('12')
  showNewList()
  await form.fill('WXHS', '15')
  await form.save.click()
  await expect(form.form).toHaveCount(0)
  expect(find(server, 'XC_RECORD', 'GUID', 'patrol').DECLAREGUID).toBe(DECLAREGUID)
  // The change from 12 to 15 must go to the same declaration. A new one would have another GUID,
  // and this row would still have 12.
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS).toBe('15')
})

test('if the user discards the drafts of a patrol, those of the forms that do not open are deleted too', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { ...taskOf(server), type: 'xpc' })
  await fillChange(page, '新村')
  await expectDraft(page, '新村')
  await page.reload()
  await page.getByRole('button', { name: '不恢复', exact: true }).click()
  await page.getByRole('button', { name: '删除', exact: true }).click()
  // The pattern matches only an empty text, so a draft left by any form of the patrol would fail
  // the test.
  await expectDraft(page, /^$/)
})
