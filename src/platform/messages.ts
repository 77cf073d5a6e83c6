import { shallowReactive, shallowRef, watch } from 'vue'
import { onClosed, overlay, stack, type Entry } from './stack/stack'
import type { Messages } from './types'

export interface Toast {
  text: string
  at: 'top' | 'centre' | 'bottom'
  icon?: 'success'
  blocks?: boolean
}
/** A dialog or a sheet; they wait for each other. */
export interface Question {
  title?: string
  text?: string
  ok?: string
  cancel?: string | false
  items?: string[]
  page?: Entry
  answer: (given: 'ok' | 'cancel' | 'dismissed' | number) => void
}

export const toast = shallowRef<Toast>()
export const questions = shallowReactive<Question[]>([])
export const loadings = shallowReactive<{ text: string }[]>([])

let toastEnds: ReturnType<typeof setTimeout>

function ask(question: Omit<Question, 'answer' | 'page'>): Promise<'ok' | 'cancel' | 'dismissed' | number> {
  return new Promise((resolve) => {
    const asked: Question = {
      ...question,
      page: stack.at(-1),
      answer(given) {
        const at = questions.indexOf(asked)
        if (at >= 0) questions.splice(at, 1)
        resolve(given)
      },
    }
    questions.push(asked)
  })
}

// The question on show is what the back key closes first.
let closed: (() => void) | undefined
watch(
  () => questions[0],
  (question) => {
    closed?.()
    closed = question && overlay(() => question.answer(question.cancel === false ? 'dismissed' : 'cancel'))
  },
  { flush: 'sync' },
)
onClosed((page) => questions.filter((question) => question.page === page).forEach((q) => q.answer('dismissed')))

export const messages: Messages = {
  toast(text, o = {}) {
    if (!text) return
    clearTimeout(toastEnds)
    toast.value = { at: 'centre', ...o, text: String(text) }
    // Long messages stay as long as it takes to read them.
    toastEnds = setTimeout(() => (toast.value = undefined), o.ms ?? Math.max(2000, toast.value.text.length * 120))
  },
  async dialog(o) {
    const given = await ask(o)
    return typeof given === 'number' ? 'dismissed' : given
  },
  async sheet(items, title) {
    const given = await ask({ items, title })
    return typeof given === 'number' ? given : undefined
  },
  loading(text) {
    const shown = { text }
    loadings.push(shown)
    return () => {
      const at = loadings.indexOf(shown)
      if (at >= 0) loadings.splice(at, 1)
    }
  },
}
