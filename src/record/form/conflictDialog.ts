/* The conflict dialog for drafts. If a colleague has changed fields that the draft contains, the user chooses which
   values to keep. */
import { shallowRef } from 'vue'
import { conflictChoicesOf, type ConflictChoice, type Decisions } from '../choices'
import type { ChooseValues } from './applyDraft'
import type { FormTable } from './table'
import { fieldRulesOf } from './fieldRules'

interface Choosing {
  choices: ConflictChoice[]
  answer(chosen: Decisions): void
}

export function useConflictDialog(table: FormTable) {
  const choosing = shallowRef<Choosing>()
  const choose: ChooseValues = async (clashes, mine, serverVersion, baseVersion) => {
    const choices = conflictChoicesOf(clashes, mine, serverVersion, baseVersion, fieldRulesOf(table))
    const chosen = await new Promise<Decisions>((answer) => (choosing.value = { choices, answer }))
    choosing.value = undefined
    const kept = choices.filter(({ id }) => chosen[id] === 'mine').flatMap(({ fields }) => fields)
    return Object.fromEntries(kept.map((field) => [field, mine[field]]))
  }
  return { choosing, choose }
}
