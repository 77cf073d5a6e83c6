/* Codes that patrols, declarations, approvals and checks share. The app and its web maps use them. */
import { toOptionsWithLetterCodes, toOptionsCodedFromOne } from './options'
import type { Patrol } from './records'

/** `HCZT`: status of a check, which is an inspection on site for an approval. */
export const checkStateOptions = toOptionsCodedFromOne('待核查 核查通过 核查不通过')
/** `XCLEVEL`: who carried out a patrol. */
export const patrolLevelOptions = toOptionsWithLetterCodes('省级 市级 县（市、区）级 监测、群人员 其他')
/** `ISYHDCHANGE`: what a patrol found. "0" or no value: the patrol has no result yet. */
export const patrolResultOptions = toOptionsCodedFromOne('无变化 变更隐患点信息 核销隐患点')
export const POINT_UNCHANGED = '1'
export const POINT_CHANGED = '2'
export const POINT_WRITTEN_OFF = '3'
/** A patrol needs a declaration if its result changes or writes off the hazard point. */
export const resultNeedsDeclaration = (result: unknown): boolean =>
  [POINT_CHANGED, POINT_WRITTEN_OFF].includes(String(result))
/**
 * Whether saving this patrol completes its task. It does if the patrol found no change and has no declaration. A patrol
 * that reports a new point always has a declaration.
 */
export const patrolCompletesTask = ({ ISYHDCHANGE, DECLAREGUID }: Patrol): boolean =>
  String(ISYHDCHANGE) === POINT_UNCHANGED && !DECLAREGUID
/**
 * How messages name the page where the user edits a patrol with its declaration. The lists “我的待办” and “离线数据” have a
 * "巡排查" of their own, without a declaration, so the name of the tile alone would mislead.
 */
export const PATROLS_PLACE = '“应用”页的“巡排查”'
export const DECLARATION_MISSING_TEXT = `申请表还没有填写，请在${PATROLS_PLACE}中编辑这条任务`

/** Formats the decision of an approval and the reason for it, for use in a message. */
export const decisionText = (result: unknown, opinion: unknown): string => `“${result}”（${opinion}）`

/**
 * `SHJB`: the level of an approval, with the person who decides at this level. The server always sends this code as a
 * number, so a text is no valid level.
 */
const LEVELS: Record<number, string> = { 0: '核查人', 3: '县级审批人', 2: '市级审批人', 1: '省级审批人' }
export const approvalLevelName = (SHJB: unknown): string => (typeof SHJB === 'number' && LEVELS[SHJB]) || ''

/** Functions that the host page offers to the list of patrols. The list finds them in the options of its web-view. */
export interface PatrolHostFunctions {
  /** Submits a patrol. `recordKey`: of the patrol. `text` is the message for the user. */
  submitPatrol(recordKey: string): Promise<{ ok: boolean; text: string }>
}
