/*
 * Records that forms, lists, maps, the phone database and the back-ends exchange. These types contain only the fields
 * that the app itself uses. All other fields are passed on unchanged.
 */
import type { Row } from '@/platform/types'

/**
 * Fields that link a record to the record from which it was made. `SJLY` is a code for the type of that other record,
 * and `SJLYID` is its key.
 */
interface Sourced {
  SJLY: string
  SJLYID: string
}

/** A survey of a hazard point of any kind. */
export interface SurveyRecord extends Sourced, Row {
  GUID: string
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
}

/** A patrol: the record of the inspection for one task. */
export interface PatrolRecord {
  GUID: string
  TASKGUID: string
  /** The patrol's result, a code of `patrolResultOptions`. The server may send a number. */
  ISYHDCHANGE: string | number
  /** Key of the declaration that belongs to the patrol. */
  DECLAREGUID?: string
}

/** A declaration: a request to add, change or write off a hazard point. */
export interface DeclarationRecord {
  GUID: string
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
  /** Purpose of the declaration: a code of `changeTypeOptions`, such as "U" (change) or "D" (write off). */
  STATETYPE: string
  /** Status of the approval. */
  AUDITSTATUS: string
}

/** A check: an inspection on site, for the declaration with the key `SJLYID`. */
export interface CheckRecord extends Sourced {
  GUID: string
  /** Status, a code of `checkStateOptions`. */
  HCZT: string
  HCYJ: string
  HCDATE: string
}

/** An entry in the list of approvals, pending or finished. */
export interface ReviewItem extends Sourced {
  GUID: string
  /** Key of the record to approve. */
  BUSINESSID: string
  UNIFIEDCODE: string
}

/** The ranges drawn for a hazard point on one layer. */
export interface RangeRecord extends Sourced {
  GUID: string
  /** Key of the range after its approval. Before the approval, `GUID` identifies the range. */
  SPATIALID: string
  /** Code of the hazard point. */
  SUBCODE: string
  LAYERID: string
  /** The shapes as JSON text. */
  BOUNDARY: string
}
