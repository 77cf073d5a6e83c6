/* At a desk a question is answered with the keyboard. Otherwise the key presses once more what lies beneath it. */
import { watch } from 'vue'
import { question } from '../messages'
import { pressBack } from '../stack/stack'

/** Perhaps in a framed web page. */
function isWriting({ activeElement: at }: Document): boolean {
  const framed = (at as HTMLIFrameElement | null)?.contentDocument
  return framed ? isWriting(framed) : !!at?.matches(':read-write')
}

/** Who is writing goes on writing. */
function takeFocus() {
  const box = document.querySelector<HTMLElement>('.messages [aria-modal]')
  if (!box || isWriting(document)) return
  box.tabIndex = -1
  box.focus()
}

/** When Enter was pressed last. */
let entered = -Infinity
function hear(event: KeyboardEvent) {
  const { key, repeat, target, timeStamp } = event
  // The second half of a double press is meant for what the first one has hit.
  const isSecond = key === 'Enter' && timeStamp - entered < 350
  if (key === 'Enter') entered = timeStamp
  const asked = question.value
  if (!asked || (key !== 'Enter' && key !== 'Escape') || isWriting(document)) return
  // One of its buttons hears that by itself.
  if (key === 'Enter' && !repeat && (target as Element).closest('.messages button')) return
  event.preventDefault()
  if (repeat || isSecond) return
  if (key === 'Escape') pressBack('key')
  // Any other word on the button is to be read first.
  else if (!asked.items && (asked.ok || '确定') === '确定') asked.answer('ok')
}

export function answerByKey(): void {
  watch(question, takeFocus, { flush: 'post', immediate: true })
  addEventListener('keydown', hear, { capture: true })
}
