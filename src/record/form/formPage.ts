import { isCutOff, PERHAPS_SAVED, tellsAnywhere } from '@/common/script/cutOff'
import { askBeforeLeaving } from '@/common/script/leaving'
import { goOnOffline } from '@/common/script/network'
import { NO_ANSWER } from '@/common/script/submit'
import { NOBODY_KNOWS } from '@/core/unheard'
import { routeOf, usePage } from '@/platform/pages'
import type { Page, Query } from '@/platform/types'
import type { Outcome } from './store'
import type { SaveWords } from './table'
import type { RecordForm } from './useForm'

const SAVED = '保存成功！'
/** At the bottom it covers the next step. */
export const BRIEF = { ms: 1000 } as const

export type Saved = Extract<Outcome, { ok: true }>
export interface FormPageSettings {
  /** Asked once the form is complete, before anything is sent; false: nothing is. */
  before?: () => Promise<boolean>
  /** So many pages back after a save. */
  back?: (saved: Saved) => number
  /** In place of leaving the page. */
  then?: (saved: Saved) => unknown
  /** Somebody else was there first, and his record has another address: what was typed goes there. */
  elsewhere?: () => Promise<Query>
}

/** What is said of a save that did not succeed. Without an answer nobody has refused it. */
export function failureText({ message, silence }: Extract<Outcome, { ok: false }>, words: SaveWords = {}): string {
  const failed = words.failed ?? '保存失败！'
  if (silence === 'sent') return (words.failedAlways ? failed : '') + NOBODY_KNOWS
  return `${failed}${message || (silence ? NO_ANSWER : '')}` || '保存失败！'
}

/** The same, said of a record whose page was left meanwhile. */
export function leftText(name: string, outcome: Extract<Outcome, { ok: false }>, words?: SaveWords): string {
  // Nobody sees any more that the form is still there: this says it, whatever the reason.
  const why = failureText(outcome, words)
  const end = /[。！!？]$/.test(why) ? '' : '。'
  return `“${name}”${why}${end}${why.includes('会保留') ? '' : '已填写的内容会保留。'}`
}

/** Says it to whoever does not see the form any more: he has left, or has to sign in, which closes it. false: he does. */
export function toldElsewhere(
  page: Page,
  tell: ReturnType<typeof tellsAnywhere>,
  ...[name, outcome, words]: Parameters<typeof leftText>
): boolean {
  const cutOff = isCutOff()
  if (page.ref.alive && !cutOff) return false
  const state = outcome.silence === 'sent' ? '可能已经提交，没有得到确认' : '没有提交'
  const unsent = `“${name}”${state}：登录已失效。已填写的内容会保留，请重新打开后提交。`
  tell(cutOff && outcome.silence ? unsent : leftText(name, outcome, words), cutOff)
  return true
}

/** Somebody else was there first: the page can go on with what stands there now. */
export async function openAnew(page: Page, text: string, elsewhere?: Query): Promise<void> {
  const question = `${text}您填写的内容会保留${elsewhere ? '，打开后可以恢复。' : '。是否打开现在的记录？'}`
  const answer = await page.dialog({ title: '提示', text: question, ok: '打开', cancel: !elsewhere && '取消' })
  if (answer === 'ok' || elsewhere) page.replace(routeOf(page.ref.route), elsewhere ?? page.query)
}

/** A form that has a page for itself: saved once, left by itself, and not by mistake. */
export function useFormPage(
  form: RecordForm,
  complete: () => boolean,
  { before, back = () => 1, then, elsewhere }: FormPageSettings = {},
) {
  const page = usePage()
  const { words } = form
  let saved = false
  /** It is over; a second tap saves nothing. */
  let done = false
  // A list of the server that opened it follows what was saved there.
  page.expose({ isSaved: () => saved && !form.onPhone() })
  page.bus.on('sessionMode', (mode) => void form.follow(mode === 'online'))

  /** `asked`: it is the same save, which goes on without a network. */
  async function send(asked = false): Promise<void> {
    if (done) return page.toast(words.done || '保存成功！')
    if (form.state.value !== 'ready') return
    const { held } = form.opened.value
    if (held) return page.toast(held)
    const again = form.saving()
    if (!again && !complete()) return
    if (!again && !asked && before && !(await before())) return
    const tell = tellsAnywhere()
    const doubted = perhapsSaved()
    const outcome = await form.Savedata()
    if (again) return
    if (!outcome.ok) {
      if (outcome.stands) return leaveTo(outcome.message, tell)
      if (outcome.silence && !page.ref.alive) page.bus.emit(PERHAPS_SAVED)
      const there = outcome.overtaken && (await elsewhere?.())
      if (toldElsewhere(page, tell, form.called(), outcome, words)) return
      if (outcome.overtaken) return openAnew(page, outcome.message, there)
      if (outcome.alone) return page.toast(outcome.message, { at: 'centre' })
      if (outcome.silence && form.follows && !form.onPhone() && (await goOnOffline()) && (await form.moved()))
        return send(true)
      return page.toast(failureText(outcome, words), { at: words.failedAt ?? 'bottom' })
    }
    saved = true
    // Without a page to go back to, the form stays, and says what else nobody would see.
    const stays = !then && !page.below()
    // Whoever has read that nobody knows is told as well.
    const text = (words.done ?? (stays || doubted ? '保存成功！' : '')) + (outcome.left ?? '')
    if (text) page.toast(text, { at: words.doneAt, icon: words.marked && 'success', ...(text === SAVED && BRIEF) })
    if (words.tells) page.bus.emit(words.tells, words.payload ?? { msg: '页面更新' })
    if (then) return void (await then(outcome))
    if (stays && form.onlyAdds() !== 'one') return form.onlyAdds() ? form.startAnew() : form.goOn()
    done = true
    if (stays) return
    if (words.leaveAfter) await new Promise((over) => setTimeout(over, words.leaveAfter))
    page.back(back(outcome))
  }

  /** The first one stands: here is nothing left to do. */
  async function leaveTo(text: string, tell: (text: string) => void): Promise<void> {
    if (!page.ref.alive) return tell(text)
    saved = true
    if (words.tells) page.bus.emit(words.tells, words.payload ?? { msg: '页面更新' })
    await page.dialog({ title: '提示', text, ok: '知道了', cancel: false })
    if (page.below()) page.back()
  }

  const perhapsSaved = () => form.tries().length > 0 || form.staysDrafted()
  page.onUnload(() => void (!done && perhapsSaved() && page.bus.emit(PERHAPS_SAVED)))
  const leave = askBeforeLeaving(() => !done && form.unsaved(), form.forget, form.saving, form.losesPhotos)
  return { save: () => send(), leave }
}
