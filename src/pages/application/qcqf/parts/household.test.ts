import { beforeEach, expect, test, vi } from 'vitest'
import { qcqfApi } from '@/common/hazard/qcqfApi'
import type { Query, Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { RECORD_GONE_MESSAGE } from '@/record/form/saving'
import { readHouseholdQuery, householdForm, createHouseholdStore } from './household'

vi.mock('@/common/script/session', () => ({ session: { hazardCredentials: () => ({ token: 't' }) } }))
vi.mock('@/common/hazard/qcqfApi', () => ({ qcqfApi: {} }))

const JBData = JSON.stringify({ UNIFIEDCODE: '510181010001', OUTDOORCODE: 'YW1' })
const FZYAData = JSON.stringify({ ALARMSIGNAL: '长锣', ALARMTEL: null })

test('a household card copies values from the existing documents, and keeps its own values for a missing document', () => {
  const data = JSON.stringify({
    GUID: 'g',
    ALARMSIGNAL: '哨',
    ALARMTEL: '1',
    RISKUNIT: '中队',
    OUTDOORCODE: 'own',
    AGE2: '1990',
  })
  const { card, copied } = readHouseholdQuery({ JBData, FZYAData, GZMBData: '{}', type: 'edit', data })
  expect({ ...card, ...copied }).toMatchObject({
    ALARMSIGNAL: '长锣',
    ALARMTEL: '',
    RISKUNIT: '中队',
    OUTDOORCODE: 'own',
  })
  expect(card.AGE12).toBe(String(new Date().getFullYear() - 1990))
  const newCard = readHouseholdQuery({ JBData, type: 'news' })
  expect(newCard).toMatchObject({ card: { OUTDOORCODE: 'YW1', NAME1: '' }, copied: { UNIFIEDCODE: '510181010001' } })
})

/** Stand-in for the server: the cards of the point. */
const stored: Row[] = []
let lost = false
Object.assign(qcqfApi, {
  getBZList: async () => ({ Success: true, Result: stored.map((one) => ({ ...one })) }),
  async saveBZMB(_: string, card: Row) {
    const GUID = card.GUID || `new${stored.length}`
    const existing = stored.find((one) => one.GUID === GUID)
    if (existing) Object.assign(existing, card)
    else stored.push({ ...card, GUID, UPDATETIME: '2024-05-06 00:00:00' })
    return lost ? undefined : { Success: true, Result: { type: 1, message: '', resultdata: { GUID } } }
  },
})
beforeEach(() => {
  stored.length = 0
  lost = false
})
async function opened(query: Query) {
  const form = createForm(householdForm, createHouseholdStore(query))
  await form.load('')
  // Wait for the list of existing cards, which loads after the form.
  await new Promise((done) => setTimeout(done))
  return form
}

test('if the save of a new household card got no response, the retry updates this card instead of adding a second one', async () => {
  stored.push({ GUID: 'other', HOUSEHOLDERNAME: '冯大山', ADDRESS: '二组' })
  const first = await opened({ JBData, type: 'news' })
  Object.assign(first.record, { HOUSEHOLDERNAME: '冯大山', AGE11: '40', UPDATETIME: '2024-05-06' })
  lost = true
  expect(await first.save()).toMatchObject({ ok: false, noResponse: 'sent' })
  lost = false
  Object.assign(stored[1]!, { HOUSEHOLDNOTES: '先关电闸', ALARMTEL: '1381' })

  // The phone has closed the app. The user opens the form again and restores the draft.
  const form = await opened({ JBData, type: 'news' })
  await form.restore(JSON.parse(JSON.stringify(first.unsavedInput())))
  form.record.ADDRESS = '三组'
  expect(await form.save()).toMatchObject({ ok: true, keys: ['new1'] })
  expect(stored).toMatchObject([{ ADDRESS: '二组' }, { ADDRESS: '三组', HOUSEHOLDNOTES: '先关电闸', ALARMTEL: '1381' }])
  expect(stored[1]).not.toHaveProperty('cardsBefore')
})

test("a save of a household card does not undo a colleague's new date or deletion", async () => {
  const card = { GUID: 'g', UNIFIEDCODE: '510181010001', HOUSEHOLDERNAME: '冯大山', UPDATETIME: '2024-05-06' }
  stored.push({ ...card, UPDATETIME: '2025-01-02' })
  const form = await opened({ JBData, type: 'edit', data: JSON.stringify(card) })
  form.record.ADDRESS = '三组'
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toMatchObject([{ ADDRESS: '三组', UPDATETIME: '2025-01-02' }])
  stored.length = 0
  expect(await form.save()).toMatchObject({ ok: false, message: RECORD_GONE_MESSAGE })
  expect(stored).toEqual([])
})

test.each<[string, Row | undefined, Row]>([
  ['from the current plan', {}, { ALARMSIGNAL: '哨', ALARMTEL: '1381' }],
  ['from unsaved input in the form of the plan', { 'plan.ALARMTEL': '119' }, { ALARMSIGNAL: '哨', ALARMTEL: '119' }],
  [
    'from the plan in the query of the page, if the query contains no unsaved input',
    undefined,
    { ALARMSIGNAL: '长锣', ALARMTEL: '' },
  ],
])('a household card copies the alarm signal %s', async (_, unsaved, alarm) => {
  const answer = (Result: Row | null) => async () => ({ Success: true, Result })
  Object.assign(qcqfApi, {
    getJBEntity: answer({ UNIFIEDCODE: '510181010001' }),
    getFZYAEntity: answer({ ALARMSIGNAL: '哨', ALARMTEL: '1381' }),
    getGZKEntity: answer(null),
  })
  const handed = { JBData, FZYAData, GZMBData: JSON.stringify({ RISKUNIT: '中队' }) }
  const form = await opened({ ...handed, type: 'news', unsaved: JSON.stringify(unsaved) ?? '' })
  form.record.HOUSEHOLDERNAME = '冯大山'
  expect(await form.save()).toMatchObject({ ok: true, record: alarm })
  expect(stored).toMatchObject([{ ...alarm, RISKUNIT: '中队' }])
})
