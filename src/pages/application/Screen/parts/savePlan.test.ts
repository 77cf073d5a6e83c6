import { expect, test } from 'vitest'
import { CHANGED, UNCHANGED, WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { planSave, type SaveFacts } from './savePlan'

/** Online, at a known point, submitted. */
const usual = { isNewPoint: false, toServer: true, hasMore: false, hasSurvey: true, submits: true }
const offline = { toServer: false }
const recordOnly = { declares: false, declarationForm: undefined, savesSurvey: false, submitsNow: true }
const change = { declares: true, declarationForm: CHANGE_TAB, savesSurvey: true, submitsNow: true }
const writeOff = { declares: true, declarationForm: WRITE_OFF_TAB, savesSurvey: false, submitsNow: true }
const onPhone = { declarationForm: undefined, submitsNow: false }

test.each<[string, string, Partial<SaveFacts>, object]>([
  ['no change ends the task, without an approval', UNCHANGED, {}, { ...recordOnly, submitsNow: false }],
  ['no change wins over input in the other forms', UNCHANGED, { hasMore: true }, { ...recordOnly, submitsNow: false }],
  ['no change at a new point is declared all the same', UNCHANGED, { isNewPoint: true }, change],
  ['a change needs its declaration and the survey', CHANGED, {}, change],
  ['a write-off needs its declaration and no survey', WRITTEN_OFF, {}, writeOff],
  ['a write-off of a new point has the form of a write-off', WRITTEN_OFF, { isNewPoint: true }, writeOff],
  ['no answer and no other input is only a record', '', {}, recordOnly],
  ['no answer and other input is a change', '0', { hasMore: true }, change],
  ['a patrol is saved and not submitted', CHANGED, { submits: false }, { ...change, submitsNow: false }],
  ['offline, a change leaves its declaration for later', CHANGED, offline, { ...change, ...onPhone }],
  [
    'offline, a change is saved without a survey that the phone does not have',
    CHANGED,
    { ...offline, hasSurvey: false },
    { ...change, ...onPhone, savesSurvey: false },
  ],
  ['online, a survey that is missing is asked for', CHANGED, { hasSurvey: false }, change],
  ['offline, a write-off is only a record for now', WRITTEN_OFF, offline, { ...writeOff, ...onPhone }],
])('%s', (_, answer, facts, plan) => {
  const all = { ...usual, ...facts, answer }
  expect(planSave(all)).toEqual({ toServer: all.toServer, ...plan })
})
