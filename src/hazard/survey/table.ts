/* Extends the form table for surveys. Adds rows that only surveys have, and settings that differ between the hazard
   kinds. */
import { createDegreesWarning } from '@/components/form/inputWarnings'
import { customRow, star, type FormTable } from '@/record/form/table'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'
import OtherReasonRow from './rows/OtherReasonRow.vue'
import PositionRow from './rows/PositionRow.vue'
import ReasonRow from './rows/ReasonRow.vue'
import TownRow from './rows/TownRow.vue'
import UnifiedCodeRow from './rows/UnifiedCodeRow.vue'

export interface SurveyFormTable extends FormTable {
  kind: HazardKind
  /** Messages from other forms on the same page, each with the field that the message fills. */
  messageFields?: { [message: string]: string }
  /**
   * 'other': if an existing record has no reason why the point was added, the form shows the text field in which the
   * user can type a reason.
   */
  emptyReason?: 'other'
  /** Initial values of a new record. */
  initialValues?: Row
}

export const unifiedCodeRow = customRow(UnifiedCodeRow, '统一编号', 'UNIFIEDCODE', {
  star: true,
  placeholder: '点击获取统一编号',
})
export const townRow = customRow(TownRow, '乡镇', 'TOWNNAME', { star: true, when: (form) => form.online })
export const longitudeRow = customRow(PositionRow, '经度', 'LONGITUDE', {
  ...star,
  warnAbout: createDegreesWarning(180),
})
export const latitudeRow = customRow(PositionRow, '纬度', 'LATITUDE', { ...star, warnAbout: createDegreesWarning(90) })
export const newPointReasonRow = customRow(ReasonRow, '新增原因', 'ZHDADDREASON')
export const otherNewPointReasonRow = customRow(OtherReasonRow, '其他新增原因', 'ZHDADDREASON', {
  when: (form) => !!form.flags.otherReason,
})
