/* What the reports of watched points have in common: position, photos, and one record a report. */
import { session } from '@/common/script/session'
import type { HazardAnswer } from '@/common/hazard/hazardCall'
import type { SaveResult } from '@/common/types'
import { dayText } from '@/core/dates'
import { device } from '@/platform/device'
import type { Fix, Row } from '@/platform/types'
import { answered, type Find, type FormStore } from '@/record/form/store'
import { photos, type SaveWords, type Section } from '@/record/form/table'

export const saving: SaveWords = {
  busy: '正在保存...',
  done: '保存成功!',
  marked: true,
  doneAt: 'bottom',
  failed: '保存失败!',
  failedAlways: true,
  leaveAfter: 500,
}
export const photoSection = (title: string): Section => ({ title, rows: [photos('', 'PHOTOS', { atOnce: 6 })] })

/** Who reports. */
export const reporter = (): Row => ({ UPLOADNAME: session.user().RealName, UPLOADID: session.userId() })

/** A report is of the time of its save, unless it was begun on an earlier day and is of that day. */
const timed = (record: Row, at: string): Row =>
  record.MONITORTIME && dayText(record.MONITORTIME) === dayText(at) ? { ...record, MONITORTIME: at } : record

/** Photos of what was seen at a point; a danger has a module of its own. */
export const WATCHED = 'dcd1d0aa-1d51-4142-ae82-db812158b0da'
export const DANGER = '86863CDB-BCA2-4083-87A6-6e5AD8154CCE'
const typeCode = '0105EAEE-30FE-47F4-92A9-B7F8EAC95C59'

interface Report {
  keptAs: string
  moduleId: string
  blank: () => Row
  /** Gets the position if the phone knows it by then. */
  send: (record: Row, here: Fix | undefined) => Promise<HazardAnswer<SaveResult>>
  find: Find<Row>
  /** What nobody waits for. */
  late?: () => Promise<Row | undefined>
}
/** A new report, under a key of this phone. */
export function newReport({ keptAs, moduleId, blank, send, find, late }: Report): FormStore {
  const here = device.locate({ datum: 'wgs84' }).then((at) => at && { at })
  return {
    keptAs,
    onlyAdds: 'many',
    photos: { moduleId, typeCode },
    open: async (GUID) => ({
      record: { GUID, ...blank(), PHOTOS: [] },
      isNew: true,
      late: [here, ...(late ? [late()] : [])],
    }),
    async save({ at: here, ...record }, { at }) {
      const reply = await send(timed(record, at), here)
      return answered(reply, ({ Result }) => ({ keys: [Result?.resultdata ?? record.GUID] }))
    },
    find: ({ data, at }) => find({ data: timed(data, at), at }),
  }
}
