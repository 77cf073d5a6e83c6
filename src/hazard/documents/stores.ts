/* Reads the documents of a hazard point. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { readWholeList } from '@/common/script/request'
import type { Page, Query, Row } from '@/platform/types'
import { combineStores, type RecordStore } from '@/record/store'
import { recordByKey } from '../recordByKey'

/** Unified code of the point in a page's query, where it has several names. */
export const pointCodeIn = ({ UNIFIEDCODE, DISASTERCODE, guid }: Query): string =>
  UNIFIEDCODE || DISASTERCODE || guid || ''

/**
 * Sends the record that was read to the other tabs of the page, as message `as`: the household card shows it too.
 * `failed`: message for the user if the record can't be read.
 */
const shareWithTabs = (page: Page, store: RecordStore, { as = '', failed = '' }): RecordStore => ({
  async open() {
    const opened = await store.open()
    const read = opened && !opened.refused
    if (read && as) page.localBus.emit(as, opened.record ?? {})
    if (!read && failed) page.toast(failed, { at: 'bottom' })
    return opened
  },
})

const basic = (code: string) => recordByKey(hazardApi.getjbobj, code)

export const planStore = (page: Page, code: string): RecordStore =>
  combineStores({
    basic: shareWithTabs(page, basic(code), { as: 'planobj' }),
    plan: shareWithTabs(page, recordByKey(hazardApi.getlplane, code), { as: 'formInfo' }),
  })

export const workCardStore = (page: Page, code: string): RecordStore =>
  combineStores({
    work: shareWithTabs(page, recordByKey(hazardApi.getwcdata, code), {
      as: 'wkobj',
      failed: '明白工作卡数据请求失败！',
    }),
    basic: shareWithTabs(page, basic(code), { failed: '基本信息请求失败！' }),
  })

/** Both stores read a record by its own key, or else the record that belongs to the point. */
export const relocationStore = ({ guid, ...query }: Query): RecordStore =>
  guid
    ? recordByKey(hazardApi.getmoveavoiddetail, guid)
    : recordByKey(hazardApi.getBQBRdetailForZHD, pointCodeIn(query))
export const worksStore = ({ guid, ...query }: Query): RecordStore =>
  guid ? recordByKey(hazardApi.getmpdetail, guid) : recordByKey(hazardApi.getZLGCdetailForZHD, pointCodeIn(query))

/** All households that the point threatens. */
export async function loadHouseholds(UNIFIEDCODE: string) {
  if (!UNIFIEDCODE) return { rows: [], total: 0 }
  return readWholeList<Row>(await hazardApi.getbzbmlist(hazardToken(), { UNIFIEDCODE }))
}
