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
    { SHJB: 3, AUDITTIME: '2024-05-12 09:30:00', SHYJ: '同意', SHRESULT: '1' },
    { SHJB: 3, AUDITTIME: '2024/5/2 10:00', SHYJ: '补充材料', SHRESULT: '2' },
    { SHJB: 3, AUDITTIME: null, SHYJ: '没有时间', SHRESULT: '2' },
    { SHJB: 0, AUDITTIME: '2024-05-02 08:00:00', SHYJ: '已核实', SHRESULT: 3 },
    { SHJB: 2, AUDITTIME: '2024-05-13', SHYJ: null, SHRESULT: '1' },
  ]
  expect(buildApprovalSteps(levels, history, item, '唐敏').map((step) => Object.values(step))).toEqual([
    ['发起', '2024-05-01 09:00:00', '唐敏', 'done'],
    ['核查人', '', '何敏', '已核实', 'done'],
    ['县级审批人', '2024-05-12 09:30:00', '陈志强', '同意', 'done'],
    ['市级审批人', '2024-05-13', '刘芳', '', 'open'],
    ['结束', '', '流程结束', 'end'],
  ])
})

test('a level that has to decide again does not show its earlier refusals', () => {
  const open = { SHJB: 3, AUDITTIME: null, SHYJ: null, SHRESULT: '3' }
  const refused = { SHJB: 3, AUDITTIME: '2024-05-02 10:00:00', SHYJ: '补充材料', SHRESULT: '2' }
  const refusedAgain = { ...refused, AUDITTIME: '2024-05-08 10:00:00' }
  const [, , county] = buildApprovalSteps(levels, [refused, open, refusedAgain], item, '')
  expect(county).toMatchObject({ time: '', opinion: '', state: 'open' })
})

const checked = { SHJB: 0, AUDITTIME: '2024-05-03 08:00:00', SHYJ: '现场属实', SHRESULT: '1' }
const demand = (AUDITTIME: string) => ({ SHJB: 3, AUDITTIME, SHYJ: '请核查', SHRESULT: '1' })
const nextLevel = { SHJB: 2, AUDITTIME: null, SHYJ: null, SHRESULT: '3' }
const [before, after] = [demand('2024-05-02 08:00:00'), demand('2024-05-04 08:00:00')]
test.each([
  ['the second check is open', { STATUS: '4' }, [after, checked, before], ''],
  ['the second checker opens the approval from the list of checks', { HCZT: '待核查' }, [after, checked, before], ''],
  ['the check was done after the list was loaded', { STATUS: '4' }, [nextLevel, checked, before], '现场属实'],
  ['no check is open', { STATUS: '3' }, [after, checked, before], '现场属实'],
])('the user reads the opinion of a check only if it is the last one: %s', (_, opened, history, opinion) => {
  expect(buildApprovalSteps(levels, history, opened, '')[1]).toMatchObject({ opinion })
})
