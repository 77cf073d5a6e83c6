/*
 * Decides how a survey is saved on the server: what is sent, which record the save changes, and with which version it
 * is merged. All of this depends on the data source (`SJLY`). On the server, it gives each record its family and keys:
 *
 * | `SJLY`                       | family    | `SJLYID`                             | key of the record |
 * | ---------------------------- | --------- | ------------------------------------ | ----------------- |
 * | '1': quick report (速报)     | 'history' | key of the quick report              | `GUID`            |
 * | '2': patrol                  | 'history' | key of the declaration (`DECLAREID`) | `GUID`            |
 * | '3': survey project          | 'project' | the same as `F_DCXMID`               | `F_DCXMID`        |
 * | all others: the point itself | 'base'    | not needed                           | `UNIFIEDCODE`     |
 *
 * A `RecordSource` has the same values in `sjly` and `sjlyid`.
 */
import { dayText } from '@/core/dates'
import type { Survey } from '@/core/records'
import { recordFamilyOf, keyFieldOf, type RecordFamily, type RecordSource } from '../records'

/** Values that the host page of an embedded form provides at the moment of saving. */
export interface HostKeys {
  /** `GUID` of the survey record that the server has already created for the declaration. */
  ZhdGuid?: string
  /** Type of change to the point. */
  MODIFYTYPE?: string
  /** Key of the declaration that the survey belongs to. */
  DECLAREID?: string
}

/** Returns the record as it is sent to the server. Fields that the form does not show are sent back unchanged. */
export function recordToSave(record: Survey, target: RecordSource, hostKeys: HostKeys = {}): Survey {
  const body: Survey = JSON.parse(JSON.stringify(record))
  body.FILLTABLEDATE ||= dayText()
  const family = recordFamilyOf(target.sjly)
  if (family === 'base') return body
  body.SJLY = target.sjly
  // A new record may have no key in its source yet. Leave out `SJLYID` then, because this field must not be sent empty.
  if (target.sjlyid !== undefined) body.SJLYID = target.sjlyid
  else if (!body.SJLYID) delete body.SJLYID
  if (family === 'history') {
    body.GUID = hostKeys.ZhdGuid || body.GUID
    body.SJLYID = hostKeys.DECLAREID || body.SJLYID
  } else {
    body.MODIFYTYPE = hostKeys.MODIFYTYPE || body.MODIFYTYPE
    body.COUNTYCODE = body.COUNTY || body.COUNTYCODE
  }
  return body
}

/**
 * Returns the key of the server record that a save changes. '': the save creates a new record. `openedRecord`: the
 * record as it was opened, but with the key from its last save.
 */
export function keyOfRecordToChange(
  family: RecordFamily,
  target: RecordSource,
  openedRecord?: Survey,
  hostKeys?: HostKeys,
): string {
  if (family === 'base') return target.UNIFIEDCODE ?? ''
  return (family === 'history' && hostKeys?.ZhdGuid) || String(openedRecord?.[keyFieldOf(family)] ?? '')
}

/**
 * The version on the server that a save merges with the input, to keep the changes of colleagues. The table in
 * `serverSurveyStore.ts` shows which survey needs which version.
 */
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
  openedRecord: Survey,
  hostKeys: HostKeys,
): VersionToMerge {
  const family = recordFamilyOf(target.sjly)
  const isDeclared = family === 'history'
  // Before its approval, a declared point can't be found by its code.
  if (!source) return isDeclared ? 'nothing' : 'createdRecord'
  const openedKey = String(openedRecord[keyFieldOf(family)] ?? '')
  const changesOpenedRecord =
    recordFamilyOf(source.sjly) === family && keyOfRecordToChange(family, target, openedRecord, hostKeys) === openedKey
  if (changesOpenedRecord) return 'sameRecord'
  return isDeclared ? 'pointSurvey' : 'nothing'
}
