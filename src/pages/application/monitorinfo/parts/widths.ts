import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { FAILED, textOf, textStore } from '@/hazard/watched/textStore'
import type { Row } from '@/platform/types'
import type { RecordStore } from '@/record/store'

/** All widths that were ever measured at a point and pass; nothing: they could not be read. */
async function widthsOf(UNIFIEDCODE: string, passes: (width: Row) => boolean): Promise<Row[] | undefined> {
  const answer = await textOf<Row[]>(monitorRecordApi.GetHistory, UNIFIEDCODE)
  return answer && (Array.isArray(answer.found) ? answer.found : []).filter(passes)
}

/** A patrol with the widths that were taken on it. */
export const patrolWithWidths = (GUID: string): RecordStore => ({
  async open(show) {
    const patrol = await textStore(monitorRecordApi.getDetail, GUID).open()
    if (!patrol?.record) return patrol
    const { record } = patrol
    show?.(patrol)
    const widths = await widthsOf(record.UNIFIEDCODE, ({ MONITORTIME }) => MONITORTIME === record.MONITORTIME)
    return { ...patrol, record: { ...record, widths }, refused: widths ? undefined : FAILED }
  },
})

/** All widths of one crack. */
export const crackStore = (UNIFIEDCODE: string, MONITORPOINTCODE: string): RecordStore => ({
  async open() {
    const widths = await widthsOf(UNIFIEDCODE, (width) => width.MONITORPOINTCODE === MONITORPOINTCODE)
    return widths ? { record: { widths } } : { refused: FAILED }
  },
})
