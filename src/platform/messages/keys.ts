/* At a desk a question is answered with the keyboard. Otherwise the key presses once more what lies beneath it. */
import { watch } from 'vue'
import { question } from '../messages'
import { pressBack } from '../stack/stack'

/** Perhaps in a framed web page. */
function isWriting({ activeElement: at }: Document): boolean {
  const framed = (at as HTMLIFrameElement | null)?.contentDocument
  return framed ? isWriting(framed) : !!at?.matches(':read-write')
}

/** When the question on show came. */
let came = 0
/** Who is writing goes on writing. */
function takeFocus() {
  came = performance.now()
  const box = document.querySelector<HTMLElement>('.messages [aria-modal]')
  if (!box || isWriting(document)) return
  box.tabIndex = -1
  box.focus()
}

function hear(event: KeyboardEvent) {
  const { key, repeat, target, timeStamp } = event
  const asked = question.value
  if (!asked || (key !== 'Enter' && key !== 'Escape')) return
  const at = target as Element
  if (isWriting(document)) {
    // Nothing is sent from beneath the question.
    if (key === 'Enter' && at.matches('form input')) event.preventDefault()
    return
  }
  // An impatient Enter was meant for what lay there before.
  const isMeant = !repeat && (key === 'Escape' || timeStamp - came > 350)
  // One of its buttons hears that by itself.
  if (key === 'Enter' && isMeant && at.closest('.messages button')) return
  event.preventDefault()
  event.stopPropagation()
  if (!isMeant) return
  if (key === 'Escape') pressBack('key')
  // Any other word on the button is to be read first.
  else if (!asked.items && (asked.ok || '确定') === '确定') asked.answer('ok')
}

export function answerByKey(): void {
  watch(question, takeFocus, { flush: 'post', immediate: true })
  addEventListener('keydown', hear, { capture: true })
}
