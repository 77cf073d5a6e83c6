/* The network goes and comes while the app is open: one question each time, and work goes on where it stands. */
import { bus } from '@/platform/bus'
import { byNobody, http } from '@/platform/http'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import type { PageActs, PageRef } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { isOutside } from './outside'
import { session } from './session'
import { NO_ANSWER } from './submit'

const PATIENCE = 4000
/** Somebody has tapped and waits: a very slow network is one all the same. */
const WANTED = 15_000
/** After "稍后再说" the question does not come back for so long, whatever fails meanwhile. */
const QUIET = 30_000
/** The same after "继续离线", since the signal comes and goes all day on a hill. */
const STAYS = 15 * 60_000
const LOOK_AGAIN = 15_000

const NETWORK_GONE = {
  title: '网络已断开',
  text: '可以离线继续工作：已填写的内容会保留，数据先保存在手机上，有网络后再上传。',
  ok: '离线继续',
  cancel: '稍后再说',
}
const BACK = {
  title: '网络已恢复',
  text: '恢复在线后，新填写的内容直接保存到服务器。已填写的内容会保留。',
  ok: '恢复在线',
  cancel: '继续离线',
}
const SIGN_IN = {
  title: '网络已恢复',
  text: '登录后才能恢复在线。\n已填写的内容会保留。',
  ok: '去登录',
  cancel: '继续离线',
}

/** Whether the hazard side answers, asked now. It need not know who asks. */
async function serverAnswers(timeout = PATIENCE): Promise<boolean> {
  if (!navigator.onLine) return false
  const url = `${systemConfig.baseUrl}api/UserApi/GetLoginUserInfo`
  const reply = await http.request({ url, method: 'GET', timeout, quiet: true })
  return !!reply && !byNobody(reply.statusCode)
}

let asked: Promise<boolean> | undefined
let quietUntil = 0

async function askToGoOffline(): Promise<boolean> {
  if (await serverAnswers()) return false
  if (session.mode !== 'online' || (await messages.dialog(NETWORK_GONE)) !== 'ok') {
    quietUntil = Date.now() + QUIET
    return session.mode === 'offline'
  }
  await session.switchTo('offline')
  return true
}

/**
 * For a step that got no answer: when the network is gone the person is asked whether to go on without it.
 * True: the session is offline now, and the step can be done on the phone. Everybody who asks meanwhile shares the question.
 */
export function goOnOffline(): Promise<boolean> {
  if (session.mode !== 'online') return Promise.resolve(session.mode === 'offline')
  return (asked ??= askToGoOffline().finally(() => (asked = undefined)))
}

/** What the app tells about its pages and its person. */
interface Surroundings {
  /** Pages that are of use without a network; on any other the question would promise too much. */
  worksOffline(page: PageRef): boolean
  /** Whether he has work that can be done without a network. */
  hasHub(): boolean
  /** What was done without a network goes up only when somebody sends it. */
  countWaiting(): Promise<number>
}
let app: Surroundings = { worksOffline: () => false, hasHub: () => true, countWaiting: async () => 0 }

function isOfUseHere(): boolean {
  const page = pages.stack.at(-1)
  return !!page && app.worksOffline(page)
}
/** For a look that nobody asked for: it keeps quiet for a while after "稍后再说". */
export function offerOffline(): void {
  if (session.mode === 'online' && isOfUseHere() && Date.now() > quietUntil) void goOnOffline()
}
/** `goOnOffline` for a call that any page may have made. */
export const goOnOfflineHere = async () => (session.mode === 'offline' || isOfUseHere()) && (await goOnOffline())

// ---- the way back
type Asking = Pick<PageActs, 'dialog' | 'loading' | 'push' | 'toast'>
const WAITING = 'pages/user/offlineData/offlineData'

/** "继续离线" outlives the app, which the camera may close. */
const STAYING = 'stays offline'
const staysOffline = () => kept.set(STAYING, { who: session.userId(), at: Date.now() })
async function isStaying(): Promise<boolean> {
  const answer = await kept.get<{ who: string; at: number }>(STAYING)
  return answer?.who === session.userId() && Math.abs(Date.now() - answer.at) < STAYS
}

/** false: not to be asked again while this network lasts. */
async function offerReturn(by: Asking): Promise<boolean> {
  const waiting = await app.countWaiting()
  const told = waiting ? `\n手机上还有 ${waiting} 项数据等待上传。` : ''
  if (!session.canGoOnline()) {
    const answer = await by.dialog({ ...SIGN_IN, text: SIGN_IN.text + told })
    // On top of the open pages: until he has signed in, the way back to them stays.
    if (answer === 'ok') by.push('pages/login/login')
    if (answer === 'cancel') await staysOffline()
    return answer === 'dismissed'
  }
  if (!waiting && !app.hasHub()) {
    await session.switchTo('online')
    return true
  }
  const toUpload = waiting > 0 && pages.stack.at(-1)?.route !== WAITING
  const answers = toUpload ? { ok: '去上传', other: BACK.ok } : {}
  const answer = await by.dialog({ ...BACK, text: BACK.text + told, ...answers })
  if (answer === 'ok' || answer === 'other') await session.switchTo('online')
  if (answer === 'ok' && toUpload) by.push(WAITING)
  if (answer === 'cancel') await staysOffline()
  return answer !== 'cancel'
}

/** One question at a time. Resolves with whether the person was told something. */
let returning: Promise<boolean> | undefined
const inTurn = (way: () => Promise<boolean>) => (returning = way().finally(() => (returning = undefined)))

/** Somebody has tapped to go online: he need not be asked whether he wants to. */
let wanted = false

/** Asked for by the person, who is told what is missing. */
export async function goOnOnline(by: Asking): Promise<boolean> {
  const way = async () => {
    if (!(await serverAnswers(WANTED))) by.toast(NO_ANSWER)
    else if (session.canGoOnline()) {
      await session.switchTo('online')
      // Whoever has signed in without a network is not known there yet.
      await session.hazardKnown(WANTED)
    } else await offerReturn(by)
    return true
  }
  const isOnline = () => session.mode === 'online'
  if (isOnline()) return true
  const done = by.loading('正在连接服务器...')
  wanted = true
  try {
    if (!(await returning)) await inTurn(way)
  } finally {
    wanted = false
    done()
  }
  return isOnline()
}

const isSigningIn = () => isOutside(pages.stack.at(-1)?.route)
const isTyping = () => /^(INPUT|TEXTAREA)$/.test(document.activeElement?.tagName ?? '')

export function watchNetwork(surroundings: Surroundings): void {
  app = surroundings
  bus.on('noAnswer', offerOffline)

  /** The person has answered, and the network has not been seen gone since. */
  let answered = false
  const mayBeGone = () => (answered = false)
  bus.on('sessionMode', () => {
    answered = false
    void kept.remove(STAYING)
  })
  // Said on the sign-in page, where the question has led him.
  bus.on('staysOffline', () => void staysOffline())
  async function ask(): Promise<boolean> {
    if (!(await serverAnswers())) mayBeGone()
    else if (!answered && !wanted && !(await isStaying())) {
      // A question would interrupt somebody who is typing.
      if (isTyping() || session.mode !== 'offline' || isSigningIn()) return false
      answered = !(await offerReturn({ ...messages, push: pages.push }))
      return true
    }
    return false
  }
  function look() {
    // In a pocket nobody would see it go.
    if (document.hidden) mayBeGone()
    else if (!returning && session.mode === 'offline' && !isSigningIn()) void inTurn(ask)
  }
  setInterval(look, LOOK_AGAIN)
  addEventListener('online', look)
  addEventListener('offline', mayBeGone)
  document.addEventListener('visibilitychange', look)
}
