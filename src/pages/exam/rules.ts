/* What a trainee may do about an examination in its present state. */
import type { Examine } from '@/common/training/trainingRecords'
import { serverTime } from '@/core/dates'
import { isOneOf } from '@/training/parts/names'

export type Action = 'checkTheory' | 'payTheory' | 'entrust' | 'takeBack' | 'payPractice' | 'checkPractice' | 'card'

/** Whether the practical examination is part of it. */
export const practical = (e: Examine) => isOneOf(e.examSubject, 1, 2)

/** In the order of the buttons. */
export function actionsOf(e: Examine): Action[] {
  const entrusted = isOneOf(e.entrustPay, 1)
  const due = isOneOf(e.auditstatus, 4)
  const passed = Number(e.theoryScore) > 79 || Number(e.theoryMakeupScore) > 79
  const practiceDue = passed && !isOneOf(e.scPayStatus, 1) && practical(e) && !entrusted
  return [
    ...(due && !entrusted ? (['checkTheory', 'payTheory', 'entrust'] as const) : []),
    ...(due && entrusted ? (['takeBack'] as const) : []),
    ...(practiceDue ? (['payPractice', 'checkPractice'] as const) : []),
    ...(isOneOf(e.llPayStatus, 1) ? (['card'] as const) : []),
  ]
}

/** The action that brings the person forward; none where only waiting is left. */
export function nextOf(e: Examine): Action | undefined {
  const actions = actionsOf(e)
  // Once there are marks, nobody needs the card to get in.
  const over = isOneOf(e.auditstatus, 6, 7, 8, 9, 10)
  return (['payTheory', 'payPractice', ...(over ? [] : ['card' as const])] as const).find((one) =>
    actions.includes(one),
  )
}

/** From one hour before the theory examination on. An unreadable time refuses nobody. */
export function tooLateToPay({ examTheoryTime }: Examine, now = Date.now()): boolean {
  const start = serverTime(examTheoryTime)
  return start !== undefined && now > start.getTime() - 3_600_000
}
