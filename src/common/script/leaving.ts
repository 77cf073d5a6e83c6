import { messages } from '@/platform/messages'
import { usePage } from '@/platform/pages'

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
