import { expect, test, vi } from 'vitest'
import { toOptionsCodedFromZero, toOptionsWithLetterCodes } from '@/core/options'
import { dict, namesOfCodes, type CodeFormat } from '../codes'
import { combineStores, createStoreForJsonRecord, type OpenedRecord } from '../store'
import { createViewLines } from './lines'
import * as words from './table'
import { fieldsOfItem, type ViewItem } from './table'

vi.mock('@/common/script/dictionary', () => ({
  dictionary: { name: (_: string, code: string) => ({ '1': '一', '2': '二', '4,5': '四五' })[code] ?? '' },
}))

test.each<[unknown, string, CodeFormat?]>([
  ['1', '一'],
  [1, '一'],
  ['1,2', '一,二'],
  [['1', '2'], '一,二'],
  ['1,9,2', '一,,二'],
  ['1,9,2', '一,9,二', { unknown: 'itself' }],
  ['1, 2', '一,'],
  ['4,5', '四五'],
  ['1,2', '', { isSingleCode: true }],
  ['9', ''],
  ['九', '九', { unknown: 'itself' }],
  [null, '', { unknown: 'itself' }],
])('the code %j is shown as "%s"', (codes, names, reading) =>
  expect(namesOfCodes(dict('D'), codes, reading)).toBe(names),
)

const {
  attitude,
  recordBlocks,
  dateRow,
  numberedRows,
  grid,
  group,
  heading,
  ifAnyFilled,
  ifCodeIs,
  ifAllEmpty,
  unlessEmptied,
  recordTable,
  named,
  plain,
  slot,
  text,
  when,
} = words

/** The record for the test cases below. Together, the cases use every function that builds rows. */
const record = {
  NAME: '青城山',
  ZERO: 0,
  NOTHING: null,
  AT: '2024-03-05 08:09:10',
  CODE: 'B',
  WIDTH1: 3,
  WIDTH2: 4,
  plan: { OWNER: '李' },
  readings: [
    { PLACE: '后缘', MM: 7 },
    { PLACE: '侧缘', MM: null },
  ],
}
const row = (label: string, value: string) => ({ kind: 'row', label, value })
test.each<[string, ViewItem | ViewItem[], unknown[]]>([
  ['a field', plain('名', 'NAME'), [row('名', '青城山')]],
  ['an empty field', plain('名', 'NOTHING'), [row('名', '')]],
  ['a field of one of several records', plain('人', 'plan.OWNER'), [row('人', '李')]],
  ['an empty value for a record that did not load', plain('人', 'card.OWNER'), [row('人', '')]],
  ['only the day of a date and time', dateRow('日', 'AT'), [row('日', '2024-03-05')]],
  ['the name of a code from a fixed list', named('级', 'CODE', toOptionsWithLetterCodes('大 小')), [row('级', '小')]],
  [
    'another field if the first field is empty',
    named('级', 'NOTHING', toOptionsCodedFromZero('大 小'), { ifEmpty: { field: 'NAME' } }),
    [row('级', '青城山')],
  ],
  ['a fixed text', text('号', '1'), [row('号', '1')]],
  ['units, even without a value', text('宽', '{WIDTH1}户{NOTHING}人'), [row('宽', '3户人')]],
  [
    'text without the parts whose fields are empty',
    text('地', '{NAME}[{NOTHING}村][{WIDTH1}组]'),
    [row('地', '青城山3组')],
  ],
  ['brackets around a filled field', text('地', '[{NAME}]'), [row('地', '青城山')]],
  ['two fields with text between them', text('期', '{WIDTH1} 至 {WIDTH2}'), [row('期', '3 至 4')]],
  ['direction and angle', attitude('产状', 'WIDTH1', 'WIDTH2'), [row('产状', '3∠4')]],
  ['a heading', heading('一'), [{ kind: 'heading', label: '一' }]],
  ['numbered fields', numberedRows(2, (n) => [plain(`宽${n}`, `WIDTH${n}`)]), [row('宽1', '3'), row('宽2', '4')]],
  ['nothing for a row whose condition fails', plain('零', 'ZERO', unlessEmptied('ZERO')), []],
  [
    'an empty row for a field that the server never had',
    plain('无', 'NOTHING', unlessEmptied('NOTHING')),
    [row('无', '')],
  ],
  ['nothing for a group whose condition fails', group(ifCodeIs('CODE', 'A'), [heading('一'), plain('名', 'NAME')]), []],
  [
    'rows that depend on whether other fields have a value',
    [
      plain('名', 'NAME', ifAllEmpty('NOTHING', 'ZERO')),
      plain('级', 'CODE', ifAllEmpty('NOTHING')),
      plain('名', 'NAME', ifAnyFilled('NOTHING')),
    ],
    [row('级', 'B')],
  ],
  ['a group whose condition is true', group(when('CODE', Boolean), [plain('名', 'NAME')]), [row('名', '青城山')]],
  [
    'a grid',
    grid(4, [plain('1', 'WIDTH1'), plain('总分', 'WIDTH2')]),
    [
      {
        kind: 'grid',
        columns: 4,
        cells: [
          { label: '1', value: '3' },
          { label: '总分', value: '4' },
        ],
      },
    ],
  ],
  [
    'a table',
    recordTable('readings', [plain('位置', 'PLACE'), text('宽', '{MM}mm')]),
    [
      expect.objectContaining({
        heads: ['位置', '宽'],
        rows: [
          ['后缘', '7mm'],
          ['侧缘', 'mm'],
        ],
      }),
    ],
  ],
  ['a table without rows', recordTable('CARDS', [plain('位置', 'PLACE')]), [expect.objectContaining({ rows: [] })]],
  [
    'a block for each record',
    recordBlocks('裂缝', 'readings', [plain('位置', 'PLACE')]),
    [
      { kind: 'heading', label: '裂缝1' },
      row('位置', '后缘'),
      { kind: 'heading', label: '裂缝2' },
      row('位置', '侧缘'),
    ],
  ],
  ["a slot for the page's own content", slot('map'), [{ kind: 'slot', name: 'map' }]],
])('a view shows %s', (_, items, lines) => expect(createViewLines([items].flat(), record)).toEqual(lines))

test('`fieldsOf` returns all fields that a view reads', () => {
  const items = [
    text('地', '{A}[{B}村]', { ifEmpty: { field: 'C' } }),
    group(unlessEmptied('D'), [recordTable('readings', [plain('位置', 'PLACE')])]),
  ]
  expect(items.flatMap(fieldsOfItem)).toEqual(['A', 'B', 'C', 'D', 'readings.PLACE'])
})

test('if one of several records does not load, `combineStores` still shows the others', async () => {
  const parts: OpenedRecord[] = []
  const case_ = { open: async () => ({ record: { A: 1 } }) }
  const both = { case: case_, plan: createStoreForJsonRecord('{"B":2}') }
  expect(await combineStores(both).open((part) => parts.push(part))).toEqual({
    record: { case: { A: 1 }, plan: { B: 2 } },
  })
  expect(parts).toHaveLength(2)
  parts.length = 0
  expect(await combineStores({ ...both, plan: { open: async () => undefined } }).open((part) => parts.push(part))).toBe(
    undefined,
  )
  expect(parts).toEqual([{ record: { case: { A: 1 } } }])
})

test.each([undefined, '', '{', 'null'])('the query value %j contains no record', async (json) =>
  expect((await createStoreForJsonRecord(json).open())?.record).toBe(undefined),
)
