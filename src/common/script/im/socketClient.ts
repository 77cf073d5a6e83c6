/* Implements `ImClient` over one WebSocket. A call and its response have the same id. Events have no id. */
import { files } from '@/platform/files'
import type { Credentials } from '@/common/types'
import { responseBody200, endpoint, headersFor, parseRecord } from '../request'
import { util } from '../util'
import { readMessages } from './message'
import type { ImResult, ImClient, ImMember, ImMessage, MessagesReceived, Signature } from './types'

export interface SocketClientOptions {
  messagingUrl: string
  signatureUrl: string
  /** Address to which pictures are uploaded. The response contains the picture's path in the object store. */
  uploadUrl: string
  /** `credentials`: for the signature service. `uploadCredentials`: for uploading pictures. */
  credentials: () => Credentials
  uploadCredentials: () => Credentials
}
type Answer = { id: number; ok: true; data: unknown } | { id: number; ok: false; message: string }
type Refusal = Extract<ImResult, { ok: false }>
type Event = { event: 'message'; data: unknown } | { event: 'kicked' | 'ready' }

const NO_RESPONSE: Refusal = { ok: false, message: '网络异常，请稍后重试', noResponse: true }
const TOO_LARGE: Refusal = { ok: false, message: '图片超过服务器允许的大小' }
const RESPONSE_TIMEOUT_MS = 15_000
/**
 * How often the app checks the connection. When a phone changes to another network, the connection can break without an
 * event.
 */
const CHECK_INTERVAL_MS = 25_000
const PING_TIMEOUT_MS = 8000
/**
 * Messages that arrive within this time are passed to the pages together, because many can arrive after a reconnection.
 */
const BATCH_MS = 50
const RETRY_SECONDS = [1, 2, 5, 10, 30]

export function createSocketClient({
  messagingUrl,
  signatureUrl,
  uploadUrl,
  credentials,
  uploadCredentials,
}: SocketClientOptions): ImClient {
  const siblingUrl = (name: string) => new URL(name, signatureUrl).href
  const sign = endpoint<[userId: string], { Success?: boolean; Result?: Signature } | undefined>({
    method: 'GET',
    path: () => signatureUrl,
    data: (userId) => ({ userId }),
    credentials,
    reply: responseBody200,
  })
  const importOne = endpoint<
    [person: { Identifier: string; Nick: string; FaceUrl: string }],
    { Success?: boolean; Message?: string } | undefined
  >({
    method: 'POST',
    path: () => siblingUrl('account'),
    data: (person) => person,
    credentials,
    reply: responseBody200,
  })

  // ---- the session: it lasts from `login` to `logout`, over several connections
  let identity: { userId: string; userSig: string } | undefined
  let ended = false
  const isSignedIn = () => !ended && !!identity
  /**
   * Time of the latest message. After a lost connection, the service sends all messages since this time. `knownIds`
   * filters out those that the client already has.
   */
  let since = 0
  const knownIds = new Set<string>()
  const messageListeners: ((m: MessagesReceived) => void)[] = []
  const kickedListeners: (() => void)[] = []
  const connectionListeners: ((isConnected: boolean) => void)[] = []

  // ---- received messages
  let batch: ImMessage[] = []
  let batchTimer: ReturnType<typeof setTimeout> | undefined
  function deliver() {
    clearTimeout(batchTimer)
    batchTimer = undefined
    const data = batch
    batch = []
    if (data.length) messageListeners.forEach((f) => f({ name: 'onMessageReceived', data }))
  }

  function receive(text: string) {
    const received = parseRecord<Answer | Event>(text)
    if (typeof received !== 'object') return
    if ('id' in received) {
      // Deliver pending messages first, because they arrived before this response.
      deliver()
      const { id, ...answer } = received
      pendingCalls.get(id)?.(answer as ImResult<never>)
    } else if (received.event === 'message') {
      for (const message of readMessages(received.data)) {
        if (knownIds.has(message.ID)) continue
        knownIds.add(message.ID)
        since = Math.max(since, message.time)
        batch.push(message)
      }
      batchTimer ??= setTimeout(deliver, BATCH_MS)
    } else if (received.event === 'kicked') endSession()
  }
  /** Ends the session because the service has ended it. */
  function endSession() {
    logout()
    kickedListeners.forEach((f) => f())
  }

  // ---- the connection
  let socket: WebSocket | undefined
  const isConnected = () => socket?.readyState === WebSocket.OPEN
  let callCount = 0
  const pendingCalls = new Map<number, (answer: ImResult<never>) => void>()
  /** Number of connections that were lost since the last sign-in. */
  let failures = 0
  let retryTimer: ReturnType<typeof setTimeout> | undefined

  /**
   * Closes a connection. Calls that still wait for a response end with `NO_RESPONSE`. Unless the session has ended, a
   * new connection opens later.
   */
  function closeConnection(closing: WebSocket | undefined) {
    if (!closing || socket !== closing) return
    socket = undefined
    closing.close()
    for (const answer of [...pendingCalls.values()]) answer(NO_RESPONSE)
    if (!isSignedIn()) return
    connectionListeners.forEach((f) => f(false))
    const pause = RETRY_SECONDS[Math.min(failures, RETRY_SECONDS.length - 1)]!
    failures++
    retryTimer = setTimeout(() => void signIn(), pause * 1000)
  }

  function connect(): Promise<boolean> {
    clearTimeout(retryTimer)
    return new Promise((done) => {
      const opening = new WebSocket(messagingUrl.replace(/^http/, 'ws'))
      socket = opening
      const limit = setTimeout(() => opening.close(), RESPONSE_TIMEOUT_MS)
      opening.onopen = () => {
        clearTimeout(limit)
        done(true)
      }
      opening.onmessage = (e) => receive(String(e.data))
      opening.onclose = () => {
        clearTimeout(limit)
        done(false)
        closeConnection(opening)
      }
    })
  }

  function ask<T>(name: string, args: object = {}, timeout = RESPONSE_TIMEOUT_MS): Promise<ImResult<T>> {
    return new Promise((done) => {
      const current = socket
      if (current?.readyState !== WebSocket.OPEN) return done(NO_RESPONSE)
      const id = ++callCount
      const finish = (answer: ImResult<never>) => {
        clearTimeout(limit)
        pendingCalls.delete(id)
        done(answer)
      }
      const limit = setTimeout(() => closeConnection(current), timeout)
      pendingCalls.set(id, finish)
      current.send(JSON.stringify({ id, do: name, ...args }))
    })
  }

  let signingIn: Promise<ImResult> | undefined
  /** Connects if necessary, and signs in. Simultaneous calls share one sign-in. */
  const signIn = (): Promise<ImResult> => (signingIn ??= connectAndSignIn().finally(() => (signingIn = undefined)))
  async function connectAndSignIn(): Promise<ImResult> {
    // The user may have signed out while the signature was requested.
    if (ended) return NO_RESPONSE
    if (!isConnected() && !(await connect())) return NO_RESPONSE
    const answer = await ask<{ time?: number } | null>('login', { ...identity, since: since || undefined })
    if (answer.ok) {
      failures = 0
      // For the first value of `since`, use the service's clock: the phone's clock may be wrong by minutes.
      since ||= answer.data?.time ?? Math.floor(Date.now() / 1000)
      connectionListeners.forEach((f) => f(true))
      return answer
    }
    // If the service refuses a signature that it has accepted before, the signature has expired. The next session
    // requests a new one.
    const hasExpired = since > 0 && !answer.noResponse
    if (hasExpired) endSession()
    return answer
  }

  /** Sends an operation to the service. If the connection is lost, this connects and signs in again first. */
  async function call<T>(name: string, args: object): Promise<ImResult<T>> {
    if (!isSignedIn()) return { ok: false, message: '会商服务未登录' }
    if (!isConnected() || signingIn) {
      const signedIn = await signIn()
      if (!signedIn.ok) return signedIn
    }
    return ask<T>(name, args)
  }

  /**
   * Checks whether the connection still works, unless the app is in the background. If the connection is lost,
   * reconnects immediately.
   */
  function checkConnection() {
    if (!isSignedIn() || signingIn || document.hidden) return
    if (isConnected()) void ask('ping', {}, PING_TIMEOUT_MS)
    else void signIn()
  }
  const onOffline = () => closeConnection(socket)
  const checkTimer = setInterval(checkConnection, CHECK_INTERVAL_MS)
  addEventListener('online', checkConnection)
  addEventListener('offline', onOffline)
  document.addEventListener('visibilitychange', checkConnection)

  function logout() {
    ended = true
    clearTimeout(retryTimer)
    clearInterval(checkTimer)
    clearTimeout(batchTimer)
    removeEventListener('online', checkConnection)
    removeEventListener('offline', onOffline)
    document.removeEventListener('visibilitychange', checkConnection)
    socket?.close()
    messageListeners.length = 0
  }

  async function send(
    to: string,
    key: string | undefined,
    payload: ImMessage['payload'],
  ): Promise<ImResult<ImMessage>> {
    const sent = await call<unknown>('send', { to, key, payload })
    if (!sent.ok) return sent
    const [data] = readMessages([sent.data])
    return data ? { ok: true, data } : NO_RESPONSE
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
    setProfile: (profile) => call('profile', profile),
    async importAccount({ userID, nick }) {
      const reply = await importOne({ Identifier: userID, Nick: nick, FaceUrl: '' })
      if (!reply) return NO_RESPONSE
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
      return { ok: true, data: { list: readMessages(messages), next, complete } }
    },
    sendText: (to, text, key) => send(to, key, { text }),
    async sendPicture(to, picture, key) {
      const reply = await files.upload(uploadUrl, picture, {}, headersFor.POST(uploadCredentials()))
      const path: unknown = reply?.data?.data?.link
      if (reply?.statusCode === 413) return TOO_LARGE
      if (reply?.statusCode !== 200 || !path) return NO_RESPONSE
      return send(to, key, { imageInfoArray: [{ url: util.GetminiOUrl(String(path)) }] })
    },
    onMessage: (f) => void messageListeners.push(f),
    onConnection: (f) => void connectionListeners.push(f),
    onKickedOut: (f) => void kickedListeners.push(f),
  }
}
