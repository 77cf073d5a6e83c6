/* Where the documents of a hazard point are read. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { wholeOf } from '@/common/script/request'
import type { Page, Query, Row } from '@/platform/types'
import { together, type RecordStore } from '@/record/store'
import { recordByKey } from '../recordByKey'

/** Pages about a point are opened under several names of its code. */
export const pointOf = ({ UNIFIEDCODE, DISASTERCODE, guid }: Query): string => UNIFIEDCODE || DISASTERCODE || guid || ''

/**
 * Tells the tabs of the same page what was read, under this name; a card page later shows it beside a household.
 * `failed`: said when it could not be read.
 */
const told = (page: Page, store: RecordStore, { as = '', failed = '' }): RecordStore => ({
  async open() {
    const opened = await store.open()
    const read = opened && !opened.refused
    if (read && as) page.local.emit(as, opened.record ?? {})
    if (!read && failed) page.toast(failed, { at: 'bottom' })
    return opened
  },
})

const basic = (code: string) => recordByKey(hazardApi.getjbobj, code)

export const planStore = (page: Page, code: string): RecordStore =>
  together({
    basic: told(page, basic(code), { as: 'planobj' }),
    plan: told(page, recordByKey(hazardApi.getlplane, code), { as: 'formInfo' }),
  })

export const workCardStore = (page: Page, code: string): RecordStore =>
  together({
    work: told(page, recordByKey(hazardApi.getwcdata, code), { as: 'wkobj', failed: '明白工作卡数据请求失败！' }),
    basic: told(page, basic(code), { failed: '基本信息请求失败！' }),
  })

/** One record by its own key, or the one that belongs to the point. */
export const relocationStore = ({ guid, ...query }: Query): RecordStore =>
  guid ? recordByKey(hazardApi.getmoveavoiddetail, guid) : recordByKey(hazardApi.getBQBRdetailForZHD, pointOf(query))
export const worksStore = ({ guid, ...query }: Query): RecordStore =>
  guid ? recordByKey(hazardApi.getmpdetail, guid) : recordByKey(hazardApi.getZLGCdetailForZHD, pointOf(query))

/** All households of the point. */
export async function householdsOf(UNIFIEDCODE: string) {
  if (!UNIFIEDCODE) return { rows: [], total: 0 }
  return wholeOf<Row>(await hazardApi.getbzbmlist(hazardToken(), { UNIFIEDCODE }))
}
