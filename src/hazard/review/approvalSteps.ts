/* The steps of an approval, with the decision at each level. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { showNetworkError } from '@/common/script/submit'
import { timeText } from '@/core/dates'
import { approvalLevelName } from '@/core/review'
import type { ApprovalDecision, ReviewItem } from '@/core/records'
import type { Page } from '@/platform/types'

export interface ApprovalStep {
  title: string
  time: string
  who: string
  /** `undefined` for the first and the last step, where nobody decides. */
  opinion?: string
  /**
   * 'done': the first step, or a level with an opinion, whether it approves or refuses. 'open': a level without an
   * opinion. 'end': the last step.
   */
  state: 'done' | 'open' | 'end'
}

/** `SHRESULT` of the decisions for which no time is shown. */
const UNTIMED = ['3', '4']
const text = (value: unknown) => String(value ?? '')

/**
 * Sorts decisions by time. Of those without a time, open decisions come last, and the others first. The server sorts
 * decisions by their keys, which are random.
 */
const sortByTime = (history: ApprovalDecision[]) => {
  const timeOf = ({ AUDITTIME, SHYJ }: ApprovalDecision) => timeText(AUDITTIME ?? '') || (SHYJ ? '' : 'open')
  return [...history].sort((a, b) => timeOf(a).localeCompare(timeOf(b)))
}

/**
 * Lists the start of an approval, its levels in order, and its end. A level with several decisions shows the last
 * decision.
 */
export function buildApprovalSteps(
  levels: ApprovalDecision[],
  history: ApprovalDecision[],
  item: ReviewItem,
  reporter: string,
): ApprovalStep[] {
  const decisions = sortByTime(history)
  // The history may lack the open check, and contain only earlier ones. But if a check is the latest decision, the open
  // check has been done since the item was read.
  const isChecking = text(item.STATUS) === '4' || ['1', '待核查'].includes(text(item.HCZT))
  if (isChecking && decisions.findLast(({ SHYJ }) => SHYJ)?.SHJB !== 0) decisions.push({ SHJB: 0 })
  const steps = levels.map(({ SHJB, NAME }): ApprovalStep => {
    const lastDecision = decisions.findLast((row) => row.SHJB === SHJB)
    const opinion = text(lastDecision?.SHYJ)
    const time = UNTIMED.includes(text(lastDecision?.SHRESULT)) ? '' : text(lastDecision?.AUDITTIME)
    return { title: approvalLevelName(SHJB), time, who: text(NAME), opinion, state: opinion ? 'done' : 'open' }
  })
  return [
    { title: '发起', time: text(item.SBSJ), who: reporter, state: 'done' },
    ...steps,
    { title: '结束', time: '', who: '流程结束', state: 'end' },
  ]
}

const NONE = '暂无审批流程'
/**
 * Opens the page with the approval steps of an item. If the item has no approval, shows a message instead. `isDaily`:
 * whether the item comes from the daily management (日常管理), which has no approval.
 */
export async function openApprovalStepsPage(
  page: Page,
  item: ReviewItem,
  isDaily = text(item.SJLY) === '4',
): Promise<void> {
  if (isDaily) return page.toast(NONE)
  const reply = await hazardApi.getBuzinesGuid(hazardToken(), item)
  if (!reply) return showNetworkError(page)
  if (!reply.Success || text(reply.Result?.type) !== '1') return page.toast(NONE)
  page.push('pages/user/ShenPiDetail/ShenPiDetail', { item })
}
