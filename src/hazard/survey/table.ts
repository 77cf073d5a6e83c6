/* What survey forms have beyond other forms: their own rows, and the traits in which kinds differ. */
import { noDegrees } from '@/components/form/doubts'
import { own, star, type FormTable } from '@/record/form/table'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'
import OtherReasonRow from './rows/OtherReasonRow.vue'
import PositionRow from './rows/PositionRow.vue'
import ReasonRow from './rows/ReasonRow.vue'
import TownRow from './rows/TownRow.vue'
import UnifiedCodeRow from './rows/UnifiedCodeRow.vue'

export interface SurveyTable extends FormTable {
  kind: HazardKind
  /** Messages of the form around this one, and the field that each fills. */
  hears?: { [message: string]: string }
  /** A record without a reason opens as one with a reason of its own. */
  emptyReason?: 'other'
  /** What a new record holds beside its empty fields. */
  starts?: Row
  /** Fields that the phone has no column for: they are kept beside the row. */
  beside?: string[]
}

export const unifiedCode = own(UnifiedCodeRow, '统一编号', 'UNIFIEDCODE', {
  star: true,
  placeholder: '点击获取统一编号',
})
export const town = own(TownRow, '乡镇', 'TOWNNAME', { star: true, when: (form) => form.online })
export const longitude = own(PositionRow, '经度', 'LONGITUDE', { ...star, doubt: noDegrees(180) })
export const latitude = own(PositionRow, '纬度', 'LATITUDE', { ...star, doubt: noDegrees(90) })
export const reason = own(ReasonRow, '新增原因', 'ZHDADDREASON')
export const otherReason = own(OtherReasonRow, '其他新增原因', 'ZHDADDREASON', {
  when: (form) => !!form.flags.otherReason,
})
