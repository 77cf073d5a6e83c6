import type { Query, Row } from '@/platform/types'
import type { RecordSource } from '../records'

/** Settings that an embedded survey form gets from its host page. */
export interface HostSettings {
  UNIFIEDCODE?: string
  SJLY?: string
  SJLYID?: string
  /** Not empty: the form belongs to a patrol. */
  origin?: string
  /** Key of the declaration that the survey belongs to. */
  DECLAREID?: string
}

export interface SurveyRecords {
  /** The record to read. `undefined`: a new record. */
  source?: RecordSource
  /** The record to save to. It can differ from the one that was read. */
  target: RecordSource
  /** Values for a new record, which the previous page passes in the query. */
  preset: Row
}

const withoutUndefined = (row: Row): Row =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined))

/**
 * Returns the records for a form that is a page of its own: it edits a record from a list, or creates a point. A new
 * point belongs to a project unless `projectType` is ''.
 */
export function sourceAndTargetForPage(q: Query, online: boolean): SurveyRecords {
  const { sjly = '', sjlyid, UNIFIEDCODE = '' } = q
  const isExisting = online ? !!sjly : !!UNIFIEDCODE
  const ofProject = q.projectType !== ''
  const preset = ofProject ? withoutUndefined({ F_PROJECTID: q.PROJECTID, F_PROJECTNAME: q.PROJECTNAME }) : {}
  if (!isExisting) return { target: { sjly: ofProject ? '3' : '', UNIFIEDCODE: '' }, preset }
  const source = { sjly, sjlyid, UNIFIEDCODE }
  // A record on the phone keeps the source with which it was downloaded.
  if (!online) return { source, target: { UNIFIEDCODE }, preset }
  return { source, target: { ...source, sjly: ofProject ? '3' : sjly }, preset }
}

/**
 * Returns which record an embedded survey form reads, and which one it saves to. In a patrol, the form does not change
 * the record of the point: it saves a separate record, which needs approval.
 */
export function sourceAndTargetForEmbedded(host: HostSettings, online: boolean): SurveyRecords {
  const { UNIFIEDCODE = '', SJLY = '', SJLYID = '', DECLAREID } = host
  if (DECLAREID) {
    const source = { sjly: '2', sjlyid: DECLAREID, UNIFIEDCODE }
    return { source, target: source, preset: {} }
  }
  const source: RecordSource = { UNIFIEDCODE }
  if (online && UNIFIEDCODE) Object.assign(source, { sjly: SJLY, sjlyid: SJLYID })
  const patrol = online && host.origin
  return { source: UNIFIEDCODE ? source : undefined, target: patrol ? { ...source, sjly: '2' } : source, preset: {} }
}

/**
 * Returns the draft keys of a survey, which are the same online and offline. A key consists of the point's code and the
 * source of the record, because a point has one record for each source. The second key is the one that the record had
 * before its upload.
 */
export function surveyDraftKeys(record: Row, read: RecordSource): string[] {
  const code = record.UNIFIEDCODE || read.UNIFIEDCODE || ''
  const [source, id] = [record.SJLY || read.sjly || '', record.SJLYID || read.sjlyid || '']
  // A record that was created on the phone has no source key until it is uploaded.
  const withoutSource = id ? [`${code}:${source}:`] : []
  return [`${code}:${source}:${id}`, ...withoutSource]
}
