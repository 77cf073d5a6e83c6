/*
 * Helpers for the tests of patrols. A patrol has up to three parts: its own record, the declaration of a change or
 * write-off of the hazard point (申请表), and the survey of the point (调查表).
 */
import type { Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { expect, type App } from './fixture'
import { formOn, keptValues } from './forms'

/** Route of the patrol form. */
export const ROUTE = 'pages/application/Screen/tabForm/tabForm'
/** Route of the patrol form that the to-do list opens. */
export const TO_DO = 'pages/user/Screening/Screening'
/** Message after an offline save of a patrol that found a change: its declaration can only be completed online. */
export const SAVED_IN_PART = '已保存在手机上，有网络后请上传！上传后请在“应用”页的“巡排查”中编辑这条任务，补全后提交。'
/** URLs of all calls to the back-ends. */
export const CALLS = /\/(api|settings)/
const SAVES = /SaveBySH|SaveEntity|SaveWithSH|SubmitEntity|CommitSH|SaveEntity_XZ/

/** Query parameters with which the task list opens the patrol form for a new task. */
export function taskOf(server: StandIn, kind = '滑坡') {
  const task = server.store.rows('TASK_ASSIGNMENT').find((t) => t.DISASTERTYPE === kind && t.STATUS === '待巡查')!
  return { GUID: task.GUID as string, UNIFIEDCODE: task.UNIFIEDCODE as string, ZHLX: kind }
}

export const find = (server: StandIn, table: string, key: string, value: unknown) =>
  server.store.find(table, key, value)!
/** Returns the names of all requests that saved or submitted something, in their order. */
export const saves = (server: StandIn) =>
  server.calls('/api/TBL_').flatMap(({ path }) => (SAVES.test(path) ? [path.replace(/^.*TBL_|Api/g, '')] : []))

export const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true })
export const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
export const expectText = (page: Page, text: string | RegExp) =>
  expect(page.getByText(text, { exact: true })).toBeVisible()
export const expectDraft = (page: Page, text: string | RegExp) =>
  expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(text)

export async function fillRecord(page: Page, change?: string) {
  const form = formOn(page, ROUTE)
  await form.pick('XCLEVEL', '市级')
  await form.fill('XCINFO', '裂缝加宽')
  if (change) await form.pick('ISYHDCHANGE', change)
  return form
}

/** The field for the village in the survey. */
export const villageOn = (page: Page) =>
  formOn(page, ROUTE)
    .form.getByRole('tabpanel', { name: '调查表' })
    .locator('[data-field="VILLAGE"]')
    .locator('input, textarea')

/** Opens the survey and waits until it is loaded. A save does not wait for a survey that is still loading. */
export async function openSurvey(page: Page) {
  await tab(page, '调查表').click()
  await expect(villageOn(page)).toBeVisible()
}

/** Fills in a patrol that found a change: its record, its declaration and its survey. */
export async function fillChange(page: Page, village: string) {
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await tab(page, '调查表').click()
  await villageOn(page).fill(village)
  return form
}

export const submitAll = async (page: Page) => {
  await page.getByRole('button', { name: '提交', exact: true }).click()
  await page.getByRole('button', { name: '确定', exact: true }).click()
}

export async function download(page: Page, app: App, name: string) {
  await app.open('pages/application/downLoad/downLoad')
  await page.getByRole('button', { name: '编辑', exact: true }).click()
  await page.getByRole('listitem').filter({ hasText: name }).first().click()
  await page.locator('.action-bar').getByRole('button', { name: '下载', exact: true }).click()
  await expect(page.getByText('下载完成')).toBeVisible()
}

/** Makes all requests fail. When the app asks whether to continue offline, the test confirms. */
export async function loseNetwork(page: Page) {
  const continueOffline = page.getByRole('button', { name: '离线继续', exact: true })
  await page.addLocatorHandler(continueOffline, () => continueOffline.click())
  await page.route(CALLS, (route) => route.abort())
}

/** Switches the app to online mode and uploads everything that is pending. The upload must not ask a question. */
export async function uploadAll(page: Page, app: App) {
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await page.getByRole('button', { name: '上传', exact: true }).click()
  await expectText(page, '全部上传完成。')
}

/**
 * Signs a user in without the app. Returns a function that sends a request as this user and returns the key of the
 * saved record.
 */
export async function signInAs({ origin }: StandIn, account: string) {
  const { userInfo } = await openSession(origin, account, demoPassword)
  return async (path: string, body: object = {}) => {
    const headers = { authorization: (userInfo as Row).token, 'content-type': 'application/json' }
    const reply = await fetch(`${origin}/api/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    return (await reply.json()).Result.resultdata
  }
}

/**
 * Saves a patrol with its declaration, but doesn't submit it. `answer`: whether the patrol reports a change (2) or a
 * write-off (3) of the hazard point. Returns the query with which the task list opens the patrol.
 */
export async function createDeclaredPatrol(
  server: StandIn,
  answer: 2 | 3,
  [account, XCPEOPLE] = ['diaocha', '陈志强'],
) {
  const task = server.store.find('TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)!
  const save = await signInAs(server, account!)
  const point = { ...server.store.find('LANDSLIP', 'UNIFIEDCODE', task.UNIFIEDCODE), GUID: undefined }
  const declaration = { ...point, DISASTERTYPE: '滑坡', WXHS: '3', STATETYPE: answer === 3 ? 'D' : 'U' }
  const DECLAREGUID: string = await save('TBL_DECLAREApi/SaveBySH', declaration)
  const findings = { XCLEVEL: 'B', XCPEOPLE, XCINFO: '已巡查' }
  const record = { TASKGUID: task.GUID, ISYHDCHANGE: answer, DECLAREGUID, ...findings }
  const XCRECORDGUID: string = await save('TBL_XC_RECORDApi/SaveEntity', record)
  const { GUID, UNIFIEDCODE, DISASTERNAME: DISASTERUNITNAME } = task
  const query = { type: 'edit', GUID, UNIFIEDCODE, ZHLX: '滑坡', XCRECORDGUID, DECLAREGUID, DISASTERUNITNAME }
  return { task, query: { ...query, ISYHDCHANGE: answer } }
}

/** Expects that the survey of the declaration has the village that was typed offline, and its photo only once. */
export async function expectDeclared(server: StandIn, task: { GUID: string }) {
  const { DECLAREGUID } = find(server, 'XC_RECORD', 'TASKGUID', task.GUID)
  const declared = find(server, 'LANDSLIP_HISTORY', 'SJLYID', DECLAREGUID)
  expect(declared.VILLAGE).toBe('新村')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([declared.GUID])
}

/** Starts an offline patrol that found a change, and types a village into its survey. */
export async function patrolOffline(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const task = taskOf(server)
  await download(page, app, find(server, 'TASK_ASSIGNMENT', 'GUID', task.GUID).DISASTERNAME)
  await page.route(CALLS, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(ROUTE, { ...task, type: 'xpc' })
  const form = await fillRecord(page, '变更隐患点信息')
  await tab(page, '调查表').click()
  await villageOn(page).fill('新村')
  async function goOnline() {
    await page.unroute(CALLS)
    await page.getByRole('button', { name: '恢复在线', exact: true }).click({ timeout: 60_000 })
  }
  return { task, form, goOnline }
}

/** Finds the fields and the photo in the declaration of a change. */
export function declarationOn(page: Page) {
  const { form, addPhoto } = formOn(page, ROUTE)
  const part = form.getByRole('tabpanel', { name: '隐患点变更' })
  const photo = part.getByRole('button', { name: '后缘.png' })
  return {
    photo,
    field: (name: string) => part.locator(`[data-field="${name}"] input`),
    async photograph() {
      await addPhoto('', part)
      await expect(photo).toBeVisible()
    },
  }
}

/** Opens a task from the list of tasks. */
export async function openTask(page: Page, app: App, { PROJECTGUID, DISASTERNAME }: Row) {
  await app.open('pages/application/Screen/Screen', { projectGUID: PROJECTGUID })
  const row = page.locator('.webview iframe').contentFrame().locator('.row', { hasText: DISASTERNAME })
  const open = () => row.getByRole('button', { name: /^(巡查|编辑)$/ }).click()
  await open()
  return open
}

export const newTask = (server: StandIn): Row => find(server, 'TASK_ASSIGNMENT', 'GUID', taskOf(server).GUID)

/** Opens a patrol that was saved without a result, and fills in a declaration. */
export async function declareChange(page: Page, app: App, server: StandIn) {
  await app.signIn('field')
  const task = newTask(server)
  const saved = { XCLEVEL: 'B', XCPEOPLE: '陈志强', XCINFO: '无异常', ISYHDCHANGE: '0', DECLAREGUID: '' }
  server.store.rows('XC_RECORD').push({ GUID: 'patrol', TASKGUID: task.GUID, ...saved })
  Object.assign(task, { XCRECORDGUID: 'patrol', DECLAREGUID: '', ISYHDCHANGE: '0' })
  const open = await openTask(page, app, task)
  const form = formOn(page, ROUTE)
  await tab(page, '隐患点变更').click()
  await form.fill('WXHS', '12')
  await openSurvey(page)
  return { open, form }
}
