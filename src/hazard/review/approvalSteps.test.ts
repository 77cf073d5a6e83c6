import { expect, test } from 'vitest'
import { buildApprovalSteps } from './approvalSteps'

const levels = [
  { SHJB: 0, NAME: '何敏' },
  { SHJB: 3, NAME: '陈志强' },
  { SHJB: 2, NAME: '刘芳' },
]
const item = { SBSJ: '2024-05-01 09:00:00' }

test('each approval level shows its last decision, in whatever order the server lists them', () => {
  const history = [
    { SHJB: 3, AUDITTIME: '2024/5/12 9:30', SHYJ: '同意', SHRESULT: '1' },
    { SHJB: 3, AUDITTIME: '2024-05-02 10:00:00', SHYJ: '补充材料', SHRESULT: '2' },
    { SHJB: 3, AUDITTIME: null, SHYJ: '没有时间', SHRESULT: '2' },
    { SHJB: 0, AUDITTIME: '2024-05-02 08:00:00', SHYJ: '已核实', SHRESULT: 3 },
    { SHJB: 2, AUDITTIME: '2024-05-13', SHYJ: null, SHRESULT: '1' },
  ]
  expect(buildApprovalSteps(levels, history, item, '唐敏').map((step) => Object.values(step))).toEqual([
    ['发起', '2024-05-01 09:00:00', '唐敏', 'done'],
    ['核查人', '', '何敏', '已核实', 'done'],
    ['县级审批人', '2024/5/12 9:30', '陈志强', '同意', 'done'],
    ['市级审批人', '2024-05-13', '刘芳', '', 'open'],
    ['结束', '', '流程结束', 'end'],
  ])
})
