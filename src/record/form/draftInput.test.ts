import { expect, test, vi } from 'vitest'
import type { DraftInput } from './applyDraft'
import { createDraftInput } from './draftInput'
import { createFormRecord } from './formRecord'
import type { OpenedForm } from './store'
import { text, type FormTable } from './table'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

const table: FormTable = { sections: [{ title: '', rows: [text('名称', 'NAME')] }], checks: [] }
const NAME = 'old'
const existing: OpenedForm = { record: { NAME: 'theirs' } }
const isNew: OpenedForm = { record: { NAME: 'theirs' }, isNew: true }
const localCopy: OpenedForm = { ...isNew, copiedFrom: { NAME: 'theirs' }, onPhone: true }

test.each<[string, Partial<DraftInput>, OpenedForm, { asks: boolean; isGone: boolean }]>([
  ['an existing record', { before: { NAME } }, existing, { asks: true, isGone: false }],
  ['a new record that was saved since', { first: { NAME } }, existing, { asks: true, isGone: false }],
  ['a copy that was saved since', { first: {}, copied: true }, existing, { asks: false, isGone: false }],
  ['a new record', { first: { NAME } }, isNew, { asks: false, isGone: false }],
  ['a record that was deleted since', { before: { NAME } }, isNew, { asks: false, isGone: true }],
  ['an existing record, into a local copy', { before: { NAME } }, localCopy, { asks: false, isGone: false }],
])('the draft of %s is restored', async (_, draft, opened, { asks, isGone }) => {
  const form = createFormRecord(table, {})
  form.setRecord(opened)
  const choose = vi.fn(async () => ({ NAME: 'mine' }))
  await createDraftInput(form, {}).restore({ fields: { NAME: 'mine' }, ...draft }, choose)
  expect([form.record.NAME, choose.mock.calls.length > 0, form.isGone.value]).toEqual(['mine', asks, isGone])
})
