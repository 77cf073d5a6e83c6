/* Whether people who can't see well get on with the app: an outside judge looks at a page of each sort. */
import { AxeBuilder } from '@axe-core/playwright'
import type { App } from './fixture'
import { expect, test } from './fixture'

type Who = Parameters<App['signIn']>[0]

/** With a text by which the page is whole. */
const pages: [sort: string, who: Who | undefined, route: string, ready: string, query?: Record<string, string>][] = [
  ['the sign-in', undefined, 'pages/login/login', '忘记密码'],
  ['a home', 'trainee', 'pages/index', '通知公告'],
  ['cards with buttons', 'trainee', 'pages/index', '理论缴费', { data: '2' }],
  ['lists under tabs', 'trainee', 'pages/practical/practical', '授课老师'],
  ['a list with search and menus', 'trainee', 'pages/user/performance/performance', '准考证号'],
  ['classes of an organisation', 'trainee', 'pages/main/maindetail/InstitutionsDetail', '人培训', { id: 'organ-1' }],
  ['a rating', 'trainee', 'pages/score/score', '点击星星评分'],
  ['people to be marked', 'examiner', 'pages/appraisal/appraisalDPF', '人脸识别并考评', { id: 'arrange-3' }],
  ['cards that are tapped', 'field', 'pages/application/monitorinfo/monitorinfolist', '数据采集'],
  ['levels of reports', 'field', 'pages/application/disasterreport/disasterreport', '灾险情等级：'],
  ['people to choose from', 'field', 'pages/application/qcqf/selectZRR/selectZRR', '手机:'],
  ['a record', 'field', 'pages/application/AuditList/common/landCrackForm/landCrackForm', '地理位置'],
  ['a form', 'field', 'pages/application/disasterreport/adddisaster', '灾险情名称'],
  ['a calendar', 'field', 'pages/application/daka/calendar', '打卡记录'],
  ['downloads', 'field', 'pages/application/downLoad/downLoad', '上报时间：'],
]

for (const [sort, who, route, ready, query] of pages)
  test(sort, async ({ page, app, server }) => {
    if (who) await app.signIn(who)
    const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDCRACK')[0]!
    await app.open(route, query ?? { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    await expect(page.getByText(ready).first()).toBeVisible()
    await expect(page.locator('.van-loading, .van-toast')).toHaveCount(0)
    // What is still sliding in has colours in between.
    await page.evaluate(() => Promise.allSettled(document.getAnimations().map((one) => one.finished)))
    const { violations } = await new AxeBuilder({ page }).withTags(['wcag2a', 'wcag2aa']).analyze()
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([])
  })
