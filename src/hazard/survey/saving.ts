import { dayText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { familyOf, keyOf, type Family, type RecordSource } from '../records'

/** What the page around an embedded form decides at the moment of saving. */
export interface HostKeys {
  /** Key of the history record that it made for this one. */
  ZhdGuid?: string
  /** How the point was changed. */
  MODIFYTYPE?: string
  /** The declaration that it goes with: the survey is found by it. */
  DECLAREID?: string
  /** The patrol that it belongs to: what is typed lies under its name. */
  patrol?: string
}

/** The whole record as it is saved; fields that no row shows go along as they came. */
export function recordToSave(record: Row, save: RecordSource, host: HostKeys = {}): Row {
  const body: Row = JSON.parse(JSON.stringify(record))
  body.FILLTABLEDATE ||= dayText()
  const family = familyOf(save.sjly)
  if (family === 'base') return body
  body.SJLY = save.sjly
  // A new record has no source yet, and an empty one is none.
  if (save.sjlyid !== undefined) body.SJLYID = save.sjlyid
  else if (!body.SJLYID) delete body.SJLYID
  if (family === 'history') {
    body.GUID = host.ZhdGuid || body.GUID
    body.SJLYID = host.DECLAREID || body.SJLYID
  } else {
    body.MODIFYTYPE = host.MODIFYTYPE || body.MODIFYTYPE
    body.COUNTYCODE = body.COUNTY || body.COUNTYCODE
  }
  return body
}

/** Which record a save on the server changes; '' makes a new one. `loaded`: the record as it came. */
export function keyToSave(family: Family, save: RecordSource, loaded: Row | undefined, host: HostKeys = {}): string {
  if (family === 'base') return save.UNIFIEDCODE ?? ''
  return (family === 'history' && host.ZhdGuid) || String(loaded?.[keyOf(family)] ?? '')
}
