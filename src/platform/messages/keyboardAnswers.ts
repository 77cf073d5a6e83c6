/*
 * Lets a user at a computer answer a dialog with Enter or Escape. Otherwise the key would press the focused button
 * beneath the dialog.
 */
import { watch } from 'vue'
import { openQuestion } from '../messages'
import { handleBackPress } from '../stack/stack'

/** Whether the focus is in a text field of the app or of a framed web page. */
function isWriting({ activeElement: element }: Document): boolean {
  const framed = (element as HTMLIFrameElement | null)?.contentDocument
  return framed ? isWriting(framed) : !!element?.matches(':read-write')
}

/** Time at which the visible question appeared. */
let shownAt = 0
/** Moves the focus into the question, unless the user is typing. */
function takeFocus() {
  shownAt = performance.now()
  const box = document.querySelector<HTMLElement>('.messages [aria-modal]')
  if (!box || isWriting(document)) return
  box.tabIndex = -1
  // Without this, the browser draws a ring around a question that appears before the first tap.
  box.style.outline = '0'
  box.focus()
}

function onKeydown(event: KeyboardEvent) {
  const { key, repeat, target, timeStamp } = event
  const current = openQuestion.value
  if (!current || (key !== 'Enter' && key !== 'Escape')) return
  const element = target as Element
  if (isWriting(document)) {
    // Enter must not submit the form beneath the question.
    if (key === 'Enter' && element.matches('form input')) event.preventDefault()
    return
  }
  // An Enter right after the question has appeared was meant for the page beneath.
  const isIntended = !repeat && (key === 'Escape' || timeStamp - shownAt > 350)
  // Let the browser press the button of the question that has the focus.
  if (key === 'Enter' && isIntended && element.closest('.messages button')) return
  event.preventDefault()
  event.stopPropagation()
  if (!isIntended) return
  if (key === 'Escape') handleBackPress('key')
  // Enter confirms only the standard button "确定"; the user should read any other text first.
  else if (!current.items && (current.ok || '确定') === '确定') current.answer('ok')
}

export function enableKeyboardAnswers(): void {
  watch(openQuestion, takeFocus, { flush: 'post', immediate: true })
  addEventListener('keydown', onKeydown, { capture: true })
}
