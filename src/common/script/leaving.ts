import { onScopeDispose } from 'vue'
import { messages } from '@/platform/messages'
import { usePage } from '@/platform/pages'
import { parseResult } from './request'

/** Another app comes to the front, a camera or an SMS: the phone may throw this one away at any time from here on. */
export function whenHidden(f: () => void): void {
  const changed = () => document.visibilityState === 'hidden' && f()
  document.addEventListener('visibilitychange', changed)
  onScopeDispose(() => document.removeEventListener('visibilitychange', changed))
}

/** What was typed comes back with the page when the phone has thrown it away. Not for passwords. */
export function keepTyped(typed: { [name: string]: { value: unknown } }): void {
  const page = usePage()
  const kept = parseResult(page.query.typed) ?? {}
  for (const name in kept) if (name in typed) typed[name]!.value = kept[name]
  const values = () => Object.fromEntries(Object.entries(typed).map(([name, { value }]) => [name, value]))
  whenHidden(() => page.remember({ typed: values() }))
}

/** A back press that would drop what was filled in asks first. `drop` clears what is kept of it. */
export function askBeforeLeaving(unsaved: () => boolean, drop?: () => unknown): void {
  const page = usePage()
  async function leave() {
    const text = '填写的内容还没有保存，确定要离开吗？'
    if ((await messages.dialog({ title: '提示', text, ok: '离开', cancel: '继续填写' })) !== 'ok') return
    await drop?.()
    page.back()
  }
  page.onBack(() => {
    if (!unsaved()) return false
    void leave()
    return true
  })
}
