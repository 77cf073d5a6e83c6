/* Tests of the articles, questions, notices and logs that field staff write for each other. */
import type { Page } from '@playwright/test'
import { expect, test } from './fixture'
import { formOn } from './forms'

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * Leaves out pages marked `inert`, so a text or button that also exists on a page behind the
 * current one doesn't match twice.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
const submit = (page: Page) => top(page).getByRole('button', { name: '提交' })

test('if the photo of a new article could not be uploaded, the app uploads it after a restart', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/fzknowledge/fzknowledgelist')
  await expect(page.getByText('滑坡来临前的征兆')).toBeVisible()
  await page.getByRole('button', { name: '新增' }).click()
  const form = formOn(page, 'pages/application/fzknowledge/addfzknowledge')
  // A title of spaces alone has to count as empty.
  await form.fill('TITLE', '  ')
  await submit(page).click()
  await expect(page.getByText('请输入标题！')).toBeVisible()
  await form.fill('TITLE', '雨后先看裂缝')
  await form.fill('CONTEND', '再看坡脚。')
  // The wait starts before the tap that opens the chooser, otherwise the event could be missed. It
  // is awaited only later, because nothing opens until the taps have happened.
  const chooser = page.waitForEvent('filechooser')
  await form.row('PHOTOS').getByRole('button', { name: '添加文件' }).click()
  await page.getByText('从相册选择').click()
  await (await chooser).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
  await expect(form.row('PHOTOS').getByRole('button', { name: 'a.png' })).toBeVisible()
  // The server returns a web page instead of a result. The app treats that as no response, so the photo stays pending.
  server.fail('ReportMultimedia', { status: 200, text: "<script>top.location='/login'</script>", times: 1 })
  await submit(page).click()
  // The article itself is saved although its photo failed, and the user is told that the photo has
  // been kept.
  await expect(top(page).getByText('雨后先看裂缝')).toBeVisible()
  await expect(page.getByText('照片已保留')).toBeVisible()

  const article = server.store.find('KNOWLEDGE', 'TITLE', '雨后先看裂缝')!
  await app.open('pages/application/fzknowledge/fzknowledgedetail', { guid: article.GUID })
  // The upload runs in the background, so the test polls. Exactly one binding with this GUID shows
  // that the photo was uploaded once and belongs to the right article.
  await expect.poll(() => server.store.rows('mediaBinding').map((binding) => binding.owner)).toEqual([article.GUID])
  await page.reload()
  await expect(page.getByText('再看坡脚。')).toBeVisible()
  await expect(page.getByText('多媒体信息')).toBeVisible()
})

test('if the response with an article contains no success flag, the app still shows the article', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  // One object serves both calls: it has the fields of an article (`TITLE`, `CONTEND`) and those
  // of a notice (`F_FullHead`, `F_NewsContent`), but no `Success`.
  const Result = { TITLE: '看坡脚', CONTEND: '雨后先看裂缝', F_FullHead: '停电', F_NewsContent: '<p>雨后先看裂缝</p>' }
  for (const address of ['KNOWLEDGE/GetFormJson', 'NewsApi/GetEntity']) server.fail(address, { json: { Result } })
  for (const route of [
    'fzknowledge/fzknowledgedetail',
    'noticemessage/noticemessagedetail',
    'infoDisclosure/newsDetail',
  ]) {
    // The same id is passed under three names, so each page finds it under the name it reads.
    await app.open(`pages/application/${route}`, { guid: 'a', GUID: 'a', id: 'a' })
    await expect(top(page).getByText('雨后先看裂缝')).toBeVisible()
  }
})

test('a list shows only the first lines of a long article or duty log', async ({ page, app, server }) => {
  await app.signIn('field')
  const long = '上午查看了后缘裂缝和坡脚。\n'.repeat(60)
  server.store.rows('KNOWLEDGE')[0]!.CONTEND = server.store.rows('DUTYRECORD')[0]!.DUTYRECORDS = long
  for (const list of ['fzknowledge/fzknowledgelist', 'dutylog/dutylogList']) {
    await app.open(`pages/application/${list}`)
    const row = top(page).getByRole('listitem').filter({ hasText: '后缘裂缝和坡脚' })
    await expect(row).toBeVisible()
    // Sixty lines would exceed 300 pixels even at little more than 5 pixels each, so a row that
    // shows the whole text fails here. The second argument of `expect` names the list in the error
    // message.
    expect((await row.boundingBox())!.height, list).toBeLessThan(300)
  }
})

test('a user can post a question and reply to it', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/application/messageBoard/messageBoardList')
  await page.getByRole('button', { name: '提问' }).click()
  const question = formOn(page, 'pages/application/messageBoard/messageBoardAdd')
  await expect(question.row('USERNAME')).toContainText('陈志强')
  await question.fill('PROBLEMNAME', '雨量筒堵了')
  await question.fill('DESCRIBTION', '能自己清理吗？<b>急</b>')
  // Only the first attempt is refused. The second tap submits the same form without typing again,
  // so the input must survive the failure.
  server.fail('TBL_QZ_FEEDBACK/SaveForm', { json: { Success: false }, times: 1 })
  await submit(page).click()
  await expect(page.getByText('保存失败!')).toBeVisible()
  await submit(page).click()
  await top(page).getByText('雨量筒堵了').click()
  // The tags are searched for as literal text. If the browser interpreted them, `<b>` would not be
  // part of any visible text.
  await expect(page.getByText('能自己清理吗？<b>急</b>')).toHaveCount(2)
  await expect(page.getByText('还没有人回复')).toBeVisible()
  await top(page).getByRole('button', { name: '回复' }).click()
  await formOn(page, 'pages/application/messageBoard/messageBoardAnswer').fill('ANSWER', '可以。')
  // The phone closes the app. After the restart, the app loads the list of answers before the user submits the answer.
  await page.waitForTimeout(1000)
  // Registered before the reload, because the response may arrive while the reload is still being
  // awaited.
  const answersLoaded = page.waitForResponse(/GetQzAnswer/)
  await page.reload()
  await page.getByRole('button', { name: '恢复', exact: true }).click()
  await answersLoaded
  await submit(page).click()
  await expect(top(page).getByText('可以。')).toBeVisible()
  expect(server.calls('SaveAnswerForm')).toHaveLength(1)
})

test('after a reply, the answers start with the new one, and the list of questions counts it and keeps its position', async ({
  page,
  app,
  server,
}) => {
  // A locator is evaluated anew at each use. `rows` therefore means the questions while the list
  // is on top, and the answers once a question is open.
  const rows = top(page).getByRole('listitem')
  const questions = server.store.rows('QUESTION')
  const answers = server.store.rows('ANSWER')
  for (let n = 0; n < 20; n++) {
    questions.push({
      ...questions[0],
      GUID: `question ${n}`,
      PROBLEMNAME: `问题${n}。`,
      CREATEDATE: `2020-01-01 08:00:${10 + n}`,
    })
    // All twenty answers belong to question 5, so its count starts at 20 and must be 21 after the
    // reply.
    answers.push({ ...answers[0], GUID: `answer ${n}`, PEOBLEMGUID: 'question 5' })
  }
  await app.signIn('field')
  await app.open('pages/application/messageBoard/messageBoardList')
  const question = rows.filter({ hasText: '问题5。' })
  // The list may not contain question 5 yet. Each round scrolls to the row that is last at that
  // moment, so that more rows can load, and looks for the question for only half a second before
  // it tries again.
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded()
    await expect(question).toBeVisible({ timeout: 500 })
  }).toPass()
  // The space and the `$` require the whole number at the end, so 120 would not pass as 20.
  await expect(question).toHaveText(/ 20$/)
  await question.click()
  await expect(rows).toHaveCount(20)
  // The reply starts from the bottom of the list. The new answer can then be in view only if the
  // page has moved to it.
  await rows.last().scrollIntoViewIfNeeded()
  await top(page).getByRole('button', { name: '回复' }).click()
  await formOn(page, 'pages/application/messageBoard/messageBoardAnswer').fill('ANSWER', '先拍照。')
  await submit(page).click()
  await expect(top(page).getByText('先拍照。')).toBeInViewport()
  await page.goBack()
  await expect(question).toHaveText(/ 21$/)
  // The test doesn't scroll after going back, so the question is in view only if the list has kept
  // its position.
  await expect(question).toBeInViewport()
})

test('a notice is published exactly as it was typed, even if it contains HTML tags', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/application/noticemessage/noticemessagelist')
  await page.getByText('请选择时间').click()
  await page.getByRole('button', { name: '确定' }).click()
  await page.getByRole('button', { name: '查询' }).click()
  await expect(page.getByText('暂无数据')).toBeVisible()
  await page.getByRole('button', { name: '清除日期' }).click()
  await expect(page.getByText('本月值班安排')).toBeVisible()

  await page.getByRole('button', { name: '新增' }).click()
  const notice = formOn(page, 'pages/application/noticemessage/addnoticemessage')
  await notice.fill('F_FullHead', '<i>停电</i>通知')
  await notice.fill('F_AuthorName', '值班室')
  // If the page ran this script, `window.hurt` would exist, which is checked below. The `&` and
  // the line breaks must survive as well.
  await notice.fill('text', '<script>window.hurt = 1</script> & 注意\n七点停电\n九点恢复')
  await submit(page).click()
  await top(page).getByText('<i>停电</i>通知').click()
  await expect(page.getByText('<script>window.hurt = 1</script> & 注意')).toBeVisible()
  // `innerText` follows the layout, so each `\n` stands for a line break that the reader really
  // sees.
  expect(await top(page).locator('.rich-text').innerText()).toMatch(/注意\n七点停电\n九点恢复$/)
  expect(await page.evaluate(() => 'hurt' in window)).toBe(false)

  await app.open('pages/application/infoDisclosure/infoDisclosure')
  await expect(page.getByText('无人机巡查覆盖全部高位隐患点')).toBeVisible()
  // The policies stay held while the user switches to the notices and opens one. The loading
  // message has to disappear with the switch, although that request is still open, and the late
  // policies must not replace the opened notice.
  const showPolicies = server.hold('NewsApi/GetPageList')
  const loading = page.getByRole('status').getByText('加载中...')
  await page.getByRole('tab', { name: '政策信息' }).click()
  await expect(loading).toBeVisible()
  await page.getByRole('tab', { name: '通知公告' }).click()
  await expect(loading).toBeHidden()
  await page.getByText('<i>停电</i>通知').click()
  showPolicies()
  await expect(page.locator('article').getByText('& 注意')).toBeVisible()
})
