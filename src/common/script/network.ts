/* The network goes and comes while the app is open: one question each time, and work goes on where it stands. */
import { bus } from '@/platform/bus'
import { byNobody, http } from '@/platform/http'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import type { PageActs } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { isOutside } from './outside'
import { session } from './session'
import { NO_ANSWER } from './submit'

const PATIENCE = 4000
/** After "稍后再说" the question does not come back for so long, whatever fails meanwhile. */
const QUIET = 30_000
const LOOK_AGAIN = 15_000

const GONE = {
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
export async function serverAnswers(): Promise<boolean> {
  if (!navigator.onLine) return false
  const url = `${systemConfig.baseUrl}api/UserApi/GetLoginUserInfo`
  const reply = await http.request({ url, method: 'GET', timeout: PATIENCE, quiet: true })
  return !!reply && !byNobody(reply.statusCode)
}

let asked: Promise<boolean> | undefined
let quietUntil = 0

async function askToGoOffline(): Promise<boolean> {
  if (await serverAnswers()) return false
  if (session.mode !== 'online' || (await messages.dialog(GONE)) !== 'ok') {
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

/** Pages that are of use without a network; on any other the question would promise too much. */
let worksOffline: (route: string) => boolean = () => false
const isOfUseHere = () => worksOffline(pages.stack.at(-1)?.route ?? '')
/** The same, for a call that any page may have made. */
export const goOnOfflineHere = async () => (session.mode === 'offline' || isOfUseHere()) && (await goOnOffline())

// ---- the way back
type Asking = Pick<PageActs, 'dialog' | 'push' | 'toast'>
const WAITING = 'pages/user/offlineData/offlineData'

/** What was done without a network goes up only when somebody sends it. */
let countWaiting: () => Promise<number> = async () => 0

/** false: not to be asked again while this network lasts. */
async function offerReturn(by: Asking): Promise<boolean> {
  const waiting = await countWaiting().catch(() => 0)
  const told = waiting ? `\n手机上还有 ${waiting} 项数据等待上传。` : ''
  if (!session.canGoOnline()) {
    const answer = await by.dialog({ ...SIGN_IN, text: SIGN_IN.text + told })
    // On top of the open pages: until he has signed in, the way back to them stays.
    if (answer === 'ok') by.push('pages/login/login')
    return answer === 'dismissed'
  }
  const other = waiting && pages.stack.at(-1)?.route !== WAITING ? '去上传' : undefined
  const answer = await by.dialog({ ...BACK, text: BACK.text + told, other })
  if (answer === 'ok' || answer === 'other') await session.switchTo('online')
  if (answer === 'other') by.push(WAITING)
  return answer !== 'cancel'
}

/** One question at a time. Resolves with whether the person was told something. */
let returning: Promise<boolean> | undefined
const inTurn = (way: () => Promise<boolean>) => (returning = way().finally(() => (returning = undefined)))

/** Asked for by the person, who is told what is missing. */
export async function goOnOnline(by: Asking): Promise<boolean> {
  const way = async () => {
    if (!(await serverAnswers())) by.toast(NO_ANSWER)
    else if (session.canGoOnline()) await session.switchTo('online')
    else await offerReturn(by)
    return true
  }
  if (session.mode !== 'online' && !(await returning)) await inTurn(way)
  return session.mode === 'online'
}

const isSigningIn = () => isOutside(pages.stack.at(-1)?.route)
const isTyping = () => /^(INPUT|TEXTAREA)$/.test(document.activeElement?.tagName ?? '')

/** `offlineWork`: whether a page is of use without a network; `waiting`: how much on the phone is to go to the server. */
export function watchNetwork(offlineWork: (route: string) => boolean, waiting: () => Promise<number>): void {
  worksOffline = offlineWork
  countWaiting = waiting
  bus.on('noAnswer', () => {
    if (session.mode === 'online' && isOfUseHere() && Date.now() > quietUntil) void goOnOffline()
  })

  /** The person has answered, and is asked again only after the network has gone and come back once more. */
  let answered = false
  bus.on('sessionMode', () => (answered = false))
  async function ask(): Promise<boolean> {
    if (!(await serverAnswers())) answered = false
    // A question would interrupt somebody who is typing.
    else if (!answered && !isTyping() && session.mode === 'offline' && !isSigningIn()) {
      answered = !(await offerReturn({ ...messages, push: pages.push }))
      return true
    }
    return false
  }
  function look() {
    if (!returning && !document.hidden && session.mode === 'offline' && !isSigningIn()) void inTurn(ask)
  }
  setInterval(look, LOOK_AGAIN)
  addEventListener('online', look)
  // Between two looks, or in a pocket, nobody would see that it was gone.
  addEventListener('offline', () => (answered = false))
  document.addEventListener('visibilitychange', look)
}
