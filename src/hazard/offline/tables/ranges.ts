/* What was drawn for a point, one row a layer. */
import { textOf } from '@/common/script/db/db'
import { moveRanges } from '@/common/hazard/newCode'
import { rangeApi } from '@/common/hazard/rangeApi'
import { hazardToken } from '@/common/script/hazardToken'
import { saved } from '@/common/script/request'
import type { RangeRecord } from '@/core/records'
import type { Row } from '@/platform/types'
import { hazardKinds } from '../../kinds'
import { readRows } from '../beside'
import { noAnswer, Trouble, type UploadTable } from '../uploadTable'

async function sourceOf({ SJLY, SJLYID, SUBCODE }: Row) {
  const [point] = await readRows('select SJLY from tbl_hazardbasicinfo_history where UNIFIEDCODE = ?', [SUBCODE])
  const source = { SJLY: textOf(SJLY || point?.SJLY || ''), SJLYID: SJLYID || SUBCODE }
  // Ranges of these sources wait for approval with their record.
  const approval = ['1', '2', '3', '7'].includes(source.SJLY)
  return { ...source, approval, keyName: approval ? ('GUID' as const) : ('SPATIALID' as const) }
}

/** What the server has on the layer of a range. */
async function layerOf(range: Row): Promise<RangeRecord[]> {
  const { approval, SJLYID } = await sourceOf(range)
  const list = await (approval ? rangeApi.GetHistoryLayer : rangeApi.GetLayer)(hazardToken(), range.LAYERID, SJLYID)
  if (!list?.Success) throw noAnswer()
  return [...(list.Result?.resultdata ?? [])]
}

/** Nothing: a damaged text. */
function shapesIn(BOUNDARY: unknown): unknown[] | undefined {
  try {
    const list: unknown = JSON.parse(textOf(BOUNDARY || '[]'))
    return Array.isArray(list) ? list : undefined
  } catch {
    return undefined
  }
}

/** This phone's shapes and those that somebody else has drawn since. */
function joined(own: unknown, theirs: unknown, came: unknown): string | undefined {
  const [mine, his, before = []] = [own, theirs, came].map(shapesIn)
  if (!mine || !his) return undefined
  const known = new Set([...mine, ...before].map((shape) => JSON.stringify(shape)))
  return JSON.stringify([...mine, ...his.filter((shape) => !known.has(JSON.stringify(shape)))])
}

export default {
  table: 'tbl_spatialinfo_history',
  of: 'SUBCODE',
  after: hazardKinds.map(({ localTable }) => localTable),
  writtenBy: 'UPDATEUSER',
  title: ({ DESCRIBE, SPATIALNAME }) => [DESCRIBE, SPATIALNAME || '灾害点范围'].filter(Boolean).join(' '),
  words: async () => ({
    name: (field) => ({ BOUNDARY: '画的范围' })[field],
    show(_, value) {
      const list = shapesIn(value)
      return list ? `${list.length} 个图形` : textOf(value)
    },
    both: (field, own, theirs, came) =>
      field === 'BOUNDARY' ? joined(own.BOUNDARY, theirs.BOUNDARY, came.BOUNDARY) : undefined,
  }),

  async find({ own, came, known }) {
    // What the server has of it may be on its way to another code of its point, and would be sent over this one.
    await moveRanges()
    const { keyName } = await sourceOf(own)
    const key = known ? textOf(own[keyName]) : ''
    // An earlier try may have got there, and more was drawn since.
    const sent = [own.BOUNDARY, came?.BOUNDARY]
    const there = await layerOf(own)
    // The point may have got a new code since, and the range still lies under the old one.
    if (came && came.SUBCODE !== own.SUBCODE)
      there.push(...(await layerOf({ ...own, SUBCODE: came.SUBCODE, SJLYID: came.SJLYID })))
    const record =
      (key && there.find((one) => textOf(one[keyName]) === key)) || there.find((one) => sent.includes(one.BOUNDARY))
    // What names the range and its point is spelled otherwise there. One that is gone is made anew.
    return record ? { key: textOf(record[keyName]), record: { ...own, BOUNDARY: record.BOUNDARY } } : { key: '' }
  },

  async sends(key, record, { own }) {
    const { SJLY, SJLYID, approval, keyName } = await sourceOf(own)
    const { SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY } = record
    const about = { SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY }
    const body = approval ? { ...about, SUBCODE: own.SUBCODE, SJLY, SJLYID } : { ...about, SUBCODE: SJLYID }
    const reply = await (approval ? rangeApi.SaveFormSH : rangeApi.SaveEntity)(hazardToken(), key, body)
    if (!reply) throw noAnswer()
    if (!saved(reply)) throw new Trouble(reply.Result?.message || '范围没有保存成功')
    const given = reply.Result?.resultdata
    const now =
      key ||
      (typeof given === 'string' && given) ||
      textOf((await layerOf(own)).find((one) => one.BOUNDARY === BOUNDARY)?.[keyName] ?? '')
    const { GUID, SPATIALID } = own
    const keys = { GUID, SPATIALID, [keyName]: now || own[keyName] }
    return { keys: [], row: { ...record, ...keys, SJLY, SJLYID } }
  },
} satisfies UploadTable
