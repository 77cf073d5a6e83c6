import { onScopeDispose, watch } from 'vue'
import { keepWriting, kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import { TYPED } from './halfDone'
import { isOutside } from './outside'
import { parseResult } from './request'
import { session } from './session'

/** Another app comes to the front, a camera or an SMS: the phone may throw this one away at any time from here on. */
export function whenHidden(f: () => void): void {
  const changed = () => document.visibilityState === 'hidden' && f()
  document.addEventListener('visibilitychange', changed)
  onScopeDispose(() => document.removeEventListener('visibilitychange', changed))
}

/**
 * What was typed comes back with the page when the phone has thrown it away, and after a sudden end of the app with the
 * next page like it. Whoever leaves the page leaves it behind. Not for passwords.
 */
export function keepTyped(typed: { [name: string]: { value: unknown } }): void {
  const page = usePage()
  const take = (found: Row) => {
    for (const name in typed) if (name in found) typed[name]!.value = found[name]
  }
  const values = () => Object.fromEntries(Object.entries(typed).map(([name, { value }]) => [name, value]))
  const { typed: given, ...query } = page.query
  take(parseResult(given) ?? {})
  whenHidden(() => page.remember({ typed: values() }))
  // Signed out, a later page like it may be somebody else's.
  if (isOutside(page.ref.route)) return

  const key = `${TYPED}${session.userId()}:${page.ref.route}:${JSON.stringify(query)}`
  const writer = keepWriting(key, values)
  const blank = JSON.stringify(values())
  let ready = !!given
  if (!ready)
    void kept.get<Row>(key).then((found) => {
      const untouched = JSON.stringify(values()) === blank
      if (found && untouched) take(found)
      ready = true
      if (!untouched) writer.changed()
    })
  watch(values, () => ready && writer.changed(), { deep: true })
  whenHidden(() => ready && writer.now())
  // Without a session any more, he signs in over the page, and that closes it.
  let lost = false
  page.onHide(() => (lost = !session.isOpen()))
  page.onShow(() => (lost = false))
  page.onUnload(() => void (lost ? writer.now() : writer.drop()))
}

/**
 * A back press that would drop what was filled in asks first. `drop` clears what is kept of it. The result leaves the
 * page in the same way, for a button of its own.
 */
export function askBeforeLeaving(unsaved: () => boolean, drop?: () => unknown): (pages?: number) => void {
  const page = usePage()
  async function leave(pages = 1) {
    const text = '填写的内容还没有保存，确定要离开吗？'
    if ((await page.dialog({ title: '提示', text, ok: '离开', cancel: '继续填写' })) !== 'ok') return
    await drop?.()
    page.back(pages)
  }
  page.onBack(() => {
    if (!unsaved()) return false
    void leave()
    return true
  })
  return (pages = 1) => void (unsaved() ? leave(pages) : page.back(pages))
}
