/* How far a declaration has come: the levels of its approval with what each has decided. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { tellNoAnswer } from '@/common/script/submit'
import { approvalLevel } from '@/core/review'
import type { Page, Row } from '@/platform/types'

export interface FlowStep {
  title: string
  time: string
  who: string
  /** Absent where nobody decides. */
  opinion?: string
  /** 'done': an opinion was given, whatever it says. */
  state: 'done' | 'open' | 'end'
}

/** These decisions have no time of their own. */
const UNTIMED = ['3', '4']
const text = (value: unknown) => String(value ?? '')

/** The report, the levels in their order, the end. Of several decisions at one level the last counts. */
export function buildFlow(levels: Row[], history: Row[], item: Row, reporter: string): FlowStep[] {
  const steps = levels.map(({ SHJB, NAME }): FlowStep => {
    const decided = history.findLast((row) => row.SHJB === SHJB)
    const opinion = text(decided?.SHYJ)
    const time = UNTIMED.includes(text(decided?.SHRESULT)) ? '' : text(decided?.AUDITTIME)
    return { title: approvalLevel(SHJB), time, who: text(NAME), opinion, state: opinion ? 'done' : 'open' }
  })
  return [
    { title: '发起', time: text(item.SBSJ), who: reporter, state: 'done' },
    ...steps,
    { title: '结束', time: '', who: '流程结束', state: 'end' },
  ]
}

const NONE = '暂无审批流程'
/** Opens the flow of an item if it has one. `daily`: items of the daily management have none. */
export async function openFlow(page: Page, item: Row, daily = text(item.SJLY) === '4'): Promise<void> {
  if (daily) return page.toast(NONE)
  const reply = await hazardApi.getBuzinesGuid(hazardToken(), item)
  if (!reply) return tellNoAnswer(page)
  if (!reply.Success || text(reply.Result?.type) !== '1') return page.toast(NONE)
  page.push('pages/user/ShenPiDetail/ShenPiDetail', { item })
}
