/* The network goes and comes while the app is open: one question each time, and work goes on where it stands. */
import { bus } from '@/platform/bus'
import { byNobody, http } from '@/platform/http'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import { systemConfig } from '@/static/config/systemConfig'
import { session } from './session'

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
  text: '恢复在线后，数据直接保存到服务器。已填写的内容会保留。',
  ok: '恢复在线',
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

/** The way back, asked for by the person. */
export async function goOnOnline(): Promise<boolean> {
  if (session.mode === 'online') return true
  if (!session.canGoOnline() || !(await serverAnswers())) return false
  await session.switchTo('online')
  return true
}

const isTyping = () => /^(INPUT|TEXTAREA)$/.test(document.activeElement?.tagName ?? '')

/** `offlineWork`: whether a page is of use without a network. */
export function watchNetwork(offlineWork: (route: string) => boolean): void {
  worksOffline = offlineWork
  bus.on('noAnswer', () => {
    if (session.mode === 'online' && isOfUseHere() && Date.now() > quietUntil) void goOnOffline()
  })

  /** The person wants to stay offline. Asked again only after the network has gone and come back once more. */
  let declined = false
  let looking = false
  async function look() {
    if (looking || document.hidden || session.mode !== 'offline' || !session.canGoOnline()) return
    looking = true
    try {
      if (!(await serverAnswers())) declined = false
      // A question would interrupt somebody who is typing.
      else if (!declined && !isTyping() && session.mode === 'offline') {
        const answer = await messages.dialog(BACK)
        if (answer === 'ok') await session.switchTo('online')
        declined = answer === 'cancel'
      }
    } finally {
      looking = false
    }
  }
  setInterval(look, LOOK_AGAIN)
  addEventListener('online', look)
  document.addEventListener('visibilitychange', look)
}
