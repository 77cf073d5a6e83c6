/* What the reports of watched points have in common: position, photos, and one record a report. */
import { session } from '@/common/script/session'
import type { Answered } from '@/common/hazard/hazardCall'
import type { SaveResult } from '@/common/types'
import { timeText } from '@/core/dates'
import { device } from '@/platform/device'
import type { Fix, Row } from '@/platform/types'
import { answered, type FormStore } from '@/record/form/store'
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

/** Who reports, and when. */
export const reporter = (): Row => ({
  MONITORTIME: timeText(),
  UPLOADNAME: session.user().RealName,
  UPLOADID: session.userId(),
})

/** Photos of what was seen at a point; a danger has a module of its own. */
export const WATCHED = 'dcd1d0aa-1d51-4142-ae82-db812158b0da'
export const DANGER = '86863CDB-BCA2-4083-87A6-6e5AD8154CCE'
const typeCode = '0105EAEE-30FE-47F4-92A9-B7F8EAC95C59'

/**
 * A new report. Its key is made when the form opens and stays with the draft, so that one sent again is still one.
 * `send` gets the position if the phone knows it by then.
 */
export function newReport(
  draft: string,
  moduleId: string,
  blank: () => Row,
  send: (record: Row, at: Fix | undefined) => Promise<Answered<SaveResult>>,
  /** What nobody waits for. */
  late: () => Promise<Row | undefined> = async () => undefined,
): FormStore {
  const here = device.locate({ datum: 'wgs84' }).then((at) => at && { at })
  return {
    draft,
    onlyAdds: 'many',
    photos: { moduleId, typeCode },
    open: async (GUID) => ({ record: { GUID, ...blank(), PHOTOS: [] }, isNew: true, late: [here, late()] }),
    async save({ at, ...record }) {
      const reply = await send(record, at)
      return answered(reply, ({ Result }) => ({ keys: [Result?.resultdata ?? record.GUID] }))
    },
  }
}
