/* A link can open every page, but can't pass data that only the previous page may pass. */
import { expect, test } from './fixture'

/**
 * The sign-up test looks for this name too, although its link holds nothing but a phone number, so
 * there the name has to come from somewhere other than the link.
 */
const face = { id: 'examinee-1', name: '李晓雨', idCard: '51018119920315432X' }
const reset = { newPassword: 'x', identity: face.idCard, cellNumber: '13999999999', realName: face.name }

// Each entry holds the end of the test title, the route, the data in the link, and the button that
// must stay disabled. `as const` keeps the entries as tuples, so that each part has its own type.
for (const [attempt, route, query, action] of [
  ['set a new password', 'pages/login/common/identityAuth', { data: reset }, '开始验证'],
  [
    "pass the face check of another user's sign-in",
    'pages/register/identityAuth',
    { Type: 'code', userName: 'a' },
    '开始验证',
  ],
  [
    'open a marking sheet with the face of another person',
    'pages/appraisal/detail/identityAuth',
    { data: face },
    '开始验证',
  ],
  [
    'make the app download a certificate from a foreign server',
    'pages/user/certificate/certificate',
    { certificateUrl: 'https://stranger.example/a.png' },
    '下载证书',
  ],
] as const)
  test(`a link cannot ${attempt}`, async ({ page, app }) => {
    await app.signIn('trainee')
    // A link carries text, so strings stay as they are and objects become JSON: `userName` stays
    // `a`, but `data` becomes `{"id":"examinee-1",…}`.
    const texts = Object.entries(query).map(([key, value]) => [
      key,
      typeof value === 'string' ? value : JSON.stringify(value),
    ])
    await app.open(route, Object.fromEntries(texts))
    // This also fails if the button is missing, so a page that did not open can't pass.
    await expect(page.getByRole('button', { name: action })).toBeDisabled()
  })

test('a link cannot sign a user up for a training with profile data that is contained in the link', async ({
  page,
  app,
  server,
}) => {
  // Setting the length empties the array that the store returned, so no earlier sign-up can
  // influence the page.
  server.store.rows('trainSignup').length = 0
  server.store.find('parameter', 'key', 'BJYQM')!.value = 'false'
  await app.signIn('trainee')
  const data = JSON.stringify({ cellNumber: '13999999999' })
  await app.open('pages/main/maindetail/applyinfo', { id: 'class-1-1', sxid: 'organ-1', data })
  await page.getByText('机构名称').waitFor()
  await page.getByRole('button', { name: '报名', exact: true }).click()
  // Wait for this message before looking at the calls: the check of the calls does not wait, and
  // would pass before the tap is handled.
  await expect(page.getByText('请先填写报名信息')).toBeVisible()
  await expect(page.getByText(face.name)).toBeVisible()
  expect(server.calls('submitTrainSignup')).toEqual([])
})

test('a link cannot show an invented approval result', async ({ page, app, server }) => {
  const item = server.store.rows('AUDITINFO').find(({ STATUS, LEVEL }) => STATUS === '3' && LEVEL === 3)!
  // A second record with a different code, so that the last link can combine the GUID of one
  // record with the data of another.
  const other = server.store.rows('AUDITINFO').find(({ UNIFIEDCODE }) => UNIFIEDCODE !== item.UNIFIEDCODE)!
  const { GUID } = item
  const submit = page.getByRole('button', { name: '提交', exact: true })
  await app.signIn('county')

  const inventedText = '请立即撤离，联系 13999999999'
  await app.open('pages/user/ShenPi/ShenPi', {
    GUID,
    type: item.SJLY,
    status: 2,
    reason: inventedText,
    DISASTERNAME: inventedText,
  })
  // The heading comes first because the checks for a count of 0 would also pass on a page that is
  // still blank.
  await expect(page.getByText('审核结果')).toBeVisible()
  await expect(page.getByText(inventedText)).toHaveCount(0)
  await expect(page.getByText('审核通过')).toHaveCount(0)
  await expect(submit).toHaveCount(0)

  await app.open('pages/user/ShenPiDetail/ShenPiDetail', {
    item: JSON.stringify({ ...item, SHRESULT: '1', LOCATION: inventedText }),
  })
  await expect(page.getByText('暂无审核流程！')).toBeVisible()
  await expect(page.getByText(inventedText)).toHaveCount(0)

  const { SJLYID: sjly, SJLY: origin, DISASTERTYPE: type, UNIFIEDCODE } = other
  await app.open('pages/application/AuditList/common/AuditListDetail/AuditListDetail', {
    ...{ sjly, origin, type, UNIFIEDCODE, GUID, SHYJ: '', DISASTERNAME: inventedText },
  })
  await page.getByRole('tab', { name: '审批', exact: true }).click()
  await expect(page.getByText('审核结果')).toBeVisible()
  await expect(page.getByText(inventedText)).toHaveCount(0)
  await expect(submit).toHaveCount(0)
})

test('a phone number that is contained in a link is neither shown to the user nor saved', async ({
  page,
  app,
  server,
}) => {
  // Only the phone number differs from a stored record, so the rest of the link is plausible.
  const household = server.store.rows('QCQF_ESCUNDERSTANDCARD')[0]!
  const card = JSON.stringify({ ...household, ALARMTEL: '13999999999' })
  const { F_RealName, F_Mobile } = { F_RealName: '值班室', F_Mobile: '13999999999' }
  // The edit page must stay last, because the test presses its save button after the loop.
  const links = [
    ['addressbook/peopdetail', { data: JSON.stringify({ F_RealName, F_Mobile }) }],
    ['disasterreport/disasterdetailtabs/bzmbcard', { news: card, formInfo: card }],
    ['disasterreport/adddisaster', { data: JSON.stringify({ DISASTERNAME: '13999999999' }) }],
    ['qcqf/BZDetail/BZDetail', { type: 'edit', data: card, FZYAData: card }],
  ] as const
  await app.signIn('field')
  for (const [route, query] of links) {
    await app.open(`pages/application/${route}`, query)
    // Pages in the background are inert. Waiting for the route makes sure that the next checks
    // look at the new page.
    await expect(page.locator('.page:not([inert])')).toHaveAttribute('data-route', `pages/application/${route}`)
    await page.locator('.loading').waitFor({ state: 'detached' })
    await expect(page.getByText('13999999999')).toHaveCount(0)
  }
  // The form asks for a code although the card in the link has been opened for editing, so the
  // form was not filled from the link.
  await page.getByRole('button', { name: '保存', exact: true }).click()
  await expect(page.getByText('请选择统一编号！')).toBeVisible()
  expect(server.calls('ESCUNDERSTANDCARDApi')).toEqual([])
})
