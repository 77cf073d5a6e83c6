/* The records that patrols, declarations and approvals pass around, and the lists behind their codes. */
import { parseResult } from '@/common/script/request'
import { numbered } from '@/core/options'
import type { PatrolRecord, ReviewItem } from '@/core/records'
import type { Row } from '@/platform/types'
import { dict } from '@/record/codes'

/** `UPDATETYPE`, `MODIFYTYPE` and `STATETYPE`: imported, added, changed ("U") or written off ("D"). */
export const changeTypes = dict('XGLX')

/** What a declaration under review came from: `SJLY`. */
export const sourceOptions = numbered('速报 巡排查 地灾调查项目 日常管理 搬迁避让 治理工程 风险调查')
const COLOURS: [codes: string, colour: string][] = [
  ['034', 'warn'],
  ['17', 'good'],
  ['26', 'bad'],
  ['5', 'ink-2'],
]
/** Of an audit state. */
export function colourOf(STATUS: unknown): string | undefined {
  const colour = COLOURS.find(([codes]) => [...codes].includes(String(STATUS)))?.[1]
  return colour && `var(--${colour})`
}

/** One patrol, the answer to one task; what the server adds goes back to it unchanged. */
export interface XCRecordDto extends PatrolRecord, Row {
  XCTIME: string
  /** `patrolLevels` */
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
  /** `changeTypes` */
  UPDATETYPE: string
  /** A code of the list SHZT, like the `AUDITSTATUS` of records and declarations. */
  STATUS: string
  /** Opinion of who is signed in; empty or absent while he has given none. */
  SHYJ?: string | null
  SBSJ: string
}

/** Fields of a declaration that no screen shows; a new one sends them empty. */
const CARRIED = `
  THREATENHOME AUDITOR AUDITEDDATE MODIFIEDDATE STATUS MODIFYTIME SBDWQZ SBDWQZYEAR SBDWQZMONTH SBDWQZDAY GXSTATUS
  XHSTATUS ISDCXX ZLQD BQDW ZLFF JGSJ PROJECTGUID PROJECTNAME GLXM HFSTATUS DANGERLEVEL AUDITSTATUS MODIFYTYPE`
const FIELDS = `
  UNIFIEDCODE DISASTERUNITNAME DISASTERNAME DISASTERTYPE DISASTERLEVEL PROVINCE CITY COUNTY TOWN PROVINCENAME CITYNAME
  COUNTYNAME TOWNNAME DISTRICTCODE LOCATION VILLAGE TEAM YSJD YSWD SBDATE WXHS THREATENPEOPLE THREATENASSETS SCALE WXDX
  WXDXXQ STATETYPE JBXX XGCL SBDWYJ LXR LXRDH EDITOR HXSM FHHXTJ BQSJ BQHS BQRS FWXZ`

/** The change or the write-off of a point, before anything is known of it. */
export const emptyDeclaration = (): Row =>
  Object.fromEntries(
    `${FIELDS}${CARRIED}`
      .trim()
      .split(/\s+/)
      .map((field) => [field, '']),
  )

/** The record that a page was opened with: its JSON text, which some openers have encoded once more. */
export function recordFrom(data = ''): Row | undefined {
  const record = parseResult(data)
  if (record) return record
  try {
    return parseResult(decodeURIComponent(data))
  } catch {
    // No such text at all.
    return undefined
  }
}
export function taskKeyOf(data?: string): string {
  const task = recordFrom(data)
  return String(task?.guid || task?.GUID || '')
}
