/*
 * Checks the list of actions for an examination and the end of the time for payment. Each case
 * spreads one of two sample records and changes the fields it is about, so a change to a sample
 * affects all cases built on it.
 */
import { expect, it } from 'vitest'
import type { Examine } from '@/common/training/trainingRecords'
import { actionsOf, tooLateToPay } from './rules'

const due = { auditstatus: 4, entrustPay: 0, examSubject: 2, llPayStatus: '0', scPayStatus: '0' }
/**
 * Takes over scPayStatus '0' and examSubject 2 from the record above, so the practical part is
 * still to be paid.
 */
const scored = { ...due, auditstatus: '6', llPayStatus: 1, theoryScore: '80' }
const practice = ['payPractice', 'checkPractice', 'card']

it.each([
  ['a fee is due', due, ['checkTheory', 'payTheory', 'entrust']],
  ['codes as text', { ...due, auditstatus: '4', entrustPay: '0' }, ['checkTheory', 'payTheory', 'entrust']],
  ['the organisation pays', { ...due, entrustPay: '1' }, ['takeBack']],
  ['passed with 80', scored, practice],
  ['passed at the second try', { ...scored, theoryScore: 9, theoryMakeupScore: 100 }, practice],
  ['79 is not enough', { ...scored, theoryScore: '79', theoryMakeupScore: 79 }, ['card']],
  ['theory only', { ...scored, examSubject: 0 }, ['card']],
  ['practice paid', { ...scored, scPayStatus: '1' }, ['card']],
  ['practice left to the organisation', { ...scored, entrustPay: 1 }, ['card']],
  ['not yet reviewed', { ...due, auditstatus: 0 }, []],
])('%s', (_, examine, actions) => {
  // Expects the exact order as well as the content, because the list is in the order of the
  // buttons.
  expect(actionsOf(examine as unknown as Examine)).toEqual(actions)
})

// The limit for 09:00 is 08:00. An empty or unreadable time gives no limit, hence false.
it.each([
  ['2024-05-01 09:00:00', '2024-05-01T07:59:00', false],
  ['2024-05-01 09:00:00', '2024-05-01T08:01:00', true],
  ['', '2024-05-01T08:01:00', false],
  ['待定', '2024-05-01T08:01:00', false],
])('theory at "%s", now %s: too late %s', (examTheoryTime, now, late) => {
  expect(tooLateToPay({ examTheoryTime } as Examine, new Date(`${now}+08:00`).getTime())).toBe(late)
})
