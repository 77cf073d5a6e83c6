import { expect, test, vi } from 'vitest'
import { keyOfRecordToChange, recordToSave } from './recordToSave'

vi.useFakeTimers({ now: new Date(2024, 6, 16, 3) })

const loaded = {
  GUID: 'g',
  F_DCXMID: 'x',
  FILLTABLEDATE: '2024-03-05 08:00:00',
  SURFACETYPE4: 'B',
  UNKNOWN: [1],
  GAP: null,
}

test('if the form does not show a field, a save sends the field back to the server unchanged', () => {
  expect(recordToSave(loaded, { UNIFIEDCODE: 'c' })).toEqual(loaded)
})

test("a survey without a date gets today's date in the time zone of the phone", () => {
  expect(recordToSave({ FILLTABLEDATE: '' }, {})).toEqual({ FILLTABLEDATE: '2024-07-16' })
})

test.each([
  ['of a project', '3', { SJLY: '3', SJLYID: 's', COUNTY: '510181', COUNTYCODE: '510181', MODIFYTYPE: 'U' }, 'x'],
  ['of a patrol', '2', { SJLY: '2', SJLYID: 's', COUNTY: '510181', GUID: 'z' }, 'z'],
  ['of the point', '4', { COUNTY: '510181' }, 'c'],
] as const)(
  'the save of a survey %s contains its source, and changes the record with the right key',
  (_, sjly, more, key) => {
    const record = { ...loaded, COUNTY: '510181' }
    const save = { sjly, sjlyid: 's', UNIFIEDCODE: 'c' }
    const host = { ZhdGuid: 'z', MODIFYTYPE: 'U' }
    expect(recordToSave(record, save, host)).toEqual({ ...record, ...more })
    const family = ({ '2': 'history', '3': 'project', '4': 'base' } as const)[sjly]
    expect(keyOfRecordToChange(family, save, loaded, host)).toBe(key)
    expect(keyOfRecordToChange(family, { sjly }, undefined)).toBe('')
  },
)

test('a new survey of a project is sent without the field `SJLYID`', () => {
  expect(recordToSave({ FILLTABLEDATE: 'd', SJLYID: '' }, { sjly: '3' })).toEqual({ FILLTABLEDATE: 'd', SJLY: '3' })
})
