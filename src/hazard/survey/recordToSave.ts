import { dayText } from '@/core/dates'
import type { Survey } from '@/core/records'
import { recordFamilyOf, keyFieldOf, type RecordFamily, type RecordSource } from '../records'

/** Values that the host page of an embedded form provides at the moment of saving. */
export interface HostKeys {
  /** Key of the survey record that the server has already created for the declaration. */
  ZhdGuid?: string
  /** Type of change to the point. */
  MODIFYTYPE?: string
  /** Key of the declaration that the survey belongs to. */
  DECLAREID?: string
}

/** Returns the record as it is sent to the server. Fields that the form does not show are sent back unchanged. */
export function recordToSave(record: Survey, target: RecordSource, keys: HostKeys = {}): Survey {
  const body: Survey = JSON.parse(JSON.stringify(record))
  body.FILLTABLEDATE ||= dayText()
  const family = recordFamilyOf(target.sjly)
  if (family === 'base') return body
  body.SJLY = target.sjly
  // A new record may have no key in its source yet. Leave out `SJLYID` then, because this field must not be sent empty.
  if (target.sjlyid !== undefined) body.SJLYID = target.sjlyid
  else if (!body.SJLYID) delete body.SJLYID
  if (family === 'history') {
    body.GUID = keys.ZhdGuid || body.GUID
    body.SJLYID = keys.DECLAREID || body.SJLYID
  } else {
    body.MODIFYTYPE = keys.MODIFYTYPE || body.MODIFYTYPE
    body.COUNTYCODE = body.COUNTY || body.COUNTYCODE
  }
  return body
}

/**
 * Returns the key of the server record that a save changes. '': the save creates a new record. `loaded`: the record as
 * it was read.
 */
export function keyOfRecordToChange(
  family: RecordFamily,
  target: RecordSource,
  loaded?: Survey,
  keys?: HostKeys,
): string {
  if (family === 'base') return target.UNIFIEDCODE ?? ''
  return (family === 'history' && keys?.ZhdGuid) || String(loaded?.[keyFieldOf(family)] ?? '')
}

/** The version on the server that a save merges with the input, to keep the changes of colleagues. */
export type VersionToMerge =
  /** The record that the form has read, and that the save changes. */
  | 'sameRecord'
  /** The survey of the point. The form shows a copy of it, which the save adds to a declaration. */
  | 'pointSurvey'
  /** The record that an earlier save of this form has created. */
  | 'createdRecord'
  | 'nothing'
/** `source`: where the form has read its survey. `undefined`: the survey was new when the form opened. */
export function versionToMerge(
  source: RecordSource | undefined,
  target: RecordSource,
  loaded: Survey,
  keys: HostKeys,
): VersionToMerge {
  const family = recordFamilyOf(target.sjly)
  const isDeclared = family === 'history'
  // Before its approval, a declared point can't be found by its code.
  if (!source) return isDeclared ? 'nothing' : 'createdRecord'
  const loadedKey = String(loaded[keyFieldOf(family)] ?? '')
  const changesLoadedRecord =
    recordFamilyOf(source.sjly) === family && keyOfRecordToChange(family, target, loaded, keys) === loadedKey
  if (changesLoadedRecord) return 'sameRecord'
  return isDeclared ? 'pointSurvey' : 'nothing'
}
