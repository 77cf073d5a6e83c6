/* Tests of on-site checks (核查). */
import { expect, test } from './fixture'
import { CALLS, download, expectText } from './patrol'

test('offline, an on-site check shows a message if the survey to be checked is not on the phone', async ({
  page,
  app,
  server,
}) => {
  const check = server.store.rows('HC')[0]!
  await app.signIn('field')
  await download(page, app, check.DISASTERUNITNAME)
  await page.route(CALLS, (call) => call.abort())
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  const { GUID, UNIFIEDCODE, DISASTERTYPE: type, SJLY, SJLYID } = check
  const onlyOld = page.getByText('手机上只有该点原来的调查表，要核查的内容请联网查看。')
  // The second check is about the survey of a declaration. This survey is not on the phone.
  for (const [origin, sjly, isOther] of [
    [SJLY, SJLYID, false],
    ['2', 'declared', true],
  ]) {
    await app.open('pages/application/onCheck/examine/examine', {
      ...{ type, HCYJ: '', GUID, UNIFIEDCODE },
      ...{ origin, sjly },
    })
    await expect(page.locator('[data-field="DISASTERUNITNAME"]').locator('input, textarea')).not.toHaveValue('')
    await expect(onlyOld).toBeVisible({ visible: isOther })
  }
})

test('an on-site check needs a result and a comment, and a double tap submits the check only once', async ({
  page,
  app,
  server,
}) => {
  const check = server.store.rows('HC')[0]!
  await app.signIn('field')
  await app.open('pages/application/onCheck/checked/checked', { sjlyid: check.SJLYID, type: '3', GUID: check.GUID })
  const submit = page.getByRole('button', { name: '提交', exact: true })
  await submit.click()
  await expectText(page, '请选择核查结果！')
  // The user can't add photos to a check, because no page would show these photos.
  await expect(page.getByRole('button', { name: '添加文件' })).toHaveCount(0)
  await page.getByText('通过', { exact: true }).click()
  await page.getByPlaceholder('请输入').fill('  ')
  await submit.click()
  await expectText(page, '请输入核查意见！')
  await page.getByPlaceholder('请输入').fill(' 属实 ')
  server.fail('AuditHcGL', { json: { Success: true, Result: null }, times: 1 })
  await submit.click()
  await expectText(page, '提交失败！')
  const release = server.hold('AuditHcGL')
  await submit.click()
  await submit.click({ force: true })
  release()
  await expectText(page, '提交成功！')
  expect(server.calls('AuditHcGL').map(({ body }) => body)).toEqual(Array(2).fill({ ISTG: '1', OPTION: ' 属实 ' }))
  expect(check.HCZT).toBe('2')
})
