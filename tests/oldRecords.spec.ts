/* Tests with incomplete records, as old databases contain them: one such record must not hide the others. */
import type { Page } from '@playwright/test'
import type { Row } from '../src/platform/types'
import { expect, test } from './fixture'

/** Changes the responses to a call before the app reads them. */
const changeReply = (page: Page, call: RegExp, change: (reply: Row) => unknown) =>
  page.route(call, async (route) => {
    const response = await route.fetch()
    const json = await response.json()
    change(json)
    await route.fulfill({ response, json })
  })
const top = (page: Page) => page.locator('.page:not([inert])')

test('the address book shows all people, even if one of them has no name', async ({ page, app }) => {
  await changeReply(page, /QueryUserInfoPaged/, ({ Result }) => (Result.rows[1].F_RealName = null))
  await app.signIn('field')
  await app.open('pages/application/addressbook/addressbook')
  await expect(top(page).getByRole('listitem')).toHaveCount(7)
})

test('the user can choose a region, even if another region has no code', async ({ page, app }) => {
  await changeReply(page, /GetAllByParentCodes/, ({ Result }) => (Result[2].F_AreaCode = null))
  await app.signIn('field')
  await app.open('pages/application/disasterreport/adddisaster')
  await top(page).locator('[data-field]', { hasText: '行政区划' }).getByRole('button').click()
  await expect(page.getByText('四川省')).toBeVisible()
})

test('a record shows all its files, even if one of them has no name', async ({ page, app, server }) => {
  const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_AVALANCHE')[0]!
  const file = (fileinfoguid: string, filename: string | null) => ({
    ...{
      fileinfoguid,
      filename,
      bussinessGuid: fileinfoguid,
      originalFileAddress: `D:\\store\\a\\b\\c\\${fileinfoguid}`,
    },
  })
  await changeReply(page, /GetNodeANDFilebyMark/, (reply) => {
    const { nodeID: nodeid } = reply.fileNodeDTOs[0]
    reply.fileBussinessDTOs = [file('1', null), file('2', '后缘.png')].map((one) => ({ ...one, nodeid }))
  })
  await app.signIn('field')
  const view = 'pages/application/AuditList/common/avalancheForm/avalancheForm'
  await app.open(view, { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
  await page.getByRole('tab', { name: '多媒体' }).click()
  await expect(top(page).getByText('后缘.png')).toBeVisible()
})
