import { expect, test, vi } from 'vitest'
import { qcqfApi } from '@/common/hazard/qcqfApi'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { cardOf, household, householdStore } from './household'

vi.mock('@/common/script/session', () => ({ session: { hazard: () => ({ token: 't' }) } }))
vi.mock('@/common/hazard/qcqfApi', () => ({ qcqfApi: {} }))

const JBData = JSON.stringify({ UNIFIEDCODE: '510181010001', OUTDOORCODE: 'YW1' })
const FZYAData = JSON.stringify({ ALARMSIGNAL: '长锣', ALARMTEL: null })

test('a card takes up the documents as they are now; one that did not come leaves what it holds', () => {
  const data = JSON.stringify({
    GUID: 'g',
    ALARMSIGNAL: '哨',
    ALARMTEL: '1',
    RISKUNIT: '中队',
    OUTDOORCODE: 'own',
    AGE2: '1990',
  })
  const { card, filled } = cardOf({ JBData, FZYAData, GZMBData: '{}', type: 'edit', data })
  expect({ ...card, ...filled }).toMatchObject({
    ALARMSIGNAL: '长锣',
    ALARMTEL: '',
    RISKUNIT: '中队',
    OUTDOORCODE: 'own',
  })
  expect(card.AGE12).toBe(String(new Date().getFullYear() - 1990))
  const fresh = cardOf({ JBData, type: 'news' })
  expect(fresh).toMatchObject({ card: { OUTDOORCODE: 'YW1', NAME1: '' }, filled: { UNIFIEDCODE: '510181010001' } })
})

test('a new card whose answer was lost is changed by the next try, not made again', async () => {
  const stored: Row[] = [{ GUID: 'other', HOUSEHOLDERNAME: '冯大山', ADDRESS: '二组' }]
  let lost = true
  Object.assign(qcqfApi, {
    getBZList: async () => ({ Success: true, Result: stored }),
    async saveBZMB(_: string, card: Row) {
      const GUID = card.GUID || `new${stored.length}`
      const there = stored.find((one) => one.GUID === GUID)
      if (there) Object.assign(there, card)
      else stored.push({ ...card, GUID, UPDATETIME: '2024-05-06 00:00:00' })
      return lost ? undefined : { Success: true, Result: { type: 1, message: '', resultdata: { GUID } } }
    },
  })
  const form = createForm(household, householdStore({ JBData, type: 'news' }))
  await form.load('')
  Object.assign(form.record, { HOUSEHOLDERNAME: '冯大山', UPDATETIME: '2024-05-06' })
  expect(await form.save()).toMatchObject({ ok: false, silence: 'sent' })
  lost = false
  form.record.ADDRESS = '三组'
  expect(await form.save()).toMatchObject({ ok: true, keys: ['new1'] })
  expect(stored.map(({ ADDRESS }) => ADDRESS)).toEqual(['二组', '三组'])
})
