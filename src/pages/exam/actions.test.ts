/*
 * Checks which actions an examination offers and when payment closes. The cases start from two
 * sample records, one with a fee due and one with marks, and override just the fields that matter
 * to them. Codes and marks appear both as numbers and as text, so the code under test has to
 * accept either.
 */
import { expect, it } from 'vitest'
import type { Examine } from '@/common/training/trainingRecords'
import { possibleActions, isTooLateToPay } from './actions'

const due = { auditstatus: 4, entrustPay: 0, examSubject: 2, llPayStatus: '0', scPayStatus: '0' }
/**
 * 80 is the lowest whole mark that passes, since the code asks for more than 79.
 */
const scored = { ...due, auditstatus: '6', llPayStatus: 1, theoryScore: '80' }
const practice = ['payPractice', 'checkPractice', 'card']

it.each([
  ['with a fee due', due, ['checkTheory', 'payTheory', 'entrust']],
  [
    'with a fee due and codes as text',
    { ...due, auditstatus: '4', entrustPay: '0' },
    ['checkTheory', 'payTheory', 'entrust'],
  ],
  ['while the organisation pays', { ...due, entrustPay: '1' }, ['takeBack']],
  ['that was passed with 80 points in theory', scored, practice],
  ['that was passed at the second attempt', { ...scored, theoryScore: 9, theoryMakeupScore: 100 }, practice],
  ['that was failed with 79 points in theory', { ...scored, theoryScore: '79', theoryMakeupScore: 79 }, ['card']],
  ['without a practical part', { ...scored, examSubject: 0 }, ['card']],
  ['with the practical part paid', { ...scored, scPayStatus: '1' }, ['card']],
  ['while the organisation pays for the practical part', { ...scored, entrustPay: 1 }, ['card']],
  ['before the registration is reviewed', { ...due, auditstatus: 0 }, []],
])('an examination %s offers only the actions that are possible', (_, examine, actions) => {
  // The order counts too: toEqual compares the arrays item by item, and the buttons follow that
  // order.
  expect(possibleActions(examine as unknown as Examine)).toEqual(actions)
})

// For an examination at 09:00, payment ends at 08:00, so 07:59 is in time and 08:01 is too late.
it.each([
  ['2024-05-01 09:00:00', '2024-05-01T07:59:00', false],
  ['2024-05-01 09:00:00', '2024-05-01T08:01:00', true],
  ['', '2024-05-01T08:01:00', false],
  ['待定', '2024-05-01T08:01:00', false],
])('for an examination at "%s", it is too late to pay at %s: %s', (examTheoryTime, now, late) => {
  // The fixed offset keeps the current time independent of the time zone of the machine that runs
  // the test.
  expect(isTooLateToPay({ examTheoryTime } as Examine, new Date(`${now}+08:00`).getTime())).toBe(late)
})

it('an examination can be paid if the server leaves out its time', () => {
  expect(isTooLateToPay({} as Examine)).toBe(false)
})
