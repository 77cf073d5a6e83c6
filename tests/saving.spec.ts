/*
 * Rules for saves in all forms: no input is lost, no record is stored twice, and no colleague's change is overwritten.
 */
import type { Page, Route } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { Row } from '../src/platform/types'
import { drag, expect, hears, inputMethod, test, way, type App } from './fixture'
import {
  answer,
  continueOfflineAfter,
  formOn,
  holdPhotos,
  keptValues,
  leaveDuringSave,
  leaveWhileSaving,
  localRows,
  slowDownCopies,
  stayOffline,
} from './forms'

/**
 * Routes are built from shared prefixes, and a route is both the address to open and the key that
 * `formOn` uses to find the form. `VIEW` also ends in `landSlipForm/landSlipForm`, like
 * `LANDSLIP`, but lies under `AuditList` and not under `dataCollection`.
 */
const APP = 'pages/application'
const COLLECTION = `${APP}/dataCollection`
/**
 * The form name appears twice, as folder and as file: `surveyOf('slopeForm')` gives
 * `pages/application/dataCollection/common/slopeForm/slopeForm`.
 */
const surveyOf = (name: string) => `${COLLECTION}/common/${name}/${name}`
const LANDSLIP = surveyOf('landSlipForm')
const VIEW = `${APP}/AuditList/common/landSlipForm/landSlipForm`
const PATROL = `${APP}/monitorinfo/monitorinfoadd`
const DOCUMENTS = `${APP}/qcqf/LkybManage/LkybManage`
const HOUSEHOLD = `${APP}/qcqf/BZDetail/BZDetail`
const REPORT = `${APP}/disasterreport/adddisaster`
const CHECK = `${APP}/onCheck/checked/checked`

/**
 * Pages that are marked `inert` stay out of the search. Without this filter, a list and the form
 * above it could both match, and Playwright refuses to click when a locator finds several
 * elements. The locator is resolved again at each use, so one that was created early still follows
 * the page that is active later.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * `exact` matters, because a name is otherwise matched as a part: `签到` would also find the button
 * `已签到`, which the check-in test uses to tell the two states apart.
 */
const tap = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
/**
 * Searches the whole document and not just the active page, so that messages and questions are
 * found too. If several elements contain the text, the first in document order is the one that
 * must be visible.
 */
const expectText = (page: Page, text: string | RegExp) => expect(page.getByText(text).first()).toBeVisible()
/** Waits until the save has ended and the app shows a message, whatever its text. */
const waitForMessage = async (page: Page) => {
  // A count of 0 is also true before the save has begun. Callers therefore wait first until the
  // server has received or stored something, and only then call this function.
  await expect(page.locator('.loading')).toHaveCount(0)
  // The pattern demands a character that is not white space, so an empty message container does
  // not count as a message.
  await expect(page.locator('.messages')).toHaveText(/\S/)
}
const question = (page: Page) => page.getByRole('alertdialog')
/**
 * The click waits until the button appears, so a test can call this directly after a reload,
 * without first waiting for the question.
 */
const restore = (page: Page) => page.getByRole('button', { name: '恢复', exact: true }).click()
/**
 * Changes just the hash. The document is not loaded again, so a save or an upload that is still
 * running goes on. Tests that need such a running request to survive a change of page use this or
 * the back button. `route` is passed as an argument because the function runs in the browser,
 * where variables of the test do not exist.
 */
const go = (page: Page, route: string) => page.evaluate((route) => void (location.hash = `#/${route}`), route)
/** Waits until the typed text is in a stored draft. */
const expectDraft = (page: Page, text: string) =>
  expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain(text)
/** Lets the server handle the next request to this address, but loses the response. */
const loseResponse = (page: Page, address: RegExp) =>
  page.route(
    address,
    async (route: Route) => {
      // The order creates the situation: `fetch` lets the server store the record, and `abort`
      // then makes the page see a network failure. With `abort` alone nothing would be stored, and
      // a second record could not be told from a first. Because of `times: 1`, the retry reaches
      // the server normally.
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
/**
 * Blocks the data addresses but not the files of the app itself, so that the page can still be
 * reloaded while the network is cut. One test removes this route with `page.unroute` and an equal
 * pattern, so both patterns must change together.
 */
const cutNetwork = (page: Page) => page.route(/\/(api|settings)/, (route) => route.abort())
async function goOffline(page: Page) {
  await cutNetwork(page)
  // The value `2` means offline: a test below reads it after the user has chosen to continue
  // offline, and others write `1` before they upload. Storing it does not change a page that is
  // already open by itself here, so callers reload or open a page afterwards.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
}
/**
 * Tests keep this row and poll its fields after a save, as in `record.VILLAGE`. They rely on
 * getting the row that the server itself changes, not a copy of it.
 */
const surveyed = (server: StandIn, kind = 'LANDSLIP'): Row => server.store.rows(`DCXM_${kind}`)[0]!
/**
 * Maps a survey row to the parameters of its form; `F_DCXMID` becomes `sjlyid`. A form that is
 * opened this way has no list below it, so it stays open after a successful save. Tests that
 * expect the form to close go through the list instead.
 */
const ofList = ({ F_DCXMID, UNIFIEDCODE }: Row) => ({ sjly: '3', sjlyid: F_DCXMID, UNIFIEDCODE, origin: 'st' })
/**
 * Picks five fields of the first hazard point, because the result is passed as the parameters of
 * an address. `listSlopeFirst` puts another row in front, so a call after it would describe the
 * slope.
 */
const pointOf = (server: StandIn) => {
  const { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE, LONGITUDE, LATITUDE } = server.store.rows('HAZARDBASICINFO')[0]!
  return { DISASTERNAME, UNIFIEDCODE, DISASTERTYPE, LONGITUDE, LATITUDE }
}

test.beforeEach(({ app }) => app.signIn('field'))

test('saving a prevention plan does not overwrite the fields that a colleague has changed meanwhile', async ({
  page,
  app,
  server,
}) => {
  const code = server.store.rows('QCQF_DISASTERPREVENTIO')[0]!.UNIFIEDCODE
  const plan = server.store.find('QCQF_DISASTERPREVENTIO', 'UNIFIEDCODE', code)!
  const card = server.store.find('QCQF_WORKUNDERSTANDCARD', 'UNIFIEDCODE', code)!
  await app.open(DOCUMENTS, { UNIFIEDCODE: code, type: 'edit' })
  const form = formOn(page, DOCUMENTS)
  await form.section('防灾预案信息').click()
  await form.fill('plan.ALARMSIGNAL', '三声长锣')
  // These lines play the colleague by changing the stored rows directly. They must come after the
  // form has loaded and before the save: a change made earlier would already be in the form, and
  // sending it back would overwrite nothing. The card is in another table than the plan, but
  // belongs to the same documents page, so its save must leave it alone too.
  plan.ALARMTEL = '13999999999'
  card.RISKDUTYPHONE = '13888888888'
  await form.save.click()
  // First wait until the user's own change has arrived. Without this the next check could run
  // before the save and pass although nothing had been written yet.
  await expect.poll(() => plan.ALARMSIGNAL).toBe('三声长锣')
  expect([plan.ALARMTEL, card.RISKDUTYPHONE]).toEqual(['13999999999', '13888888888'])
})

/** Opens the card of the first household from the documents of a point. */
async function openHousehold(page: Page) {
  await page.getByRole('tab', { name: '避灾明白卡' }).click()
  await formOn(page, DOCUMENTS).form.getByRole('button', { name: '编辑' }).first().click()
  const card = formOn(page, HOUSEHOLD)
  // The form opens before its record has arrived. A name that is not empty shows that the record
  // is there. Callers change the stored row or type right after this, and both need a form that
  // has finished loading.
  await expect(card.row('HOUSEHOLDERNAME').locator('input')).not.toHaveValue('')
  return card
}

test('saving a household card does not overwrite the fields that a colleague has changed meanwhile', async ({
  page,
  app,
  server,
}) => {
  const code = server.store.rows('QCQF_DISASTERPREVENTIO')[0]!.UNIFIEDCODE
  const household = server.store.find('QCQF_ESCUNDERSTANDCARD', 'UNIFIEDCODE', code)!
  // Sets known start values, so that the colleague's corrections below surely differ from what the
  // form has loaded.
  Object.assign(household, { AGE1: '1971-05-06', AGE11: '', AGE2: '1972-05-06', AGE12: '' })
  await app.open(DOCUMENTS, { UNIFIEDCODE: code, type: 'edit' })
  const card = await openHousehold(page)
  await card.fill('HOUSEHOLDSIZE', '5')
  // The two dates change in different ways: `AGE1` gets another year, while `AGE2` stays in 1972
  // and moves from 05-06 to 09-09. A comparison by year alone would miss the second one. The user
  // changes just `HOUSEHOLDSIZE`, so none of the three corrected fields may be written back.
  const corrected = { ADDRESS: '新地址', AGE1: '1980-02-02', AGE2: '1972-09-09' }
  Object.assign(household, corrected)
  await card.save.click()
  await expect.poll(() => String(household.HOUSEHOLDSIZE)).toBe('5')
  expect(household).toMatchObject(corrected)
})

test('saving a monitoring point does not overwrite the fields that a colleague has changed meanwhile', async ({
  page,
  app,
  server,
}) => {
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  const route = 'pages/mapview/jcwaring/jcdEdit'
  await app.open(route, { id: point.MONITORPOINTCODE })
  const form = formOn(page, route)
  // Wait for the stored location before typing. Otherwise the record could arrive after the
  // colleague's change to `CONTACTDEPTNAME`, and the test would prove nothing.
  await expect(form.row('LOCATION').locator('input, textarea')).not.toHaveValue('')
  await form.fill('LOCATION', '新位置')
  point.CONTACTDEPTNAME = '新单位'
  await tap(page, '提交')
  await expect.poll(() => point.LOCATION).toBe('新位置')
  expect(point.CONTACTDEPTNAME).toBe('新单位')
})

test('saving a patrol does not overwrite the fields that a colleague has changed meanwhile', async ({
  page,
  app,
  server,
}) => {
  // The page is opened with the GUID of the task, not with that of the patrol record, so the test
  // needs a record that has a `TASKGUID`.
  const record = server.store.rows('XC_RECORD').find((row) => row.TASKGUID)!
  const route = 'pages/user/Screening/Screening'
  await app.open(route, { type: 'edit', data: JSON.stringify({ GUID: record.TASKGUID }) })
  const form = formOn(page, route)
  await form.fill('XCINFO', '裂缝加宽')
  record.DEALWAY = '已设警示牌'
  await form.save.click()
  // Looks the record up again at each poll by its own `GUID`. The check therefore also holds if
  // the save puts a new object into the store instead of changing the old one.
  const saved = () => server.store.find('XC_RECORD', 'GUID', record.GUID)!
  await expect.poll(() => saved().XCINFO).toBe('裂缝加宽')
  expect(saved().DEALWAY).toBe('已设警示牌')
})

test('if the phone closes the app while the app asks whether to restore a draft, the draft is not lost', async ({
  page,
  app,
}) => {
  await app.open(REPORT)
  await formOn(page, REPORT).fill('DANGECASETITLE', '河堤裂缝')
  await expectDraft(page, '河堤裂缝')
  await page.reload()
  await expect(question(page)).toBeVisible()
  // The phone may close the app while it shows the question, so the draft must still be stored.
  await page.waitForTimeout(1500)
  expect((await keptValues(page, 'draft:')).join()).toContain('河堤裂缝')
  // The phone may also close the app right after the user chose to restore the draft, while the phone database is still
  // starting.
  await page.route(/\.wasm/, () => undefined)
  // The handler above neither answers nor forwards the request for the `.wasm` file, so it stays
  // pending and the database can't start. If restoring removed the stored draft before the form
  // could store it again, the last check of this test would find it missing.
  await page.reload()
  await restore(page)
  await page.waitForTimeout(1500)
  expect((await keptValues(page, 'draft:')).join()).toContain('河堤裂缝')
})

// An empty third entry means that the form has no single named field for the test to fill. The
// test then types into the first field labelled `裂缝宽度(mm)` instead.
for (const [name, route, typed, time] of [
  ['patrol of a watched landslide', `${PATROL}HP`, '', 'MONITORTIME'],
  ['patrol of a watched debris flow', `${PATROL}NSL`, 'MUDLEVEL', 'MONITORTIME'],
  ['danger report', `${APP}/qcqf/qcqfSB`, 'DANGECASETITLE', 'OCCURTIME'],
] as const)
  test(`when the draft of a ${name} is restored, its time is not replaced by the current time`, async ({
    page,
    app,
    server,
  }) => {
    await app.open(route, pointOf(server))
    const form = formOn(page, route)
    await (typed ? form.row(typed).locator('input') : form.form.getByLabel('裂缝宽度(mm)').first()).fill('31.5')
    // Takes the time out of the text of the row and drops its label: the match starts at four
    // digits with a hyphen, as in `2026-`, and ends at the end of that line. The later check
    // compares this text, whatever time the form has preset.
    const [first] = (await form.row(time).innerText()).match(/\d{4}-.*/)!
    await expectDraft(page, '31.5')
    await page.waitForTimeout(1000) // the current time must differ from the time that the form has preset
    await page.reload()
    await restore(page)
    await expect(form.row(time)).toContainText(first, { timeout: 5000 })
  })

for (const [name, route, table, field] of [
  ['watched-point patrol', `${PATROL}HP`, 'QCQF_VALUE', 'MONITORVALUE'],
  ['crack reading', `${APP}/qcqf/qcqfCollectionSJSB`, 'QCQF_POINTRECORD', 'SLITWIDTH'],
] as const)
  test(`a ${name} whose save got no response is not overwritten by the ${name} of the next day`, async ({
    page,
    app,
    server,
  }) => {
    const point = pointOf(server)
    const spot = server.store.rows('QCQF_LAYOUTPOINTINFO').find((row) => row.MONITORPOINTTYPE === 'DL')!
    const open = () => app.open(route, { ...point, type: '地裂', guid: spot.GUID })
    const width = formOn(page, route).form.getByRole('textbox', { name: /宽/ }).first()
    // New rows are recognised by position: everything after the first `before` rows was added by
    // this test. Rows without a value in `field` are left out, and each of the others becomes a
    // text such as `2026-03-17 16:00:00 4.4`, which ties the value to its day.
    const before = server.store.rows(table).length
    const stored = () =>
      server.store
        .rows(table)
        .slice(before)
        .filter((row) => row[field])
        .map((row) => `${row.MONITORTIME} ${row[field]}`)

    // Sets the clock of the browser, so that the test can move to the next day without waiting.
    // The offset keeps the moment independent of the time zone of the computer that runs the test.
    await page.clock.setSystemTime(new Date('2026-03-17T16:00:00+08:00'))
    await open()
    await width.fill('4.4')
    // One pattern serves both cases of the loop, whose forms save to different addresses. The
    // first reading is stored by the server, as the next poll shows, but the page does not learn
    // of it.
    await loseResponse(page, /SaveEntity_All|POINTRECORDApi\/SaveForm/)
    await tap(page, '提交')
    await expect.poll(stored).toEqual([expect.stringMatching(/^2026-03-17.* 4.4$/)])
    await waitForMessage(page)
    await page.clock.setSystemTime(new Date('2026-03-18T08:00:00+08:00'))
    await open()
    // The question must name the point and the time of the old input, here 3月17日 16:00, because
    // the user decides from this whether the input belongs to today.
    await expectText(page, /“(奎光塔街道青龙嘴滑坡|地裂)”（3月17日 16:00/)
    await restore(page)
    await width.fill('9.8')
    await tap(page, '提交')
    // With this answer the user says that the input is of today. The reading of 9.8 must then
    // become a second row dated 03-18, and the row of 03-17 must keep its 4.4. Treating the second
    // save as a retry of the first would leave a single row.
    await page.getByText('今天的', { exact: true }).click()
    await expect
      .poll(stored)
      .toEqual([expect.stringMatching(/^2026-03-17.* 4.4$/), expect.stringMatching(/^2026-03-18.* 9.8$/)])
  })

test('patrols of watched landslides and patrols of watched debris flows have separate drafts', async ({
  page,
  app,
}) => {
  await app.open(`${PATROL}NSL`)
  const flow = formOn(page, `${PATROL}NSL`)
  await flow.fill('MUDLEVEL', '1.25')
  await expectDraft(page, '1.25')
  await app.open(`${PATROL}HP`)
  await expect(formOn(page, `${PATROL}HP`).row('MONITORTIME')).toBeVisible()
  // Gives a wrong question time to appear. The following check for a count of 0 would otherwise
  // pass at once, before the page had looked for a draft.
  await page.waitForTimeout(1500)
  await expect(question(page)).toHaveCount(0)
  await app.open(`${PATROL}NSL`)
  await restore(page)
  await expect(flow.row('MUDLEVEL').locator('input')).toHaveValue('1.25')
})

type Form = ReturnType<typeof formOn>
const hazardPoint = {
  DISASTERNAME: '甲',
  UNIFIEDCODE: '1',
  DISASTERTYPE: '滑坡',
  COUNTY: '510181',
  COUNTYNAME: '都江堰市',
}
async function fillReport(page: Page, form: Form) {
  await form.fill('DANGECASETITLE', '河堤裂缝')
  await form.pick('ISZAIQINGORXIANQING', '险情')
  await form.row('OCCURTIME').click()
  // Confirms the picker without choosing anything, so the report gets the time that the picker
  // proposes.
  await page.getByRole('button', { name: '确定' }).click()
  await answer(page, 'update', hazardPoint)
  await form.pick('ALARMLEVEL', '特大型')
}
async function fillLog(page: Page, form: Form) {
  // Each field opens a page with people. The pattern is anchored at the start, because an entry
  // may show more text after the name. `top` is resolved at the click, so it finds the page with
  // the people and not the log below it. `选择` confirms the choice before the next field is opened.
  for (const [field, name] of [
    ['DUTYNAME', '周建军'],
    ['PERSONJJ', '李秀英'],
    ['PERSONJB', '唐小兵'],
  ] as const) {
    await form.row(field).click()
    await top(page)
      .getByText(new RegExp(`^${name}`))
      .click()
    await tap(page, '选择')
  }
  await form.fill('WEATHER', '暴雨')
}
async function fillWarning(page: Page, form: Form) {
  // The other fill functions begin with an action that waits for the form by itself. Here `answer`
  // comes first, so the wait must be explicit: the form has to exist before a hazard point is
  // handed to it.
  await form.row('WARNINGLEVEL').waitFor()
  await answer(page, 'update', hazardPoint)
  await form.pick('WARNINGLEVEL', '红色预警')
}
/**
 * Takes the page without using it, so that it has the same signature as the other fill functions
 * and fits into the tables below.
 */
async function fillNotice(_: Page, form: Form) {
  await form.fill('F_FullHead', '停电')
  await form.fill('F_AuthorName', '值班室')
}
for (const [name, list, route, address, table, fill] of [
  ['report', `${APP}/disasterreport/disasterreport`, REPORT, /CASEINFOApi\/SaveForm/, 'YJZH_DANGECASEINFO', fillReport],
  ['duty log', `${APP}/dutylog/dutylogList`, `${APP}/dutylog/dutylogAdd`, /SaveEntity/, 'DUTYRECORD', fillLog],
  [
    'forecast warning',
    `${APP}/forecastwarning/forecastwarninglist`,
    `${APP}/forecastwarning/addforecastwarning`,
    /YJYBApi\/SaveForm/,
    'QCQF_YJYB',
    fillWarning,
  ],
  [
    'notice',
    `${APP}/noticemessage/noticemessagelist`,
    `${APP}/noticemessage/addnoticemessage`,
    /NewsApi\/SaveForm/,
    'NEWS',
    fillNotice,
  ],
] as const)
  test(`a ${name} whose save got no response is stored only once, even if the user restarts the app and saves it again`, async ({
    page,
    app,
    server,
  }) => {
    // The form is opened from its list, so that a successful save has a page to return to. The
    // test later uses the closing of the form as the sign of success.
    await app.open(list)
    await tap(page, '新增')
    const form = formOn(page, route)
    await fill(page, form)
    // Counted after the form has been filled and before the first save. The lost save must raise
    // the number by one, and the save after the restart must leave it there.
    const before = server.store.rows(table).length
    await loseResponse(page, address)
    await tap(page, '提交')
    await expect.poll(() => server.store.rows(table).length).toBe(before + 1)
    await expect(page.locator('.loading')).toHaveCount(0)
    // Wait, so that the current time differs from the time that the form has already filled in.
    await page.waitForTimeout(1000)
    await page.reload()
    await restore(page)
    // One question is enough: after the user has chosen to restore the input, the app must not ask
    // a second one about the same record.
    await expect(question(page)).toHaveCount(0)
    await tap(page, '提交')
    await expect(form.form).toHaveCount(0)
    expect(server.store.rows(table)).toHaveLength(before + 1)
  })

for (const [name, route, address, time, fill] of [
  ['forecast warning', `${APP}/forecastwarning/addforecastwarning`, 'YJYBApi/SaveForm', 'WARNINGTIME', fillWarning],
  ['notice', `${APP}/noticemessage/addnoticemessage`, 'NewsApi/SaveForm', 'F_CreateDate', fillNotice],
] as const)
  test(`a ${name} that the user restores on the next day gets the current time if they say that it is of today`, async ({
    page,
    app,
    server,
  }) => {
    await page.clock.setSystemTime(new Date('2026-03-17T17:30:00+08:00'))
    await app.open(route)
    await fill(page, formOn(page, route))
    // Each alternative is the last value that the fill function of its case enters. Once it is in
    // the stored draft, the earlier input is expected there too, and the page can be reloaded.
    await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toMatch(/红色预警|值班室/)
    await page.clock.setSystemTime(new Date('2026-03-18T08:30:00+08:00'))
    await page.reload()
    await restore(page)
    await tap(page, '提交')
    await page.getByText('今天的', { exact: true }).click()
    // The list must hold exactly one call, and its time must lie in hour 08 of 03-18. Keeping the
    // restored time would give 03-17, and taking just the new date with the old hour would give
    // 17.
    await expect
      .poll(() => server.calls(address).map(({ body }) => body[time]))
      .toEqual([expect.stringMatching(/^2026-03-18 08/)])
  })

test('if a check-in got no response, a retry is stored as a new check-in only if the user is at another place', async ({
  page,
  app,
  server,
  context,
}) => {
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ longitude: 103.6, latitude: 31.05 })
  const before = server.store.rows('QIANDAO').length
  await app.open(`${APP}/daka/daka`)
  await expectText(page, /^打卡时间：/)
  await loseResponse(page, /QIANDAOApi\/SaveForm/)
  // Let the list of check-ins fail too, as it does when the network has failed.
  const list = /QIANDAOApi\/(?!SaveForm)/
  // Matches the other check-in addresses but not `SaveForm`, which has its own handler. If the
  // list could load, the page might learn from it that the check-in was stored. With both lost,
  // the button still reads `签到`, and the user will tap it again.
  await page.route(list, (route) => route.abort())
  await tap(page, '签到')
  await expect.poll(() => server.store.rows('QIANDAO').length).toBe(before + 1)
  await expect(page.getByRole('button', { name: '签到', exact: true })).toBeVisible()
  await page.unroute(list)
  // Lets the clock move on, so that the retry carries another time than the first attempt. At the
  // same place it must still count as the same check-in.
  await page.waitForTimeout(1000)
  await tap(page, '签到')
  await expect(page.getByRole('button', { name: '已签到' })).toBeVisible()
  expect(server.store.rows('QIANDAO')).toHaveLength(before + 1)

  // The next check-in gets no response either. The check-in after that, in another village, must be stored as a new
  // record.
  await app.open(`${APP}/daka/daka`)
  await loseResponse(page, /QIANDAOApi\/SaveForm/)
  await page.route(list, (route) => route.abort())
  await tap(page, '签到')
  await expectText(page, /不确定是否成功/)
  await page.unroute(list)
  await context.setGeolocation({ longitude: 103.75, latitude: 31.12 })
  // Open the page again, because an open page may still use the previous position.
  await app.open(`${APP}/daka/daka`)
  // At the new place the attempts end in three ways: the first is refused, the second is stored
  // but its response is lost, and the third reports success. The refusal must not make the app
  // forget the new place, and the third attempt must not add another row.
  server.fail('QIANDAOApi/SaveForm', { json: { Success: false }, times: 1 })
  await tap(page, '签到')
  await expectText(page, '签到失败，请重试')
  await loseResponse(page, /QIANDAOApi\/SaveForm/)
  await tap(page, '签到')
  await expect(page.getByRole('button', { name: '已签到' })).toBeVisible()
  // The slice skips the check-in of the first part. Two rows must remain: the one at 103.6 whose
  // response was lost, and a single one at 103.75 for all attempts there. Comparing arrays also
  // checks their length, so a duplicate would fail.
  expect(server.store.rows('QIANDAO').slice(before + 1)).toMatchObject([
    { LONGITUDE: '103.600000' },
    { LONGITUDE: '103.750000' },
  ])
})

test('if the response to the result of an on-site check was lost, a retry reports success', async ({
  page,
  app,
  server,
}) => {
  // Needs a check that has no opinion yet and belongs to `diaocha`, so that the result sent here
  // is its first.
  const check = server.store.rows('HC').find((row) => !row.HCYJ && row.HCR === 'diaocha')!
  await app.open(CHECK, { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  await page.getByText('通过', { exact: true }).click()
  await page.locator('textarea').fill('属实')
  await loseResponse(page, /AuditHcGL/i)
  await tap(page, '提交')
  // Wait until the request has reached the server. A second tap before that would test a double
  // tap and not a retry after a lost response.
  await expect.poll(() => server.calls('AuditHcGL').length).toBe(1)
  await waitForMessage(page)
  await tap(page, '提交')
  await expectText(page, '提交成功！')
  // The page stays open, because there is no page to return to. The form must keep the result and not become empty,
  // because a check has only one result.
  await expect(page.locator('textarea')).toHaveValue('属实')
})

test('a report whose save got no response is stored only once, even if the user edits it before saving it again', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${APP}/disasterreport/disasterreport`)
  await tap(page, '新增')
  const form = formOn(page, REPORT)
  await fillReport(page, form)
  const rows = () => server.store.rows('YJZH_DANGECASEINFO').length
  const before = rows()
  await loseResponse(page, /CASEINFOApi\/SaveForm/)
  await tap(page, '提交')
  await expect.poll(rows).toBe(before + 1)
  await waitForMessage(page)
  // The message must not say that the save failed, because the server may have stored the report.
  expect(await page.locator('.messages').innerText()).not.toMatch(/^保存失败[!！]?$/)
  await form.fill('DANGECASETITLE', '河堤裂缝加宽')
  await tap(page, '提交')
  // The app either updates the stored report, or asks the user what to do.
  await expect.poll(async () => (await form.form.count()) === 0 || (await question(page).count()) > 0).toBe(true)
  // Whichever way the app chose, the edited title must not have led to a second report.
  expect(rows()).toBe(before + 1)
})

for (const [name, address, route] of [
  ['survey record', 'LANDSLIPApi/GetFormJson', VIEW],
  ['patrol record of a watched point', 'MONITORRECORDApi/GetFormJson', `${APP}/monitorinfo/monitorinfodetail`],
  ['list', 'CASEINFOApi/GetPageListJson', `${APP}/disasterreport/disasterreport`],
  ['patrol', 'XC_RECORDApi/GetEntityByTASKGUID', 'pages/user/Screening/Screening'],
] as const)
  test(`if the server refuses to send a ${name}, the page shows the reason`, async ({ page, app, server }) => {
    const { SJLYID, UNIFIEDCODE, GUID } = surveyed(server)
    // The failure belongs to the address, not to a record, so one set of parameters can serve all
    // the pages in the table. Each page gets parameters that it does not need.
    server.fail(address, { json: { Success: false, Message: '没有权限', Result: null } })
    const data = JSON.stringify({ GUID })
    await app.open(route, { sjly: '3', sjlyid: SJLYID, UNIFIEDCODE, origin: 'st', GUID, data })
    await expectText(page, /没有权限/)
  })

for (const [name, address, route] of [
  ['notice', 'NewsApi/GetEntity', `${APP}/noticemessage/noticemessagedetail`],
  ['forecast', 'QCQF_YJYBApi/GetFormJson', `${APP}/forecastwarning/forecastwarningdetail`],
] as const)
  test(`if the server refuses to send a ${name} and gives no reason, the page offers a retry`, async ({
    page,
    app,
    server,
  }) => {
    server.fail(address, { json: { Success: false, Result: null } })
    // No record has this GUID. That does not matter, because the failure set above answers the
    // request.
    await app.open(route, { GUID: 'any' })
    await expectText(page, /加载失败，点击重试/)
  })

test('if a report does not exist any more, its page shows that the report was not found', async ({ page, app }) => {
  await app.open(`${APP}/disasterreport/disasterdetail`, { UNIFIEDCODE: 'gone' })
  await expectText(page, /没有查到/)
})

test('if the server refuses a form that a web page in a frame has sent, this web page receives the reason', async ({
  page,
  server,
}) => {
  await page.goto('/tests/harness/webkit.html')
  // The harness defines `show` by script, so the page can be loaded before the function exists.
  await page.waitForFunction(() => 'show' in window)
  const point = server.store.rows('HAZARDBASICINFO')[0]!.UNIFIEDCODE
  await page.evaluate(
    (point) => (window as unknown as { show(s: string, e: object): void }).show('forms', { point }),
    point,
  )
  const frame = (await (await page.waitForSelector('.webview iframe')).contentFrame())!
  await frame.getByRole('button', { name: '销号表' }).click()
  server.fail('TBL_XIAOHAOApi', { status: 500, json: { Message: '该点已销号' } })
  await frame.getByRole('button', { name: '销号', exact: true }).click()
  // The frame collects the messages it receives in `heard`. They are turned into one text, so that
  // the test can search it without depending on the structure of a message.
  const messages = () => frame.evaluate(() => JSON.stringify((window as unknown as { heard: unknown[] }).heard))
  // A message with `saved` arrives after a refusal too, so its arrival says just that the save has
  // ended. The next check looks for the reason of the server.
  await expect.poll(messages).toContain('saved')
  expect(await messages()).toContain('该点已销号')
})

test('when the user continues offline after a network failure, the page shows the record that is stored on the phone', async ({
  page,
  app,
  server,
}) => {
  const { SJLYID, UNIFIEDCODE } = surveyed(server)
  // Fails once with status 500 while the network still works. This leaves the page with its retry
  // button before the phone has the record, so the test can insert the row first and cut the
  // network afterwards.
  server.fail('LANDSLIPApi/GetFormJson', { status: 500, times: 1 })
  await app.open(VIEW, { sjly: '3', sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
  const retry = page.getByRole('button', { name: /重试/ })
  await expect(retry).toBeVisible()
  const row = ['g1', UNIFIEDCODE, '手机上的滑坡']
  // The row has the same `UNIFIEDCODE` as the record on the server but a name that exists only on
  // the phone. Seeing this name proves where the page has read the record.
  await localRows(page, 'insert into tbl_landslip_history (GUID, UNIFIEDCODE, DISASTERUNITNAME) values (?,?,?)', row)
  await cutNetwork(page)
  await retry.click()
  await page.getByRole('button', { name: '离线继续' }).click()
  await expect.poll(() => page.evaluate(() => localStorage.getItem('app:isOnline'))).toBe('2')
  // The record may appear immediately, or only after a tap on the retry button.
  const name = page.getByText('手机上的滑坡')
  await expect(name.or(retry)).toBeVisible()
  // The button may disappear between the check and the click if the record appears just then. That
  // is a good outcome, so the error of the click is ignored.
  if (await retry.isVisible()) await retry.click().catch(() => undefined)
  await expect(name).toBeVisible({ timeout: 10_000 })
})

test('if the user taps the save button while the form is switching to offline mode, the record is saved on the phone', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  await cutNetwork(page)
  await form.save.click()
  // Delay the start of the phone database.
  await page.route(/\.wasm/, async (route) => {
    await new Promise((done) => setTimeout(done, 1500))
    await route.fallback()
  })
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  // This tap falls into the 1.5 seconds in which the database is still starting. It must be
  // neither dropped nor sent to the network, and together with the first tap it must lead to
  // exactly one row on the phone.
  await form.save.click()
  const stored = () => localRows(page, 'select VILLAGE from tbl_landslip_history')
  await expect.poll(stored).toEqual([{ VILLAGE: '白果村' }])
  await expect(page.getByText(/不确定是否成功/)).toHaveCount(0)
})

test('if the user continues offline during a save that still succeeds, the record keeps its new photo', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  // `hold` keeps matching requests waiting and returns a function that lets them continue. Holding
  // upload and save separately lets the test decide which of them ends before the switch to
  // offline and which one after it.
  const endUpload = server.hold('UplodaFile')
  const endSave = server.hold('SaveBySH')
  await form.addPhoto()
  await form.save.click()
  await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
  await continueOfflineAfter(page, server, endUpload)
  // The save ends only now, after the form has changed to the phone. The photo must still be bound
  // to the record, exactly once, and no draft may stay behind to be restored later.
  endSave()
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([record.F_DCXMID])
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
})

test('if the user continues offline during a save, and the phone closes the app, the record opens offline with the input', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  await expectDraft(page, '白果村')
  const endUpload = server.hold('UplodaFile')
  const endSave = server.hold('SaveBySH')
  await form.addPhoto()
  await form.save.click()
  await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
  await continueOfflineAfter(page, server, endUpload)
  // Wait until the record is stored on the phone before the page is reloaded. An earlier reload
  // would interrupt the copying and test something else.
  await expect.poll(() => localRows(page, 'select GUID from tbl_landslip_history')).toHaveLength(1)
  await cutNetwork(page)
  await page.reload()
  // The old request still arrives.
  endSave()
  // The server now has 白果村 from a page that no longer exists, and the reloaded app got no response
  // to that save. The user goes on to 银杏村 on the phone, so the two stores differ until the upload.
  await expect.poll(() => record.VILLAGE).toBe('白果村')
  await restore(page)
  const village = form.row('VILLAGE').locator('input, textarea')
  await expect(village).toHaveValue('白果村')
  await village.fill('银杏村')
  await form.save.click()
  await expect.poll(() => localRows(page, 'select VILLAGE from tbl_landslip_history')).toEqual([{ VILLAGE: '银杏村' }])

  // The first save is no change by a colleague, and the photo is uploaded once.
  await page.unrouteAll()
  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await tap(page, '上传')
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  // The upload has to replace 白果村 by 银杏村 without reporting a conflict, and the list of owners has
  // a single entry, so the photo was not sent again with the record.
  expect(record.VILLAGE).toBe('银杏村')
  expect(server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([record.F_DCXMID])
})

test('if the user continues offline during a save that still succeeds, what they have typed since is saved on the phone and uploaded', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  const village = form.row('VILLAGE').locator('input, textarea')
  await form.fill('VILLAGE', '白果村')
  const endUpload = server.hold('UplodaFile')
  const endSave = server.hold('SaveBySH')
  await form.addPhoto()
  await form.save.click()
  await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
  await continueOfflineAfter(page, server, endUpload)
  await form.section('基本信息').click()
  await village.fill('银杏村')
  endSave()
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([record.F_DCXMID])
  await expect(page.locator('.loading')).toHaveCount(0)
  await expect(village).toHaveValue('银杏村')
  await form.save.click()
  await expect.poll(() => localRows(page, 'select VILLAGE from tbl_landslip_history')).toEqual([{ VILLAGE: '银杏村' }])
  // The two stores must differ here: the held save brought 白果村 to the server, and the later input
  // went only to the phone. If the ending save had reset the form to what was sent, 银杏村 would have
  // been lost.
  expect(record.VILLAGE).toBe('白果村')

  await page.evaluate(() => localStorage.setItem('app:isOnline', '1'))
  await app.open('pages/user/offlineData/offlineData')
  await tap(page, '上传')
  await expect(page.getByText('全部上传完成。')).toBeVisible()
  expect(record.VILLAGE).toBe('银杏村')
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
})

test('if the user saves and leaves a survey while it is going online, its photo from offline work is uploaded', async ({
  page,
  app,
  server,
}) => {
  const { F_DCXMID, DISASTERUNITNAME } = surveyed(server)
  await app.open(`${COLLECTION}/dataCollection`, { projectGUID: server.store.rows('PROJECT')[0]!.id })
  await top(page).getByPlaceholder('请输入灾情名称').fill(DISASTERUNITNAME)
  await tap(page, '搜索')
  await top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
  const form = formOn(page, LANDSLIP)
  const endUpload = server.hold('UplodaFile')
  await form.addPhoto()
  await continueOfflineAfter(page, server, endUpload)
  // The table does not exist until the form has changed to the phone.
  await expect(async () => expect(await localRows(page, 'select * from mediaTable')).toHaveLength(1)).toPass()

  // Going online makes the form read its record from the server again. Holding this request keeps
  // the form between the two modes, and the user saves and leaves in exactly that moment.
  const endReading = server.hold('DCXM_LANDSLIPApi/GetFormJson')
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await page.getByRole('button', { name: '恢复在线', exact: true }).click()
  await form.save.click()
  await leaveDuringSave(page)
  await expect(form.form).toHaveCount(0)
  endReading()
  // The save deletes the draft at its end.
  await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
  // Uses `go`, so that the app is not started anew. The photo had been stored on the phone, and
  // the upload from this page must bring it to the server under the id of the record.
  await go(page, 'pages/user/offlineData/offlineData')
  await tap(page, '上传')
  await expect.poll(() => server.store.rows('mediaBinding').map(({ owner }) => owner)).toEqual([F_DCXMID])
})

/** Opens a survey from its list. The returned function opens it again. */
async function editSurveyFromList(page: Page, app: App, server: StandIn) {
  // Searching by the name of the survey makes it the first entry, whatever the order of the list.
  // The form then has a list below it, to which the user can return during a save.
  await app.open(`${COLLECTION}/dataCollection`, { projectGUID: server.store.rows('PROJECT')[0]!.id })
  await top(page).getByPlaceholder('请输入灾情名称').fill(surveyed(server).DISASTERUNITNAME)
  await tap(page, '搜索')
  const edit = () => top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
  await edit()
  return edit
}

for (const [title, end] of [
  ['shows what was saved', 'succeeds'],
  ['restores the input without a question if the save was refused', 'is refused'],
  ['opens the record on the phone with the input if the network is lost and the user continues offline', 'is lost'],
] as const)
  test(`if the user opens a survey again during its save, the page waits, and ${title}`, async ({
    page,
    app,
    server,
  }) => {
    const record = surveyed(server)
    const edit = await editSurveyFromList(page, app, server)
    const form = formOn(page, LANDSLIP)
    const village = form.row('VILLAGE').locator('input, textarea')
    await village.fill('一村')
    // The photo is uploaded only after the save.
    server.fail('UplodaFile', { silent: true, times: 1 })
    await form.addPhoto()
    await expectDraft(page, '后缘')
    const isRefused = end === 'is refused'
    // The held save is answered in the normal way for `succeeds`, or with the given refusal for
    // `is refused`. In both cases the response comes when `endSave` is called.
    let endSave = server.hold('SaveBySH', isRefused ? { json: { Success: false, Message: '编号重复' } } : undefined)
    if (end === 'is lost') {
      // For `is lost`, the browser itself drops the request, so `endSave` is replaced by the
      // function that ends this waiting. The executor of a promise runs at once, so the new
      // function is in place before the save button is tapped.
      const isOver = new Promise<void>((done) => (endSave = done))
      await page.route(/SaveBySH/, async (route) => (await isOver, await route.abort()))
    }
    await form.save.click()
    await expectText(page, /保存中/)
    await leaveDuringSave(page)
    await expect(form.form).toHaveCount(0)
    await edit()
    // While the earlier save is open, its result decides what the form has to show: the saved
    // record, the kept input or the record on the phone. The next line checks that no field can be
    // edited before that.
    await expectText(page, '上次的保存还没有结束，请稍候...')
    await expect(village).toHaveCount(0)

    if (end === 'is lost') {
      await continueOfflineAfter(page, server, endSave)
      await stayOffline(page)
    } else endSave()
    await expect(village).toHaveValue('一村')
    await expect(form.form.getByText('后缘')).toBeAttached()
    // The first upload was made to fail, so after a refused or lost save the server must not have
    // the photo yet. It has to come from the kept input.
    if (end !== 'succeeds') expect(server.store.rows('mediaBinding')).toEqual([])
    await village.fill('二村')
    await form.save.click()
    await expect(form.form).toHaveCount(0)
    if (end === 'is lost')
      return expect
        .poll(() => localRows(page, 'select VILLAGE from tbl_landslip_history'))
        .toEqual([{ VILLAGE: '二村' }])
    expect(record.VILLAGE).toBe('二村')
    // The form has been saved twice with the same photo. One binding shows that the second save
    // brought the photo to the server if it was missing, and did not add it again if it was there.
    await expect.poll(() => server.store.rows('mediaBinding')).toHaveLength(1)
    await expect.poll(() => keptValues(page, 'draft:')).toEqual([])
  })

/** Stores a photo on the server, as one that the record has had for long. */
function addServerPhoto({ store }: StandIn, owner: string, name: string) {
  const data = Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9"/></svg>',
  )
  const node = store.rows('mediaBinding')[0]?.node ?? ''
  // A photo consists of two rows: the file with its content, and a binding whose `file` refers to
  // the `guid` of the file and whose `owner` is the record. The name also serves as id in both, so
  // it must be unique within a test.
  store.rows('mediaFile').push({ guid: name, name, node, path: name, type: 'image/svg+xml', data, at: 0 })
  store.rows('mediaBinding').push({ guid: name, file: name, owner, node })
}

test('a saved survey opens while its photo is still being uploaded, and shows the photo', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  addServerPhoto(server, record.F_DCXMID, '前缘.png')
  const edit = await editSurveyFromList(page, app, server)
  const form = formOn(page, LANDSLIP)
  const village = form.row('VILLAGE').locator('input, textarea')
  await village.fill('一村')
  const endUpload = server.hold('UplodaFile')
  await form.addPhoto()
  await form.save.click()
  // The form closes although the upload is still held: saving the record does not wait for its
  // photos.
  await expect(form.form).toHaveCount(0)
  await edit()
  await expect(village).toHaveValue('一村')
  await form.section('多媒体').click()
  const tile = (name: string) => form.form.locator('.tile', { hasText: name })
  await expect(tile('后缘').locator('.veil')).toBeVisible()
  // A picture that is created again would blink.
  await tile('前缘').evaluate((element) => (element.dataset.isSame = 'yes'))

  endUpload()
  await expect(tile('后缘').locator('.veil')).toHaveCount(0)
  // One binding is the photo that the server had before, the other is the new one. The number must
  // still be 2 after the second save below, which proves that the finished photo is not uploaded
  // again.
  await expect.poll(() => server.store.rows('mediaBinding')).toHaveLength(2)
  // The mark was set on the element itself. An element that was created again after the upload
  // would not have it, even if it looked the same.
  await expect(tile('前缘')).toHaveAttribute('data-is-same', 'yes')
  await form.section('基本信息').click()
  await village.fill('二村')
  await form.save.click()
  await expect.poll(() => record.VILLAGE).toBe('二村')
  expect(server.store.rows('mediaBinding')).toHaveLength(2)
})

test('a monitoring point shows a photo of its last save until the photo is uploaded', async ({ page, app, server }) => {
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  const route = 'pages/mapview/jcwaring/jcdEdit'
  await app.open(route, { id: point.MONITORPOINTCODE })
  const form = formOn(page, route)
  await form.fill('LOCATION', '新位置')
  await form.form.getByRole('button', { name: '添加文件' }).click()
  await page.getByText('图片', { exact: true }).click()
  // Begin to wait before the click that opens the chooser. If the waiting began afterwards, the
  // event could already be over.
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles({ name: '桩号.png', mimeType: 'image/png', buffer: Buffer.from('photo') })
  const photo = form.form.getByRole('button', { name: '桩号.png' })
  await expect(photo).toBeVisible()
  const endUpload = server.hold('ReportMultimedia')
  await tap(page, '提交')
  // The page stays open, because there is no page to go back to.
  await expect(photo).toHaveText(/加载中/)
  // Leaves the form and returns by changing the hash, so the upload keeps running. The photo has
  // to appear again from the running save, because the server does not have it yet.
  await go(page, `${APP}/qcqf/qcqfList`)
  await expect(top(page).getByRole('listitem').first()).toBeVisible()
  await go(page, `${route}?id=${point.MONITORPOINTCODE}`)
  await expect(top(page).getByRole('button', { name: '桩号.png' })).toHaveText(/加载中/)
  endUpload()
  // After the upload, the entry with the local file name must give way to a single entry for the
  // stored file. If both stayed, the user would see the photo twice.
  await expect(photo).toHaveCount(0)
  await expect(top(page).getByRole('button', { name: '查看文件' })).toHaveCount(1)
})

test('if the user continues offline during a save, types on, and opens the survey again, the later input is there', async ({
  page,
  app,
  server,
}) => {
  const edit = await editSurveyFromList(page, app, server)
  const form = formOn(page, LANDSLIP)
  const village = form.row('VILLAGE').locator('input, textarea')
  await village.fill('一村')
  // The callback runs while the save is open and the form is still shown: the user continues
  // offline and types 二村 over the 一村 that has been sent. After that they leave, and the returned
  // function ends the save.
  const endSave = await leaveWhileSaving(page, server, form, 'SaveBySH', async () => {
    await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
    await stayOffline(page)
    await village.fill('二村')
  })
  await edit()
  await expectText(page, '上次的保存还没有结束，请稍候...')
  endSave()
  // The reopened form must show the later input. The save that has just ended carried 一村, so its
  // success must not replace what was typed after it.
  await expect(village).toHaveValue('二村')
})

test('if the user continues offline during a save that they have left, and the phone closes the app, they can correct the survey offline', async ({
  page,
  app,
  server,
}) => {
  const edit = await editSurveyFromList(page, app, server)
  const form = formOn(page, LANDSLIP)
  const village = form.row('VILLAGE').locator('input, textarea')
  await village.fill('一村')
  // The returned function is dropped on purpose of the situation: this save gets no response for
  // the rest of the test, so the app has to manage without ever learning its result.
  await leaveWhileSaving(page, server, form, 'SaveBySH')
  await edit()
  await expectText(page, '上次的保存还没有结束，请稍候...')
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await stayOffline(page)
  // The reload plays the phone closing the app. The record must be stored on the phone first,
  // because the correction afterwards has to replace this row and not add a second one.
  await expect.poll(() => localRows(page, 'select GUID from tbl_landslip_history')).toHaveLength(1)
  await page.reload()
  await restore(page)
  await expect(village).toHaveValue('一村')
  await village.fill('二村')
  await form.save.click()
  await expect.poll(() => localRows(page, 'select VILLAGE from tbl_landslip_history')).toEqual([{ VILLAGE: '二村' }])
})

for (const isSaving of [true, false])
  test(`if the user opens a household card again ${isSaving ? 'during' : 'after'} a save that they have left, it shows what was saved`, async ({
    page,
    app,
    server,
  }) => {
    const { UNIFIEDCODE } = server.store.rows('QCQF_DISASTERPREVENTIO')[0]!
    const { DISASTERNAME } = server.store.find('HAZARDBASICINFO', 'UNIFIEDCODE', UNIFIEDCODE)!
    await app.open(`${APP}/qcqf/qcqfList`)
    await top(page).getByPlaceholder('请输入灾害点名称').fill(DISASTERNAME)
    await tap(page, '搜索')
    const openPoint = () => top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
    const edit = async () => {
      await openPoint()
      return openHousehold(page)
    }
    const card = await edit()
    await card.fill('ADDRESS', '新地址')
    const endSave = await leaveWhileSaving(page, server, card, 'ESCUNDERSTANDCARDApi/SaveForm')
    if (isSaving) {
      // Not awaited here, because `openHousehold` waits for the name on the card, and the card
      // can't load before the save ends. Awaiting it before `endSave` would block the test until
      // it timed out.
      const opening = edit()
      await expectText(page, '上次的保存还没有结束，请稍候...')
      endSave()
      await opening
    } else {
      await openPoint()
      await page.getByRole('tab', { name: '避灾明白卡' }).click()
      const firstCard = formOn(page, DOCUMENTS).form.getByRole('listitem').first()
      // Without this check the next one would not show anything: the list must first hold the old
      // address, and then change by itself when the save ends.
      await expect(firstCard).not.toContainText('新地址')
      endSave()
      await expect(firstCard).toContainText('新地址')
      await openHousehold(page)
    }
    await expect(card.row('ADDRESS').locator('input, textarea')).toHaveValue('新地址')
  })

test('rows that the user selects for a download stay selected when a save ends that they have left', async ({
  page,
  app,
  server,
}) => {
  await editSurveyFromList(page, app, server)
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '一村')
  const endSave = await leaveWhileSaving(page, server, form, 'SaveBySH')
  await go(page, `${APP}/downLoad/downLoad`)
  await page.getByRole('button', { name: '编辑', exact: true }).last().click()
  // Selects the first two rows. A reload that replaced the rows without regard to the selection
  // would reset the number in the bar from 2.
  for (const row of [0, 1]) await top(page).getByRole('listitem').nth(row).click()
  const bar = page.locator('.action-bar')
  await expect(bar).toContainText('已选 2')
  endSave()
  // Give the list the time to reload.
  await page.waitForTimeout(2000)
  await expect(bar).toContainText('已选 2')
})

/** Adds a slope at the top of the list of hazard points. */
function listSlopeFirst(server: StandIn): void {
  const { UNIFIEDCODE, F_DCXMID: SJLYID } = surveyed(server, 'SLOPE')
  // `MODIFYTIME` lies in the far future and the row is inserted at the front, so the slope comes
  // first whether the list is sorted by time or keeps the stored order.
  const slope = { UNIFIEDCODE, SJLYID, DISASTERTYPE: '斜坡', MODIFYTIME: '2030-01-01 08:00:00', AUDITSTATUS: '' }
  const points = server.store.rows('HAZARDBASICINFO')
  // The order of the spreads matters. The copied point supplies the fields that a list entry
  // needs, and `slope` then replaces its ids and type. `SJLYID` leads to the survey, so the button
  // `编辑` opens the slope form and not that of the copied point.
  points.unshift({ ...points[0], ...slope, DISASTERNAME: '白果坪' })
}
const editFirstRow = (page: Page) =>
  top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
for (const [name, list, route, call, openAndFill] of [
  [
    'new report',
    `${APP}/disasterreport/disasterreport`,
    REPORT,
    'CASEINFOApi/SaveForm',
    async (page) => {
      await tap(page, '新增')
      await fillReport(page, formOn(page, REPORT))
    },
  ],
  [
    'survey of a slope',
    `${COLLECTION}/dataCollection`,
    surveyOf('slopeForm'),
    'SaveBySH',
    async (page) => {
      await editFirstRow(page)
      await formOn(page, surveyOf('slopeForm')).fill('VILLAGEHEADER', '王建国')
    },
  ],
  [
    'prevention plan',
    `${APP}/qcqf/qcqfList`,
    DOCUMENTS,
    'QCQFSaveForm',
    async (page) => {
      await editFirstRow(page)
      await formOn(page, DOCUMENTS).section('防灾预案信息').click()
      await formOn(page, DOCUMENTS).fill('plan.ALARMSIGNAL', '三声长锣')
    },
  ],
] as [string, string, string, string, (page: Page) => Promise<void>][])
  test(`when the save of a ${name} ends after the user has left, the list keeps its position, and does not search yet for what they are typing`, async ({
    page,
    app,
    server,
  }) => {
    listSlopeFirst(server)
    await app.open(list)
    await openAndFill(page)
    const { form } = formOn(page, route)
    // The forms label their button differently. The anchors keep the pattern from matching longer
    // names that contain one of these words.
    const save = form.getByRole('button', { name: /^(保存|提交|上报)$/ })
    const endSave = await leaveWhileSaving(page, server, { form, save }, call)
    const row = top(page).getByRole('listitem').nth(8)
    // No record has this name. If the reload used the unfinished search text, the list would
    // become empty and the ninth row, at index 8, would be gone. The row is scrolled into view
    // afterwards, so the last check covers both the rows and the scroll position.
    await top(page).getByRole('searchbox').fill('没有这个名称')
    await row.scrollIntoViewIfNeeded()
    const loads = () => server.calls('PageList').length
    // Taken just before the save ends, so that earlier loads do not count. The position is checked
    // only after a further load has been seen, because before it the list has had no reason to
    // move.
    const before = loads()
    endSave()
    await expect.poll(loads).toBeGreaterThan(before)
    await expect(row).toBeInViewport()
  })

test('the list of hazard points reloads after a survey, even if the save of a slope has ended meanwhile', async ({
  page,
  app,
  server,
}) => {
  listSlopeFirst(server)
  await app.open(`${COLLECTION}/dataCollection`)
  await editFirstRow(page)
  const first = formOn(page, surveyOf('slopeForm'))
  await first.fill('VILLAGEHEADER', '王建国')
  const endSave = await leaveWhileSaving(page, server, first, 'SaveBySH')
  // The slope is the first entry, so the filter picks a landslide, whose form differs from the one
  // that is still saving.
  await top(page)
    .getByRole('listitem')
    .filter({ hasText: '滑坡' })
    .getByRole('button', { name: '编辑' })
    .first()
    .click()
  const second = formOn(page, LANDSLIP)
  await second.fill('VILLAGE', '一村')
  const loads = () => server.calls('PageList').length
  const before = loads()
  endSave()
  // The ending save of the slope accounts for one reload while the second form covers the list.
  // The survey's own save must cause another one, giving `before + 2`. If the first reload used up
  // the mark that the list needs refreshing, the second would be missing.
  await expect.poll(loads).toBe(before + 1)
  await second.save.click()
  await expect(second.form).toHaveCount(0)
  await expect.poll(loads).toBe(before + 2)
})

test('if a save gets no response, a covered list keeps its rows, and reloads when the user returns to it', async ({
  page,
  app,
  server,
}) => {
  const rows = top(page).getByRole('listitem')
  await app.open(`${APP}/dutylog/dutylogList`)
  await expect(rows).toHaveCount(3)
  await tap(page, '新增')
  const form = formOn(page, `${APP}/dutylog/dutylogAdd`)
  await fillLog(page, form)
  let endSave = () => {}
  const isOver = new Promise<void>((done) => (endSave = done))
  // Created before the tap and awaited after it, so that the request can't slip by unnoticed. The
  // user leaves only when the save is really on its way.
  const saving = page.waitForRequest(/SaveEntity/)
  await page.route(/SaveEntity/, async (route) => {
    await isOver
    await route.abort()
  })
  await tap(page, '提交')
  await saving
  await leaveDuringSave(page)
  // Opens a log, which covers the list. The list must not reload in a way that the user would
  // notice on return, least of all now, when the network is cut.
  await rows.nth(1).click()
  await expect(page).toHaveURL(/dutylogDetail/)
  await cutNetwork(page)
  const logs = server.store.rows('DUTYRECORD')
  // Adds a fourth row that the app can learn of just by reloading. The number of rows thus tells
  // the states apart: 3 means that the old rows were kept, and 4 that the list was loaded again.
  logs.push({ ...logs[0], GUID: 'log of a colleague' })
  endSave()
  await expectText(page, /没有收到服务器的答复|不确定是否成功/)
  await page.waitForTimeout(1000)
  await page.goBack()
  // The network is still cut, so a reload on return can't succeed. The three old rows must stay,
  // and the need for a reload must be remembered for the next return.
  await expect(rows).toHaveCount(3)
  await rows.nth(1).click()
  // Removes the route of `cutNetwork`. Playwright compares the source of the patterns, so this one
  // has to be written exactly like the one there.
  await page.unroute(/\/(api|settings)/)
  await page.goBack()
  await expect(rows).toHaveCount(4)
})

test('if the user continues offline while the phone is copying a photo, and adds another, the form keeps both', async ({
  page,
  app,
  server,
}) => {
  await editSurveyFromList(page, app, server)
  const form = formOn(page, LANDSLIP)
  const endUpload = server.hold('UplodaFile')
  // Copying takes five seconds, so the first photo is still being copied when the form changes to
  // offline and the second photo is added. Writing back a list of photos that was read before the
  // second one would lose it.
  await slowDownCopies(page, 5000)
  await form.addPhoto()
  await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
  await stayOffline(page)
  await form.addPhoto('')
  // The table does not exist until the form has changed to the phone.
  await expect(async () => expect(await localRows(page, 'select * from mediaTable')).toHaveLength(2)).toPass()
  endUpload()
})

for (const isOnlineAgain of [false, true])
  test(`a photo that the phone prepares while the user continues offline${isOnlineAgain ? ', and online again,' : ''} stays in the form`, async ({
    page,
    app,
    server,
  }) => {
    await editSurveyFromList(page, app, server)
    const form = formOn(page, LANDSLIP)
    // The returned function lets the preparation of the photo finish. It is called after the
    // change of mode, so the photo arrives in a form that is no longer in the mode in which the
    // photo was chosen.
    const preparePhotos = await holdPhotos(page)
    await form.addPhoto()
    await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
    if (isOnlineAgain) {
      await page.evaluate(() => void dispatchEvent(new Event('online')))
      await page.getByRole('button', { name: '恢复在线', exact: true }).click()
      await expect(question(page)).toHaveCount(0)
    } else await stayOffline(page)
    await preparePhotos()
    await expect(form.form.getByRole('button', { name: '后缘.png' })).toBeVisible()
    await form.save.click()
    await expect(form.form).toHaveCount(0)
    // The photo must end where the form now works: on the server if the user went online again,
    // otherwise in the table of the phone.
    if (isOnlineAgain) await expect.poll(() => server.store.rows('mediaBinding')).toHaveLength(1)
    else expect(await localRows(page, 'select * from mediaTable')).toHaveLength(1)
  })

test('if the network fails while the result of an on-site check is sent, the result is saved on the phone', async ({
  page,
  app,
  server,
}) => {
  const check = server.store.rows('HC')[0]!
  // The name of the point comes with the address and is expected in the stored row, so the result
  // can be recognised on the phone without the server.
  await app.open(CHECK, { sjlyid: check.SJLYID, type: '3', GUID: check.GUID, DISASTERNAME: '甲坡' })
  await top(page).getByText('通过', { exact: true }).click()
  await top(page).getByLabel('核查意见').fill('属实')
  await cutNetwork(page)
  await tap(page, '提交')
  await page.getByRole('button', { name: '离线继续', exact: true }).click()
  const stored = () => localRows(page, 'select HCYJ, DISASTERUNITNAME from tbl_hc')
  await expect
    .poll(
      async () => {
        // The app may save the result automatically, or only after one more tap.
        const submit = top(page).getByRole('button', { name: '提交', exact: true })
        // The click gets a short limit and its error is ignored, because the button may be gone
        // once the result is saved. The expected list has one row, so the repeated taps must not
        // store the result several times.
        await submit.click({ timeout: 1000 }).catch(() => undefined)
        return stored()
      },
      { timeout: 15_000, intervals: [1000, 2000] },
    )
    .toEqual([{ HCYJ: '属实', DISASTERUNITNAME: '甲坡' }])
})

for (const [name, route] of [
  ['new report', REPORT],
  ['new question', `${APP}/messageBoard/messageBoardAdd`],
  ['new knowledge article', `${APP}/fzknowledge/addfzknowledge`],
  ['list of questions', `${APP}/messageBoard/messageBoardList`],
] as const)
  test(`offline, the page "${name}" shows a message that it needs a network`, async ({ page, app }) => {
    // Start online and wait for a list, so that the app is running and signed in before it goes
    // offline. The page under test is then opened for the first time without a network.
    await app.open(`${COLLECTION}/dataCollection`)
    await expect(top(page).getByRole('listitem').first()).toBeVisible()
    await goOffline(page)
    await page.reload()
    await expect(top(page)).toBeVisible()
    await go(page, route)
    // Confirms that the active page is the requested one. A message on the page before it could
    // otherwise satisfy the next check.
    await expect(top(page)).toHaveAttribute('data-route', route)
    await expect(top(page)).toContainText(/网络|联网/)
  })

test('if one of the two records on a page fails to load, a retry keeps the record that has already loaded', async ({
  page,
  app,
}) => {
  // Answers one matching request with status 500 and lets later ones pass.
  const drop = (part: RegExp) => page.route(part, (route) => route.fulfill({ status: 500 }), { times: 1 })
  await drop(/DISASTERPREVENTIOApi\/GetEntity/)
  await app.open(`${APP}/disasterreport/disasterdetailtabs/preventionplan`, { UNIFIEDCODE: '510181010001' })
  await expectText(page, '奎光塔街道青龙嘴滑坡')
  // By now the record with the name has loaded and the plan has not. From here the next request
  // for the loaded record would fail, so a retry that fetched both again would lose the name. The
  // plan can appear only if the retry asks for what is missing or keeps the loaded record in spite
  // of the failure.
  await drop(/GetUNIFIEDCODEEntity/)
  await page.getByRole('button', { name: /重试/ }).click()
  await expect(page.getByText('连续急促锣声')).toBeVisible({ timeout: 8000 })
})

test('while a survey is being sent, the user can read the form but not change it, and a refusal ends this', async ({
  page,
  app,
  server,
}) => {
  await app.open(LANDSLIP, ofList(surveyed(server)))
  const form = formOn(page, LANDSLIP)
  const village = form.row('VILLAGE').locator('input, textarea')
  await village.fill('白果村')
  // The envelope says `Success: true`, but the inner result has type 0 and a message. The app must
  // treat this as a refusal too, show the message and make the fields editable again.
  const endSave = server.hold('SaveBySH', { json: { Success: true, Result: { type: 0, message: '数据有误' } } })
  await form.save.click()
  await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
  const type = async (text: string) => {
    // `force` skips the checks of Playwright, which would otherwise wait until the locked field
    // accepts input. The text goes to whatever has the focus, so the check afterwards shows
    // whether the field could be reached.
    await village.tap({ force: true })
    await page.keyboard.insertText(text)
  }
  await type('七组')
  await expect(village).toHaveValue('白果村')
  const scroller = form.form.locator('.page-scroller')
  await hears(page)
  await drag(page, way({ x: 200, y: 500 }, 0, -300), 100)
  // Dragging up by 300 pixels must scroll the form by more than 100. Locking the form must
  // therefore not be done by blocking all touches.
  expect(await scroller.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(100)
  await form.section('多媒体').click()
  await expect(form.form.locator('.form-media')).toBeVisible()
  await form.section('基本信息').click()

  endSave()
  await expectText(page, /数据有误/)
  await type('七组')
  await expect(village).toHaveValue('白果村七组')
})

// Without a failure the held request is handled normally, so 白果村 reaches the server. With status
// 503 the app can't know whether it was stored, and the table has no expected value for the
// server.
for (const [outcome, failure, saved] of [
  ['succeeds', undefined, '白果村'],
  ['gets no response', { status: 503 }, undefined],
] as const)
  test(`if the user continues offline during a save and types on, this input is kept when the save ${outcome}`, async ({
    page,
    app,
    server,
  }) => {
    const record = surveyed(server)
    await app.open(`${COLLECTION}/dataCollection`, { projectGUID: server.store.rows('PROJECT')[0]!.id })
    await top(page).getByPlaceholder('请输入灾情名称').fill(record.DISASTERUNITNAME)
    await tap(page, '搜索')
    await top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
    const form = formOn(page, LANDSLIP)
    await form.fill('VILLAGE', '白果村')
    const endSave = server.hold('SaveBySH', failure)
    await form.save.click()
    await expect.poll(() => server.calls('SaveBySH')).toHaveLength(1)
    await continueOfflineAfter(page, server, () => void answer(page, 'noAnswer', undefined))
    const village = form.row('VILLAGE').locator('input, textarea')
    await village.tap()
    await page.keyboard.insertText('七组')
    // The insertion is appended to the text that is being sent: 白果村 and 七组 give 白果村七组. It also
    // shows that continuing offline has unlocked the field although the save is still open.
    await expect(village).toHaveValue('白果村七组')
    endSave()
    await expectText(page, failure ? /不确定是否成功/ : '保存成功！')
    // The end of the save must not delete or shorten the draft. On success the server has received
    // just 白果村, so the two added characters exist only here until the next save.
    await expectDraft(page, '白果村七组')
    if (saved) expect(record.VILLAGE).toBe(saved)

    await form.save.click()
    await expect
      .poll(() => localRows(page, 'select VILLAGE from tbl_landslip_history'))
      .toEqual([{ VILLAGE: '白果村七组' }])
  })

test('a save first completes the text of the input method, even if the tapped button takes no focus', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('ALTTOP', '')
  const { compose } = await inputMethod(page)
  // The text is still being composed, so the field has not received its final value. The digits
  // are full-width, and the record must get the plain text `12`, so the save has to finish the
  // composition and convert the digits.
  await compose('１２')
  // On an iPhone, a tapped button takes no focus. An event from the page has the same effect.
  await form.save.dispatchEvent('click')
  await expect.poll(() => String(record.ALTTOP)).toBe('12')
})

test('if the user leaves a form during a successful save, the app does not ask about unsaved input', async ({
  page,
  app,
  server,
}) => {
  await app.open(`${COLLECTION}/dataCollection`, { projectGUID: server.store.rows('PROJECT')[0]!.id })
  await top(page).getByRole('listitem').first().getByRole('button', { name: '编辑' }).click()
  const form = top(page).locator('.record-form')
  await form.locator('[data-field="VILLAGE"]').locator('input, textarea').fill('白果村')
  const release = server.hold('SaveBySH')
  await tap(page, '保存')
  await expect(page.locator('.loading')).toBeVisible()
  await page.goBack()
  release()
  const asked = page.getByText(/还没有保存/).waitFor()
  const saved = form.waitFor({ state: 'detached' })
  // Waits for whichever comes first, the question about unsaved input or the removal of the form.
  // Checking just that there is no question would pass too early, before the app had a chance to
  // ask.
  expect(await Promise.race([asked.then(() => 'asked'), saved.then(() => 'saved')])).toBe('saved')
})

test('if the user leaves the form of a monitoring point during the save, the point is still saved', async ({
  page,
  app,
  server,
}) => {
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  const route = 'pages/mapview/jcwaring/jcdEdit'
  await app.open(`${APP}/qcqf/qcqfList`)
  await expect(top(page).getByRole('listitem').first()).toBeVisible()
  // The list was opened first, so leaving the form during the save leads back to a page of the
  // app.
  await go(page, `${route}?id=${point.MONITORPOINTCODE}`)
  await formOn(page, route).fill('LOCATION', '新位置')
  const release = server.hold('SaveForm')
  await tap(page, '提交')
  await expect(page.locator('.loading')).toBeVisible()
  // Leave only after the request has been sent.
  await expect.poll(() => server.calls('SaveForm')).toHaveLength(1)
  await leaveDuringSave(page)
  await expect(page).not.toHaveURL(new RegExp(route))
  release()
  await expect.poll(() => point.LOCATION).toBe('新位置')
})

test('if a longitude is invalid, the form of a monitoring point shows a warning, and a second tap saves the point', async ({
  page,
  app,
  server,
}) => {
  const point = server.store.rows('JC_MONITORPOINTINFO')[0]!
  const route = 'pages/mapview/jcwaring/jcdEdit'
  await app.open(route, { id: point.MONITORPOINTCODE })
  // 1036.5 is far beyond 180 degrees, so it can't be a longitude. The app warns but must not
  // forbid the save: the second tap stores the value just as it was typed.
  await formOn(page, route).fill('LONGITUDE', '1036.5')
  await tap(page, '提交')
  await expectText(page, /“1036.5”不是经度/)
  // Wait: the second tap saves the point only if it comes at least half a second after the warning.
  await page.waitForTimeout(600)
  // Proves that the first tap sent nothing. Otherwise the final check could pass without the
  // second tap.
  expect(server.calls('SaveForm')).toEqual([])
  await tap(page, '提交')
  await expect.poll(() => point.LONGITUDE).toBe('1036.5')
})

test('if a form was opened by a link, it stays open after a save, and the user can save it again', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  await form.save.click()
  await expect.poll(() => record.VILLAGE).toBe('白果村')
  // The first save must be completely over before the form is changed again, because a form can't
  // be edited while it is being sent.
  await waitForMessage(page)
  await form.fill('VILLAGE', '青龙村')
  await form.save.click()
  await expect.poll(() => record.VILLAGE, { timeout: 8000 }).toBe('青龙村')
})

test("offline, a hazard point can't be edited if its record was not downloaded", async ({ page, app, server }) => {
  await app.open(`${COLLECTION}/dataCollection`)
  await expect(top(page).getByRole('listitem').first()).toBeVisible()
  await goOffline(page)
  // The address carries no `sjlyid`, and nothing was downloaded before. The app must say so
  // instead of opening an empty form, which the user might fill in and save over the real record.
  await app.open(LANDSLIP, { sjly: '3', UNIFIEDCODE: surveyed(server).UNIFIEDCODE, origin: 'st' })
  await expectText(page, /不在手机上/)
  await expect(formOn(page, LANDSLIP).row('DISASTERUNITNAME')).toHaveCount(0)
})

test('if the server sends a hazard point late, a danger report still shows the name of the point', async ({
  page,
  app,
  server,
}) => {
  const { UNIFIEDCODE, DISASTERNAME } = pointOf(server)
  // The delay lasts five seconds and affects one request. The address passes just the code of the
  // point, so the name can come only from a response, and the limit of twelve seconds leaves room
  // for the late one.
  server.fail('HAZARDBASICINFOApi/GetFormJson', { delay: 5000, times: 1 })
  const route = `${APP}/qcqf/qcqfSB`
  await app.open(route, { UNIFIEDCODE })
  // The field of the report is spelled `DISASTRENAME`, unlike `DISASTERNAME` of the point, so the
  // value must be carried over from one name to the other.
  await expect(formOn(page, route).row('DISASTRENAME')).toContainText(DISASTERNAME, { timeout: 12_000 })
})

test('if the form for new questions was opened by a link, it is cleared after each save', async ({
  page,
  app,
  server,
}) => {
  const route = `${APP}/messageBoard/messageBoardAdd`
  await app.open(route)
  const form = formOn(page, route)
  const before = server.store.rows('QUESTION').length
  for (const title of ['第一个问题', '第二个问题']) {
    await form.fill('PROBLEMNAME', title)
    await form.fill('DESCRIBTION', '裂缝加宽怎么办')
    await tap(page, '提交')
    // An empty title is the sign that the save has ended. It also keeps the second question from
    // being typed into a form that is about to be cleared.
    await expect(form.row('PROBLEMNAME').locator('input')).toHaveValue('')
  }
  expect(server.store.rows('QUESTION')).toHaveLength(before + 2)
})

test("if the network fails on a page that can't work offline, the app does not offer to continue offline", async ({
  page,
  app,
}) => {
  await app.open(`${APP}/qcqf/qcqfList`)
  await expect(top(page).getByRole('listitem').first()).toBeVisible()
  await cutNetwork(page)
  await top(page).getByPlaceholder(/./).first().fill('滑坡')
  await top(page).getByRole('button', { name: '搜索' }).click()
  await expect(top(page).getByRole('button', { name: /重试/ })).toBeVisible()
  // Gives the question time to appear after the failure, since a count of 0 would be true
  // immediately.
  await page.waitForTimeout(500)
  await expect(question(page)).toHaveCount(0)
})

test('if the server refuses a save after the user has left the form, a message says which record it was, and the input is kept', async ({
  page,
  app,
  server,
}) => {
  const record = surveyed(server)
  await app.open(LANDSLIP, ofList(record))
  const form = formOn(page, LANDSLIP)
  await form.fill('VILLAGE', '白果村')
  const refuse = server.hold('SaveBySH', { json: { Success: false, Result: { message: '项目已关闭' } } })
  await form.save.click()
  // Leaves while the server is still holding the response. The refusal then arrives when the form
  // no longer exists, so the message can't rely on the page to show which record was meant.
  await page.evaluate(() => void (location.hash = '#/pages/user/offlineData/offlineData'))
  await expect(form.form).toHaveCount(0)
  refuse()
  // The text has three parts that the user needs: the name of the record, the reason from the
  // nested `message` of the response, and the promise that the input is kept. The next line checks
  // that promise against the stored draft.
  await expectText(page, `“${record.DISASTERUNITNAME}”保存失败！项目已关闭。已填写的内容会保留。`)
  await expectDraft(page, '白果村')
})
