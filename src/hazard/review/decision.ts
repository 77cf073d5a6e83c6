/* The form for the decision of one approval level, and the view that shows the result of an approval. */
import { auditInfoApi, type Decision } from '@/common/hazard/auditInfoApi'
import { hazardToken } from '@/common/script/hazardToken'
import { accepted } from '@/common/script/request'
import { digits, names } from '@/core/options'
import { decided } from '@/core/review'
import type { Row } from '@/platform/types'
import { holds, keyInPages } from '@/record/form/search'
import { answered, type FormStore } from '@/record/form/store'
import { multiline, opens, radio, star, ticks, type FormTable } from '@/record/form/table'
import { named, plain, type ViewTable } from '@/record/view/table'

/** Shows the result of an approval and the name of its point. */
export const opinion: ViewTable = {
  sections: [
    {
      title: '',
      rows: [
        plain('灾害点', 'DISASTERNAME', { when: { fields: ['DISASTERNAME'], is: Boolean } }),
        named('审核结果', 'auditstatus', digits('待审核 审核中 审核通过 审核不通过')),
        plain('理由', 'auditReason'),
        plain('审核意见', 'auditOpinion', { or: { text: '无' } }),
      ],
    },
  ],
}

const PASSED = '通过'
const passes = ({ ISTG }: Row) => ISTG === PASSED
const wantsCheck = (record: Row) => passes(record) && record.ISHC === '1'

/** Keys of an item under review: its own (`GUID`), its data source (`type`), and the point. */
export interface ReviewKeys {
  GUID: string
  type: string
  UNIFIEDCODE: string
  DISASTERNAME: string
}

export const decisionForm = ({ type: SJLY, UNIFIEDCODE, DISASTERNAME }: ReviewKeys): FormTable => ({
  name: 'decision',
  called: () => DISASTERNAME && `${DISASTERNAME}的审批`,
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        radio('审批结果', 'ISTG', names(`${PASSED} 不通过`), star),
        multiline('审批意见', 'OPTION', { ...star, placeholder: '请输入' }),
        ticks('现场核查', [['需要核查', 'ISHC']], ['1', '0'], { when: ({ record }) => passes(record) }),
        {
          ...opens('核查人', 'HCRREALNAME', {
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
  saving: {
    busy: '提交中...',
    done: '提交成功！',
    doneAt: 'bottom',
    marked: true,
    failed: '提交失败！',
    failedAlways: true,
    again: '数据已提交，请勿频繁操作！',
    tells: 'disasterAddSuccess',
  },
})

/**
 * Converts the form's record to the request. Sends the person who checks on site only if the decision asks for a check.
 */
export function decisionOf(record: Row): Decision {
  const { OPTION } = record
  if (!wantsCheck(record)) return { ISTG: passes(record) ? '1' : '0', ISHC: '0', HCR: '', HCRREALNAME: '', OPTION }
  return { ISTG: '1', ISHC: '1', HCR: record.HCR, HCRREALNAME: record.HCRREALNAME, OPTION }
}

export const decisionStore = (item: ReviewKeys): FormStore => ({
  keptAs: item.GUID,
  open: async () => ({ record: { ISTG: '', OPTION: '', ISHC: '0', HCR: '', HCRREALNAME: '' }, isNew: true }),
  async save(record) {
    const reply = await auditInfoApi.AuditComit(hazardToken(), decisionOf(record), item)
    return answered(reply, undefined, accepted(reply))
  },
  /** Looks for a decision that got no response: the list of items shows the user's own opinion of each. */
  find: ({ data }) =>
    keyInPages(
      (page, size) =>
        auditInfoApi.GetPageListJsonNew(page, size, hazardToken(), { sidx: 'GUID', UNIFIEDCODE: item.UNIFIEDCODE }),
      (row) => holds(row, { GUID: item.GUID, SHYJ: data.OPTION }),
    ),
  onlyAdds: 'one',
  called: ({ ISTG, OPTION }) => decided(ISTG, OPTION),
})
