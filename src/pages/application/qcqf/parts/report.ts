/* Parts that the reports about watched points share: position, photos, reporter, and the store. */
import { session } from '@/common/script/session'
import type { HazardResponse } from '@/common/hazard/hazardCall'
import type { SaveResult } from '@/common/types'
import { dayText } from '@/core/dates'
import { device, isPositionAllowed } from '@/platform/device'
import type { PositionFix, Row } from '@/platform/types'
import { outcomeOf, type FindSent, type FormStore } from '@/record/form/store'
import { photos, type SaveMessages, type Section } from '@/record/form/table'

export const saveMessages: SaveMessages = {
  busy: '正在保存...',
  done: '保存成功!',
  withTick: true,
  doneAt: 'bottom',
  failed: '保存失败!',
  failedAlways: true,
  leaveAfter: 500,
}
export const createPhotoSection = (title: string): Section => ({ title, rows: [photos('', 'PHOTOS', { atOnce: 6 })] })

/** Returns the fields that name the reporter, who is the signed-in user. */
export const reporterFields = (): Row => ({ UPLOADNAME: session.user().RealName, UPLOADID: session.userId() })

/** Returns the report with the time of the save, unless the report is about an earlier day. */
const withSaveTime = (record: Row, at: string): Row =>
  record.MONITORTIME && dayText(record.MONITORTIME) === dayText(at) ? { ...record, MONITORTIME: at } : record

/** Module ids of the photos: one for reports about watched points, and one for reports of a danger. */
export const WATCHED_PHOTOS_MODULE_ID = 'dcd1d0aa-1d51-4142-ae82-db812158b0da'
export const DANGER_PHOTOS_MODULE_ID = '86863CDB-BCA2-4083-87A6-6e5AD8154CCE'
const typeCode = '0105EAEE-30FE-47F4-92A9-B7F8EAC95C59'

interface ReportOptions {
  draftKey: string
  moduleId: string
  blank: () => Row
  /** `position` is `undefined` if the phone has not found its position before the save. */
  send: (record: Row, position: PositionFix | undefined) => Promise<HazardResponse<SaveResult>>
  find: FindSent<Row>
  /** Fields that load after the form has opened. A save does not wait for them. */
  readLateFields?: () => Promise<Row | undefined>
}
/** Store for a new report. The phone generates the key of the report. */
export function createStoreForNewReport({
  draftKey,
  moduleId,
  blank,
  send,
  find,
  readLateFields,
}: ReportOptions): FormStore {
  // The user can fill in the report before they answer the question for the permission.
  const locate = () => device.locate({ datum: 'wgs84', permissionTimeout: 10 * 60_000 })
  // Satellites often need longer than one attempt. But don't ask a user again who has refused.
  const findPosition = () =>
    locate()
      .then(async (at) => at ?? ((await isPositionAllowed()) ? locate() : undefined))
      .then((at) => at && { at })
  return {
    draftKey,
    appendOnly: 'many',
    photoTarget: { moduleId, typeCode },
    open: async (GUID) => ({
      record: { GUID, ...blank(), PHOTOS: [] },
      isNew: true,
      // Look for the position again for each report: the form may stay open, and the user may have moved on.
      lateFields: [findPosition(), ...(readLateFields ? [readLateFields()] : [])],
    }),
    async save({ at: position, ...record }, { at }) {
      const reply = await send(withSaveTime(record, at), position)
      return outcomeOf(reply, ({ Result }) => ({ keys: [Result?.resultdata ?? record.GUID] }))
    },
    find: ({ data, at }) => find({ data: withSaveTime(data, at), at }),
  }
}
