/* The conflict dialog for drafts. If a colleague has changed fields that the draft contains, the user chooses which
   values to keep. */
import { onBeforeUnmount, shallowRef } from 'vue'
import type { PageRef } from '@/platform/types'
import { conflictChoicesOf, type ConflictChoice, type Decisions } from '../choices'
import type { ChooseValues } from './applyDraft'
import type { FormTable } from './table'
import { fieldRulesOf } from './fieldRules'

interface Choosing {
  choices: ConflictChoice[]
  /** `undefined`: the page was closed. */
  answer(chosen: Decisions | undefined): void
}

export function useConflictDialog(table: FormTable, page: PageRef) {
  const choosing = shallowRef<Choosing>()
  onBeforeUnmount(() => choosing.value?.answer(undefined))
  const choose: ChooseValues = async (clashes, mine, serverVersion, baseVersion) => {
    if (!page.alive) return undefined
    const choices = conflictChoicesOf(clashes, mine, serverVersion, baseVersion, fieldRulesOf(table))
    const chosen = await new Promise<Decisions | undefined>((answer) => (choosing.value = { choices, answer }))
    choosing.value = undefined
    if (!chosen) return undefined
    const kept = choices.filter(({ id }) => chosen[id] === 'mine').flatMap(({ fields }) => fields)
    return Object.fromEntries(kept.map((field) => [field, mine[field]]))
  }
  return { choosing, choose }
}
