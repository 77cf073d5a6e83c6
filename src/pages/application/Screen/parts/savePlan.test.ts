import { expect, test } from 'vitest'
import { POINT_CHANGED, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { planSave, type SaveFacts } from './savePlan'

/** The usual case: a patrol at a known point is submitted online. */
const usual = { isNewPoint: false, toServer: true, hasMoreThanRecord: false, hasSurvey: true, wantsSubmit: true }
const offline = { toServer: false }
const recordOnly = { declares: false, declarationTab: undefined, savesSurvey: false, submitsNow: true }
const change = { declares: true, declarationTab: CHANGE_TAB, savesSurvey: true, submitsNow: true }
const writeOff = { declares: true, declarationTab: WRITE_OFF_TAB, savesSurvey: false, submitsNow: true }
const onPhone = { declarationTab: undefined, submitsNow: false }

test.each<[string, string, Partial<SaveFacts>, object]>([
  [
    'a patrol that found no change ends its task without an approval',
    POINT_UNCHANGED,
    {},
    { ...recordOnly, submitsNow: false },
  ],
  [
    'a patrol that found no change ignores input in the other forms',
    POINT_UNCHANGED,
    { hasMoreThanRecord: true },
    { ...recordOnly, submitsNow: false },
  ],
  ['a new point is declared even if the patrol found no change', POINT_UNCHANGED, { isNewPoint: true }, change],
  ['a patrol that found a change saves a declaration and the survey', POINT_CHANGED, {}, change],
  ['a write-off saves a declaration but no survey', POINT_WRITTEN_OFF, {}, writeOff],
  ['the write-off of a new point uses the form for write-offs', POINT_WRITTEN_OFF, { isNewPoint: true }, writeOff],
  ['a patrol that does not say whether the point has changed saves only its record', '', {}, recordOnly],
  [
    'input in the other forms counts as a change if the patrol does not say what it found',
    '0',
    { hasMoreThanRecord: true },
    change,
  ],
  [
    'a patrol can be saved without being submitted',
    POINT_CHANGED,
    { wantsSubmit: false },
    { ...change, submitsNow: false },
  ],
  [
    'an offline patrol that found a change does not save its declaration yet',
    POINT_CHANGED,
    offline,
    { ...change, ...onPhone },
  ],
  [
    'an offline patrol saves no survey if the phone has none',
    POINT_CHANGED,
    { ...offline, hasSurvey: false },
    { ...change, ...onPhone, savesSurvey: false },
  ],
  [
    'an online patrol that found a change needs a survey, even if none is loaded',
    POINT_CHANGED,
    { hasSurvey: false },
    change,
  ],
  [
    'an offline patrol that writes off its point saves only its record',
    POINT_WRITTEN_OFF,
    offline,
    { ...writeOff, ...onPhone },
  ],
])('%s', (_, result, facts, plan) => {
  expect(planSave({ ...usual, ...facts, result })).toEqual(plan)
})
