/*
 * Records that forms, lists, maps, the phone database and the back-ends exchange. These types contain only the fields
 * that the app itself uses. All other fields are passed on unchanged.
 */

/** A value as a back-end sends it: mostly text, but some send numbers, or null for an empty field. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any
type Value = any

/**
 * Fields that link a record to the record from which it was made. `SJLY` is a code for the type of that other record,
 * and `SJLYID` is its key.
 */
interface Sourced {
  SJLY?: Value
  SJLYID?: Value
}
/** Where a hazard point lies. */
interface Placed {
  LONGITUDE?: Value
  LATITUDE?: Value
  COUNTY?: Value
  LOCATION?: Value
}

/** A hazard point in a list. */
export interface HazardPoint extends Sourced, Placed {
  GUID?: Value
  UNIFIEDCODE?: Value
  DISASTERTYPE?: Value
  DISASTERNAME?: Value
  AUDITSTATUS?: Value
}

/** The survey of a hazard point of any kind. */
export interface Survey extends Sourced, Placed {
  GUID?: Value
  /** Key of the survey in a survey project. */
  F_DCXMID?: Value
  F_PROJECTID?: Value
  UNIFIEDCODE?: Value
  DISASTERTYPE?: Value
  DISASTERUNITNAME?: Value
  DISASTERNAME?: Value
  CITY?: Value
  COUNTYCODE?: Value
  COUNTYNAME?: Value
  TOWN?: Value
  TOWNNAME?: Value
  VILLAGE?: Value
  FILLTABLEDATE?: Value
  MODIFYTYPE?: Value
  CREATORUSERID?: Value
  CREATEUSER?: Value
}

/** A patrol: the record of the inspection for one task. */
export interface Patrol {
  GUID?: Value
  TASKGUID?: Value
  /** The patrol's result, a code of `patrolResultOptions`. */
  ISYHDCHANGE?: Value
  /** Key of the declaration that belongs to the patrol. */
  DECLAREGUID?: Value
  XCLEVEL?: Value
  XCUNITNAME?: Value
  XCPEOPLE?: Value
  XCINFO?: Value
  STAYQUESTION?: Value
  DEALWAY?: Value
  NOTE?: Value
  CREATORUSERID?: Value
}

/** A declaration: a request to add, change or write off a hazard point. */
export interface Declaration extends Sourced, Placed {
  GUID?: Value
  UNIFIEDCODE?: Value
  DISASTERTYPE?: Value
  DISASTERUNITNAME?: Value
  /** Same text as `DISASTERUNITNAME`: the server expects both fields. */
  DISASTERNAME?: Value
  /** Purpose of the declaration: a code of `changeTypeOptions`, such as "U" (change) or "D" (write off). */
  STATETYPE?: Value
  /** Status of the approval. */
  AUDITSTATUS?: Value
  OCCURTIME?: Value
  SCALE?: Value
  /** Threatened objects (威胁对象), such as houses or roads. */
  WXDX?: Value
  /** Number of threatened households (威胁户数). */
  WXHS?: Value
  /** The same as `WXDX`, in a declaration that began as a copy of a survey. */
  THREATENOBJECT?: Value
  /** The address, as the form shows it. */
  place?: Value
  /** The position in degrees, minutes and seconds, as the form shows it. */
  orzLongitude?: Value
  orzLatitude?: Value
}

/** A check: an inspection on site, for the declaration with the key `SJLYID`. */
export interface CheckRecord extends Sourced {
  GUID?: Value
  /** Status, a code of `checkStateOptions`. */
  HCZT?: Value
  /** Opinion of the checker (核查意见). Empty until the check is done. */
  HCYJ?: Value
  /** Time of the check. */
  HCDATE?: Value
}

/** An entry in the list of approvals, pending or finished. */
export interface ReviewItem extends Sourced {
  GUID?: Value
  /** Key of the record to approve. */
  BUSINESSID?: Value
  UNIFIEDCODE?: Value
  STATUS?: Value
  /** When the record was sent for approval (上报时间). */
  SBSJ?: Value
  /** Status of the check that the approval has demanded. */
  HCZT?: Value
}

/** A level of an approval with its decision, if there is one. */
export interface ApprovalDecision {
  /** Level: 3 county, 2 city, 1 province. 0: a check on site. */
  SHJB?: Value
  /** Name of the user who decides. */
  NAME?: Value
  /** Opinion (审批意见). Empty until the decision. */
  SHYJ?: Value
  /** Result (审批结果), as a code. */
  SHRESULT?: Value
  AUDITTIME?: Value
}

/** Input of the user who decides about an approval or a check. */
export interface DecisionInput {
  /** Result: "通过" or "不通过" in the form, "1" or "0" on the server. */
  ISTG?: Value
  /** The user's opinion (意见). */
  OPTION?: Value
  /** "1": the approval demands a check on site (现场核查). */
  ISHC?: Value
  /** The user who will check (核查人): login name and real name. */
  HCR?: Value
  HCRREALNAME?: Value
}

/** The ranges drawn for a hazard point on one layer. */
export interface RangeRecord extends Sourced {
  GUID?: Value
  /** Key of the range after its approval. Before the approval, `GUID` identifies the range. */
  SPATIALID?: Value
  /** Code of the hazard point. */
  SUBCODE?: Value
  LAYERID?: Value
  SPATIALNAME?: Value
  /** The shapes as JSON text. */
  BOUNDARY?: Value
}
