/* Stores for the documents of a hazard point: prevention plan, work card, relocation, engineering works, households. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { readWholeList } from '@/common/script/request'
import type { Page, Query, Row } from '@/platform/types'
import { combineStores, type RecordStore } from '@/record/store'
import { recordStoreByKey } from '../recordByKey'

/** Returns the unified code of the point from a page query. Some pages call it `DISASTERCODE` or `guid`. */
export const pointCodeFromQuery = ({ UNIFIEDCODE, DISASTERCODE, guid }: Query): string =>
  UNIFIEDCODE || DISASTERCODE || guid || ''

/**
 * Returns a store that also sends the record to the other tabs of the page, because the household cards show data from
 * it. `message`: name of the message that contains the record. Without a name, the record is not sent. `failureText`:
 * text for the user if the record can't be read.
 */
const shareWithTabs = (page: Page, store: RecordStore, { message = '', failureText = '' }): RecordStore => ({
  async open() {
    const opened = await store.open()
    const read = opened && !opened.refused
    if (read && message) page.localBus.emit(message, opened.record ?? {})
    if (!read && failureText) page.toast(failureText, { at: 'bottom' })
    return opened
  },
})

const basic = (code: string) => recordStoreByKey(hazardApi.getjbobj, code)

export const createPreventionPlanStore = (page: Page, code: string): RecordStore =>
  combineStores({
    basic: shareWithTabs(page, basic(code), { message: 'planobj' }),
    plan: shareWithTabs(page, recordStoreByKey(hazardApi.getlplane, code), { message: 'formInfo' }),
  })

export const createWorkCardStore = (page: Page, code: string): RecordStore =>
  combineStores({
    work: shareWithTabs(page, recordStoreByKey(hazardApi.getwcdata, code), {
      message: 'wkobj',
      failureText: '明白工作卡数据请求失败！',
    }),
    basic: shareWithTabs(page, basic(code), { failureText: '基本信息请求失败！' }),
  })

/**
 * `createRelocationStore` reads a relocation, `createEngineeringWorksStore` engineering works. Both use the key `guid`
 * of the query. If the query has no `guid`, they use the code of the point.
 */
export const createRelocationStore = ({ guid, ...query }: Query): RecordStore =>
  guid
    ? recordStoreByKey(hazardApi.getmoveavoiddetail, guid)
    : recordStoreByKey(hazardApi.getBQBRdetailForZHD, pointCodeFromQuery(query))
export const createEngineeringWorksStore = ({ guid, ...query }: Query): RecordStore =>
  guid
    ? recordStoreByKey(hazardApi.getmpdetail, guid)
    : recordStoreByKey(hazardApi.getZLGCdetailForZHD, pointCodeFromQuery(query))

/** Reads the list of all households that the point threatens. */
export async function loadHouseholds(UNIFIEDCODE: string) {
  if (!UNIFIEDCODE) return { rows: [], total: 0 }
  return readWholeList<Row>(await hazardApi.getbzbmlist(hazardToken(), { UNIFIEDCODE }))
}
