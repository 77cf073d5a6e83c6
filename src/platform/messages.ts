import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { onPageClosed, registerOverlay, stack, type PageEntry } from './stack/stack'
import type { Messages } from './types'

export interface Toast {
  text: string
  at: 'top' | 'centre' | 'bottom'
  icon?: 'success'
  blocks?: boolean
}
/** A dialog or a bottom sheet. Only one is shown at a time; the others wait. */
export interface Question {
  title?: string
  text?: string
  ok?: string
  other?: string
  cancel?: string | false
  danger?: boolean
  items?: string[]
  page?: PageEntry
  answer: (given: 'ok' | 'other' | 'cancel' | 'dismissed' | number) => void
}

export const visibleToast = shallowRef<Toast>()
export const unansweredQuestions = shallowReactive<Question[]>([])
const loadings = shallowReactive<{ text: string; blocks?: boolean; page?: PageEntry }[]>([])
/** Whether a message can be shown now. Messages of a covered page wait until the page is on top again. */
const isOnTop = ({ page }: { page?: PageEntry }) => !page || page === stack.at(-1)
export const openQuestion = computed(() => unansweredQuestions.find(isOnTop))
export const visibleLoading = computed(() => loadings.findLast(isOnTop))
export const isScreenBlocked = computed(() => loadings.some((entry) => entry.blocks && isOnTop(entry)))

let toastTimer: ReturnType<typeof setTimeout>

function ask(question: Omit<Question, 'answer'>): Promise<'ok' | 'other' | 'cancel' | 'dismissed' | number> {
  return new Promise((resolve) => {
    if (question.page && !question.page.alive) return resolve('dismissed')
    const newQuestion: Question = {
      ...question,
      answer(choice) {
        const at = unansweredQuestions.indexOf(newQuestion)
        if (at >= 0) unansweredQuestions.splice(at, 1)
        resolve(choice)
      },
    }
    unansweredQuestions.push(newQuestion)
  })
}

// Register the question, so that the back key closes the question and not the page.
let removeOverlay: (() => void) | undefined
watch(
  openQuestion,
  (question) => {
    removeOverlay?.()
    removeOverlay =
      question && registerOverlay(() => question.answer(question.cancel === false ? 'dismissed' : 'cancel'))
  },
  { flush: 'sync' },
)
onPageClosed((page) =>
  unansweredQuestions.filter((question) => question.page === page).forEach((q) => q.answer('dismissed')),
)

/**
 * Returns the functions for dialogs and bottom sheets of a page. Without `page`, the dialogs belong to the app and
 * appear above every page.
 */
export const dialogFunctionsOf = (page?: PageEntry): Pick<Messages, 'dialog' | 'sheet'> => ({
  async dialog(o) {
    const choice = await ask({ ...o, page })
    return typeof choice === 'number' ? 'dismissed' : choice
  },
  async sheet(items, title) {
    const choice = await ask({ items, title, page })
    return typeof choice === 'number' ? choice : undefined
  },
})

export function showLoading(text: string, blocks?: boolean, page?: PageEntry): () => void {
  const shown = { text, blocks, page }
  loadings.push(shown)
  return () => {
    const at = loadings.indexOf(shown)
    if (at >= 0) loadings.splice(at, 1)
  }
}

/** Messages of the app, for services. Pages and their components use those of `usePage()`. */
export const messages: Messages = {
  toast(text, o = {}) {
    if (!text) return
    clearTimeout(toastTimer)
    visibleToast.value = { ...o, at: o.at ?? 'centre', text: String(text) }
    // Give users enough time to read a long text.
    toastTimer = setTimeout(
      () => (visibleToast.value = undefined),
      o.ms ?? Math.max(2000, visibleToast.value.text.length * 120),
    )
  },
  ...dialogFunctionsOf(),
  loading: showLoading,
}
