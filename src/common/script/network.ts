/*
 * Asks the user whether to work offline when the network is lost, and whether to go online when it is back.
 *
 * Three functions ask whether to work offline, if the session is online and the server does not respond:
 * - `offerToWorkOffline` always asks.
 * - `offerToWorkOfflineIfUseful` asks only if the open page works offline.
 * - `offerToWorkOfflineUnlessPostponed` needs such a page, too, and does not ask until `postponedUntil`.
 *
 * Offline, `watchNetwork` asks whether to go online as soon as the server responds. These values prevent the question:
 *
 * | value                    | set by                               | until                                     |
 * | ------------------------ | ------------------------------------ | ----------------------------------------- |
 * | `userWantsOnline`        | `goOnline`                           | `goOnline` has ended                      |
 * | `hasAnsweredSinceLoss`   | "继续离线" or "去登录"               | the network may be lost, or `switchTo`    |
 * | `choseOfflineRecently()` | "继续离线", also on the sign-in page | `STAY_OFFLINE_MS` later, or `switchTo`    |
 */
import { bus } from '@/platform/bus'
import { isGatewayError, http } from '@/platform/http'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import type { PageActions, PageRef } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { isPublicRoute } from './publicRoutes'
import { session } from './session'
import { NETWORK_ERROR_MESSAGE } from './submit'

const SERVER_TIMEOUT_MS = 4000
/**
 * How long the app waits for the server when the user has asked to go online. This is long, because the user may know
 * that the network is very slow.
 */
const REQUESTED_TIMEOUT_MS = 15_000
/** How long `offerToWorkOfflineUnlessPostponed` does not ask again after the user has chosen "稍后再说". */
const ASK_LATER_MS = 30_000
/**
 * How long the app doesn't offer to go online again after the user has chosen "继续离线". In the mountains, the network is
 * lost and restored all day.
 */
const STAY_OFFLINE_MS = 15 * 60_000
const CHECK_INTERVAL_MS = 15_000

const NETWORK_GONE = {
  title: '网络已断开',
  text: '可以离线继续工作：已填写的内容会保留，数据先保存在手机上，有网络后再上传。',
  ok: '离线继续',
  cancel: '稍后再说',
}
/**
 * Added to the text of `NETWORK_GONE` if no service worker has stored the app on the phone. Browsers in messengers on an
 * iPhone, for example, have no service worker.
 */
const NOT_STORED = '\n注意：本应用关闭后，要有网络才能重新打开。'
const NETWORK_BACK = {
  title: '网络已恢复',
  text: '恢复在线后，新填写的内容直接保存到服务器。已填写的内容会保留。',
  ok: '恢复在线',
  cancel: '继续离线',
}
const SIGN_IN_FIRST = {
  title: '网络已恢复',
  text: '登录后才能恢复在线。\n已填写的内容会保留。',
  ok: '去登录',
  cancel: '继续离线',
}

/**
 * Whether the hazard side responds at the moment. A refusal counts as a response, but an error of the gateway does not.
 * Don't ask `navigator.onLine`: with some VPNs, browsers wrongly report that there is no network.
 */
export async function isServerResponding(timeout = SERVER_TIMEOUT_MS): Promise<boolean> {
  const url = `${systemConfig.baseUrl}api/UserApi/GetLoginUserInfo`
  const reply = await http.request({ url, method: 'GET', timeout, quiet: true })
  return !!reply && !isGatewayError(reply.statusCode)
}

let pendingOfflineQuestion: Promise<boolean> | undefined
let postponedUntil = 0

/** Resolves with whether the session is offline now. */
async function askToGoOffline(): Promise<boolean> {
  if (await isServerResponding()) return false
  const text = NETWORK_GONE.text + (navigator.serviceWorker?.controller ? '' : NOT_STORED)
  const wantsOffline = session.mode === 'online' && (await messages.dialog({ ...NETWORK_GONE, text })) === 'ok'
  if (wantsOffline) {
    await session.switchTo('offline')
    return true
  }
  postponedUntil = Date.now() + ASK_LATER_MS
  return session.mode === 'offline'
}

/**
 * Call this when a request got no response. If the server can't be reached, asks the user whether to continue offline.
 * Resolves with `true` if the session is offline now: the caller can then use the data on the phone. Simultaneous calls
 * share one question.
 */
export function offerToWorkOffline(): Promise<boolean> {
  if (session.mode !== 'online') return Promise.resolve(session.mode === 'offline')
  return (pendingOfflineQuestion ??= askToGoOffline().finally(() => (pendingOfflineQuestion = undefined)))
}

/** Information about the pages and the user that the caller of `watchNetwork` passes to this module. */
interface AppContext {
  /** Whether the page can be used offline. The app offers offline work only on such pages. */
  worksOffline(page: PageRef): boolean
  /** Whether the user has work that can be done offline. */
  hasOfflineWork(): boolean
  /** Number of pending uploads. They are sent only when the user starts the upload. */
  countPending(): Promise<number>
}
let app: AppContext = { worksOffline: () => false, hasOfflineWork: () => true, countPending: async () => 0 }

function openPageWorksOffline(): boolean {
  const page = pages.stack.at(-1)
  return !!page && app.worksOffline(page)
}
/** Call this after any request without a response, if the caller doesn't need the answer. */
export function offerToWorkOfflineUnlessPostponed(): void {
  if (session.mode === 'online' && openPageWorksOffline() && Date.now() > postponedUntil) void offerToWorkOffline()
}
/** Like `offerToWorkOffline`, for code that online-only pages use, too. */
export async function offerToWorkOfflineIfUseful(): Promise<boolean> {
  if (session.mode !== 'offline' && !openPageWorksOffline()) return false
  return offerToWorkOffline()
}

// ---- going back online
type PageMessages = Pick<PageActions, 'dialog' | 'loading' | 'push' | 'toast'>
const UPLOAD_PAGE = 'pages/user/offlineData/offlineData'

/** Storage key of the choice "继续离线". The choice is stored, so that it also applies after the app restarts. */
const STAY_OFFLINE_KEY = 'stays offline'
const rememberStayOffline = () => kept.set(STAY_OFFLINE_KEY, { who: session.userId(), at: Date.now() })
async function choseOfflineRecently(): Promise<boolean> {
  const answer = await kept.get<{ who: string; at: number }>(STAY_OFFLINE_KEY)
  return answer?.who === session.userId() && Math.abs(Date.now() - answer.at) < STAY_OFFLINE_MS
}

/**
 * Asks the user whether to go back online, or to sign in first if the session has expired. Without pending uploads and
 * offline work, goes online without asking. 'answered': the user stays offline or signs in first.
 */
async function askToGoOnline(page: PageMessages): Promise<'answered' | 'mayAskAgain'> {
  const pending = await app.countPending()
  const pendingText = pending ? `\n手机上还有 ${pending} 项数据等待上传。` : ''
  if (!session.canGoOnline()) {
    const answer = await page.dialog({ ...SIGN_IN_FIRST, text: SIGN_IN_FIRST.text + pendingText })
    // The sign-in page opens on top of the open pages, so that the user can go back to them.
    if (answer === 'ok') page.push('pages/login/login')
    if (answer === 'cancel') await rememberStayOffline()
    return answer === 'dismissed' ? 'mayAskAgain' : 'answered'
  }
  if (!pending && !app.hasOfflineWork()) {
    await session.switchTo('online')
    return 'mayAskAgain'
  }
  const toUpload = pending > 0 && pages.stack.at(-1)?.route !== UPLOAD_PAGE
  const buttonTexts = toUpload ? { ok: '去上传', other: NETWORK_BACK.ok } : {}
  const answer = await page.dialog({ ...NETWORK_BACK, text: NETWORK_BACK.text + pendingText, ...buttonTexts })
  if (answer === 'ok' || answer === 'other') await session.switchTo('online')
  if (answer === 'ok' && toUpload) page.push(UPLOAD_PAGE)
  if (answer !== 'cancel') return 'mayAskAgain'
  await rememberStayOffline()
  return 'answered'
}

/** 'seen': the user has seen a question or a message. */
type OnlineAttempt = 'seen' | 'silent'
/** The question or connection attempt in progress. There is only one at a time. */
let pendingOnlineAttempt: Promise<OnlineAttempt> | undefined
const startOnlineAttempt = (attempt: () => Promise<OnlineAttempt>) =>
  (pendingOnlineAttempt = attempt().finally(() => (pendingOnlineAttempt = undefined)))

/** Whether the app is going online because the user has asked for it. */
let userWantsOnline = false

/** Goes online if the server responds and the user is still signed in. Otherwise tells the user. */
async function connect(page: PageMessages): Promise<OnlineAttempt> {
  if (!(await isServerResponding(REQUESTED_TIMEOUT_MS))) page.toast(NETWORK_ERROR_MESSAGE)
  else if (!session.canGoOnline()) await askToGoOnline(page)
  else {
    await session.switchTo('online')
    // After an offline sign-in, the hazard side has not identified the user yet. Wait until it has.
    await session.waitForHazardUser(REQUESTED_TIMEOUT_MS)
  }
  return 'seen'
}
/**
 * Goes online because the user has asked for it, and shows a message if that fails. Resolves with whether the session
 * is online.
 */
export async function goOnline(page: PageMessages): Promise<boolean> {
  const isOnline = () => session.mode === 'online'
  if (isOnline()) return true
  const hideLoading = page.loading('正在连接服务器...')
  userWantsOnline = true
  try {
    if ((await pendingOnlineAttempt) !== 'seen') await startOnlineAttempt(() => connect(page))
  } finally {
    userWantsOnline = false
    hideLoading()
  }
  return isOnline()
}

const isSigningIn = () => isPublicRoute(pages.stack.at(-1)?.route)
const isTyping = () => /^(INPUT|TEXTAREA)$/.test(document.activeElement?.tagName ?? '')

export function watchNetwork(context: AppContext): void {
  app = context
  bus.on('noAnswer', offerToWorkOfflineUnlessPostponed)

  let hasAnsweredSinceLoss = false
  const resetAnswer = () => (hasAnsweredSinceLoss = false)
  bus.on('sessionMode', () => {
    hasAnsweredSinceLoss = false
    void kept.remove(STAY_OFFLINE_KEY)
  })
  // The sign-in page emits this event when the user chooses to stay offline.
  bus.on('staysOffline', () => void rememberStayOffline())
  async function askToGoOnlineIfPossible(): Promise<OnlineAttempt> {
    if (!(await isServerResponding())) {
      resetAnswer()
      return 'silent'
    }
    if (hasAnsweredSinceLoss || userWantsOnline || (await choseOfflineRecently())) return 'silent'
    // Don't interrupt a user who is typing.
    if (isTyping() || session.mode !== 'offline' || isSigningIn()) return 'silent'
    hasAnsweredSinceLoss = (await askToGoOnline({ ...messages, push: pages.push })) === 'answered'
    return 'seen'
  }
  function check() {
    // In the background, the app may miss that the network is lost again. Forget the answer, so that the app asks
    // again.
    if (document.hidden) resetAnswer()
    else if (!pendingOnlineAttempt && session.mode === 'offline' && !isSigningIn())
      void startOnlineAttempt(askToGoOnlineIfPossible)
  }
  setInterval(check, CHECK_INTERVAL_MS)
  addEventListener('online', check)
  addEventListener('offline', resetAnswer)
  document.addEventListener('visibilitychange', check)
}
