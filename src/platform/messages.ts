import { computed, shallowReactive, shallowRef, watch } from 'vue'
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
  other?: string
  cancel?: string | false
  items?: string[]
  page?: Entry
  answer: (given: 'ok' | 'other' | 'cancel' | 'dismissed' | number) => void
}

export const toast = shallowRef<Toast>()
export const questions = shallowReactive<Question[]>([])
const loadings = shallowReactive<{ text: string; blocks?: boolean; page?: Entry }[]>([])
/** What belongs to a covered page waits with it. */
const here = ({ page }: { page?: Entry }) => !page || page === stack.at(-1)
export const question = computed(() => questions.find(here))
export const loading = computed(() => loadings.findLast(here))
export const blocked = computed(() => loadings.some((one) => one.blocks && here(one)))

let toastEnds: ReturnType<typeof setTimeout>

function ask(question: Omit<Question, 'answer'>): Promise<'ok' | 'other' | 'cancel' | 'dismissed' | number> {
  return new Promise((resolve) => {
    if (question.page && !question.page.alive) return resolve('dismissed')
    const asked: Question = {
      ...question,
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
  question,
  (question) => {
    closed?.()
    closed = question && overlay(() => question.answer(question.cancel === false ? 'dismissed' : 'cancel'))
  },
  { flush: 'sync' },
)
onClosed((page) => questions.filter((question) => question.page === page).forEach((q) => q.answer('dismissed')))

/** Questions of a page; without one they are the app's. */
export const askOn = (page?: Entry): Pick<Messages, 'dialog' | 'sheet'> => ({
  async dialog(o) {
    const given = await ask({ ...o, page })
    return typeof given === 'number' ? 'dismissed' : given
  },
  async sheet(items, title) {
    const given = await ask({ items, title, page })
    return typeof given === 'number' ? given : undefined
  },
})

export function loadingOn(text: string, blocks?: boolean, page?: Entry): () => void {
  const shown = { text, blocks, page }
  loadings.push(shown)
  return () => {
    const at = loadings.indexOf(shown)
    if (at >= 0) loadings.splice(at, 1)
  }
}

/** The app's own, for services. Pages and their components have those of `usePage()`. */
export const messages: Messages = {
  toast(text, o = {}) {
    if (!text) return
    clearTimeout(toastEnds)
    toast.value = { ...o, at: o.at ?? 'centre', text: String(text) }
    // Long messages stay as long as it takes to read them.
    toastEnds = setTimeout(() => (toast.value = undefined), o.ms ?? Math.max(2000, toast.value.text.length * 120))
  },
  ...askOn(),
  loading: loadingOn,
}
