/* A draft is taken up, and somebody else has changed the same since: only the person can say whose words stay. */
import { shallowRef } from 'vue'
import { choicesOf, type Choice, type Chosen } from '../choices'
import type { Choose } from './laidOver'
import type { FormTable } from './table'
import { wordsOf } from './words'

interface Choosing {
  choices: Choice[]
  answer(chosen: Chosen): void
}

export function asksWhose(table: FormTable) {
  const choosing = shallowRef<Choosing>()
  const choose: Choose = async (clashes, mine, theirs, came) => {
    const choices = choicesOf(clashes, mine, theirs, came, wordsOf(table))
    const chosen = await new Promise<Chosen>((answer) => (choosing.value = { choices, answer }))
    choosing.value = undefined
    const own = choices.filter(({ id }) => chosen[id] === 'mine').flatMap(({ fields }) => fields)
    return Object.fromEntries(own.map((field) => [field, mine[field]]))
  }
  return { choosing, choose }
}
