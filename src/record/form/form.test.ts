import { expect, it, vi } from 'vitest'
import { timeText } from '@/core/dates'
import { toOptionsWithLetterCodes } from '@/core/options'
import type { Row } from '@/platform/types'
import { changedFieldValues } from './changedFields'
import { createForm } from './engine'
import { extractRecord, refusedOutcome, combineRecords, type FormStore } from './store'
import * as words from './table'
import { fieldsOf, knownOptions, lastFilledBlockNumber, type FormTable } from './table'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
const { attitude, counts, date, degrees, fold, repeatedGroup, heading, integer, pick, range, text, ticks } = words

const cracks = repeatedGroup('裂缝', 3, (n) => [text('名称', `NAME${n}`), integer('长度', `LENGTH${n}`)], { slots: 4 })
const others = repeatedGroup('裂缝', 2, (n) => [text('名称', `OTHER${n}`)])
const hidden = fold('更多', [range('宽度', ['FROM', 'TO']), degrees('经度', ['D', 'M', 'S'])])
const table: FormTable = {
  sections: [
    {
      title: '基本',
      rows: [
        text('名称', 'NAME'),
        heading('说明'),
        pick('类型', 'KIND', toOptionsWithLetterCodes('甲 乙')),
        pick('上级', 'PARENT', ({ record }) => (record.KIND === 'A' ? toOptionsWithLetterCodes('一') : [])),
        pick('单位', 'UNIT', { list: 'units', load: async () => toOptionsWithLetterCodes('米') }),
        date('出生', 'BIRTH'),
        attitude('产状', 'DIRECTION', 'ANGLE'),
        counts('威胁', ['HOUSES', 'PEOPLE'], ['户', '人']),
        ticks('措施', [['加固', 'FIXED']]),
        hidden,
        cracks,
        others,
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
  derive: [
    { from: ['BIRTH'], apply: ({ BIRTH }) => (BIRTH ? { YEAR: String(BIRTH).slice(0, 4) } : {}) },
    { from: ['YEAR'], apply: ({ YEAR }) => ({ OLD: Number(YEAR) < 2000 }) },
  ],
  checks: [
    { field: 'NAME', message: '名称' },
    { field: 'UNIT', message: '单位', onlineOnly: true },
    { refuse: ({ FROM, TO }) => Number(FROM) > Number(TO), field: 'TO', message: '宽度' },
  ],
}
const storeOf = (record: Row, more: Partial<FormStore> = {}): FormStore => ({
  draftKey: 'sample',
  open: async () => ({ record }),
  save: async () => ({ ok: true, keys: ['k'] }),
  ...more,
})
async function open(record: Row, more?: Partial<FormStore>, online = true) {
  const form = createForm(table, storeOf(record, more), { isOnline: () => online })
  await form.load('id')
  return form
}

it('`fieldsOf` returns the fields of all rows, including repeated and folded rows', () => {
  expect(fieldsOf(hidden)).toEqual(['FROM', 'TO', 'D', 'M', 'S'])
  expect(fieldsOf(cracks)).toHaveLength(8)
  expect(lastFilledBlockNumber(cracks, { LENGTH3: '7' })).toBe(3)
  expect(lastFilledBlockNumber(cracks, { NAME1: '' })).toBe(0)
})

it('if the user has not changed a field, a save sends the value that the store has read', async () => {
  const opened = { NAME: '后山', BIRTH: '1990-02-03', OWN: [1], GAP: null, LENGTH2: '3', KIND: 'A' }
  const save = vi.fn(storeOf({}).save)
  const form = await open(opened, { save })
  expect(form.record).toMatchObject({ YEAR: '1990', OLD: true })
  expect(form.unsavedFields()).toEqual({})
  expect([...form.blockCounts.values()]).toEqual([2, 0])
  expect(form.options({ list: 'units', load: async () => [] })).toEqual(toOptionsWithLetterCodes('米'))
  expect(
    knownOptions(({ record }) => (record.KIND ? toOptionsWithLetterCodes('一') : []), form.readableForm),
  ).toHaveLength(1)
  form.record.BIRTH = '2001-01-01'
  expect(form.record).toMatchObject({ YEAR: '2001', OLD: false })
  await form.save()
  expect(save.mock.calls[0]![0]).toEqual({ ...opened, BIRTH: '2001-01-01', YEAR: '2001', OLD: false })
  expect(form.unsavedFields()).toEqual({})
})

it.each<[Row, boolean, string | undefined]>([
  [{ NAME: ' ' }, true, '名称'],
  [{ NAME: 'a' }, true, '单位'],
  [{ NAME: 'a' }, false, undefined],
  [{ NAME: 'a', UNIT: 'A', FROM: '3', TO: '2' }, true, '宽度'],
])('the first check that fails for %o (online: %s) is %s', async (record, online, message) =>
  expect((await open(record, {}, online)).findInputProblem()?.message).toBe(message),
)

it('after a check has stopped a save, the form shows all failed checks until the input is corrected', async () => {
  const form = await open({ FROM: '3', TO: '2' })
  const shown = () => [...form.fieldProblems.value]
  expect(shown()).toEqual([])
  form.showProblems(form.findInputProblem())
  const [name, unit, width] = ['NAME 名称', 'UNIT 单位', 'TO 宽度'].map((problem) => problem.split(' '))
  expect(shown()).toEqual([name, unit, width])
  // The check of one field can depend on another.
  form.record.FROM = '1'
  expect(shown()).toEqual([name, unit])
  expect(await form.reopenInStore(storeOf({}))).toBe(true)
  expect(shown()).toEqual([name, unit])
  await form.load('next')
  expect(shown()).toEqual([])
})

it('if a save with several steps fails, the next save skips finished steps with unchanged data, even after a restart', async () => {
  const ran: string[] = []
  let refuse = true
  const save: FormStore['save'] = async (record, { runStep }) => {
    const cracks = await runStep('cracks', record.NAME1, async (before?: string) => {
      ran.push(before ? `change ${before}` : 'make')
      return 'c1'
    })
    ran.push(`record with ${cracks}`)
    return refuse ? refusedOutcome('满') : { ok: true, keys: [] }
  }
  const first = await open({ NAME: 'a', NAME1: 'x' }, { save })
  expect(await first.save()).toEqual({ ok: false, message: '满' })
  const kept = JSON.parse(JSON.stringify(first.unsavedInput()))

  const again = await open({ NAME: 'a', NAME1: 'x' }, { save })
  await again.restore(kept)
  await again.save()
  // The data of the step has changed, so the step runs again. The step must change its earlier result (c1), and not
  // create a second result.
  again.record.NAME1 = 'y'
  refuse = false
  expect((await again.save()).ok).toBe(true)
  expect(ran).toEqual(['make', 'record with c1', 'record with c1', 'change c1', 'record with c1'])
})

it('if a record did not load, the form can load it again', async () => {
  const open = vi.fn<FormStore['open']>(async () => undefined)
  const form = createForm(table, storeOf({}, { open }))
  await form.load('id')
  expect(form.state.value).toBe('failed')
  open.mockResolvedValue({ refused: '没有权限' })
  await form.load('id')
  expect(form.refusal.value).toBe('没有权限')

  // The first request ends only after the record was opened again, so its result must be ignored.
  let endFirstRequest = (_?: undefined) => {}
  open.mockReturnValueOnce(new Promise((come) => (endFirstRequest = come)))
  const first = form.load('id')
  open.mockResolvedValue({ record: { NAME: 'a' } })
  expect(await form.load('id')).toBe(true)
  endFirstRequest()
  expect(await first).toBe(false)
  expect(form.state.value).toBe('ready')
})

it('if a list of options did not load, the form can request it again', async () => {
  const answers = [undefined, undefined, []]
  const from = { list: 'units', load: async () => answers.shift() }
  const form = createForm({ sections: [{ title: '', rows: [pick('单位', 'UNIT', from)] }], checks: [] }, storeOf({}))
  await form.load('')
  expect(form.state.value).toBe('ready')
  await form.retryOfList(from)!()
  await form.retryOfList(from)!()
  expect(form.retryOfList(from)).toBeUndefined()
  expect(form.options(from)).toEqual([])
})

it('if the form switches to another store, a new record keeps the time at which it was first opened', async () => {
  vi.useFakeTimers({ now: Date.parse('2026-03-16T08:00:00+08:00'), toFake: ['Date'] })
  const rows = [date('时间', 'TIME', { stamp: 'now' }), text('名称', 'NAME')]
  const createStore = () => ({ ...storeOf({}), open: async () => ({ record: { TIME: timeText() }, isNew: true }) })
  const form = createForm({ sections: [{ title: '', rows }], checks: [] }, createStore())
  await form.load('id')
  const first = form.record.TIME
  vi.setSystemTime(Date.now() + 3600_000)
  await form.reopenInStore(createStore())
  expect(form.record.TIME).toBe(first)
  // The form has set the time itself, so there is no input to store.
  expect(form.unsavedInput()).toBeUndefined()
  vi.useRealTimers()
})

it('`combineRecords` combines several records into one, and `extractRecord` returns one of them', () => {
  const all = combineRecords({ card: { A: 1, B: '' }, plan: { A: 2 }, none: undefined })
  expect(all).toEqual({ 'card.A': 1, 'card.B': '', 'plan.A': 2 })
  expect(extractRecord(all, 'card')).toEqual({ A: 1, B: '' })
})

it.each<[Row, Row, Row]>([
  [{ A: null }, { A: '' }, {}],
  [{ A: 1 }, { A: '1' }, {}],
  [{ A: [1] }, { A: [2] }, { A: [1] }],
  [{ A: '' }, { A: 'x' }, { A: '' }],
])('the changes of %o compared with %o are %o', (now, opened, changed) =>
  expect(changedFieldValues(now, opened)).toEqual(changed),
)

it('if a record is stored on the phone, its record key is by default also the key of its files', async () => {
  const isNew = { open: async (GUID: string) => ({ record: { GUID }, isNew: true }) }
  expect((await open({}, { ...isNew, onPhone: true })).opened.value).toMatchObject({ onPhone: true, key: 'id' })
  expect((await open({ GUID: 'g' }, { onPhone: true })).opened.value).toMatchObject({ onPhone: true, key: 'g' })
  expect((await open({ GUID: 'g' })).opened.value).not.toHaveProperty('onPhone')
})
