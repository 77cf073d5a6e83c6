import type { Query, Row } from '@/platform/types'
import type { RecordSource } from '../records'

/** What the page around an embedded form tells it. */
export interface HostSettings {
  UNIFIEDCODE?: string
  SJLY?: string
  SJLYID?: string
  /** Not empty: the form belongs to a patrol. */
  origin?: string
  /** The declaration whose record this is. */
  DECLAREID?: string
}

export interface Opening {
  /** Nothing: a new record. */
  read?: RecordSource
  /** Where it will be saved, which is another question than where it came from. */
  save: RecordSource
  /** What the opener knows of a new record. */
  preset: Row
}

const given = (row: Row): Row => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined))

/** A page: a record out of a list, or a new point, of a project unless the opener says otherwise. */
export function openedByPage(q: Query, online: boolean): Opening {
  const { sjly = '', sjlyid, UNIFIEDCODE = '' } = q
  const edits = online ? !!sjly : !!UNIFIEDCODE
  const ofProject = q.projectType !== ''
  const preset = ofProject ? given({ F_PROJECTID: q.PROJECTID, F_PROJECTNAME: q.PROJECTNAME }) : {}
  if (!edits) return { save: { sjly: ofProject ? '3' : '', UNIFIEDCODE: '' }, preset }
  const source = { sjly, sjlyid, UNIFIEDCODE }
  // On the phone a record keeps the source that it was downloaded with.
  if (!online) return { read: source, save: { UNIFIEDCODE }, preset }
  return { read: source, save: { ...source, sjly: ofProject ? '3' : sjly }, preset }
}

/** Within another page. What a patrol says of a point is another record, for its approval to decide on. */
export function openedByHost(host: HostSettings, online: boolean): Opening {
  const { UNIFIEDCODE = '', SJLY = '', SJLYID = '', DECLAREID } = host
  if (DECLAREID) {
    const source = { sjly: '2', sjlyid: DECLAREID, UNIFIEDCODE }
    return { read: source, save: source, preset: {} }
  }
  const source: RecordSource = { UNIFIEDCODE }
  if (online && UNIFIEDCODE) Object.assign(source, { sjly: SJLY, sjlyid: SJLYID })
  const patrol = online && host.origin
  return { read: UNIFIEDCODE ? source : undefined, save: patrol ? { ...source, sjly: '2' } : source, preset: {} }
}

/**
 * What a survey record is called wherever it lies: by its point, and by what it came from, since a point has a record of
 * each. Then what it was called before.
 */
export function surveyNames(record: Row, read: RecordSource): string[] {
  const code = record.UNIFIEDCODE || read.UNIFIEDCODE || ''
  const [source, id] = [record.SJLY || read.sjly || '', record.SJLYID || read.sjlyid || '']
  // A new one of the phone has no source until it has gone up.
  const unsent = id ? [`${code}:${source}:`] : []
  return [`${code}:${source}:${id}`, ...unsent]
}
