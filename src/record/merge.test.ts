/*
 * Checks the field-by-field merge with small records whose results can be worked out by hand. A
 * table of cases comes first: each case is merged once, and the merged record and the conflicts
 * are compared with the expected ones. Two separate tests follow, one for the version that decides
 * which fields are uploaded again, and one for an online save, where the user's values win a
 * conflict. Text and numbers are mixed on purpose of comparison: an expected '2' or 2 can also
 * show whose value was kept.
 */
import { expect, it } from 'vitest'
import type { Row } from '@/platform/types'
import { changedFieldNames, merge, mergeForSave, type FieldGroups } from './merge'

/**
 * With own values 2/1, base 1/1 and server 1/9, the user changed only LON and the colleague only
 * LAT, yet both fields end up in one conflict. Merged separately, they would give 2/9, a position
 * that nobody entered.
 */
const position = { always: [['LON', 'LAT']] }
/**
 * These fields form a group only while both are empty in the base version, and a missing field
 * counts as empty. Then an own TYPE2 'a' and a server WIDTH2 '7' clash as a pair, instead of
 * giving one block with values from two users.
 */
const cracks = { ifNew: [['TYPE2', 'WIDTH2']] }

// `toMatchObject` accepts additional fields in the record, so a case has to name each field that
// matters. Lists must have the same length, so `[]` means that there is no conflict at all.
it.each<[string, { own: Row; baseVersion: Row; serverVersion: Row; together?: FieldGroups }, Row, string[][]]>([
  [
    'only fields that were changed on the phone change on the server',
    { own: { A: '1', B: 'x' }, baseVersion: { A: 1, B: 'b' }, serverVersion: { A: 2, B: 'b', C: [1] } },
    { A: 2, B: 'x', C: [1] },
    [],
  ],
  [
    'emptying a field counts as a change',
    { own: { A: '' }, baseVersion: { A: 5 }, serverVersion: { A: 5 } },
    { A: '' },
    [],
  ],
  [
    'an empty text equals null',
    { own: { A: '', B: '' }, baseVersion: { A: null }, serverVersion: { A: null, B: 3 } },
    { A: null, B: 3 },
    [],
  ],
  [
    'a field that two users changed to different values is a conflict',
    { own: { A: '2' }, baseVersion: { A: 1 }, serverVersion: { A: 3 } },
    { A: 3 },
    [['A']],
  ],
  [
    'the same change by two users is no conflict',
    { own: { A: '2' }, baseVersion: { A: 1 }, serverVersion: { A: 2 } },
    { A: 2 },
    [],
  ],
  [
    'longitude and latitude are never combined from two users',
    {
      own: { LON: '2', LAT: '1' },
      baseVersion: { LON: 1, LAT: 1 },
      serverVersion: { LON: 1, LAT: 9 },
      together: position,
    },
    { LON: 1, LAT: 9 },
    [['LON', 'LAT']],
  ],
  [
    'a field group has a conflict if a colleague emptied one of its fields, but not if it was always empty',
    {
      own: { LON: '2', LAT: '1', A: '2', B: '2' },
      baseVersion: { A: '1', B: '2' },
      serverVersion: { LON: 2, LAT: null, A: '2', B: '' },
      together: {
        always: [
          ['LON', 'LAT'],
          ['A', 'B'],
        ],
      },
    },
    { LON: 2, LAT: '1', A: '2', B: '' },
    [['B']],
  ],
  [
    'a repeated block that two users added is a conflict as a whole',
    { own: { TYPE2: 'a', WIDTH2: '' }, baseVersion: {}, serverVersion: { TYPE2: '', WIDTH2: '7' }, together: cracks },
    { TYPE2: '', WIDTH2: '7' },
    [['TYPE2', 'WIDTH2']],
  ],
  [
    'a repeated block that existed before is merged field by field',
    {
      own: { TYPE2: 'a', WIDTH2: '1' },
      baseVersion: { TYPE2: 'b', WIDTH2: 1 },
      serverVersion: { TYPE2: 'b', WIDTH2: 7 },
    },
    { TYPE2: 'a', WIDTH2: 7 },
    [],
  ],
  [
    'columns that only the phone uses are not merged',
    {
      own: { GUID: 'g', ISUPLOAD: '3', UPDATETIME: 'now', A: '2' },
      baseVersion: { A: 1 },
      serverVersion: { A: 1, GUID: 's' },
    },
    { GUID: 's', UPDATETIME: 'now', A: '2' },
    [],
  ],
  [
    'the merged record has the creator and the creation time from the server',
    { own: { CREATORTIME: '08:01', A: '2' }, baseVersion: {}, serverVersion: { CREATORTIME: '08:00', A: '2' } },
    { CREATORTIME: '08:00', A: '2' },
    [],
  ],
  [
    'a date is unchanged if the server only adds a time to it',
    {
      own: { A: '2024-05-02', B: '2024-05-01 (宽)' },
      baseVersion: { A: '2024-05-01', B: '2024-05-01' },
      serverVersion: { A: '2024/05/01 00:00:00', B: '2024-05-01' },
    },
    { A: '2024-05-02', B: '2024-05-01 (宽)' },
    [],
  ],
  [
    'a server that stores 1.50 as 1.5 has not changed the record',
    {
      own: { A: '1.60', B: '3', C: '' },
      baseVersion: { A: '1.50', B: '2.0', C: '100.00' },
      serverVersion: { A: 1.5, B: '2', C: 100 },
    },
    { A: '1.60', B: '3', C: '' },
    [],
  ],
  [
    'a zero counts if somebody has added it, or if it changes the number',
    {
      own: { A: '2026.10', B: '2027', C: '2', D: '2.0' },
      baseVersion: { A: '2026.1', B: '2026.1', C: '10', D: '1.2.10' },
      serverVersion: { A: '2026.1', B: '2026.10', C: '1', D: '1.2.1' },
    },
    { A: '2026.10', B: '2026.10', C: '1', D: '1.2.1' },
    [['B'], ['C'], ['D']],
  ],
])('%s', (_, { own, baseVersion, serverVersion, together }, record, clashes) =>
  expect(merge(own, baseVersion, serverVersion, together)).toMatchObject({ record, clashes }),
)

it("if the server already has the user's change, the field still counts as changed", () => {
  const theirs = { A: 1, UPDATETIME: 'then' }
  // '1' equals 1, so no field counts as changed. The user's UPDATETIME is then not copied, because
  // a new time alone is no reason for an upload.
  const stamped = merge({ A: '1', UPDATETIME: 'now' }, theirs, theirs)
  expect(stamped.record).toEqual(theirs)
  expect(changedFieldNames(stamped.record, stamped.knownServerVersion)).toEqual([])
  // The record keeps the server's 2, but `knownServerVersion` gets the base value 1. Comparing the
  // two therefore still reports A.
  const again = merge({ A: '2' }, { A: 1 }, { A: 2 })
  expect(changedFieldNames(again.record, again.knownServerVersion)).toEqual(['A'])
})

it("if the user and a colleague have changed the same field, an online save stores the user's value", () => {
  const baseVersion = { GUID: 'g', LON: 1, LAT: 1, A: 1, B: 1 }
  const own = { ...baseVersion, LON: 2, A: 2, EXTRA: 'x' }
  const theirs = { GUID: 'g', LON: 1, LAT: 9, A: 3, B: 3 }
  // LON and A are conflicts and take the user's values. LAT goes back to 1 although the user left
  // it alone, because it shares a group with LON. Only the colleague changed B, so 3 stays. EXTRA
  // overwrites nothing.
  expect(mergeForSave(own, baseVersion, theirs, position)).toEqual({
    GUID: 'g',
    LON: 2,
    LAT: 1,
    A: 2,
    B: 3,
    EXTRA: 'x',
  })
})
