import { expect, it } from 'vitest'
import type { Row } from '@/platform/types'
import { changesIn, merge, overTheirs, type Together } from './merge'

const position = { always: [['LON', 'LAT']] }
const cracks = { ifNew: [['TYPE2', 'WIDTH2']] }

it.each<[string, { own: Row; came: Row; theirs: Row; together?: Together }, Row, string[][]]>([
  [
    'only what was changed here changes there',
    { own: { A: '1', B: 'x' }, came: { A: 1, B: 'b' }, theirs: { A: 2, B: 'b', C: [1] } },
    { A: 2, B: 'x', C: [1] },
    [],
  ],
  ['an emptied field is a change', { own: { A: '' }, came: { A: 5 }, theirs: { A: 5 } }, { A: '' }, []],
  [
    'nothing is nothing',
    { own: { A: '', B: '' }, came: { A: null }, theirs: { A: null, B: 3 } },
    { A: null, B: 3 },
    [],
  ],
  ['both changed it', { own: { A: '2' }, came: { A: 1 }, theirs: { A: 3 } }, { A: 3 }, [['A']]],
  ['both wrote the same', { own: { A: '2' }, came: { A: 1 }, theirs: { A: 2 } }, { A: 2 }, []],
  [
    'a position is never mixed of two',
    { own: { LON: '2', LAT: '1' }, came: { LON: 1, LAT: 1 }, theirs: { LON: 1, LAT: 9 }, together: position },
    { LON: 1, LAT: 9 },
    [['LON', 'LAT']],
  ],
  [
    "half a place that says the same is nobody else's; one that was emptied is",
    {
      own: { LON: '2', LAT: '1', A: '2', B: '2' },
      came: { A: '1', B: '2' },
      theirs: { LON: 2, LAT: null, A: '2', B: '' },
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
    'nor is a row that both added',
    { own: { TYPE2: 'a', WIDTH2: '' }, came: {}, theirs: { TYPE2: '', WIDTH2: '7' }, together: cracks },
    { TYPE2: '', WIDTH2: '7' },
    [['TYPE2', 'WIDTH2']],
  ],
  [
    'an older row is changed field by field',
    { own: { TYPE2: 'a', WIDTH2: '1' }, came: { TYPE2: 'b', WIDTH2: 1 }, theirs: { TYPE2: 'b', WIDTH2: 7 } },
    { TYPE2: 'a', WIDTH2: 7 },
    [],
  ],
  [
    'the row on the phone has marks of its own',
    { own: { GUID: 'g', ISUPLOAD: '3', UPDATETIME: 'now', A: '2' }, came: { A: 1 }, theirs: { A: 1, GUID: 's' } },
    { GUID: 's', UPDATETIME: 'now', A: '2' },
    [],
  ],
  [
    'who made it, and when, as the server has it',
    { own: { CREATORTIME: '08:01', A: '2' }, came: {}, theirs: { CREATORTIME: '08:00', A: '2' } },
    { CREATORTIME: '08:00', A: '2' },
    [],
  ],
  [
    'a day that the server writes with a time is the same day; one with words behind it is a text',
    {
      own: { A: '2024-05-02', B: '2024-05-01 (宽)' },
      came: { A: '2024-05-01', B: '2024-05-01' },
      theirs: { A: '2024/05/01 00:00:00', B: '2024-05-01' },
    },
    { A: '2024-05-02', B: '2024-05-01 (宽)' },
    [],
  ],
])('%s', (_, { own, came, theirs, together }, record, clashes) =>
  expect(merge(own, came, theirs, together)).toMatchObject({ record, clashes }),
)

it('is no change when only the stamps differ, and still one when it got there without an answer', () => {
  const theirs = { A: 1, UPDATETIME: 'then' }
  const stamped = merge({ A: '1', UPDATETIME: 'now' }, theirs, theirs)
  expect(stamped.record).toEqual(theirs)
  expect(changesIn(stamped.record, stamped.base)).toEqual([])
  const again = merge({ A: '2' }, { A: 1 }, { A: 2 })
  expect(changesIn(again.record, again.base)).toEqual(['A'])
})

it('saves over what others saved meanwhile, with its own word where both wrote', () => {
  const came = { GUID: 'g', LON: 1, LAT: 1, A: 1, B: 1 }
  const own = { ...came, LON: 2, A: 2, EXTRA: 'x' }
  const theirs = { GUID: 'g', LON: 1, LAT: 9, A: 3, B: 3 }
  expect(overTheirs(own, came, theirs, position)).toEqual({ GUID: 'g', LON: 2, LAT: 1, A: 2, B: 3, EXTRA: 'x' })
})
