/* ImClient over one WebSocket: calls with a number, answers with the same number, events without. */
import { files } from '@/platform/files'
import type { Credentials } from '@/common/types'
import { body200, endpoint, headersFor, parseResult } from '../request'
import { util } from '../util'
import { messagesOf } from './message'
import type { Done, ImClient, ImMember, ImMessage, MessagesReceived, Signature } from './types'

export interface Addresses {
  messagingUrl: string
  signatureUrl: string
  /** Where pictures are stored; answers with the path below the object store. */
  uploadUrl: string
  /** Whose session it is, read at each call: for the signatures, and for the uploads. */
  as: () => Credentials
  uploadAs: () => Credentials
}
type Answer = { id: number; ok: true; data: unknown } | { id: number; ok: false; message: string }
type Refusal = Extract<Done, { ok: false }>
type Event = { event: 'message'; data: unknown } | { event: 'kicked' | 'ready' }

const NO_ANSWER: Refusal = { ok: false, message: '网络异常，请稍后重试', lost: true }
const TOO_LARGE: Refusal = { ok: false, message: '图片超过服务器允许的大小' }
const ANSWER_WITHIN = 15_000
/** A phone that changes its network is not told that the connection is dead. */
const LOOK_EVERY = 25_000
const ALIVE_WITHIN = 8000
/** What comes within this time is told in one go. */
const GATHER = 50
const RETRY_AFTER = [1, 2, 5, 10, 30]

export function socketClient({ messagingUrl, signatureUrl, uploadUrl, as, uploadAs }: Addresses): ImClient {
  const beside = (name: string) => new URL(name, signatureUrl).href
  const sign = endpoint<[userId: string], { Success?: boolean; Result?: Signature } | undefined>({
    method: 'GET',
    path: () => signatureUrl,
    data: (userId) => ({ userId }),
    as,
    reply: body200,
  })
  const importOne = endpoint<
    [person: { Identifier: string; Nick: string; FaceUrl: string }],
    { Success?: boolean; Message?: string } | undefined
  >({ method: 'POST', path: () => beside('account'), data: (person) => person, as, reply: body200 })

  let socket: WebSocket | undefined
  let identity: { userId: string; userSig: string } | undefined
  let over = false
  /** After a lost connection the service sends again what came since; what is known already is left out. */
  let since = 0
  const known = new Set<string>()
  let failures = 0
  let retry: ReturnType<typeof setTimeout> | undefined
  let calls = 0
  const waiting = new Map<number, (answer: Done<never>) => void>()
  const heard: ((m: MessagesReceived) => void)[] = []
  const kicked: (() => void)[] = []
  const connected: ((there: boolean) => void)[] = []

  let gathered: ImMessage[] = []
  let telling: ReturnType<typeof setTimeout> | undefined
  function tell() {
    clearTimeout(telling)
    telling = undefined
    const data = gathered
    gathered = []
    if (data.length) heard.forEach((f) => f({ name: 'onMessageReceived', data }))
  }

  function receive(text: string) {
    const given = parseResult<Answer | Event>(text)
    if (typeof given !== 'object') return
    if ('id' in given) {
      // What was said before it comes before it.
      tell()
      const { id, ...answer } = given
      waiting.get(id)?.(answer as Done<never>)
    } else if (given.event === 'message') {
      for (const message of messagesOf(given.data)) {
        if (known.has(message.ID)) continue
        known.add(message.ID)
        since = Math.max(since, message.time)
        gathered.push(message)
      }
      telling ??= setTimeout(tell, GATHER)
    } else if (given.event === 'kicked') {
      logout()
      kicked.forEach((f) => f())
    }
  }

  /** What was asked on it will not be answered any more. */
  function drop(mine: WebSocket | undefined) {
    if (!mine || socket !== mine) return
    socket = undefined
    mine.close()
    for (const answer of [...waiting.values()]) answer(NO_ANSWER)
    if (over || !identity) return
    connected.forEach((f) => f(false))
    retry = setTimeout(() => void signIn(), RETRY_AFTER[Math.min(failures++, RETRY_AFTER.length - 1)]! * 1000)
  }

  function connect(): Promise<boolean> {
    clearTimeout(retry)
    return new Promise((done) => {
      const mine = new WebSocket(messagingUrl.replace(/^http/, 'ws'))
      socket = mine
      const limit = setTimeout(() => mine.close(), ANSWER_WITHIN)
      mine.onopen = () => {
        clearTimeout(limit)
        done(true)
      }
      mine.onmessage = (e) => receive(String(e.data))
      mine.onclose = () => {
        clearTimeout(limit)
        done(false)
        drop(mine)
      }
    })
  }

  function ask<T>(name: string, args: object = {}, within = ANSWER_WITHIN): Promise<Done<T>> {
    return new Promise((done) => {
      const mine = socket
      if (mine?.readyState !== WebSocket.OPEN) return done(NO_ANSWER)
      const id = ++calls
      const finish = (answer: Done<never>) => {
        clearTimeout(limit)
        waiting.delete(id)
        done(answer)
      }
      const limit = setTimeout(() => drop(mine), within)
      waiting.set(id, finish)
      mine.send(JSON.stringify({ id, do: name, ...args }))
    })
  }

  let signingIn: Promise<Done> | undefined
  function signIn(): Promise<Done> {
    return (signingIn ??= (async () => {
      // Signed out while the signature was on its way.
      if (over || (socket?.readyState !== WebSocket.OPEN && !(await connect()))) return NO_ANSWER
      const answer = await ask<{ time?: number } | null>('login', { ...identity, since: since || undefined })
      if (answer.ok) {
        failures = 0
        // The service's own clock: the phone's may be wrong by minutes.
        since ||= answer.data?.time ?? Math.floor(Date.now() / 1000)
        connected.forEach((f) => f(true))
      } else if (since && !answer.lost) {
        // The signature has run out while the app was open: the next session begins with another.
        logout()
        kicked.forEach((f) => f())
      }
      return answer
    })().finally(() => (signingIn = undefined)))
  }

  /** Every operation first sees to it that the user is signed in again after a lost connection. */
  async function call<T>(name: string, args: object): Promise<Done<T>> {
    if (over || !identity) return { ok: false, message: '会商服务未登录' }
    if (socket?.readyState !== WebSocket.OPEN || signingIn) {
      const back = await signIn()
      if (!back.ok) return back
    }
    return ask<T>(name, args)
  }

  /** Whether the connection still lives; a lost one is made anew at once. */
  function look() {
    if (over || !identity || signingIn || document.hidden) return
    if (socket?.readyState === WebSocket.OPEN) void ask('ping', {}, ALIVE_WITHIN)
    else void signIn()
  }
  const gone = () => drop(socket)
  const looking = setInterval(look, LOOK_EVERY)
  addEventListener('online', look)
  addEventListener('offline', gone)
  document.addEventListener('visibilitychange', look)

  function logout() {
    over = true
    clearTimeout(retry)
    clearInterval(looking)
    clearTimeout(telling)
    removeEventListener('online', look)
    removeEventListener('offline', gone)
    document.removeEventListener('visibilitychange', look)
    socket?.close()
    heard.length = 0
  }

  async function send(to: string, key: string | undefined, payload: ImMessage['payload']): Promise<Done<ImMessage>> {
    const sent = await call<unknown>('send', { to, key, payload })
    if (!sent.ok) return sent
    const [data] = messagesOf([sent.data])
    return data ? { ok: true, data } : NO_ANSWER
  }

  return {
    async genTestUserSig(userID) {
      const reply = await sign(userID)
      return reply?.Success ? reply.Result : undefined
    },
    login(userID, userSig) {
      identity = { userId: userID, userSig }
      return signIn()
    },
    logout,
    introduce: (profile) => call('profile', profile),
    async importAccount({ userID, nick }) {
      const reply = await importOne({ Identifier: userID, Nick: nick, FaceUrl: '' })
      if (!reply) return NO_ANSWER
      return reply.Success ? { ok: true, data: undefined } : { ok: false, message: reply.Message ?? '' }
    },
    async createGroup(group) {
      const made = await call<{ groupID: string }>('createGroup', group)
      return made.ok ? { ok: true, data: made.data.groupID } : made
    },
    groupProfile: (groupId) => call('group', { groupId }),
    async members(groupId, count = 100, offset = 0) {
      const all = await call<ImMember[]>('members', { groupId, count, offset })
      return all.ok ? { ok: true, data: all.data.slice(offset, offset + count) } : all
    },
    addMembers: (groupId, members) => call('addMembers', { groupId, members }),
    removeMembers: (groupId, members, reason) => call('removeMembers', { groupId, members, reason }),
    async messages(groupId, mark = '', count = 15) {
      const page = await call<{ messages: unknown; mark: string; complete: boolean }>('history', {
        groupId,
        mark,
        count,
      })
      if (!page.ok) return page
      const { messages, mark: next, complete } = page.data
      return { ok: true, data: { list: messagesOf(messages), next, complete } }
    },
    sendText: (to, text, key) => send(to, key, { text }),
    async sendPicture(to, picture, key) {
      const reply = await files.upload(uploadUrl, picture, {}, headersFor.POST(uploadAs()))
      const path: unknown = reply?.data?.data?.link
      if (reply?.statusCode === 413) return TOO_LARGE
      if (reply?.statusCode !== 200 || !path) return NO_ANSWER
      return send(to, key, { imageInfoArray: [{ url: util.GetminiOUrl(String(path)) }] })
    },
    onMessage: (f) => void heard.push(f),
    onConnection: (f) => void connected.push(f),
    onKickedOut: (f) => void kicked.push(f),
  }
}
