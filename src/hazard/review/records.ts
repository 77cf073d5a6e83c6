/* Record types and code lists that patrols, declarations and approvals share. */
import { parseRecord } from '@/common/script/request'
import { toOptionsCodedFromOne } from '@/core/options'
import type { Patrol, ReviewItem } from '@/core/records'
import type { Row } from '@/platform/types'
import { dict } from '@/record/codes'

/** Options of `UPDATETYPE`, `MODIFYTYPE` and `STATETYPE`: imported, added, changed ("U") or written off ("D"). */
export const changeTypeOptions = dict('XGLX')

/** Options of `SJLY`: the data source of a declaration under review. */
export const dataSourceOptions = toOptionsCodedFromOne('速报 巡排查 地灾调查项目 日常管理 搬迁避让 治理工程 风险调查')
/** Colours of the approval statuses: codes from the dictionary SHZT. */
const STATUS_COLOURS: { [code: string]: string } = {
  0: 'warn',
  1: 'good',
  2: 'bad',
  3: 'warn',
  4: 'warn',
  5: 'ink-2',
  6: 'bad',
  7: 'good',
}
/** CSS colour of an approval status; `undefined` for an unknown status. */
export function auditStatusColour(STATUS: unknown): string | undefined {
  const colour = STATUS_COLOURS[String(STATUS)]
  return colour && `var(--${colour})`
}

/** The record of a patrol. A task has at most one such record. Fields that the server adds are sent back unchanged. */
export interface XCRecordDto extends Patrol, Row {
  XCTIME: string
  /** A code from `patrolLevelOptions`. */
  XCLEVEL: string
  XCUNITNAME: string
  XCPEOPLE: string
  XCINFO: string
  STAYQUESTION: string
  DEALWAY: string
  NOTE: string
}

/** A row of the approval list. */
export interface AuditInfoDto extends ReviewItem, Row {
  DISASTERUNITNAME: string
  DISASTERTYPE: string
  LOCATION: string
  /** A code from `changeTypeOptions`. */
  UPDATETYPE: string
  /** Approval status: a code from the dictionary SHZT, like the `AUDITSTATUS` of records and declarations. */
  STATUS: string
  /** Opinion of the current user; empty or missing if the user has not given an opinion. */
  SHYJ?: string | null
  SBSJ: string
}

/** Fields of a declaration that its form does not show. A new declaration has these fields, too, with empty values. */
const HIDDEN_FIELDS = `
  THREATENHOME AUDITOR AUDITEDDATE MODIFIEDDATE STATUS MODIFYTIME SBDWQZ SBDWQZYEAR SBDWQZMONTH SBDWQZDAY GXSTATUS
  XHSTATUS ISDCXX ZLQD BQDW ZLFF JGSJ PROJECTGUID PROJECTNAME GLXM HFSTATUS DANGERLEVEL AUDITSTATUS MODIFYTYPE`
const SHOWN_FIELDS = `
  UNIFIEDCODE DISASTERUNITNAME DISASTERNAME DISASTERTYPE DISASTERLEVEL PROVINCE CITY COUNTY TOWN PROVINCENAME CITYNAME
  COUNTYNAME TOWNNAME DISTRICTCODE LOCATION VILLAGE TEAM YSJD YSWD SBDATE WXHS THREATENPEOPLE THREATENASSETS SCALE WXDX
  WXDXXQ STATETYPE JBXX XGCL SBDWYJ LXR LXRDH EDITOR HXSM FHHXTJ BQSJ BQHS BQRS FWXZ`

/** An empty declaration, for the change or the write-off of a point. */
export const emptyDeclaration = (): Row =>
  Object.fromEntries(
    `${SHOWN_FIELDS}${HIDDEN_FIELDS}`
      .trim()
      .split(/\s+/)
      .map((field) => [field, '']),
  )

/** Parses the record in a page query. The record is JSON text, which some pages encode twice. */
export function recordFromQuery(data = ''): Row | undefined {
  const record = parseRecord(data)
  if (record) return record
  try {
    return parseRecord(decodeURIComponent(data))
  } catch {
    // The text can't be decoded, so it holds no record.
    return undefined
  }
}
export function taskKeyFromQuery(data?: string): string {
  const task = recordFromQuery(data)
  return String(task?.guid || task?.GUID || '')
}
