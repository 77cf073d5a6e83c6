/* Drafts that are taken up again after somebody else, or their own save, has gone on. */
import type { Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { expect, test, type App } from './fixture'
import { answer, formOn, keptValues, localRows } from './forms'

const APP = 'pages/application'
const LANDSLIP = `${APP}/dataCollection/common/landSlipForm/landSlipForm`
const REPORT = `${APP}/disasterreport/adddisaster`

const top = (page: Page) => page.locator('.page:not([inert])')
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const ofList = ({ F_DCXMID, UNIFIEDCODE }: Row) => ({ sjly: '3', sjlyid: F_DCXMID, UNIFIEDCODE, origin: 'st' })
const drafts = async (page: Page) => (await keptValues(page, 'draft:')).join()
const isKept = (page: Page, text: string) => expect.poll(() => drafts(page)).toContain(text)
/** What is typed there, for a reader as for a writer. */
const typed = (form: ReturnType<typeof formOn>, field: string) => form.row(field).locator('input, textarea')

/** A survey out of the list, with the village written anew. */
async function surveyBegun(page: Page, app: App, server: StandIn) {
  const record: Row = server.store.rows('DCXM_LANDSLIP')[0]
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  return { record, form }
}

test.beforeEach(({ app }) => app.signIn('field'))

test('where a colleague has changed the same since, the person chooses, and a place is of one hand', async ({
  page,
  app,
  server,
}) => {
  const { record, form } = await surveyBegun(page, app, server)
  await form.fill('MAPNAME', '新图幅')
  await isKept(page, '新图幅')
  Object.assign(record, { VILLAGE: '青龙村', TEAM: '三组' })
  await page.reload()
  await tap(page, '恢复')
  await expect(page.getByRole('radio', { name: /手机上的|服务器上的/ })).toHaveCount(2)
  await page.getByRole('radio', { name: /青龙村/ }).click()
  await tap(page, '恢复')
  await expect(typed(form, 'VILLAGE')).toHaveValue('青龙村')
  await expect(typed(form, 'MAPNAME')).toHaveValue('新图幅')
  await form.save.click()
  await expect.poll(() => record.MAPNAME).toBe('新图幅')
  expect(record).toMatchObject({ VILLAGE: '青龙村', TEAM: '三组' })
})

test('a survey has one draft on the server and on the phone, and a save in either place ends it', async ({
  page,
  app,
  server,
}) => {
  const { record, form } = await surveyBegun(page, app, server)
  await isKept(page, '白果村')
  // It lies on the phone as well, and there is no network.
  const columns = (await localRows(page, 'pragma table_info(tbl_landslip_history)')).map(({ name }) => name)
  const row: Row = { ...record, ISUPLOAD: '2', DATASTATUS: '1' }
  const fields = Object.keys(row).filter((field) => field !== 'id' && columns.includes(field))
  const sql = `insert into tbl_landslip_history (${fields.join()}) values (${fields.map(() => '?').join()})`
  await localRows(
    page,
    sql,
    fields.map((field) => row[field]),
  )
  await page.route(/\/(api|settings)/, (route) => route.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  await app.open(LANDSLIP, { sjly: '3', UNIFIEDCODE: record.UNIFIEDCODE, origin: 'st' })
  await tap(page, '恢复')
  await expect(typed(form, 'VILLAGE')).toHaveValue('白果村')
  await form.save.click()
  await expect(page.getByText('编辑成功！')).toBeVisible()
  await expect.poll(() => drafts(page)).not.toContain('白果村')
})

test('what was typed into a survey that a colleague has deleted since is offered, and does not bring it back', async ({
  page,
  app,
  server,
}) => {
  const surveys = server.store.rows('DCXM_LANDSLIP')
  const [record] = surveys
  await app.open(LANDSLIP, ofList(record!))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  await isKept(page, '白果村')
  surveys.shift()
  const before = surveys.length
  await page.reload()
  await tap(page, '恢复')
  await expect(typed(form, 'VILLAGE')).toHaveValue('白果村')
  await expect(page.getByText(/服务器上已经没有这条记录/)).toHaveCount(1)
  await form.save.click()
  await expect(page.getByText(/服务器上已经没有这条记录/)).toHaveCount(2)
  expect(surveys).toHaveLength(before)
  await isKept(page, '白果村')
})

test('a report that is still on its way up is not offered to the next one, whose draft outlives its answer', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${APP}/disasterreport/disasterreport`)
  await tap(page, '新增')
  const form = formOn(page, REPORT)
  await form.fill('DANGECASETITLE', '第一条')
  await form.pick('ISZAIQINGORXIANQING', '险情')
  await form.row('OCCURTIME').click()
  await tap(page, '确定')
  const point = { DISASTERNAME: '甲', UNIFIEDCODE: '1', DISASTERTYPE: '滑坡', COUNTY: '510181', COUNTYNAME: '都江堰市' }
  await answer(page, 'update', point)
  await form.pick('ALARMLEVEL', '特大型')
  let arrive = () => {}
  const held = new Promise<void>((go) => (arrive = go))
  await page.route(/DANGECASEINFOApi\/SaveForm/, async (route) => (await held, route.continue()), { times: 1 })
  const sent = page.waitForRequest(/DANGECASEINFOApi\/SaveForm/)
  await top(page).getByRole('button', { name: '提交' }).click()
  await sent
  await page.goBack()
  await expect(page.getByText(/再按一次返回将离开/)).toBeVisible()
  await page.goBack()
  await expect(form.form).toHaveCount(0)

  await top(page).getByRole('button', { name: '新增' }).click()
  await form.fill('ALARMDETAIL', '三户九人已转移')
  await isKept(page, '三户九人已转移')
  await expect(page.getByText('是否恢复')).toHaveCount(0)
  arrive()
  await expect
    .poll(() => server.store.rows('YJZH_DANGECASEINFO').some((row) => row.DANGECASETITLE === '第一条'))
    .toBe(true)
  await expect.poll(() => drafts(page)).not.toContain('第一条')
  expect(await drafts(page)).toContain('三户九人已转移')
})

test('a form that begins the next record by itself asks about each draft, and leaves none twice', async ({
  page,
  app,
  server,
}) => {
  const notice = `${APP}/noticemessage/addnoticemessage`
  const form = formOn(page, notice)
  async function write(title: string) {
    await form.fill('F_FullHead', title)
    await form.fill('F_AuthorName', '值班室')
    await isKept(page, title)
  }
  await app.open(`${APP}/noticemessage/noticemessagelist`)
  await tap(page, '新增')
  await write('停电')
  server.fail('NewsApi/SaveForm', { delay: 2000, silent: true, times: 1 })
  await tap(page, '提交')
  await page.goBack()
  await expect(page.getByText(/再按一次返回将离开/)).toBeVisible()
  await page.goBack()
  await tap(page, '新增')
  await write('停水')
  await expect(page.getByText(/“停电”没有收到服务器的答复/)).toBeVisible()

  await app.open(notice)
  await tap(page, '恢复')
  await expect(typed(form, 'F_FullHead')).toHaveValue('停电')
  await tap(page, '提交')
  await tap(page, '恢复')
  await expect(typed(form, 'F_FullHead')).toHaveValue('停水')
  await tap(page, '提交')
  await expect(typed(form, 'F_FullHead')).toHaveValue('')
  await page.waitForTimeout(1000) // as long as a draft takes to be written
  expect(await keptValues(page, 'draft:')).toEqual([])
})
