import { rangeLayers } from '@/core/ranges'
import { statusAfterEdit } from '@/core/uploadStatus'
import { describe, expect, it, vi } from 'vitest'
import { openMemoryDatabase } from '@/platform/db.memory'
import { http } from '@/platform/http'
import type { Messages, Reply } from '@/platform/types'
import type { ShownRecord, StoredRecord } from './rangeRecords'
import {
  createPhoneStore,
  createPhoneStoreAfterOnline,
  createRangeRequestBody,
  createServerStore,
  type RangeHandover,
} from './rangeStores'

const handover = (Type: string | number): RangeHandover => ({
  userInfo: {},
  Code: 'source-record',
  Type,
  rowData: { UNIFIEDCODE: '510181010001', DISASTERNAME: '后山滑坡', DISASTERTYPE: '滑坡' },
  isEdit: true,
  loginflag: true,
})

it.each([
  [7, { SUBCODE: '510181010001', SJLY: 7, SJLYID: 'source-record' }],
  ['2', { SUBCODE: '510181010001', SJLY: '2', SJLYID: 'source-record' }],
  ['4', { SUBCODE: 'source-record' }],
])('a range from data source %s is saved with the key of the record that it belongs to', (Type, own) => {
  expect(createRangeRequestBody(handover(Type), rangeLayers[1]!, '[]')).toEqual({
    SPATIALNAME: '威胁范围',
    LAYERID: rangeLayers[1]!.LAYERID,
    DESCRIBE: '后山滑坡',
    SUBTYPE: '滑坡',
    BOUNDARY: '[]',
    ...own,
  })
})

it.each([
  [{ Success: true, Result: null }, []],
  [{ Success: false, Message: '没有权限' }, undefined],
  [{ code: 500, success: false, msg: '系统繁忙' }, undefined],
])('if the server answers %o, the stored ranges are %o', async (data, ranges) => {
  vi.stubGlobal('localStorage', { getItem: () => null })
  vi.spyOn(http, 'request').mockResolvedValue({ statusCode: 200, data } as Reply)
  expect(await createServerStore(handover(1), {} as Messages).reload(rangeLayers[0]!)).toEqual(ranges)
})

describe('if several records on the phone have ranges for one hazard point', () => {
  const [layer] = rangeLayers
  async function openDatabase() {
    const database = await openMemoryDatabase()
    const columns = 'id integer primary key, SUBCODE, SPATIALNAME, SPATIALID, SJLYID, BOUNDARY'
    const row = `insert into tbl_spatialinfo_history values (null, ?, ?, ?, ?, '[]')`
    const rows = ['check', 'survey', 'source-record'].map((id) => ['510181010001', layer!.SPATIALNAME, id, id])
    await database.batch([
      { sql: `create table tbl_spatialinfo_history (${columns})` },
      ...rows.map((values) => ({ sql: row, values })),
    ])
    return database
  }
  const keys = (ranges?: StoredRecord[]) => ranges?.map(({ key }) => key)

  it('the opened record shows its own range', async () =>
    expect(keys(await createPhoneStore(handover('2'), await openDatabase()).load(layer!))).toEqual(['source-record']))

  it('a map that continues offline loads only the range of its record, and what it already shows', async () => {
    const store = createPhoneStoreAfterOnline(handover('2'), await openDatabase())
    const shown: ShownRecord = { stored: { key: 'survey', BOUNDARY: '[]' }, kept: [], drawn: [] }
    expect(keys(await store.load(layer!))).toEqual(['source-record'])
    expect(keys(await store.reload(layer!, [shown]))).toEqual(['source-record', 'survey'])
  })
})

it.each([
  [
    { ISUPLOAD: '2', DATASTATUS: '4' },
    { ISUPLOAD: '3', DATASTATUS: '5' },
  ],
  [{ ISUPLOAD: 1, DATASTATUS: 1 }, { DATASTATUS: '2' }],
  [{ ISUPLOAD: '3', DATASTATUS: '2' }, { DATASTATUS: '2' }],
])('a range on the phone with the status %o gets the status %o when it is edited', (before, after) =>
  expect(statusAfterEdit(before)).toEqual(after),
)
