/*
 * The records that forms, lists, maps, the phone and the server hand to each other, with the fields by which they find
 * each other. What else a record holds goes along unread.
 */
import type { Row } from '@/platform/types'

/** What `SJLYID` means depends on `SJLY`: the source that a record came from, and its key there. */
interface Sourced {
  SJLY: string
  SJLYID: string
}

/** A survey of a hazard point, of any kind. */
export interface SurveyHead extends Sourced, Row {
  GUID: string
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
}

/** A patrol, the answer to one task. */
export interface PatrolRecord {
  GUID: string
  TASKGUID: string
  /** `patrolAnswers`; the server may send a number. */
  ISYHDCHANGE: string | number
  /** The declaration that was filed with it. */
  DECLAREGUID?: string
}

/** The change or the write-off of a point. */
export interface DeclarationRecord {
  GUID: string
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
  /** "U" changed, "D" written off. */
  STATETYPE: string
  /** How far its approval has come. */
  AUDITSTATUS: string
}

/** A check on site: of the declaration `SJLYID`. */
export interface CheckRecord extends Sourced {
  GUID: string
  /** `checkStates` */
  HCZT: string
  HCYJ: string
  HCDATE: string
}

/** What somebody has to approve, or has. */
export interface ReviewItem extends Sourced {
  GUID: string
  /** Key of the record under review. */
  BUSINESSID: string
  UNIFIEDCODE: string
}

/** What was drawn for a point on one layer. */
export interface RangeRecord extends Sourced {
  GUID: string
  /** Names it once it is approved; before that `GUID` does. */
  SPATIALID: string
  /** Code of the point. */
  SUBCODE: string
  LAYERID: string
  /** JSON text of its shapes. */
  BOUNDARY: string
}
