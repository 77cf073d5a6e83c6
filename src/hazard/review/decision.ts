/* The form for the decision of one approval level, and the view that shows the result of an approval. */
import { auditInfoApi, type Decision } from '@/common/hazard/auditInfoApi'
import { hazardToken } from '@/common/script/hazardToken'
import { isAccepted } from '@/common/script/request'
import { toOptionsCodedFromZero, optionsWithoutCodes } from '@/core/options'
import { decisionText } from '@/core/review'
import type { DecisionInput } from '@/core/records'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { multiline, opensPage, radio, star, ticks, type FormTable } from '@/record/form/table'
import { named, plain, type ViewTable } from '@/record/view/table'

/** Shows the result of an approval and the name of its point. */
export const approvalResultView: ViewTable = {
  sections: [
    {
      title: '',
      rows: [
        plain('灾害点', 'DISASTERNAME', { when: { fields: ['DISASTERNAME'], is: Boolean } }),
        named('审核结果', 'auditstatus', toOptionsCodedFromZero('待审核 审核中 审核通过 审核不通过')),
        plain('理由', 'auditReason'),
        plain('审核意见', 'auditOpinion', { ifEmpty: { text: '无' } }),
      ],
    },
  ],
}

const PASSED = '通过'
const REFUSED = '不通过'
const passes = ({ ISTG }: DecisionInput) => ISTG === PASSED
/** Whether the user may order a check on site. They can see this before they choose a result. */
const mayOrderCheck = ({ ISTG }: DecisionInput) => ISTG !== REFUSED
const wantsCheck = (record: DecisionInput) => mayOrderCheck(record) && record.ISHC === '1'

/**
 * Identifies an item under review. `GUID`: key of the item. `type`: its data source. The other two fields identify its
 * point.
 */
export interface ReviewKeys {
  GUID: string
  type: string
  UNIFIEDCODE: string
  DISASTERNAME: string
}

export const createDecisionForm = ({ type: SJLY, UNIFIEDCODE, DISASTERNAME }: ReviewKeys): FormTable => ({
  name: 'decision',
  nameOf: () => DISASTERNAME && `${DISASTERNAME}的审批`,
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        radio('审批结果', 'ISTG', optionsWithoutCodes(`${PASSED} ${REFUSED}`), star),
        multiline('审批意见', 'OPTION', { ...star, placeholder: '请输入' }),
        ticks('现场核查', [['需要核查', 'ISHC']], ['1', '0'], { when: ({ record }) => mayOrderCheck(record) }),
        {
          ...opensPage('核查人', 'HCRREALNAME', {
            route: 'pages/user/ShenPi/userSelect/userSelect',
            query: () => ({ SJLY, UNIFIEDCODE }),
            answer: { event: 'userData' },
            take: ({ LOGINNAME, NAME }) => ({ HCR: LOGINNAME, HCRREALNAME: NAME }),
            removes: ['HCR', 'HCRREALNAME'],
          }),
          ...star,
          when: ({ record }) => wantsCheck(record),
        },
      ],
    },
  ],
  checks: [
    { field: 'ISTG', message: '请选择审批结果！' },
    { field: 'OPTION', message: '请输入审批意见！' },
    { field: 'HCRREALNAME', refuse: (record) => wantsCheck(record) && !record.HCR, message: '请选择核查人！' },
  ],
  saveMessages: {
    busy: '提交中...',
    done: '提交成功！',
    doneAt: 'bottom',
    withTick: true,
    failed: '提交失败！',
    failedAlways: true,
    again: '数据已提交，请勿频繁操作！',
    alreadyDone: '当前数据您已审批！',
    event: 'disasterAddSuccess',
  },
})

/**
 * Converts the form's record to the request. The request names a person for the check on site only if the user wants a
 * check.
 */
export function decisionToSend(record: DecisionInput): Decision {
  const { OPTION } = record
  if (!wantsCheck(record)) return { ISTG: passes(record) ? '1' : '0', ISHC: '0', HCR: '', HCRREALNAME: '', OPTION }
  return { ISTG: '1', ISHC: '1', HCR: record.HCR, HCRREALNAME: record.HCRREALNAME, OPTION }
}

export const createDecisionStore = (item: ReviewKeys): FormStore => ({
  draftKey: item.GUID,
  open: async () => ({ record: { ISTG: '', OPTION: '', ISHC: '0', HCR: '', HCRREALNAME: '' }, isNew: true }),
  async save(record) {
    const reply = await auditInfoApi.AuditComit(hazardToken(), decisionToSend(record), item)
    return outcomeOf(reply, undefined, isAccepted(reply))
  },
  /**
   * Finds out whether the server has a decision whose save got no response. The server's list contains the user's own
   * opinion on each item.
   */
  find: ({ data }) =>
    findKeyInPages(
      (page, size) =>
        auditInfoApi.GetPageListJsonNew(page, size, hazardToken(), { sidx: 'GUID', UNIFIEDCODE: item.UNIFIEDCODE }),
      (row) => matchesSent(row, { GUID: item.GUID, SHYJ: data.OPTION }),
    ),
  appendOnly: 'one',
  nameOf: ({ ISTG, OPTION }) => decisionText(ISTG, OPTION),
})
