/*
 * Tests in which the network fails while a form is open and returns later, as for a user who starts in the office and
 * continues in the field.
 */
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { formOn, localRows } from './forms'

test.use({ serviceWorkers: 'allow' })

const LISTS = 'pages/application/dataCollection'
const FORM = `${LISTS}/common/landSlipForm/landSlipForm`
const top = (page: Page) => page.locator('.page:not([inert])')
const rows = (page: Page) => top(page).getByRole('listitem')
const tap = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const question = (page: Page, title: string) => page.getByRole('alertdialog', { name: title })
const answer = (page: Page, title: string, name: string) =>
  question(page, title).getByRole('button', { name, exact: true }).click()

test.beforeEach(async ({ page, app, server }) => {
  test.slow() // the service worker stores the whole build on the phone
  await app.signIn('field')
  await app.open(`${LISTS}/dataCollection`, { projectGUID: server.store.rows('PROJECT')[0]!.id, PROJECTNAME: '项目' })
  await page.evaluate(async () => void (await navigator.serviceWorker.ready))
  await expect(rows(page).first()).toBeVisible()
})

test('if the network fails while the user fills in a new hazard point, they can continue offline in the same form', async ({
  page,
  context,
  server,
}) => {
  await tap(page, '新增')
  await tap(page, '滑坡')
  const form = formOn(page, FORM)
  await form.fill('DISASTERUNITNAME', '山上的滑坡')
  await form.addPhoto()
  await expect.poll(() => server.calls('GetByKey').length).toBeGreaterThan(0)

  await form.section('基本信息').click()

  await context.setOffline(true)
  await form.row('UNIFIEDCODE').click()
  await top(page).getByText('行政区划', { exact: true }).click()
  await answer(page, '网络已断开', '离线继续')
  await top(page).getByRole('dialog').getByRole('button', { name: '确定', exact: true }).click()
  await expect(top(page).locator('output', { hasText: /^51018101\d{4}$/ })).toBeVisible()
  await top(page).locator('.action-bar').getByRole('button', { name: '确定', exact: true }).click()

  await expect(form.row('UNIFIEDCODE')).toContainText('51018101')
  await expect(form.row('DISASTERUNITNAME').locator('input, textarea')).toHaveValue('山上的滑坡')
  // The network is back for a moment, so that the towns of the county can be loaded.
  await context.setOffline(false)
  await answer(page, '网络已恢复', '恢复在线')
  await form.pick('TOWNNAME', '灌口街道')
  await context.setOffline(true)
  await form.fill('LONGITUDE', '103.6')
  await form.fill('LATITUDE', '31')
  await form.section('滑坡危害').click()
  await form.pick('DISASTERLEVEL', '中型')
  await form.fill('THREATENPEOPLE', '3')
  await form.fill('THREATENASSETS', '5')
  await form.save.click()
  await answer(page, '网络已断开', '离线继续')
  await expect(page.getByText('新增成功！')).toBeVisible()
  const [stored] = await localRows(page, 'select GUID, TOWN from tbl_landslip_history')
  expect(stored!.TOWN).toMatch(/^510181\d{3}$/)
  expect(await localRows(page, 'select unifiedcode, fileName from mediaTable')).toEqual([
    { unifiedcode: stored!.GUID, fileName: '后缘.png' },
  ])
})

test('if the network fails during an edit, the record is saved on the phone, and the user can upload it later', async ({
  page,
  context,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  Object.assign(record, { OWN: 'kept', THREATENPEOPLE: '7' })
  const before = structuredClone(record)
  await top(page).getByPlaceholder('请输入灾情名称').fill(record.DISASTERUNITNAME)
  await tap(page, '搜索')
  await rows(page).first().getByRole('button', { name: '编辑' }).click()
  const form = formOn(page, FORM)
  const name = `${before.DISASTERUNITNAME}（山上）`
  await form.fill('DISASTERUNITNAME', name)

  await context.setOffline(true)
  await form.save.click()
  await answer(page, '网络已断开', '离线继续')
  await expect(page.getByText('编辑成功！')).toBeVisible()
  // The list below the form now shows the phone's records, with the filters that work offline.
  await expect(rows(page)).toHaveText([new RegExp(name)])
  await expect(top(page).getByText('操作类型', { exact: true })).toBeHidden()

  // The user opens the record offline, and the network returns before the save. The record is still saved on the phone,
  // and the user has to upload it later.
  await rows(page).getByRole('button', { name: '编辑' }).click()
  await expect(form.row('DISASTERUNITNAME')).toBeVisible()
  await context.setOffline(false)
  await answer(page, '网络已恢复', '恢复在线')
  await form.save.click()
  await expect(page.getByText('已保存在手机上，有网络后请上传！')).toBeVisible()
  await expect(form.form).toHaveCount(0)
  expect(await page.getByText('保存成功！').count()).toBe(0)
  await expect(rows(page)).toHaveText([new RegExp(before.DISASTERUNITNAME)])
  await expect(page.getByRole('heading', { name: '地灾数据采集（1）' })).toBeVisible()
  // The form shows the server version, which doesn't contain the pending edit. The app warns the user, so that they
  // don't type the edit again.
  await rows(page).getByRole('button', { name: '编辑' }).click()
  await expect(question(page, '提示')).toContainText('手机上还有这个灾害点的内容没有上传')
  await page.goBack()
  await expect(form.form).toHaveCount(0)
  await rows(page).getByRole('button', { name: '编辑' }).click()
  await answer(page, '提示', '去上传')
  await tap(page, '上传')
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  expect(server.store.find('DCXM_LANDSLIP', 'F_DCXMID', before.F_DCXMID)).toMatchObject({
    OWN: 'kept',
    THREATENPEOPLE: '7',
    LOCATION: before.LOCATION,
    DISASTERUNITNAME: name,
  })
})

test('if the user continues offline while a tapped hazard point is being read, the app does not ask whether to delete the point from the server', async ({
  page,
  server,
}) => {
  const releasePoint = server.hold('GetEntityByUNIFIEDCODE')
  const failList = server.hold('GetPageListJson', { status: 503 })
  await rows(page).last().scrollIntoViewIfNeeded()
  await rows(page).first().getByRole('button', { name: '删除' }).click()
  await expect.poll(() => server.calls('GetEntityByUNIFIEDCODE').length).toBe(1)
  server.fail('GetLoginUserInfo', { status: 503 })
  failList()
  await answer(page, '网络已断开', '离线继续')
  releasePoint()
  await expect(page.getByText('没有取到该灾害点的信息，请重试。', { exact: true })).toBeVisible()
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
})

test('offline, the hub page shows only the entries that work offline', async ({ page, app, context }) => {
  await app.open('pages/application/application')
  const tiles = page.getByRole('navigation', { name: '应用' }).getByRole('button')
  await tiles.filter({ hasText: '值班表' }).click()
  await expect(page.getByRole('heading', { name: '值班表（8）' })).toBeVisible()
  await context.setOffline(true)
  await page.goBack()
  await expect(question(page, '网络已断开')).not.toContainText('要有网络才能重新打开')
  await answer(page, '网络已断开', '离线继续')
  await expect(tiles).toHaveText(['地灾数据采集', '巡排查', '核查'])
})

test('if a photo fails to upload with its form, the app uploads the photo automatically when the phone is online again', async ({
  page,
  context,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await top(page).getByPlaceholder('请输入灾情名称').fill(record.DISASTERUNITNAME)
  await tap(page, '搜索')
  await rows(page).first().getByRole('button', { name: '编辑' }).click()
  const form = formOn(page, FORM)
  server.fail('UplodaFile', { status: 500 })
  await form.addPhoto()
  await form.save.click()
  // The message says that the record itself was saved, so that the user doesn't enter it again.
  await expect(page.getByText('内容已保存到服务器。')).toBeVisible()
  await answer(page, '上传失败！', '稍后上传')
  await expect(rows(page).first()).toBeVisible()

  server.fail('UplodaFile', {})
  await context.setOffline(true)
  await context.setOffline(false)
  const owners = () => server.store.rows('mediaBinding').map((binding) => binding.owner)
  await expect.poll(owners).toEqual([record.F_DCXMID])
  await expect(page.getByRole('alertdialog')).toHaveCount(0)
})

test('the app retries a postponed photo without a restart, and asks nothing while no server responds', async ({
  page,
  server,
}) => {
  const record = server.store.rows('DCXM_LANDSLIP')[0]!
  await top(page).getByPlaceholder('请输入灾情名称').fill(record.DISASTERUNITNAME)
  await tap(page, '搜索')
  const edit = rows(page).first().getByRole('button', { name: '编辑' })
  await edit.click()
  const form = formOn(page, FORM)
  server.fail('UplodaFile', { silent: true })
  await form.addPhoto()
  await page.clock.install()
  await form.save.click()
  await answer(page, '上传失败！', '稍后上传')
  await edit.click()
  await form.section('多媒体').click()
  const photo = form.form.getByRole('button', { name: '后缘.png' })
  await expect(photo).toHaveText('加载中...')

  server.fail('/', { silent: true })
  const uploads = () => server.calls('UplodaFile').length
  for (const pause of ['00:05', '00:20', '01:00']) {
    const before = uploads()
    await page.clock.fastForward(pause)
    await expect.poll(uploads).toBe(before + 1)
    await page.waitForTimeout(1000)
    await expect(page.getByRole('alertdialog')).toHaveCount(0)
    await expect(photo).toHaveText('加载中...')
  }
  server.fail('/', {})
  await page.clock.fastForward('05:00')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([record.F_DCXMID])
  await expect(photo).toHaveText('')
})

test('photos whose upload failed before the phone went offline are uploaded as soon as the phone is online again', async ({
  page,
  context,
  server,
}) => {
  const go = (route: string) => page.evaluate((route) => void (location.hash = `#/${route}`), route)
  await go('pages/application/fzknowledge/fzknowledgelist')
  await tap(page, '新增')
  const form = formOn(page, 'pages/application/fzknowledge/addfzknowledge')
  await form.fill('TITLE', '雨后先看裂缝')
  await form.fill('CONTEND', '再看坡脚。')
  const chooser = page.waitForEvent('filechooser')
  await form.row('PHOTOS').getByRole('button', { name: '添加文件' }).click()
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles('public/static/img/add.png')
  server.fail('ReportMultimedia', { status: 500 })
  await tap(page, '提交')
  await expect(page.getByText('照片已保留')).toBeVisible()
  server.fail('ReportMultimedia', {})

  await context.setOffline(true)
  await go(`${LISTS}/dataCollection`)
  await answer(page, '网络已断开', '离线继续')
  await page.waitForTimeout(6000) // longer than the wait before the next upload attempt
  await context.setOffline(false)
  await answer(page, '网络已恢复', '恢复在线')
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
})
