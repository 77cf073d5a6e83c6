/* Tests of the connection to the messaging service. `consultation.spec.ts` tests the chats. */
import type { Page, WebSocketRoute } from '@playwright/test'
import WebSocket from 'ws'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import type * as Im from '../src/common/script/Im'
import { expect, test } from './fixture'
import { typeCode } from './forms'

/**
 * Exists only in the browser: the callbacks given to `page.evaluate` run there and read `im` as a
 * global of the harness page, so a test opens that page first. `heard` lists the received texts in
 * order of arrival.
 */
declare const im: typeof Im & { heard: string[] }

const field = '1200000000000000004'
const heard = (page: Page) => page.evaluate(() => im.heard)

/** Connects a colleague to the messaging service directly, without a browser. */
async function colleague(origin: string) {
  const { userInfo } = (await openSession(origin, 'shiji', demoPassword)) as { userInfo: Record<string, string> }
  const headers = { authorization: userInfo.token! }
  const { Result } = await (await fetch(`${origin}/api/im/signature`, { headers })).json()
  const socket = new WebSocket(`${origin.replace('http', 'ws')}/im`)
  await new Promise((open) => socket.once('open', open))
  let id = 0
  const ask = (name: string, args: object) => {
    // Each call keeps its own number, because `id` has moved on by the time the response arrives.
    const requestId = ++id
    socket.send(JSON.stringify({ id: requestId, do: name, ...args }))
    // eslint-disable-next-line @typescript-eslint/no-explicit-any
    return new Promise<any>((done) =>
      socket.on('message', (raw) => {
        // The socket also carries messages that answer no request, and responses to other calls.
        // The listener ignores those and waits for its own number. If that never comes, the
        // promise stays pending and the test runs into its timeout.
        const response = JSON.parse(String(raw))
        if (response.id === requestId) done(response.data)
      }),
    )
  }
  await fetch(`${origin}/api/im/account`, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: JSON.stringify({ Identifier: field, Nick: '陈志强' }),
  })
  await ask('login', { userId: userInfo.userId, userSig: Result.userSig })
  const { groupID } = await ask('createGroup', { name: '滑坡会商', members: [field] })
  return {
    userId: userInfo.userId!,
    groupID: groupID as string,
    // Resolves once the service has answered, so a test that awaits it knows that the message was
    // handled before the next step.
    say: (text: string) => ask('send', { to: groupID, payload: { text } }),
    close: () => socket.close(),
  }
}

test('after a sign-in, the messaging service knows the real name of the user', async ({ page, app, server }) => {
  // Without this, a record that was already in the store could satisfy the check at the end.
  server.store.drop('imUser', 'userID', field)
  await app.open('pages/login/login')
  await page.getByPlaceholder('请输入用户名或手机号').fill('diaocha')
  await page.getByPlaceholder('请输入密码').fill(demoPassword)
  await typeCode(page)
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await expect.poll(() => server.store.find('imUser', 'userID', field)?.nick).toBe('陈志强')
})

test('messages that were sent while the connection was down are received when the connection is restored', async ({
  page,
  app,
  server,
}) => {
  const connections: WebSocketRoute[] = []
  // Playwright routes only sockets that are opened after this call, so it comes before the page is
  // loaded. Each connection is passed on to the real server and recorded, so `connections[0]` is
  // the first one.
  await page.routeWebSocket(/\/im$/, (line) => {
    line.connectToServer()
    connections.push(line)
  })
  await app.signIn('field')
  await page.goto('/tests/harness/im.html')
  const other = await colleague(server.origin)
  const group = other.groupID
  // The user is already signed in, so no sign-in opens the messaging session. The call of `imClient` opens the session.
  expect(await page.evaluate(async () => Boolean(await im.imClient()))).toBe(true)
  await other.say('一')
  await expect.poll(() => heard(page)).toEqual(['一'])

  // Breaks the page's first connection. The next message is sent at once, without waiting for the
  // app to reconnect.
  await connections[0]!.close({ code: 4000 })
  await other.say('二')
  await expect.poll(() => heard(page)).toEqual(['一', '二'])
  expect(connections).toHaveLength(2)

  const replies = await page.evaluate(async (group) => {
    const client = (await im.imClient())!
    const sent = await client.sendText(group, '三')
    // The conversation holds 一, 二 and 三. The first request for two messages returns the newest
    // two, 二 and 三, and is not complete. Its `next` leads to the remaining 一, which completes the
    // list.
    const last = await client.messages(group, '', 2)
    const first = last.ok && (await client.messages(group, last.data.next, 2))
    const texts = (page: typeof last | false) =>
      page && page.ok && [page.data.list.map((m) => m.payload.text), page.data.complete]
    return [sent.ok, texts(last), texts(first), await client.groupProfile('other')]
  }, group)
  expect(replies).toEqual([true, [['二', '三'], false], [['一'], true], { ok: false, message: '您不是该群组成员' }])

  await page.evaluate(() => im.endMessaging())
  // If the user signs out while a messaging session is being opened, that session doesn't start.
  server.fail('im/signature', { delay: 800, times: 1 })
  const isConnected = page.evaluate(async () => Boolean(await im.imClient()))
  // The colleague and the page's first session have each asked for a signature, so the third
  // request belongs to the session being opened. Waiting for it makes the sign-out fall within the
  // delay of 800 ms.
  await expect.poll(() => server.calls('im/signature').length).toBe(3)
  await page.evaluate(() => im.endMessaging())
  expect(await isConnected).toBe(false)
  await other.say('四')
  // A missing message can only be noticed after a while, so the test gives 四 half a second to
  // arrive.
  await page.waitForTimeout(500)
  expect(await heard(page)).toEqual(['一', '二'])
  other.close()
})

test('a user can connect to the messaging service only under their own id, and only while online', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  await page.goto('/tests/harness/im.html')
  const signatures = (id: string) =>
    page.evaluate(async (id) => Boolean(await (await im.imClient())!.genTestUserSig(id)), id)
  expect(await signatures(field)).toBe(true)
  for (const id of ['1200000000000000005', 'System']) expect(await signatures(id)).toBe(false)

  await page.evaluate(() => {
    // With the old session ended, the next `imClient` has to open a new one and meets the changed
    // setting.
    im.endMessaging()
    localStorage.setItem('app:isOnline', '2')
  })
  expect(await page.evaluate(async () => Boolean(await im.imClient()))).toBe(false)
  // A trainee has no account on the hazard side, so they can't connect to the messaging service.
  await app.signIn('trainee')
  expect(await page.evaluate(async () => Boolean(await im.imClient()))).toBe(false)
  // One request opened the session and three came from `signatures`. The two refused calls of
  // `imClient` add none, so they end before a signature is requested.
  expect(server.calls('im/signature')).toHaveLength(4)
})
