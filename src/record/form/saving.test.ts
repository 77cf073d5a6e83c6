import { expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { createForm } from './engine'
import {
  findKeyInRows,
  outcomeOf,
  refusedOutcome,
  type FormStore,
  type Outcome,
  type UnconfirmedRequest,
} from './store'
import { repeatedGroup, photos, text, type FormTable } from './table'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

const table: FormTable = {
  sections: [
    {
      title: '',
      rows: [text('名称', 'NAME'), text('电话', 'TEL'), repeatedGroup('裂缝', 2, (n) => [text('长', `L${n}`)])],
    },
  ],
  checks: [],
  fieldGroups: [['X', 'Y']],
}
async function openForm(store: Partial<FormStore>) {
  const base = { draftKey: '', open: async () => ({ record: {}, isNew: true }), save: async () => refusedOutcome() }
  const form = createForm(table, { ...base, ...store })
  await form.load('id')
  return form
}

test("a save keeps colleagues' changes, except in fields that the user has changed, too", async () => {
  let stored: Row = { NAME: '旧', TEL: '1', X: '1', Y: '1', L1: '3', PLACE: '', OWN: [1] }
  const form = await openForm({
    open: async () => ({ record: { ...stored }, prefilled: { PLACE: '新址' } }),
    async save(record) {
      stored = record
      return { ok: true, keys: [] }
    },
  })
  Object.assign(form.record, { NAME: '我的', X: '2' })
  Object.assign(stored, { NAME: '别人的', TEL: '2', Y: '5', L1: '4', PLACE: '别处' })
  expect(await form.save()).toMatchObject({ ok: true, added: false })
  // X and Y have to come from the same user. Values that were taken from another record count as the user's change.
  expect(stored).toEqual({ NAME: '我的', TEL: '2', X: '2', Y: '1', L1: '4', PLACE: '新址', OWN: [1] })
  expect(form.record.TEL).toBe('2')
  expect(form.unsavedFields()).toEqual({})

  // Input typed during a save is not saved yet.
  const typing = form.save()
  form.record.NAME = '再改'
  await typing
  expect(form.unsavedFields()).toEqual({ NAME: '再改' })
})

test('if input equals the outdated copy on the phone, the input is still restored online', async () => {
  const at = (copiedFrom: Row, onPhone?: boolean): Partial<FormStore> => ({
    open: async () => ({ record: { ...copiedFrom }, copiedFrom, onPhone, isNew: true }),
    find: async () => 'absent',
    save: async () => outcomeOf(undefined),
  })
  const [sent, offline, later] = [
    await openForm(at({ NAME: '旧', TEL: '777' })),
    await openForm(at({ NAME: '旧', TEL: '23' }, true)),
    await openForm(at({ NAME: '新', TEL: '777' })),
  ]
  sent.record.TEL = '23'
  expect(await sent.save()).toMatchObject({ noResponse: 'sent' })
  await offline.restore(JSON.parse(JSON.stringify(sent.unsavedInput())))
  await later.restore(JSON.parse(JSON.stringify(offline.unsavedInput())))
  expect(later.record).toEqual({ NAME: '新', TEL: '23' })
})

test.each([
  ['a draft of a copied record is restored', false],
  ['a form with a copied record goes online', true],
])('if %s, the copied fields are read again and input is kept', async (_, moves) => {
  const copyOf = (copiedFrom: Row, onPhone?: boolean): Partial<FormStore> => ({
    open: async (GUID) => ({
      record: { ...copiedFrom, GUID, DAY: onPhone ? '1' : '2' },
      copiedFrom,
      onPhone,
      isNew: true,
    }),
  })
  const form = await openForm(copyOf({ NAME: '旧', TEL: '1', X: '1', Y: '1', L1: '3' }, true))
  Object.assign(form.record, { TEL: '8', X: '2' })
  const byNow = copyOf({ NAME: '新', TEL: '7', X: '5', Y: '5', L1: '' })
  const later = moves ? form : await openForm(byNow)
  if (moves) await form.reopenInStore({ draftKey: '', save: async () => refusedOutcome(), ...byNow } as FormStore)
  else await later.restore(JSON.parse(JSON.stringify(form.unsavedInput())))
  // A restored draft keeps the day on which it was started. A form that goes online reads the day again.
  expect(later.record).toEqual({ GUID: 'id', NAME: '新', TEL: '8', X: '2', Y: '1', L1: '', DAY: moves ? '2' : '1' })
})

test.each([
  [undefined, { ok: false, message: '', noResponse: 'unsent' }],
  [{ refused: '没有权限' }, { ok: false, message: '没有权限' }],
  [
    { record: {}, readOnlyBecause: '正在审批' },
    { ok: false, message: '正在审批', withoutPrefix: true, outdated: true },
  ],
])('if reading the server version returns %j, a save sends nothing', async (answer, outcome) => {
  const open = vi.fn<FormStore['open']>(async () => ({ record: {} }))
  const save = vi.fn()
  const form = await openForm({ open, save })
  open.mockResolvedValue(answer)
  expect(await form.save()).toEqual(outcome)
  expect(save).not.toHaveBeenCalled()
})

/** A server for the tests. `state` decides whether it accepts a save, refuses it, or loses the response. */
function serverWith(more: Partial<FormStore> = {}) {
  const rows: Row[] = []
  const state = { answer: 'done' as 'done' | 'lost' | 'refused', reachable: true }
  const store: Partial<FormStore> = {
    async save(record, { existingKey, at }): Promise<Outcome> {
      if (state.answer === 'refused') return refusedOutcome('满')
      const old = rows.find(({ key }) => key === existingKey)
      if (old) Object.assign(old, record)
      else rows.push({ ...record, at, key: `k${rows.length}` })
      return state.answer === 'lost' ? outcomeOf(undefined) : { ok: true, keys: [old?.key ?? rows.at(-1)!.key] }
    },
    find: async ({ at }: UnconfirmedRequest) =>
      findKeyInRows(state.reachable ? rows : undefined, (row) => row.at === at, 'key'),
    ...more,
  }
  return { rows, state, store }
}

test('after a lost response, the next save changes the stored record instead of creating a second record', async () => {
  const { rows, state, store } = serverWith()
  const form = await openForm(store)
  form.record.NAME = 'a'
  state.answer = 'lost'
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'sent' })
  state.reachable = false
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'unsent' })

  const kept = JSON.parse(JSON.stringify(form.unsavedInput()))
  const again = await openForm(store)
  await again.restore(kept)
  Object.assign(state, { answer: 'done', reachable: true })
  again.record.NAME = 'b'
  expect(await again.save()).toMatchObject({ ok: true, keys: ['k0'], added: true })
  expect(rows.map(({ NAME }) => NAME)).toEqual(['b'])
})

test("if a stored record can't be changed any more, changed input is sent as a second record only if the user agrees", async () => {
  const { rows, state, store } = serverWith({ appendOnly: 'many' })
  const form = await openForm(store)
  form.record.NAME = 'a'
  state.answer = 'lost'
  await form.save()
  state.answer = 'done'
  form.record.NAME = 'b'
  const confirmSecondRecord = vi.fn(async () => false)
  expect(await form.save({ confirmSecondRecord })).toMatchObject({ ok: false, withoutPrefix: true })
  expect(rows).toHaveLength(1)
  // Input that equals what was sent counts as saved.
  form.record.NAME = 'a'
  expect(await form.save({ confirmSecondRecord })).toMatchObject({ ok: true, keys: ['k0'] })
  expect(confirmSecondRecord).toHaveBeenCalledTimes(1)
})

test.each([
  ['immediately', 1],
  ['during the second save', 2],
])('if only one record can exist and the first save arrives %s, a later change is not saved', async (_, calls) => {
  const first = { NAME: '通过' }
  let isThere = false
  const save = vi.fn(async (): Promise<Outcome> => {
    isThere ||= save.mock.calls.length === calls
    return save.mock.calls.length > 1 ? refusedOutcome('已经审批') : outcomeOf(undefined)
  })
  const form = await openForm({
    appendOnly: 'one',
    nameOf: ({ NAME }) => `“${NAME}”`,
    save,
    find: async ({ data }) => (isThere && first.NAME === data.NAME ? { key: 'k' } : 'absent'),
  })
  Object.assign(form.record, first)
  await form.save()
  form.record.NAME = '不通过'
  for (let taps = 0; taps < 2; taps++)
    expect(await form.save()).toMatchObject({
      ok: false,
      message: expect.stringContaining('“通过”'),
      earlierKeys: ['k'],
    })
  expect(save).toHaveBeenCalledTimes(calls)
  Object.assign(form.record, first)
  expect(await form.save()).toMatchObject({ ok: true, keys: ['k'] })
})

test('if a save stored new values but then failed, the next save can store the old values again', async () => {
  let stored: Row = { NAME: '旧' }
  const form = await openForm({
    open: async () => ({ record: { ...stored } }),
    async save(record) {
      stored = record
      return record.NAME === '新' ? { ...refusedOutcome('没有邀请成功'), isPartlySaved: true } : { ok: true, keys: [] }
    },
  })
  for (const NAME of ['新', '旧']) {
    form.record.NAME = NAME
    await form.save()
    expect(stored.NAME).toBe(NAME)
  }
})

test('if the user adds photos after a lost response, the next save creates no second record', async () => {
  const { rows, state, store } = serverWith({ appendOnly: 'many' })
  const form = createForm({ ...table, sections: [...table.sections, { title: '', rows: [photos('', 'PHOTOS')] }] }, {
    draftKey: '',
    open: async () => ({ record: { PHOTOS: [] }, isNew: true }),
    ...store,
  } as FormStore)
  await form.load('id')
  Object.assign(form.record, { NAME: 'a', PHOTOS: ['1'] })
  state.answer = 'lost'
  await form.save({ fileNames: () => ['1'] })
  state.answer = 'done'
  form.record.PHOTOS = ['1', '2']
  // If the user wants no second record, the first record keeps the photos that it was sent with.
  form.record.NAME = 'b'
  const how = { confirmSecondRecord: vi.fn(async () => false), onSeparated: vi.fn(async () => undefined) }
  await form.save(how)
  expect(how.onSeparated).toHaveBeenCalledWith('k0', ['1'])
  form.record.NAME = 'a'
  expect(await form.save(how)).toMatchObject({ ok: true, keys: ['k0'] })
  expect(how.confirmSecondRecord).toHaveBeenCalledTimes(1)
  expect(rows).toHaveLength(1)
})

test('if the server does not return the key of a saved record with photos, the form looks up the key', async () => {
  let isReachable = true
  const find = vi.fn(async () => (isReachable ? { key: 'its key' } : 'noResponse'))
  const form = await openForm({ save: async () => ({ ok: true, keys: [''] }), find })
  expect(await form.save({ fileNames: () => ['a'] })).toMatchObject({ ok: true, keys: ['its key'] })

  const files: string[] = []
  const late = await openForm({ save: async () => (files.push('a'), { ok: true, keys: [''] }), find })
  expect(await late.save({ fileNames: () => files })).toMatchObject({ ok: true, keys: ['its key'] })

  const second = await openForm({ save: async () => ({ ok: true, keys: [''] }), find })
  isReachable = false
  expect(await second.save({ fileNames: () => ['a'] })).toEqual({ ok: false, message: '', noResponse: 'sent' })
  expect(second.isUnconfirmed()).toBe(true)
  expect(await second.save({ fileNames: () => [] })).toMatchObject({ ok: false, noResponse: 'unsent' })
})

test('if the user says that the input belongs to an earlier day, an unconfirmed record of that day counts as saved', async () => {
  const { rows, state, store } = serverWith({
    appendOnly: 'many',
    open: async () => ({ record: { TIME: '2026-03-17 16:00:00' }, isNew: true }),
  })
  const form = createForm({ ...table, timeField: 'TIME' }, { draftKey: '', ...store } as FormStore)
  await form.load('id')
  form.record.NAME = 'a'
  state.answer = 'lost'
  await form.save()
  const confirmSecondRecord = vi.fn(async () => false)
  expect(await form.save({ confirmSecondRecord, askIsOfToday: async () => false })).toMatchObject({
    ok: true,
    keys: ['k0'],
  })
  expect(confirmSecondRecord).not.toHaveBeenCalled()
  expect(rows).toHaveLength(1)
})

test.each([
  ['a text is published again only if they agree', true, 1],
  ['a patrol is recorded for each day', undefined, 2],
])(
  'if the user says that unchanged input with an unconfirmed record is of today, %s',
  async (_, isPublication, count) => {
    const { rows, state, store } = serverWith({
      appendOnly: 'many',
      open: async () => ({ record: { TIME: '2026-03-17 16:00:00' }, isNew: true }),
    })
    const form = createForm({ ...table, timeField: 'TIME', isPublication }, { draftKey: '', ...store } as FormStore)
    await form.load('id')
    form.record.NAME = 'a'
    state.answer = 'lost'
    await form.save()
    state.answer = 'done'
    await form.save({ askIsOfToday: async () => true, confirmSecondRecord: async () => false })
    expect(rows).toHaveLength(count)
  },
)

test('if the server has refused a save, the next save does not search for an earlier record', async () => {
  const find = vi.fn()
  const { state, store } = serverWith({ find })
  const form = await openForm(store)
  state.answer = 'refused'
  expect(await form.save()).toEqual({ ok: false, message: '满' })
  state.answer = 'done'
  expect(await form.save()).toMatchObject({ ok: true })
  expect(find).not.toHaveBeenCalled()
})

test('if the response to a step was lost but its request arrived, later saves do not repeat the step', async () => {
  const made: string[] = []
  let [lost, reachable] = [true, false]
  const form = await openForm({
    async save({ NAME }, { runStep }) {
      const run = async () => {
        made.push(NAME)
        return lost ? undefined : 'new'
      }
      const find = async ({ data }: UnconfirmedRequest<string>) => {
        if (!reachable) return 'noResponse'
        return made.includes(data) ? { result: 'found' } : 'absent'
      }
      const key = await runStep('crack', NAME, run, find)
      return key ? { ok: true, keys: [key] } : refusedOutcome()
    },
  })
  form.record.NAME = 'c'
  await form.save()
  lost = false
  expect(await form.save()).toMatchObject({ ok: false })
  reachable = true
  expect(await form.save()).toMatchObject({ ok: true, keys: ['found'] })
  expect(made).toEqual(['c'])
})

test('values that load late are set only in empty fields', async () => {
  const late = Promise.resolve({ NAME: '点', TEL: '9' })
  const open = (TIME: string) => async () => ({ record: { NAME: '', TEL: '', TIME }, isNew: true, lateFields: [late] })
  const first = await openForm({ open: open('8:00') })
  first.record.TEL = '1'
  await late
  expect(first.record).toMatchObject({ NAME: '点', TEL: '1' })
  expect(first.unsavedFields()).toEqual({ TEL: '1' })

  const evening = await openForm({ open: open('20:00') })
  await evening.restore(first.unsavedInput()!)
  expect(evening.record).toMatchObject({ TIME: '8:00', TEL: '1' })
  expect(evening.unsavedFields()).toEqual({ TEL: '1' })
})

test('if two records are started in the same second, they get different times', async () => {
  const TIME = '2026-03-16 08:00:59'
  const form = createForm(
    { ...table, timeField: 'TIME' },
    {
      draftKey: '',
      open: async () => ({ record: { TIME }, isNew: true }),
      save: async () => ({ ok: true, keys: ['k'] }),
    },
  )
  await form.load('one')
  await form.load('one')
  expect(form.record.TIME).toBe(TIME)
  await form.save()
  await form.load('two')
  expect(form.record.TIME).toBe('2026-03-16 08:01:00')
  expect(form.unsavedFields()).toEqual({})
})

test("if one record of a form with several records was deleted on the server, the form can't be saved", async () => {
  const stored: Row = { 'plan.GUID': 'p', 'work.GUID': 'w', NAME: 'a' }
  const save = vi.fn(async (): Promise<Outcome> => ({ ok: true, keys: [] }))
  const open = async () => ({ record: { ...stored } })
  let form = await openForm({ open, save })
  form.record.NAME = 'b'
  stored['plan.GUID'] = ''
  for (let starts = 0; starts < 2; starts++) {
    const kept = JSON.parse(JSON.stringify(form.unsavedInput()))
    form = await openForm({ open, save })
    await form.restore(kept)
    expect(await form.save()).toMatchObject({ ok: false, message: expect.stringContaining('已经没有') })
  }
  expect(form.record.NAME).toBe('b')
  expect(save).not.toHaveBeenCalled()
})

test("if a store sent its own value and the response was lost, the value does not count as a colleague's change", async () => {
  const stored: Row = { X: '2', Y: 'd' }
  let lost = true
  const form = await openForm({
    open: async () => ({ record: { ...stored } }),
    async save({ X, Y }, { noteSentValues }) {
      const body = { X, Y: X === '1' ? '' : Y || 'd' }
      await noteSentValues({ Y: body.Y })
      Object.assign(stored, body)
      return lost ? outcomeOf(undefined) : { ok: true, keys: [] }
    },
  })
  form.record.X = '1'
  await form.save()
  lost = false
  form.record.X = '2'
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual({ X: '2', Y: 'd' })
})

test.each([
  ['without a question if the server left the field empty', { first: { NAME: '点' } }, []],
  ['after a question if a colleague emptied the field', { before: { NAME: '点' } }, [['NAME']]],
])('a draft is restored %s', async (_, stood, asked) => {
  const form = await openForm({ open: async () => ({ record: { NAME: '' } }) })
  const choose = vi.fn(async () => ({ NAME: '一号' }))
  await form.restore({ fields: { NAME: '一号' }, ...stood }, choose)
  expect(form.record.NAME).toBe('一号')
  expect(choose.mock.calls.flatMap(([clashes]: unknown[]) => clashes)).toEqual(asked)
})
