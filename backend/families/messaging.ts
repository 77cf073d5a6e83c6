/*
 * The messaging service. Clients send requests {id, do, ...} over a WebSocket. The service responds with {id, ok, data}
 * or {id, ok: false, message}. The service also sends events {event: 'ready' | 'message' | 'kicked', data}, which need
 * no request. Users prove their identity with a signature. The server creates signatures only for the caller's own user
 * id.
 *
 * Names of requests (`do`), with their parameters:
 *
 * login userId userSig since · ping · profile nick · createGroup name members key · group groupId · members groupId
 * addMembers groupId members · removeMembers groupId members · history groupId mark count · send to payload key
 *
 * The sender chooses `key`. A message or a group that is sent again with the same key is stored only once.
 */
import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import type { WebSocket } from 'ws'
import { hazardRefusal, hazardResult, requireHazardUser } from '../reply'
import { settings } from '../settings'
import type { Rec } from '../store'
import type { Family } from '../types'

const week = 604800
const key = randomBytes(32)
const seal = (text: string) => createHmac('sha256', key).update(text).digest('base64url')

function signature(userId: string): string {
  const claim = Buffer.from(JSON.stringify([userId, Date.now() + week * 1000])).toString('base64url')
  return `${claim}.${seal(claim)}`
}
function proves(userId: unknown, userSig: unknown): boolean {
  const [claim = '', mark = ''] = String(userSig).split('.')
  const expected = seal(claim)
  if (mark.length !== expected.length || !timingSafeEqual(Buffer.from(mark), Buffer.from(expected))) return false
  const [owner, until] = JSON.parse(Buffer.from(claim, 'base64url').toString())
  return owner === userId && until > Date.now()
}

const messaging: Family = (server) => {
  const online = new Map<string, WebSocket>()
  const store = () => server.store
  const profile = (id: string) => store().find('imUser', 'userID', id) ?? { userID: id, nick: '' }

  const group = (id: unknown, member: string): Rec => {
    const found = store().find('imGroup', 'groupID', id)
    if (!found?.members.includes(member)) throw new Error('您不是该群组成员')
    return found
  }
  /** Returns the ids as text. Throws an error if one of the users has no account of the messaging service. */
  function knownUsers(members: unknown[]): string[] {
    const ids = members.map(String)
    if (!ids.every((id) => store().find('imUser', 'userID', id))) throw new Error('用户账号不存在')
    return ids
  }
  /** The record that this user has already sent with the same key, or `undefined`. */
  const earlier = (rows: Rec[], by: string, me: string, key: unknown) =>
    key ? rows.find((row) => row.key === key && row[by] === me) : undefined

  function deliver(to: string, from: string, payload: unknown, key?: unknown): Rec {
    const target = store().find('imGroup', 'groupID', to)
    if (target) group(to, from)
    const before = earlier(store().rows('imMessage'), 'from', from, key)
    if (before) return before
    const message = {
      ID: randomUUID(),
      from,
      to,
      time: Math.floor(Date.now() / 1000),
      nick: profile(from).nick,
      key,
      payload,
    }
    store().rows('imMessage').push(message)
    for (const person of target ? target.members : [to])
      if (person !== from) online.get(person)?.send(JSON.stringify({ event: 'message', data: [message] }))
    return message
  }

  /** Messages that other users have sent to this user, or to a group of this user, at `time` (in seconds) or later. */
  const messagesSince = (me: string, time: number) =>
    store()
      .rows('imMessage')
      .filter((m) => m.time >= time && m.from !== me)
      .filter((m) => m.to === me || store().find('imGroup', 'groupID', m.to)?.members.includes(me))

  const operations: Record<string, (me: string, ask: Rec) => unknown> = {
    profile: (me, { nick }) => store().put('imUser', 'userID', { userID: me, nick: String(nick ?? '') }),
    ping: () => null,
    createGroup(me, { name, members = [], key }) {
      if (!name) throw new Error('群组名称不能为空')
      const all = [...new Set([me, ...knownUsers(members)])]
      const before = earlier(store().rows('imGroup'), 'ownerID', me, key)
      if (before) {
        before.members = all
        return { groupID: before.groupID }
      }
      const groupID = `@TGS#${randomBytes(6).toString('hex')}`
      store().rows('imGroup').push({ groupID, name, ownerID: me, members: all, key })
      return { groupID }
    },
    group: (me, { groupId }) => group(groupId, me),
    members: (me, { groupId }) => group(groupId, me).members.map(profile),
    addMembers(me, { groupId, members }) {
      const target = group(groupId, me)
      target.members = [...new Set([...target.members, ...knownUsers(members)])]
    },
    removeMembers(me, { groupId, members }) {
      const target = group(groupId, me)
      if (target.ownerID !== me) throw new Error('只有群主可以移除成员')
      target.members = target.members.filter((m: string) => m === me || !members.includes(m))
    },
    history(me, { groupId, mark, count = 15 }) {
      group(groupId, me)
      const all = store()
        .rows('imMessage')
        .filter((m) => m.to === groupId)
      const end = mark === undefined || mark === '' ? all.length : Number(mark)
      const start = Math.max(0, end - Number(count))
      return { messages: all.slice(start, end), mark: String(start), complete: start === 0 }
    },
    send: (me, { to, payload, key }) => deliver(String(to), me, payload, key),
  }

  server.on('GET', '/api/im/signature', (c) => {
    const { userId } = requireHazardUser(c)
    if (c.query('userId') && c.query('userId') !== userId) return hazardRefusal('只能获取本人的签名')
    return hazardResult({ SDKAppID: settings.sdkappid, userSig: signature(userId) })
  })
  // Creates the messaging account of a user who is invited to a group before their first sign-in to the service.
  server.on('POST', '/api/im/account', (c) => {
    requireHazardUser(c)
    const { Identifier, Nick } = c.body
    if (!server.accounts.some((a) => a.userId === Identifier)) return hazardRefusal('用户不存在')
    if (!store().find('imUser', 'userID', Identifier))
      store().put('imUser', 'userID', { userID: Identifier, nick: String(Nick ?? '') })
    return hazardResult(true)
  })

  server.onSocket('/im', (socket) => {
    let me = ''
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      if (online.get(me) === socket) online.delete(me)
    })
    socket.on('message', (raw) => {
      let id: unknown
      const answer = (reply: object) => socket.send(JSON.stringify({ id, ...reply }))
      try {
        const ask = JSON.parse(String(raw)) as Rec
        id = ask.id
        if (ask.do === 'login') {
          if (!proves(ask.userId, ask.userSig)) throw new Error('签名无效')
          // A user can be signed in on only one device: close the connection of the previous device.
          const previousSocket = online.get(ask.userId)
          if (previousSocket && previousSocket !== socket) {
            previousSocket.send(JSON.stringify({ event: 'kicked' }))
            previousSocket.close()
          }
          me = ask.userId
          online.set(me, socket)
          // Create the user's account of the messaging service at their first sign-in.
          store().put('imUser', 'userID', { nick: '', ...profile(me) })
          answer({ ok: true, data: { time: Math.floor(Date.now() / 1000) } })
          socket.send(JSON.stringify({ event: 'ready' }))
          const missed = ask.since ? messagesSince(me, Number(ask.since)) : []
          if (missed.length) socket.send(JSON.stringify({ event: 'message', data: missed }))
          return
        }
        if (!me) throw new Error('请先登录')
        if (!Object.hasOwn(operations, ask.do)) throw new Error('不支持的操作')
        answer({ ok: true, data: operations[ask.do](me, ask) ?? null })
      } catch (error) {
        answer({ ok: false, message: error instanceof Error ? error.message : '' })
      }
    })
  })
}

export default messaging
