/*
 * Searches one page of each type with the tool axe for faults that hinder people with poor eyesight, such as low
 * contrast, or buttons whose names a screen reader can't read out.
 */
import { AxeBuilder } from '@axe-core/playwright'
import type { App } from './fixture'
import { expect, test } from './fixture'

type Who = Parameters<App['signIn']>[0]

/**
 * One page of each type. `ready` is a text that appears when the page is complete. `button`: a button to tap before the
 * search.
 */
const pages: [
  pageType: string,
  who: Who | undefined,
  route: string,
  ready: string,
  query?: Record<string, string>,
  button?: string,
][] = [
  ['the sign-in page', undefined, 'pages/login/login', '忘记密码'],
  ['a home page', 'trainee', 'pages/index', '通知公告'],
  ['a list of cards with buttons', 'trainee', 'pages/index', '理论缴费', { data: '2' }],
  ['a page with lists in tabs', 'trainee', 'pages/practical/practical', '授课老师'],
  ['a list with search and menus', 'trainee', 'pages/user/performance/performance', '准考证号'],
  ['a list of classes', 'trainee', 'pages/main/maindetail/InstitutionsDetail', '人培训', { id: 'organ-1' }],
  ['a rating page', 'trainee', 'pages/score/score', '点击星星评分'],
  ['a list of examinees', 'examiner', 'pages/appraisal/appraisalDPF', '人脸识别并考评', { id: 'arrange-3' }],
  ['a list of tappable cards', 'field', 'pages/application/monitorinfo/monitorinfolist', '数据采集'],
  [
    'a list of reports with coloured levels',
    'field',
    'pages/application/disasterreport/disasterreport',
    '灾险情等级：',
  ],
  ['a list to choose a person from', 'field', 'pages/application/qcqf/selectZRR/selectZRR', '手机:'],
  ['a page that shows a record', 'field', 'pages/application/AuditList/common/landCrackForm/landCrackForm', '地理位置'],
  ['a form', 'field', 'pages/application/disasterreport/adddisaster', '灾险情名称'],
  ['a form with marked rows', 'field', 'pages/application/disasterreport/adddisaster', '灾险情名称', {}, '提交'],
  ['a page with a calendar', 'field', 'pages/application/daka/calendar', '打卡记录'],
  ['a list of downloads', 'field', 'pages/application/downLoad/downLoad', '上报时间：'],
]

for (const [pageType, who, route, ready, query, button] of pages)
  test(`${pageType} has no accessibility faults`, async ({ page, app, server }) => {
    if (who) await app.signIn(who)
    const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDCRACK')[0]!
    await app.open(route, query ?? { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    await expect(page.getByText(ready).first()).toBeVisible()
    if (button) await page.getByRole('button', { name: button, exact: true }).click()
    await expect(page.locator('.van-loading, .van-toast')).toHaveCount(0)
    // Wait until all animations have ended: meanwhile the page shows mixed colours, which could fail the contrast
    // check.
    await page.evaluate(() => Promise.allSettled(document.getAnimations().map((animation) => animation.finished)))
    const { violations } = await new AxeBuilder({ page }).withTags(['wcag2a', 'wcag2aa']).analyze()
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([])
  })
