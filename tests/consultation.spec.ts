/*
 * Tests the consultation pages end to end: the list, the form with its member picker, and the
 * chat. A test signs in through `app`, acts on the page, and then checks both what the page shows
 * and what `server.store` contains. Where timing or a broken connection matters, the test puts
 * itself between the page and the `/im` WebSocket, to delay, drop or inject messages. This must be
 * set up before the page connects, so it comes before `app.signIn`. Tests with a second user or a
 * second phone open another browser context and close it themselves.
 */
import type { Browser, Page, Route, WebSocketRoute } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword, demoUsers } from '../backend/seed/accounts'
import type { StandIn } from '../backend/server'
import { expect, inputMethod, test } from './fixture'
import { formOn, keptValues, leaveWhileSaving, refuseToKeep } from './forms'

/**
 * Base64 data of the picture that `choosePicture` gives to the app. It must stay an image that a
 * browser can decode, because one test checks that the sent picture has a width.
 */
const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * The `!` has no effect at runtime: an account that is not in `demoUsers` ends in a TypeError
 * here.
 */
const idOf = (account: string) => demoUsers.find((person) => person.account === account)!.userId
/**
 * The helpers below search only inside a `.page` element that is not inert, so equal buttons or
 * texts in an inert page are not found.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * `exact` compares the whole name, so a name such as `确定（1）` also checks the number that the
 * button shows.
 */
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const input = (page: Page) => top(page).getByRole('textbox', { name: '消息' })
const log = (page: Page) => top(page).getByRole('log')
/**
 * These fields are also the query parameters of the chat page, so a test can pass the object to
 * `app.open` as it is, or override one field, such as `STATUS`.
 */
const demo = { id: '@TGS#demo1', hsId: '796a6873-0000-4000-8000-000000000001', hsname: '青龙嘴滑坡应急会商', STATUS: 0 }
const CHAT = 'pages/application/consultation/conversationDetail'
const addressOf = ({ origin }: StandIn) => `${origin}/#/${CHAT}?${new URLSearchParams({ ...demo, STATUS: '0' })}`

/**
 * Replaces whatever the input contains and taps the send button. It does not wait until the
 * message has been sent, so the caller must check the result.
 */
async function say(page: Page, text: string) {
  await input(page).fill(text)
  await button(page, '发送').click()
}
/**
 * The wait for the file chooser starts before the click. If it started afterwards, the event could
 * be over already and the wait would time out.
 */
async function choosePicture(page: Page) {
  const chooser = page.waitForEvent('filechooser')
  await button(page, '从相册选择图片').click()
  await (await chooser).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
}

/**
 * Returns a function `hold`, which stops all messages from the phone to the server. `hold` returns another function,
 * which delivers the stopped messages.
 */
async function holdMessages(page: Page) {
  // This promise is already resolved, so messages pass until `hold` replaces it with a pending
  // one.
  let held = Promise.resolve()
  // The route applies only to sockets that the page opens later, so tests call `holdMessages`
  // before they sign in.
  await page.routeWebSocket(/\/im$/, (socket) => {
    // Messages from the server still reach the page by themselves. Only the other direction has a
    // handler, and with a handler Playwright no longer forwards messages, so the handler must send
    // them.
    const server = socket.connectToServer()
    socket.onMessage(async (message) => {
      // Each message waits for the promise that is current when it arrives. Messages that wait for
      // the same promise continue in the order of their arrival, so a release does not reorder
      // them.
      await held
      server.send(message)
    })
  })
  return () => {
    // The empty function satisfies the type checker. The Promise constructor runs its callback at
    // once, so `release` is already the real function when it is returned.
    let release = () => {}
    held = new Promise((done) => (release = done))
    return release
  }
}

/** Opens the app for another user in a browser context of its own, as on a second phone. */
async function openAs(browser: Browser, { origin }: StandIn, account: string) {
  // Gets the session directly from the server, without using the sign-in page.
  const session = await openSession(origin, account, demoPassword)
  // Writes the session in the form in which the app reads it from `localStorage`: one JSON value
  // for each entry, under a key with the prefix `app:`.
  const localStorage = Object.entries(session).map(([name, value]) => ({
    name: `app:${name}`,
    value: JSON.stringify(value),
  }))
  // The storage is filled before the first page loads, so the app finds the session when it
  // starts.
  const context = await browser.newContext({ storageState: { cookies: [], origins: [{ origin, localStorage }] } })
  // The page is still empty: the caller opens an address and finally closes the context with
  // `context().close()`.
  return context.newPage()
}

test('a user creates a consultation with members, changes it and ends it', async ({ page, app, server }) => {
  const hold = await holdMessages(page)
  await app.signIn('field')
  await app.open('pages/application/consultation/consultationList')
  await expect(page.getByText('技术会商（3）')).toBeVisible()
  await button(page, '新增').click()
  const form = formOn(page, 'pages/application/consultation/addConversation')
  await form.fill('HSNAME', '银杏街道裂缝加宽会商')
  await button(page, '添加参会人员').click()
  await top(page).getByRole('checkbox', { name: '赵敏' }).click()
  // The number counts the people selected in this visit to the picker. It is 1 again in the second
  // visit below, although one member has been added already.
  await button(page, '确定（1）').click()
  await button(page, '添加参会人员').click()
  await top(page).getByPlaceholder('搜索').fill('刘')
  await button(page, '搜索').click()
  await top(page).getByRole('checkbox', { name: '刘芳' }).click()
  await button(page, '确定（1）').click()
  await expect(top(page).getByText('赵敏')).toBeVisible()
  // The server stores the group and the record, but its response is lost. A retry must not create them again.
  const loseResponse = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  // With `times: 1` the route handles one request, so the second tap on the button reaches the
  // server and gets its response.
  await page.route('**/SaveYJHSForm*', loseResponse, { times: 1 })
  await button(page, '创建').click()
  await expect(page.getByText('保存失败!')).toBeVisible()
  await button(page, '创建').click()
  // The list started with 3 consultations, so 4 proves that the two attempts created one record
  // together.
  await expect(page.getByText('技术会商（4）')).toBeVisible()
  const record = server.store.find('YJHS', 'HSNAME', '银杏街道裂缝加宽会商')!
  // The group has the first eight of the ten characters of `HSNAME` as its name, so a search for
  // the full name would find nothing. `filter` is used so that a second group would be noticed:
  // `toMatchObject` also compares the length of the array.
  const groups = server.store.rows('imGroup').filter(({ name }) => name === '银杏街道裂缝加宽')
  expect(groups).toMatchObject([
    { groupID: record.CHATID, members: [idOf('diaocha'), idOf('kaoping2'), idOf('shiji')] },
  ])
  expect(server.store.find('imUser', 'userID', idOf('diaocha'))).toMatchObject({ nick: '陈志强' })

  await top(page).getByText('银杏街道裂缝加宽会商').click()
  await expect(log(page).getByText('还没有人发言')).toBeVisible()
  await button(page, '详情').click()
  await top(page).getByText('赵敏').click()
  await button(page, '移除赵敏').click()
  // Without the hold, the removal could finish before the test sees the progress text.
  const release = hold()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('移除中...')).toBeVisible()
  release()
  await expect(top(page).getByText('赵敏')).toHaveCount(0)
  await form.fill('HSNAME', '银杏街道撤离会商')
  await button(page, '添加参会人员').click()
  await top(page).getByRole('checkbox', { name: '周伟' }).click()
  await button(page, '确定（1）').click()
  // Meanwhile another member writes the announcement and removes a member.
  record.REMARKS = '七点在村口集合'
  // The form was opened while `shiji` was a member, so its own list is now outdated. Saving must
  // apply just the user's change: the group is `diaocha` and `shiji`, loses `shiji` here, and
  // gains `shengji` by the save. Writing the whole list of the form would bring `shiji` back.
  groups[0]!.members = groups[0]!.members.filter((member: string) => member !== idOf('shiji'))
  await button(page, '保存').click()
  await expect
    .poll(() => server.store.find('imGroup', 'groupID', record.CHATID)!.members)
    .toEqual([idOf('diaocha'), idOf('shengji')])
  // The announcement was written after the form had loaded, so this fails if the save overwrites
  // it with the older value.
  expect(server.store.find('YJHS', 'HSNAME', '银杏街道撤离会商')).toMatchObject({ REMARKS: '七点在村口集合' })
  await expect(form.row('HSNAME').locator('input')).toHaveValue('银杏街道撤离会商')
  // The server refuses to end the consultation, so the user has to try again.
  const refuse = server.hold('SaveYJHSForm', { json: { Success: true, Result: { type: 0, message: '' } } })
  // The response prepared above is held back until `refuse()` is called, which leaves time to
  // check the fields during the save.
  await button(page, '结束会商').click()
  await page.getByRole('button', { name: '确定' }).click()
  // The fields accept no input until the server has responded: it would not be saved.
  const inertName = form.form.locator('[inert] [data-field~="HSNAME"]')
  await expect(inertName).toBeVisible()
  refuse()
  await expect(page.getByText('保存失败!')).toBeVisible()
  await expect(inertName).toHaveCount(0)
  await button(page, '结束会商').click()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(top(page).getByText('已结束')).toHaveCount(2)
  await top(page).getByText('银杏街道撤离会商').click()
  await expect(input(page)).toBeDisabled()
})

test('if the form for new consultations was opened by a link, a second consultation does not replace the first one', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open('pages/application/consultation/addConversation')
  const form = formOn(page, 'pages/application/consultation/addConversation')
  // The list starts with 3 consultations, so it must show 4 after the first one and 5 after the
  // second. If the second replaced the first, the number would stay at 4.
  for (const [name, count] of [
    ['上午会商', 4],
    ['下午会商', 5],
  ] as const) {
    await form.fill('HSNAME', name)
    await button(page, '创建').click()
    await expect(page.getByText(`技术会商（${count}）`)).toBeVisible()
    // The first form was opened by its address, the second one is opened from the list. After the
    // second pass there is nothing more to create.
    if (count === 4) await button(page, '新增').click()
  }
  expect(server.store.rows('YJHS').map(({ HSNAME }) => HSNAME)).toEqual(
    expect.arrayContaining(['上午会商', '下午会商']),
  )
})

test('if a user renames a consultation and leaves during the save, the chat gets the new name', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await app.open(CHAT, demo)
  await button(page, '详情').click()
  const form = formOn(page, 'pages/application/consultation/addConversation')
  await form.fill('HSNAME', '青龙嘴撤离会商')
  // The save is still unfinished here, so the chat shows the old name until `endSave()` lets the
  // response through.
  const endSave = await leaveWhileSaving(page, server, form, 'SaveYJHSForm')
  await expect(top(page).getByText(demo.hsname)).toBeVisible()
  endSave()
  await expect(top(page).getByText('青龙嘴撤离会商')).toBeVisible()
})

test('a user can select members of a consultation from the results of several searches', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/consultation/addConversation')
  await button(page, '添加参会人员').click()
  const box = top(page).getByPlaceholder('搜索')
  const person = top(page).getByRole('checkbox')
  for (const name of ['唐敏', '赵敏']) {
    await box.fill(name)
    await box.press('Enter')
    // An array makes `toHaveText` expect exactly one checkbox with this text. The click therefore
    // waits until the results of the previous search are gone.
    await expect(person).toHaveText([name])
    await person.click()
  }
  // An empty search shows the selected people of both searches again, so their check marks can be
  // counted.
  await box.fill('')
  await expect(top(page).getByRole('checkbox', { checked: true })).toHaveCount(2)
  await button(page, '确定（2）').click()
  for (const name of ['唐敏', '赵敏']) await expect(top(page).getByText(name)).toBeVisible()
})

test("two members of a consultation receive each other's messages immediately", async ({
  page,
  app,
  server,
  browser,
}) => {
  await app.signIn('field')
  await app.open(CHAT, demo)
  const other = await openAs(browser, server, 'shiji')
  await other.goto(addressOf(server))
  // Both chats must have loaded before the first message is sent. Otherwise it could arrive with
  // the history, and the test would not prove immediate delivery.
  for (const one of [page, other]) await expect(log(one).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  // The tags must appear as plain text. If the app treated them as HTML, the text expected below
  // would not be found.
  await say(page, '裂缝<b>12</b>厘米')
  // The app asks for missed messages only every 25 seconds. If a message appears within 10 seconds, the server has sent
  // it without being asked.
  await expect(log(other).getByText('裂缝<b>12</b>厘米')).toBeVisible({ timeout: 10_000 })
  await expect(input(page)).toHaveValue('')
  await choosePicture(other)
  await expect(button(page, '查看图片')).toBeVisible()
  // The sender must see the picture once, not a local copy next to the one from the server.
  await expect(button(other, '查看图片')).toHaveCount(1)
  // An image that failed to load has a `naturalWidth` of 0, so a visible button alone would not be
  // enough.
  for (const one of [page, other])
    await expect(button(one, '查看图片').locator('img')).not.toHaveJSProperty('naturalWidth', 0)
  await other.context().close()
})

test('a consultation stays usable after malformed messages and after 1500 messages at once', async ({
  page,
  app,
  server,
}) => {
  const time = Math.floor(Date.now() / 1000)
  const message = (ID: string, payload: object) => ({
    ID,
    from: idOf('shiji'),
    to: demo.id,
    time,
    nick: '刘芳',
    payload,
  })
  // `fileName` has the type `unknown` so that a number can be passed too, as in `file(5)`.
  const file = (fileName: unknown) => message(`file ${fileName}`, { fileUrl: 'http://localhost/a', fileName })
  server.store.rows('imMessage').push(file(5), file('报告\u202Efdp.exe'))
  let socket: WebSocketRoute
  // Keeps the page's socket, so that the test can send its own data to the page, while normal
  // traffic still passes in both directions.
  await page.routeWebSocket(/\/im$/, (opened) => void (socket = opened).connectToServer())
  const sendToApp = (data: unknown) => socket.send(JSON.stringify({ event: 'message', data }))
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByRole('button', { name: /5$/ })).toBeVisible()
  // The file name contains a character that reverses the text after it. Shown unchanged, it would end in "exe.pdf".
  await expect(log(page).getByRole('button', { name: /报告fdp\.exe$/ })).toBeVisible()
  // Three kinds of malformed data follow: text that is not JSON, an event without data, and a list
  // with a null entry, a null payload and fields of the wrong type. The last message must still be
  // drawn, as a picture that can't be shown.
  socket!.send('?')
  sendToApp(null)
  sendToApp([null, { ...message('bare', {}), payload: null }, message('list', { imageInfoArray: [null], text: {} })])
  await expect(log(page).getByText('图片无法显示')).toBeVisible()

  // The handle refers to an object that lives in the page, so `jsonValue()` below reads the count
  // at that later moment. An observer is called once for a group of changes, so it counts drawing
  // steps rather than added elements.
  const redrawn = await log(page).evaluateHandle((box) => {
    const times = { count: 0 }
    new MutationObserver(() => times.count++).observe(box, { childList: true, subtree: true })
    return times
  })
  // Each message is sent as an event of its own, so the app has to combine them itself. Drawing
  // after each event would take about 1500 steps, far above the limit of 300 below.
  for (let n = 1; n <= 1500; n++) sendToApp([message(`many ${n}`, { text: `读数${n}号` })])
  await say(page, '全部收到')
  await expect(log(page).getByText('全部收到')).toBeVisible()
  const readings = log(page).getByText(/^读数\d+号$/)
  await expect(readings.last()).toHaveText('读数1500号')
  // The chat keeps just a part of the 1500 messages in the page.
  expect(await readings.count()).toBeLessThan(100)
  // The app must draw many messages in one step: drawing each message separately takes half a minute on a slow phone.
  expect((await redrawn.jsonValue()).count).toBeLessThan(300)
  // Earlier messages load while the user scrolls up.
  await expect(async () => {
    // The list scrolls from the bottom: 0 is the newest message and positions above it are
    // negative. The browser limits the value to the earliest loaded message. Each attempt can load
    // more, so the step is repeated until the message exists.
    await log(page).evaluate((box) => box.scrollTo({ top: -box.scrollHeight }))
    await expect(log(page).getByText('读数1300号')).toBeAttached({ timeout: 200 })
  }).toPass()
})

test('if a user opens a consultation on a second phone, they can still return to it on the first phone', async ({
  page,
  app,
  server,
  browser,
}) => {
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  // This is the same user as on the first phone, not another member.
  const secondPhone = await openAs(browser, server, 'diaocha')
  await secondPhone.goto(addressOf(server))
  const continueHere = button(page, '会商已在别处登录，点击在这里继续')
  await expect(continueHere).toBeVisible()
  // The message is sent while the first phone is signed out of the chat, so that phone must fetch
  // it after the user continues there.
  await say(secondPhone, '换了一部手机')
  await expect(log(secondPhone).getByText('换了一部手机')).toBeVisible()
  await continueHere.click()
  await expect(log(page).getByText('换了一部手机')).toBeVisible()
  await expect(continueHere).toHaveCount(0)
  await secondPhone.context().close()
})

test('a message whose response was lost is sent only once, even if the app restarts', async ({ page, app, server }) => {
  const sockets: WebSocketRoute[] = []
  // Affects both old and new sockets: an open one loses the responses of the service, and a new
  // one is closed before it reaches the service.
  let isDisconnected = false
  await page.routeWebSocket(/\/im$/, (socket) => {
    if (isDisconnected) return void socket.close({ code: 4000 })
    const serverSocket = socket.connectToServer()
    // While `isDisconnected` is set, the service still receives everything, but its responses are lost.
    serverSocket.onMessage((message) => isDisconnected || socket.send(message))
    sockets.push(socket)
  })
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  isDisconnected = true
  await say(page, '第二次读数：33.0')
  // The message must be stored before the socket closes, otherwise the test would cover a message
  // that never arrived. The search by sender comes first, so that the last message is not read
  // before the user has any message on the server.
  await expect
    .poll(
      () =>
        server.store.find('imMessage', 'from', idOf('diaocha')) && server.store.rows('imMessage').at(-1)!.payload.text,
    )
    .toBe('第二次读数：33.0')
  // Until now the app has merely had no response. Closing the socket makes it notice the failure.
  await sockets.at(-1)!.close({ code: 4000 })
  await expect(page.getByText('发送失败！网络异常')).toBeVisible()
  await expect(input(page)).toHaveValue('第二次读数：33.0')
  await expect(page.getByText('网络已断开，正在重新连接...')).toBeVisible()
  // The picture can't be stored, because the phone is full.
  await refuseToKeep(page)
  await choosePicture(page)
  await expect(page.getByText('图片发送失败！')).toBeVisible()
  await expect(button(page, '重新发送图片')).toBeVisible()

  // The consultation has ended meanwhile, but its messages can still be read.
  await app.open(CHAT, { ...demo, STATUS: 1 })
  await expect(log(page).getByText('第二次读数：33.0')).toBeVisible()
  await expect(input(page)).toHaveValue('')
  await expect(input(page)).toHaveAttribute('placeholder', '已结束')
  await button(page, '重新发送图片').click()
  await expect(page.getByText('会商已结束，不能再发送')).toBeVisible()

  // After a restart the app finds the user's text among the messages on the server, even behind 20 newer messages.
  const sent = server.store.rows('imMessage').at(-1)!
  // The copies get another sender and their own IDs, so the app can't mistake them for the user's
  // message.
  for (let n = 1; n <= 20; n++)
    server.store
      .rows('imMessage')
      .push({ ...sent, ID: `later ${n}`, key: '', from: idOf('shiji'), payload: { text: '收到' } })
  isDisconnected = false
  await app.open(CHAT, demo)
  await expect(log(page).getByText('第二次读数：33.0')).toBeVisible()
  await expect(input(page)).toHaveValue('')
  await button(page, '重新发送图片').click()
  await expect(button(page, '查看图片')).toBeVisible()
  await expect(button(page, '重新发送图片')).toHaveCount(0)
  // The two messages with a `key` are the text and the picture. A third one would mean that a
  // retry was stored as a new message.
  expect(server.store.rows('imMessage').filter(({ key }) => key)).toHaveLength(2)
})

test('after a lost connection, the user still sees their own message, even if many newer messages have arrived', async ({
  page,
  app,
  server,
}) => {
  let socket: WebSocketRoute
  let isDisconnected = false
  await page.routeWebSocket(/\/im$/, (opened) => {
    // New connections are refused before `socket` is assigned, so the variable keeps the last
    // socket that reached the service.
    if (isDisconnected) return void opened.close({ code: 4000 })
    opened.connectToServer().onMessage((message) => isDisconnected || opened.send(message))
    socket = opened
  })
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  const messages = () => server.store.rows('imMessage')
  isDisconnected = true
  await say(page, '我方已断路')
  await expect.poll(() => messages().at(-1)!.payload.text).toBe('我方已断路')
  await socket!.close({ code: 4000 })
  await expect(page.getByText(/发送失败/)).toBeVisible()
  // The time is one second after the user's message, which makes the expected order clear.
  const theirs = { from: idOf('shiji'), to: demo.id, nick: '刘芳', time: messages().at(-1)!.time + 1 }
  // Add more messages than the app loads in one call.
  for (let n = 1; n <= 35; n++) messages().push({ ...theirs, ID: `late ${n}`, payload: { text: `回复${n}` } })
  isDisconnected = false
  // The long timeout leaves room for the app to reconnect and load the messages.
  await expect(log(page).getByText('回复35', { exact: true })).toBeVisible({ timeout: 40_000 })
  await expect(log(page).getByText('我方已断路')).toHaveCount(1)
  await expect(input(page)).toHaveValue('')
  // The list shows the messages in the order in which they were sent.
  const texts = (await log(page).innerText()).split('\n')
  // Whole lines are compared, so `回复1` does not match `回复10`. `indexOf` returns -1 for a missing
  // line, which would let this check pass without the user's message; the count above has already
  // ruled that out.
  expect(texts.indexOf('我方已断路')).toBeLessThan(texts.indexOf('回复1'))
})

test('text that the user types while the previous message is being sent is not lost', async ({ page, app, server }) => {
  const hold = await holdMessages(page)
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  const release = hold()
  await say(page, '好')
  await input(page).fill('')
  // The new text begins with the text being sent. If the app cut the sent text off the front,
  // `的，马上到` would remain, and if it emptied the input, nothing would.
  await input(page).fill('好的，马上到')
  release()
  await expect(log(page).getByText('好', { exact: true })).toBeVisible()
  await expect(input(page)).toHaveValue('好的，马上到')
  expect(server.store.rows('imMessage').at(-1)!.payload.text).toBe('好')
})

test('sending a message does not disturb the text that the user is composing with an input method', async ({
  page,
  app,
  server,
}) => {
  const hold = await holdMessages(page)
  await app.signIn('field')
  await app.open(CHAT, demo)
  await expect(log(page).getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
  const { compose, choose } = await inputMethod(page)
  // Waits for the message and also for the send button to have its normal name again, so that the
  // next step does not start during the previous sending.
  const sendMessages = async (release: () => void, text: string) => {
    release()
    await expect(log(page).getByText(text, { exact: true })).toBeVisible()
    await expect(button(page, '发送')).toBeVisible()
  }
  let release = hold()
  await say(page, '到了')
  await compose("zai'n")
  // The user taps the button again while the first message is still being sent.
  await top(page).locator('.send').click()
  await sendMessages(release, '到了')
  await compose("zai'na")
  await choose('在哪')
  await expect(input(page)).toHaveValue('在哪')

  // The user taps the send button while the text in the input method is unfinished. The message contains this text, but
  // the input method also keeps it.
  await compose('r')
  await compose('儿')
  release = hold()
  await button(page, '发送').click()
  await compose('儿s')
  await sendMessages(release, '在哪儿')
  await compose('儿san')
  await choose('儿三')
  // The input held `在哪` and the unfinished `儿` when the message was sent. The input method then
  // completes its text as `儿三`, which makes `在哪儿三`. Without the sent `在哪儿`, `三` remains.
  await expect(input(page)).toHaveValue('三')

  // With some keyboards, the text in the input method always stays unfinished. Then the app removes the sent text when
  // the user switches to another app.
  release = hold()
  await button(page, '发送').click()
  await compose('组')
  await sendMessages(release, '三')
  await expect(input(page)).toHaveValue('三组')
  // The property is replaced before the event is sent, so a listener that reads `visibilityState`
  // sees `hidden`. The sent `三` is then removed from `三组`, which leaves `组`.
  await page.evaluate(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await expect(input(page)).toHaveValue('组')
  const texts = server.store.rows('imMessage').map(({ payload }) => payload.text)
  expect(texts.slice(-3)).toEqual(['到了', '在哪儿', '三'])
})

test('a member can read earlier messages and open files, but cannot send a message while muted', async ({
  page,
  app,
  server,
  browser,
}) => {
  const messages = server.store.rows('imMessage')
  const messageWith = (n: number, text: string) => ({
    ID: `old-${n}`,
    from: idOf('shiji'),
    to: demo.id,
    nick: '刘芳',
    time: 1_700_000_000 + n * 200,
    payload: { text },
  })
  // The messages are put in front of the existing ones, so they are the oldest and lie beyond what
  // the chat loads first.
  messages.unshift(...Array.from({ length: 40 }, (_, n) => messageWith(n, `读数${n}号`)))
  await app.signIn('field')
  await app.open(CHAT, demo)
  const file = log(page).getByRole('button', { name: '青龙嘴滑坡剖面.pdf' })
  await expect(file).toBeInViewport()
  await expect(log(page).getByText('读数10号')).toHaveCount(0)
  await expect(async () => {
    await log(page).evaluate((box) => box.scrollTo({ top: -box.scrollHeight }))
    await expect(log(page).getByText('读数0号')).toBeInViewport({ timeout: 200 })
  }).toPass()
  // All 40 messages must be there once and in order, although they were loaded in several parts.
  expect(
    await log(page)
      .getByText(/^读数\d+号$/)
      .allInnerTexts(),
  ).toEqual(Array.from({ length: 40 }, (_, n) => `读数${n}号`))

  // The numbers are the total of file requests expected after each click. The total stays 1 after
  // the second click, so the app must reuse the result of the first request.
  for (const opened of [1, 1]) {
    // A file can open in a new page or start a download, so the test waits for either one and
    // begins before the click. The `catch` is needed because the event that does not occur ends in
    // a rejection, which nobody would handle after the race.
    const shown = page
      .context()
      .waitForEvent('page')
      .catch(() => undefined)
    const saved = page.waitForEvent('download').catch(() => undefined)
    await file.click()
    await Promise.race([shown, saved])
    expect(server.calls('mediaminio')).toHaveLength(opened)
  }

  const other = await openAs(browser, server, 'shiji')
  await other.goto(addressOf(server))
  // The app takes the muting from the text of a chat message that contains the member's ID in
  // parentheses. The test waits until the message is shown, because the member is not muted before
  // it arrives.
  await say(other, `陈志强(${idOf('diaocha')})被禁言`)
  await expect(log(page).getByText('被禁言')).toBeVisible()
  await say(page, '听得到吗')
  await expect(page.getByText('禁言中!')).toBeVisible()
  await say(other, `陈志强(${idOf('diaocha')})解除禁言`)
  await expect(log(page).getByText('解除禁言')).toBeVisible()
  // The refused text is still in the input, so tapping the button is enough to send it.
  await button(page, '发送').click()
  await expect(log(other).getByText('听得到吗')).toBeVisible()
  await other.context().close()
})

test('if the messaging service does not respond, a member stays in the consultation and can try again', async ({
  page,
  app,
  server,
}) => {
  server.fail('im/signature', { status: 503 })
  await app.signIn('field')
  await app.open('pages/application/consultation/consultationList')
  await top(page).getByText('青龙嘴滑坡应急会商').click()
  const messages = top(page).getByRole('log')
  const retry = messages.getByRole('button', { name: /重试/ })
  await expect(retry).toBeVisible()
  // Replaces the failure set above, so the next request for a signature succeeds. This must happen
  // before the tap on the retry button.
  server.fail('im/signature', {})
  await retry.click()
  await expect(messages.getByText('青龙嘴滑坡剖面.pdf')).toBeVisible()
})

test('a consultation can be opened only by its members, and only online', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/application/consultation/consultationList')
  await top(page).getByText('省级专家组例会').click()
  await expect(page.getByText('您不是该群组成员，无法参与会商！')).toBeVisible()
  await expect(page.getByText('技术会商（3）')).toBeVisible()
  // Switches the app to offline through its stored setting. The browser itself stays connected, so
  // the pages can still be opened.
  await page.evaluate(() => localStorage.setItem('app:isOnline', '2'))
  for (const route of ['consultationList', 'Contacts', 'conversationDetail']) {
    await app.open(`pages/application/consultation/${route}`)
    await expect(top(page).getByText('技术会商需要网络连接')).toBeVisible()
  }
  // Offline, the form for a new consultation can be filled in and is kept as a draft.
  const route = 'pages/application/consultation/addConversation'
  await app.open(route)
  await expect(top(page).getByText(/^没有网络时不能提交/)).toBeVisible()
  await formOn(page, route).fill('HSNAME', '裂缝会商')
  // The draft is read repeatedly, because it may be stored a moment after the input.
  await expect.poll(async () => (await keptValues(page, 'draft:')).join()).toContain('裂缝会商')
  expect(server.calls('im/signature?userid=').every(({ query }) => query.userId === idOf('diaocha'))).toBe(true)
})
