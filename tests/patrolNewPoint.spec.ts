/* Tests of patrols that report a new hazard point. */
import type { Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import { expect, test, type App } from './fixture'
import { formOn, giveCode, keptValues, savedIsSaid } from './forms'
import {
  CALLS,
  expectDraft,
  expectText,
  fillRecord,
  find,
  loseNetwork,
  openSurvey,
  ROUTE,
  saves,
  signInAs,
  tab,
  tap,
  uploadAll,
  villageOn,
} from './patrol'

/** Changes the hazard kind in the declaration of a new point. */
async function changeKind(page: Page, kind: string) {
  // The role lookup skips hidden panels, so the declaration can be found by its name once its tab
  // is open. A caller that goes on in the survey must open that tab again, because this function
  // leaves the declaration in front.
  await tab(page, '申请表').click()
  const declaration = formOn(page, ROUTE).form.getByRole('tabpanel', { name: '申请表' })
  await declaration.locator('[data-field="DISASTERTYPE"]').click()
  await page.getByRole('option', { name: kind, exact: true }).click()
}

/** Fills in the patrol, the declaration and the survey of a new hazard point, so that they can be saved. */
async function fillNewPoint(page: Page, app: App, name = '新滑坡', code = '510181019001') {
  // The caller must sign in first. The two saves in this function are both stopped by values that
  // are still empty, so neither one stores the point. The function ends with the survey tab in
  // front, and callers can type a village or tap save at once.
  await app.open('pages/application/dataCollection/hazardType/hazardType', { type: 'xpc', projectGUID: 'p1' })
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = await fillRecord(page)
  await tab(page, '申请表').click()
  await giveCode(page, code)
  await form.save.click()
  await expectText(page, '请输入隐患点名称！')
  // Declaration and survey share field names such as DISASTERUNITNAME. Searching inside this panel
  // keeps `row` from matching the field of the same name in the survey.
  const declared = form.form.getByRole('tabpanel', { name: '申请表' })
  const row = (field: string) => declared.locator(`[data-field="${field}"]`)
  await row('DISASTERUNITNAME').locator('input').fill(name)
  await row('DISASTERLEVEL').click()
  await page.getByRole('option', { name: '小型', exact: true }).click()
  // The value 7 comes back in later checks: as THREATENASSETS in the stored declaration, as
  // THREATENPEOPLE in the stored survey, and as WXHS where a test must tell this user's
  // declaration from a colleague's, which has 3.
  for (const field of ['WXHS', 'THREATENPEOPLE', 'THREATENASSETS']) await row(field).locator('input').fill('7')
  // Each coordinate has three inputs for degrees, minutes and seconds, and the position in the
  // array selects the input. 103° 36′ 0″ is 103 + 36/60 = 103.6, and 31° 6′ 0″ is 31 + 6/60 =
  // 31.1, which the server must store as 103.600000 and 31.100000.
  const typed = { orzLongitude: [103, 36, 0], orzLatitude: [31, 6, 0] }
  for (const [field, parts] of Object.entries(typed))
    for (const [at, part] of parts.entries()) await row(field).locator('input').nth(at).fill(String(part))
  await form.save.click()
  // The survey gets some values from the declaration. The app opens the survey because other required values are
  // missing.
  await expect(tab(page, '调查表')).toHaveAttribute('aria-selected', 'true')
  const survey = form.form.getByRole('tabpanel', { name: '调查表' })
  await expect(survey.locator('[data-field="UNIFIEDCODE"]')).toContainText(code)
  await survey.locator('[data-field="TOWNNAME"]').getByRole('button').click()
  await page.getByRole('option').first().click()
  for (const [field, text] of [
    ['LONGITUDE', '103.6'],
    ['LATITUDE', '31'],
  ])
    await survey.locator(`[data-field="${field}"]`).locator('input').fill(text!)
  return form
}

test('if the record of a new point is not complete, a save also marks what its other forms lack', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/hazardType/hazardType', { type: 'xpc', projectGUID: 'p1' })
  await page.getByRole('button', { name: '滑坡', exact: true }).click()
  const form = formOn(page, ROUTE)
  await openSurvey(page)
  await form.save.click()
  await expect(form.row('XCLEVEL')).toHaveAttribute('data-problem', '请选择巡查级别！')
  // One tab panel is in front at a time, and a role lookup leaves hidden ones out, so
  // `includeHidden` is needed to check both in one loop. The pattern covers just the end of the
  // message, so the two forms need not use the same wording.
  for (const name of ['申请表', '调查表'])
    await expect(
      form.form.getByRole('tabpanel', { name, includeHidden: true }).locator('[data-field="DISASTERUNITNAME"]'),
    ).toHaveAttribute('data-problem', /名称！/)
})

test('if only the survey of a new hazard point could not be saved, the retry sends only the survey', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  // An angle can't have 96 minutes. The form must ask for the longitude again, and not save the point with a wrong
  // position.
  const minutes = form.row('orzLongitude').locator('input').nth(1)
  // The first pass types 96 and must be refused. The second pass types 36 and skips the save,
  // which leaves 103° 36′ in the form for the real save below. Without the second pass, that save
  // would be refused as well.
  for (const typed of ['96', '36']) {
    await tab(page, '申请表').click()
    await minutes.fill(typed)
    if (typed === '36') continue
    await form.save.click()
    await expectText(page, '请输入经度！')
  }

  // The server stores patrol and declaration, but not the survey.
  server.fail('SaveWithSH', { status: 500, times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  await form.save.click()
  await expectText(page, '新增成功！')
  // The request that creates the patrol and the declaration must appear once, although the user
  // tapped save again after the failure. A second SaveEntity_XZ would mean a second attempt to
  // create the same point. The survey request appears twice: the failed one and its retry.
  expect(saves(server)).toEqual([
    'XC_RECORD/SaveEntity_XZ',
    'LANDSLIP_HISTORY/SaveWithSH',
    'LANDSLIP_HISTORY/SaveWithSH',
  ])
  const declaration = find(server, 'DECLARE', 'DISASTERUNITNAME', '新滑坡')
  expect(declaration).toMatchObject({
    PROJECTGUID: 'p1',
    DISASTERLEVEL: 'D',
    THREATENASSETS: '7',
    LONGITUDE: '103.600000',
    LATITUDE: '31.100000',
  })
  // The declaration's GUID ties the three records together: the patrol keeps it in DECLAREGUID and
  // the survey in SJLYID. The array comparison below also checks the length, so two survey
  // requests must leave exactly one survey.
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declaration.GUID)).toMatchObject({ XCINFO: '裂缝加宽' })
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === declaration.GUID)).toMatchObject([
    { DISASTERUNITNAME: '新滑坡', THREATENPEOPLE: '7', UNIFIEDCODE: '510181019001' },
  ])
})

for (const isDraftDiscarded of [false, true])
  test(`the surveys of both hazard kinds are kept until the user leaves, when they switch the kind and back${
    isDraftDiscarded ? ', even after they discarded an older draft' : ''
  }`, async ({ page, app }) => {
    await app.signIn('field')
    await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
    const form = formOn(page, ROUTE)
    const drafts = async () => (await keptValues(page, 'draft:')).join()
    await form.fill('XCINFO', '裂缝加宽')
    if (isDraftDiscarded) {
      // The draft may be written some time after the typing. A reload before the text is in it
      // could leave nothing to discard, and the buttons below would not appear.
      await expect.poll(drafts).toContain('裂缝加宽')
      await page.reload()
      for (const name of ['不恢复', '删除']) await page.getByRole('button', { name, exact: true }).click()
    }
    await openSurvey(page)
    await villageOn(page).fill('新村')
    await expect.poll(drafts).toContain('新村')
    // The rows trace the switches. 崩塌 starts with an empty village and gets 老村, 滑坡 must still have
    // 新村, and 崩塌 must then show 老村 again. A row with an expected village is a pure check, so
    // `continue` skips the typing for it.
    for (const [kind, village] of [
      ['崩塌', ''],
      ['滑坡', '新村'],
      ['崩塌', '老村'],
    ] as const) {
      await changeKind(page, kind)
      await openSurvey(page)
      await expect(villageOn(page)).toHaveValue(village)
      if (village) continue
      await villageOn(page).fill('老村')
      await expect.poll(drafts).toContain('老村')
    }
    await page.getByRole('button', { name: '取消', exact: true }).click()
    await page.getByRole('button', { name: '离开', exact: true }).click()
    await expect.poll(drafts).toBe('')
  })

test('a new point that was begun offline, where there are no projects, can be restored in a project', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  // The test does not cut the network here. What stands for the offline start is the query without
  // a projectGUID. The second visit has projectGUID p1, and the draft must be offered there even
  // though the two queries differ.
  await app.open(ROUTE, { type: 'add', DISASTERTYPE: '滑坡' })
  await formOn(page, ROUTE).fill('XCINFO', '新裂缝')
  await expectDraft(page, '新裂缝')
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await tap(page, '恢复')
  await expect(formOn(page, ROUTE).row('XCINFO').locator('textarea')).toHaveValue('新裂缝')
})

test('if the save of a new hazard point got no response, the user can continue later from the draft', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const add = () => app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  const answer = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const info = () => formOn(page, ROUTE).row('XCINFO').locator('textarea')
  // Saves a point so that the server has it but the app does not know this, types one more remark,
  // and goes back. The draft that remains holds newer text than the server.
  async function leaveUnconfirmed(name: string, code: string) {
    const form = await fillNewPoint(page, app, name, code)
    // The user chooses another kind by mistake, and has begun to fill in its survey when they notice it.
    await changeKind(page, '崩塌')
    await openSurvey(page)
    await villageOn(page).fill('老村')
    await changeKind(page, '滑坡')
    // `route.fetch()` passes the request on, so the server stores the point, and `route.abort()`
    // then hides the answer from the page. `times: 1` limits this to the first request, so a later
    // save gets its answer.
    await page.route(/SaveEntity_XZ/, async (route) => (await route.fetch(), route.abort()), { times: 1 })
    await form.save.click()
    await expectText(page, /不确定是否成功/)
    await tab(page, '巡排查记录').click()
    await form.fill('XCINFO', `${name}，已立警示牌`)
    await page.goBack()
    await expect(form.form).toHaveCount(0)
  }
  await leaveUnconfirmed('甲滑坡', '510181019001')
  await add()
  await expectText(page, /“甲滑坡”.*没有收到服务器的答复/)
  await answer('不恢复')
  await answer('删除')
  await expect(info()).toHaveValue('')
  expect((await keptValues(page, 'draft:')).join()).not.toContain('甲滑坡')

  await leaveUnconfirmed('乙滑坡', '510181019002')
  await add()
  await answer('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  await page.goBack()
  await expect(info()).toHaveCount(0)
  // The server's rows supply the keys that the form needs to open the stored patrol for editing.
  // The draft was written in the form of a new point, and must now be offered for the patrol that
  // came out of the unconfirmed save.
  const task = find(server, 'TASK_ASSIGNMENT', 'UNIFIEDCODE', '510181019002')
  const { GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const listed = { XCRECORDGUID, DECLAREGUID, ISYHDCHANGE, DISASTERUNITNAME: '乙滑坡', ZHLX: '滑坡' }
  await app.open(ROUTE, { type: 'edit', GUID: task.GUID, UNIFIEDCODE: task.UNIFIEDCODE, ...listed })
  await expectText(page, /“乙滑坡”.*没有收到服务器的答复/)
  await answer('恢复')
  await expect(info()).toHaveValue('乙滑坡，已立警示牌')
  await expect(page.getByRole('radio', { name: /手机上的|服务器上的/ })).toHaveCount(0)
  await openSurvey(page)
  await formOn(page, ROUTE).save.click()
  await savedIsSaid(page)
  expect(find(server, 'XC_RECORD', 'GUID', XCRECORDGUID)).toMatchObject({ XCINFO: '乙滑坡，已立警示牌' })
  expect(await keptValues(page, 'draft:')).toEqual([])
  await add()
  await expect(info()).toHaveValue('')
  await expect(page.getByRole('button', { name: '恢复', exact: true })).toHaveCount(0)
})

test('if a colleague declares a point with the same code after a save without a response, the retry asks for another code', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  // There is no `route.fetch()` here, so the request does not get to the server and the code stays
  // free. The colleague can then take it before the user's retry.
  await page.route(/SaveEntity_XZ/, (route) => route.abort(), { times: 1 })
  await form.save.click()
  await expectText(page, /不确定是否成功/)
  const save = await signInAs(server, 'xianji')
  const place = { LONGITUDE: '103.600000', LATITUDE: '31.100000' }
  // The colleague's point has the same code, kind, name and position as the user's. It differs in
  // WXHS, 3 against 7, and in the patrol text. The retry must therefore not mistake it for the
  // result of the user's own first attempt.
  const point = {
    UNIFIEDCODE: '510181019001',
    DISASTERTYPE: '滑坡',
    DISASTERUNITNAME: '新滑坡',
    DISASTERNAME: '新滑坡',
  }
  await save('TBL_XC_RECORDApi/SaveEntity_XZ', {
    PROJECTGUID: 'p1',
    XCRecordDto: { XCPEOPLE: '唐敏', XCINFO: '新裂缝', ISYHDCHANGE: '2' },
    DeclareDto: { ...point, ...place, WXHS: '3' },
  })
  await form.save.click()
  await expectText(page, /510181019001 已被其他灾害点使用/)
  await giveCode(page, '510181019002')
  await form.save.click()
  await expectText(page, '新增成功！')
  const declared = server.store.rows('DECLARE').filter((row) => row.DISASTERUNITNAME === point.DISASTERUNITNAME)
  expect(declared).toMatchObject([
    { WXHS: '3', UNIFIEDCODE: '510181019001' },
    { WXHS: '7', UNIFIEDCODE: '510181019002' },
  ])
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', declared[1]!.GUID).UNIFIEDCODE).toBe('510181019002')
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[0]!.GUID).XCINFO).toBe('新裂缝')
  expect(find(server, 'XC_RECORD', 'DECLAREGUID', declared[1]!.GUID).XCINFO).toBe('裂缝加宽')
})

/**
 * Saves a new hazard point whose patrol reports "no change", and opens the task list that shows this point. Returns the
 * keys of the patrol and its declaration, and functions that edit and submit the patrol.
 */
async function newPoint(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const save = await signInAs(server, 'diaocha')
  const point = { ...server.store.rows('LANDSLIP')[0]!, GUID: undefined }
  const declaration = { ...point, UNIFIEDCODE: '510181019001', DISASTERTYPE: '滑坡', DISASTERUNITNAME: '新滑坡' }
  const { XC_RECORDGUID, DECLAREGUID } = await save('TBL_XC_RECORDApi/SaveEntity_XZ', {
    PROJECTGUID: 'p1',
    XCRecordDto: { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '新裂缝', ISYHDCHANGE: '1' },
    DeclareDto: { ...declaration, DISASTERNAME: '新滑坡', WXHS: '3', THREATENPEOPLE: '9', THREATENASSETS: '50' },
  })

  const survey = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  // The order of the keys matters, because later ones win. `declaration` carries an undefined
  // GUID, so the survey's own GUID is put back after it. SJLYID keeps the link to the declaration,
  // by which the survey was found above.
  Object.assign(survey, { ...declaration, GUID: survey.GUID, SJLY: '2', SJLYID: DECLAREGUID })
  const openList = () => app.open('pages/application/Screen/Screen', { projectGUID: 'p1' })
  await openList()
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: '新滑坡' }).first()
  return {
    XC_RECORDGUID,
    DECLAREGUID,
    row,
    openList,
    edit: () => row.getByRole('button', { name: '编辑', exact: true }).click(),
    // A new point is expected to be submitted with type A. The test that writes the point off and
    // then corrects this expects U, so the type is a parameter. Status 3 in the declaration shows
    // that the submission arrived.
    async submit(UPDATETYPE = 'A') {
      await row.getByRole('button', { name: '提交', exact: true }).click()
      await page.getByRole('button', { name: '确定', exact: true }).click()
      await expectText(page, '提交成功！')
      expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).AUDITSTATUS).toBe('3')
      expect(find(server, 'AUDITINFO', 'BUSINESSID', DECLAREGUID).UPDATETYPE).toBe(UPDATETYPE)
    },
  }
}

test('the declaration of a new hazard point can be edited and submitted even if its patrol reports "no change"', async ({
  page,
  app,
  server,
}) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, submit } = await newPoint(page, app, server)
  await edit()
  const { form, ...patrol } = formOn(page, ROUTE)
  await expect(patrol.row('ISYHDCHANGE')).toContainText('无变化')
  await tab(page, '隐患点变更').click()
  const homes = form.getByRole('tabpanel', { name: '隐患点变更' }).locator('[data-field="WXHS"] input')
  await homes.fill('5')
  await openSurvey(page)
  await patrol.save.click()
  await savedIsSaid(page)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).WXHS).toBe('5')
  expect(find(server, 'XC_RECORD', 'GUID', XC_RECORDGUID)).toMatchObject({ ISYHDCHANGE: 1, DECLAREGUID })
  await submit()
})

test('a new hazard point whose patrol was edited offline can be submitted after the upload', async ({
  page,
  app,
  server,
}) => {
  const { row, openList, edit, submit } = await newPoint(page, app, server)
  await edit()
  const form = formOn(page, ROUTE)
  await form.fill('XCINFO', '新裂缝，已立警示牌')
  await openSurvey(page)
  await loseNetwork(page)
  await form.save.click()
  await expectText(page, '已保存在手机上，有网络后请上传！')
  await expect(row).toContainText('已巡查')

  await page.unroute(CALLS)
  await uploadAll(page, app)
  await expect(page.getByText(/还没有提交，请在“应用”页的“巡排查”中编辑这条任务/)).toBeVisible()
  await openList()
  await submit()
})

test('a new hazard point that the user wrote off by mistake can be submitted after the correction', async ({
  page,
  app,
  server,
}) => {
  const { XC_RECORDGUID, DECLAREGUID, edit, submit } = await newPoint(page, app, server)
  const form = formOn(page, ROUTE)
  // `more` runs between the choice of the answer and the save, because the two answers need
  // different steps there. After each save the patrol must still point to the declaration it was
  // created with.
  async function answerWith(change: string, more: () => Promise<unknown>) {
    await edit()
    await form.pick('ISYHDCHANGE', change)
    await more()
    await form.save.click()
    await savedIsSaid(page)
    expect(find(server, 'XC_RECORD', 'GUID', XC_RECORDGUID).DECLAREGUID).toBe(DECLAREGUID)
  }
  await answerWith('核销隐患点', async () => {
    await tab(page, '隐患点核销').click()
    await form.fill('HXSM', '已搬迁')
  })
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID).STATETYPE).toBe('D')
  // The user taps the save button before the app knows whether the hazard point is new.
  const release = server.hold('GetEntityByUNIFIEDCODE')
  // `release` lets the held request finish after the first tap. `answerWith` then taps save a
  // second time, with the survey open, and the patrol must end up saved and still linked to its
  // declaration.
  await answerWith('无变化', async () => {
    await form.save.click()
    release()
    await openSurvey(page)
  })
  await submit('U')
})

test('if the network fails while a new hazard point is saved, the user can restore its forms later and save them', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  await loseNetwork(page)
  // The network is gone when the user saves with 一村 in the form, and the user then types 8 and 二村.
  // Restoring must bring back the later input rather than the values from the time of the save.
  await form.save.click()
  await tab(page, '申请表').click()
  await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="WXHS"] input').fill('8')
  await tab(page, '调查表').click()
  await villageOn(page).fill('二村')
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('二村')

  await page.unroute(CALLS)
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toHaveValue('二村')
  await form.save.click()
  await expectText(page, '新增成功！')
  const { GUID } = find(server, 'DECLARE', 'WXHS', '8')
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', GUID)).toMatchObject({ VILLAGE: '二村' })
})

test('if the phone closes the app while a new hazard point is filled in, and the user restores it offline, its survey and its photos are complete', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  await form.addPhoto('多媒体', form.form.getByRole('tabpanel', { name: '调查表' }))
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('后缘')

  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await page.reload()
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await page.unroute(CALLS)
  // The test blocks requests by a route, so the browser itself does not notice a loss or return of
  // the network. The event has to be raised by hand before the app offers to go back online.
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await tap(page, '恢复在线')
  await form.save.click()
  await expectText(page, '新增成功！')
  const survey = find(server, 'LANDSLIP_HISTORY', 'UNIFIEDCODE', '510181019001')
  expect(survey).toMatchObject({ VILLAGE: '一村' })
  // The photo was added inside the survey panel, so its one binding must name the survey and not
  // the declaration. The check polls, because the binding may arrive after the message of success.
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([survey.GUID])
})

test('the survey of a kind that the user has corrected does not come back in the next new point after 恢复 and 离开', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await openSurvey(page)
  await villageOn(page).fill('一村')
  await expectDraft(page, '一村')
  await tab(page, '申请表').click()
  const form = formOn(page, ROUTE)
  await form.form.getByRole('tabpanel', { name: '申请表' }).locator('[data-field="DISASTERTYPE"]').click()
  await page.getByRole('option', { name: '崩塌', exact: true }).click()
  await openSurvey(page)
  await villageOn(page).fill('二村')
  // The drafts must hold the surveys of both kinds at this moment, otherwise the final check for
  // an empty list would prove nothing about the first one. Either order is accepted.
  await expectDraft(page, /一村.*二村|二村.*一村/)
  await page.reload()
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('二村')
  await tap(page, '取消')
  await tap(page, '离开')
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
})

test('if the survey of a new point was refused and does not load later, its input still belongs to this point after 离开', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const form = await fillNewPoint(page, app)
  await villageOn(page).fill('一村')
  // A reply with `Success: false` is a clear refusal, so the app shows the server's message. After
  // status 500 in an earlier test, it says instead that the result is uncertain.
  server.fail('SaveWithSH', { json: { Success: false, Result: { message: '服务器忙' } }, times: 1 })
  await form.save.click()
  await expectText(page, /服务器忙/)
  const surveyRequest = /GetDetailInfoByDc/
  await page.route(surveyRequest, (route) => route.fulfill({ status: 502 }))
  await page.reload()
  await tap(page, '恢复')
  await tab(page, '巡排查记录').click()
  await form.fill('NOTE', '备注')
  await tap(page, '取消')
  await tap(page, '离开')
  await expect(form.form).toHaveCount(0)
  await page.unroute(surveyRequest)
  await app.open(ROUTE, { type: 'add', projectGUID: 'p1', DISASTERTYPE: '滑坡' })
  await tap(page, '恢复')
  await openSurvey(page)
  await expect(villageOn(page)).toHaveValue('一村')
  await form.save.click()
  await expectText(page, '新增成功！')
  const declarations = server.store.rows('DECLARE').filter((row) => row.DISASTERUNITNAME === '新滑坡')
  // The second visit opens the form as a new point, but the draft belongs to a point whose
  // declaration is already stored. A second declaration would mean that the save created the point
  // again.
  expect(declarations).toHaveLength(1)
  expect(find(server, 'LANDSLIP_HISTORY', 'SJLYID', declarations[0]!.GUID)).toMatchObject({ VILLAGE: '一村' })
})
