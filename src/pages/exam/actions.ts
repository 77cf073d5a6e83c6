/* Decides which buttons an examination offers to a trainee. */
import type { Examine } from '@/common/training/trainingRecords'
import { readServerTime } from '@/core/dates'
import { isCodeOneOf } from '@/training/parts/codeNames'

/** `entrust`: let the training organisation pay. `takeBack`: pay oneself after all. `card`: save the admission card. */
export type Action = 'checkTheory' | 'payTheory' | 'entrust' | 'takeBack' | 'payPractice' | 'checkPractice' | 'card'

/** Whether the examination has a practical part. */
export const hasPracticalPart = (e: Examine) => isCodeOneOf(e.examSubject, 1, 2)

/** Returns the actions that are possible now, in the order of their buttons. */
export function possibleActions(e: Examine): Action[] {
  const entrusted = isCodeOneOf(e.entrustPay, 1)
  const due = isCodeOneOf(e.auditstatus, 4)
  const passed = Number(e.theoryScore) > 79 || Number(e.theoryMakeupScore) > 79
  const practiceDue = passed && !isCodeOneOf(e.scPayStatus, 1) && hasPracticalPart(e) && !entrusted
  const actions: Action[] = []
  if (due && !entrusted) actions.push('checkTheory', 'payTheory', 'entrust')
  if (due && entrusted) actions.push('takeBack')
  if (practiceDue) actions.push('payPractice', 'checkPractice')
  if (isCodeOneOf(e.llPayStatus, 1)) actions.push('card')
  return actions
}

/** Returns the action that the trainee needs next. `undefined`: the trainee can only wait. */
export function nextAction(e: Examine): Action | undefined {
  const actions = possibleActions(e)
  // The admission card is no longer needed once there are marks.
  const hasMarks = isCodeOneOf(e.auditstatus, 6, 7, 8, 9, 10)
  const nextSteps: Action[] = hasMarks ? ['payTheory', 'payPractice'] : ['payTheory', 'payPractice', 'card']
  return nextSteps.find((action) => actions.includes(action))
}

/**
 * Returns whether it is too late to pay: payment ends one hour before the theory examination. If the time of the
 * examination can't be read, payment stays possible.
 */
export function isTooLateToPay({ examTheoryTime }: Examine, now = Date.now()): boolean {
  const start = readServerTime(examTheoryTime)
  return start !== undefined && now > start.getTime() - 3_600_000
}
