import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { readRecordSentAsJsonText, createViewStoreFromJsonText } from '@/hazard/watched/jsonTextStore'
import type { Row } from '@/platform/types'
import type { RecordStore } from '@/record/store'

/** Reads the crack widths that were measured at a point, and returns those that `passes` accepts. */
async function widthsOf(UNIFIEDCODE: string, passes: (width: Row) => boolean) {
  const { found, refused } = await readRecordSentAsJsonText<Row[]>(monitorRecordApi.GetHistory, UNIFIEDCODE)
  return { widths: refused ? undefined : (Array.isArray(found) ? found : []).filter(passes), refused }
}

/** A patrol of a watched slope (群测群防巡查), with the crack widths that were measured on it. */
export const createSlopePatrolStore = (GUID: string): RecordStore => ({
  async open(show) {
    const patrol = await createViewStoreFromJsonText(monitorRecordApi.getDetail, GUID).open()
    if (!patrol?.record) return patrol
    const { record } = patrol
    show?.(patrol)
    const { widths, refused } = await widthsOf(
      record.UNIFIEDCODE,
      ({ MONITORTIME }) => MONITORTIME === record.MONITORTIME,
    )
    return { ...patrol, record: { ...record, widths }, refused }
  },
})

/** All widths that were ever measured at one crack. */
export const createCrackWidthsStore = (UNIFIEDCODE: string, MONITORPOINTCODE: string): RecordStore => ({
  async open() {
    const { widths, refused } = await widthsOf(UNIFIEDCODE, (width) => width.MONITORPOINTCODE === MONITORPOINTCODE)
    return refused ? { refused } : { record: { widths } }
  },
})
