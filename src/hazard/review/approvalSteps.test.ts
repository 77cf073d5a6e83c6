import { expect, test } from 'vitest'
import { buildApprovalSteps } from './approvalSteps'

const levels = [
  { SHJB: 0, NAME: '何敏' },
  { SHJB: 3, NAME: '陈志强' },
  { SHJB: 2, NAME: '刘芳' },
]
const item = { SBSJ: '2024-05-01 09:00:00' }

test('each approval level shows its last decision', () => {
  const history = [
    { SHJB: 3, AUDITTIME: 'early', SHYJ: '补充材料', SHRESULT: '2' },
    { SHJB: 0, AUDITTIME: 'then', SHYJ: '已核实', SHRESULT: 3 },
    { SHJB: 3, AUDITTIME: 'late', SHYJ: '同意', SHRESULT: '1' },
    { SHJB: 2, AUDITTIME: 'now', SHYJ: null, SHRESULT: '1' },
  ]
  expect(buildApprovalSteps(levels, history, item, '唐敏').map((step) => Object.values(step))).toEqual([
    ['发起', '2024-05-01 09:00:00', '唐敏', 'done'],
    ['核查人', '', '何敏', '已核实', 'done'],
    ['县级审批人', 'late', '陈志强', '同意', 'done'],
    ['市级审批人', 'now', '刘芳', '', 'open'],
    ['结束', '', '流程结束', 'end'],
  ])
})
