/* Patrols: what one save stores, in which order, and what a failure leaves to be done. */
import type { Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import { expect, test } from './fixture'
import { formOn } from './forms'

const ROUTE = 'pages/application/Screen/tabForm/tabForm'
const SAVES = /SaveBySH|SaveEntity|SaveWithSH|SubmitEntity|CommitSH|SaveEntity_XZ/

/** A task as the list of tasks opens it. */
function taskOf(server: StandIn, kind = '滑坡') {
  const task = server.store.rows('TASK_ASSIGNMENT').find((t) => t.DISASTERTYPE === kind && t.STATUS === '待巡查')!
  return { GUID: task.GUID as string, UNIFIEDCODE: task.UNIFIEDCODE as string, ZHLX: kind }
}
const find = (server: StandIn, table: string, key: string, value: unknown) => server.store.find(table, key, value)!
/** What was saved, in its order. */
const saves = (server: StandIn) =>
  server.calls('/api/TBL_').flatMap(({ path }) => (SAVES.test(path) ? [path.replace(/^.*TBL_|Api/g, '')] : []))

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })
const said = (page: Page, text: string) => expect(page.getByText(text, { exact: true })).toBeVisible()
async function fillRecord(page: Page, found?: string) {
  const form = formOn(page, ROUTE)
  await form.pick('XCLEVEL', '市级')
  await form.fill('XCINFO', '裂缝加宽')
  if (found) await form.pick('ISYHDCHANGE', found)
  return form
}
const submitAll = async (page: Page) => {
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
}

test('a patrol without a change is one record, and its task is done', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = formOn(page, ROUTE)
  await expect(form.row('XCLEVEL')).toBeVisible()
  await form.save.click()
  await said(page, '请选择巡查级别！')
  await fillRecord(page)
  await form.save.dblclick()
  await said(page, '保存成功！')
  expect(saves(server)).toEqual(['XC_RECORD/SaveEntity'])
  expect(find(server, 'XC_RECORD', 'TASKGUID', task.GUID)).toMatchObject({
    ...{ XCLEVEL: 'B', XCINFO: '裂缝加宽', XCPEOPLE: '陈志强', ISYHDCHANGE: 1, DECLAREGUID: '' },
  })
  expect(find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).STATUS).toBe('已巡查')
})

test('a change: declaration, record and survey in one go; a failure repeats only what is missing', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await submitAll(page)
  // The way leads to what is missing.
  await said(page, '请输入威胁户数！')
  await expect(tab(page, '隐患点变更')).toHaveAttribute('aria-selected', 'true')
  await form.fill('WXHS', '12')
  await form.row('DISASTERUNITNAME').first().locator('input').fill('老鹰岩滑坡')
  await tab(page, '调查表').click()
  // The survey is about the same point.
  await expect(form.row('DISASTERUNITNAME').last().locator('input, textarea')).toHaveValue('老鹰岩滑坡')

  server.fail('XC_RECORDApi/SaveEntity', { json: { Success: false, Result: { message: '任务已关闭' } }, times: 1 })
  await submitAll(page)
  await said(page, '任务已关闭')
  server.fail('CommitSH', { json: { Success: true, Result: { type: 0, message: '没有审批人' } }, times: 1 })
  await submitAll(page)
  await said(page, '没有审批人')
  await submitAll(page)
  await said(page, '提交成功！')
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
  expect(declaration).toMatchObject({
    ...{ WXHS: '12', STATETYPE: 'U', DISASTERNAME: '老鹰岩滑坡', AUDITSTATUS: '3', ISTASKASSIGNMENT: '1' },
    orzLongitude: { degree: expect.any(Number) },
  })
  expect(declaration).not.toHaveProperty('place')
  expect(server.store.rows('LANDSLIP_HISTORY').filter((r) => r.SJLYID === record.DECLAREGUID)).toMatchObject([
    { DISASTERUNITNAME: '老鹰岩滑坡', SJLY: '2' },
  ])
})

test('a write-off goes with its record, and comes back as it was filed', async ({ page, app, server }) => {
  await app.signIn('field')
  const task = taskOf(server)
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '核销隐患点')
  await tab(page, '隐患点核销').click()
  await form.fill('WXHS', '3')
  await form.pick('FHHXTJ', '已完成工程治理')
  await form.save.click()
  await said(page, '保存成功！')
  expect(saves(server)).toEqual(['DECLARE/SaveBySH', 'XC_RECORD/SaveEntity'])
  const { GUID, DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  expect(find(server, 'DECLARE', 'GUID', DECLAREGUID)).toMatchObject({
    FHHXTJ: 'A',
    STATETYPE: 'D',
    DISASTERLEVEL: /./,
  })

  await app.open(ROUTE, { ...task, type: 'edit', XCRECORDGUID: GUID, DECLAREGUID, ISYHDCHANGE: 3 })
  await tab(page, '隐患点核销').click()
  await expect(form.row('FHHXTJ')).toContainText('已完成工程治理')
  await form.fill('HXSM', '已搬迁')
  await form.save.click()
  await said(page, '保存成功！')
  expect(server.store.rows('DECLARE').filter((r) => r.HXSM === '已搬迁')).toMatchObject([{ GUID: DECLAREGUID }])
})
