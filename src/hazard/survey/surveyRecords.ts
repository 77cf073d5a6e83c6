/* Decides which record a survey form reads, which record it saves, and which draft keys it uses. */
import type { Survey } from '@/core/records'
import type { Query, Row } from '@/platform/types'
import type { RecordFamily, RecordSource } from '../records'

/** Data sources of records (`sjly`). */
export const PATROL_SOURCE = '2'
const PROJECT_SOURCE = '3'

/** Settings that an embedded survey form gets from its host page. */
export interface HostSettings {
  UNIFIEDCODE?: string
  SJLY?: string
  SJLYID?: string
  /** Not empty: the form belongs to a patrol. */
  origin?: string
  /** Key of the declaration that the survey belongs to. */
  DECLAREID?: string
  /** Draft key of the patrol that the survey belongs to. */
  patrolDraftKey?: string
}

export interface SurveySourceAndTarget {
  /** The record to read. `undefined`: a new record. */
  source?: RecordSource
  /** The record to save. This can be another record than `source`. */
  target: RecordSource
  /** Values for a new record, which the previous page passes in the query. */
  preset: Survey
  /** Draft key of the patrol that the survey belongs to. */
  patrolDraftKey?: string
}

const withoutUndefined = (row: Row): Row =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined))

/**
 * Returns which record a survey form reads and which record it saves, if the form is a separate page. New points, and
 * records that are edited online, are saved in a survey project unless `projectType` is ''.
 */
export function sourceAndTargetForPage(query: Query, online: boolean): SurveySourceAndTarget {
  const { sjly = '', sjlyid, UNIFIEDCODE = '' } = query
  const isExisting = online ? !!sjly : !!UNIFIEDCODE
  const isInProject = query.projectType !== ''
  const preset = isInProject ? withoutUndefined({ F_PROJECTID: query.PROJECTID, F_PROJECTNAME: query.PROJECTNAME }) : {}
  if (!isExisting) return { target: { sjly: isInProject ? PROJECT_SOURCE : '', UNIFIEDCODE: '' }, preset }
  const source = { sjly, sjlyid, UNIFIEDCODE }
  // A record on the phone keeps the source with which it was downloaded.
  if (!online) return { source, target: { UNIFIEDCODE }, preset }
  return { source, target: { ...source, sjly: isInProject ? PROJECT_SOURCE : sjly }, preset }
}

/**
 * Returns which record an embedded survey form reads, and which record it saves. If a patrol is edited online, the form
 * does not change the record of the point: it saves a separate record, which needs approval.
 */
export function sourceAndTargetForEmbedded(host: HostSettings, online: boolean): SurveySourceAndTarget {
  const { UNIFIEDCODE = '', SJLY = '', SJLYID = '', DECLAREID } = host
  const others = { preset: {}, patrolDraftKey: host.patrolDraftKey }
  if (DECLAREID) {
    const source = { sjly: PATROL_SOURCE, sjlyid: DECLAREID, UNIFIEDCODE }
    return { source, target: source, ...others }
  }
  const isExisting = !!UNIFIEDCODE
  // The phone has only one survey for each point, whatever its source is.
  const record: RecordSource = online && isExisting ? { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE } : { UNIFIEDCODE }
  const savesForPatrol = online && !!host.origin
  return {
    source: isExisting ? record : undefined,
    target: savesForPatrol ? { ...record, sjly: PATROL_SOURCE } : record,
    ...others,
  }
}

/**
 * Returns the draft keys of a survey that is new or belongs to a patrol: first the current key, then earlier keys.
 * Other surveys have these keys only until their record is loaded: see `surveyDraftKeys`.
 */
export function newSurveyDraftKeys(
  family: RecordFamily,
  { target, preset, patrolDraftKey }: SurveySourceAndTarget,
): string[] {
  const name = patrolDraftKey || target.sjlyid || target.UNIFIEDCODE
  if (name) return [`${family}:${name}`]
  // The user may have begun the new point without a project. Then the key of its draft contains no project.
  return [...new Set([`${family}:new ${preset.F_PROJECTID ?? ''}`, `${family}:new `])]
}

/**
 * Returns the draft keys of an existing survey, which are the same online and offline. A draft key consists of the
 * point's code, the data source, and the key of the record in that source. If the record was created on the phone, its
 * draft may still have an earlier draft key, without the last part.
 */
export function surveyDraftKeys(record: Survey, source: RecordSource): string[] {
  const code = record.UNIFIEDCODE || source.UNIFIEDCODE || ''
  const sjly = record.SJLY || source.sjly || ''
  const sjlyid = record.SJLYID || source.sjlyid || ''
  // Before its upload, a record that was created on the phone has no key in its source.
  const withoutLastPart = sjlyid ? [`${code}:${sjly}:`] : []
  return [`${code}:${sjly}:${sjlyid}`, ...withoutLastPart]
}
