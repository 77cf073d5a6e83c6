/* Codes that patrols, declarations, approvals and checks hand to each other. The app and its web maps both read them. */
import { letters, numbered } from './options'
import type { PatrolRecord } from './records'

/** `HCZT`: how far a check on site has come. */
export const checkStates = numbered('待核查 核查通过 核查不通过')
/** `XCLEVEL` of a patrol. */
export const patrolLevels = letters('省级 市级 县（市、区）级 监测、群人员 其他')
/** `ISYHDCHANGE`: what a patrol found; "0" or nothing while it was not said. */
export const patrolAnswers = numbered('无变化 变更隐患点信息 核销隐患点')
export const UNCHANGED = '1'
export const CHANGED = '2'
export const WRITTEN_OFF = '3'
/** What such a patrol declares of its point has a form of its own. */
export const isDeclared = (answer: unknown): boolean => [CHANGED, WRITTEN_OFF].includes(String(answer))
/** Nothing else has to be filed for such a patrol: its save ends its task. A new point is declared whatever was found. */
export const endsTask = ({ ISYHDCHANGE, DECLAREGUID }: Partial<PatrolRecord>): boolean =>
  String(ISYHDCHANGE) === UNCHANGED && !DECLAREGUID
export const UNDECLARED = '申请表还没有填写，请在“巡排查”中编辑这条任务'

/** What was decided, as it is quoted. */
export const decided = (result: unknown, opinion: unknown): string => `“${result}”（${opinion}）`

/** `SHJB`: who decides at a level of an approval. A number, unlike all other codes. */
const LEVELS: Record<number, string> = { 0: '核查人', 3: '县级审批人', 2: '市级审批人', 1: '省级审批人' }
export const approvalLevel = (SHJB: unknown): string => (typeof SHJB === 'number' && LEVELS[SHJB]) || ''

/** What the page around a list of patrols does for it: the list finds it in its web-view's options. */
export interface PatrolHost {
  /** `text`: what is to be said of it. */
  handIn(record: string): Promise<{ ok: boolean; text: string }>
}
