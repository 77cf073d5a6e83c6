/* Forms and stores for the questions and answers of the message board. */
import { author, feedbackApi } from '@/common/hazard/feedbackApi'
import { hazardToken } from '@/common/script/hazardToken'
import type { HazardResult, SaveResult } from '@/common/types'
import { wholeOf } from '@/common/script/request'
import { timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { holds, keyInPages, keyOr } from '@/record/form/search'
import { answered, keyIn, type Find, type FormStore } from '@/record/form/store'
import { multiline, shown, star, text, type FormTable, type SaveWords } from '@/record/form/table'

const saving: SaveWords = {
  busy: '正在保存...',
  done: '保存成功!',
  doneAt: 'bottom',
  marked: true,
  failed: '保存失败!',
  failedAlways: true,
  leaveAfter: 500,
}

export const question: FormTable = {
  layout: 'cards',
  time: 'CREATEDATE',
  sections: [
    { title: '基本信息', rows: [shown('发布人', 'USERNAME', star), text('标题', 'PROBLEMNAME', star)] },
    { title: '提问内容', rows: [multiline('', 'DESCRIBTION')] },
  ],
  checks: [
    { field: 'PROBLEMNAME', message: '请选择标题！' },
    { field: 'DESCRIBTION', message: '请输入内容！' },
  ],
  saving: { ...saving, tells: 'messageledgeAddSuccess' },
}
export const answer: FormTable = {
  layout: 'cards',
  time: 'ANSWERTIME',
  sections: [{ title: '回复内容', rows: [multiline('', 'ANSWER')] }],
  checks: [{ field: 'ANSWER', message: '请输入回复内容！' }],
  saving,
}

/** Store for a new record, whose key the phone generates. */
const store = (
  keptAs: string,
  blank: () => Row,
  send: (record: never) => Promise<HazardResult<SaveResult> | undefined>,
  find: Find<Row>,
): FormStore => ({
  keptAs,
  onlyAdds: 'many',
  open: async (GUID) => ({ record: { GUID, ...blank() }, isNew: true }),
  save: async (record) => answered(await send(record as never)),
  find,
})
export const questionStore = store(
  'question:new',
  () => ({ PROBLEMNAME: '', PEOBLEMTYPE: '', DESCRIBTION: '', CREATEDATE: timeText(), ...author() }),
  feedbackApi.saveboard,
  async ({ data: { GUID, PROBLEMNAME, USERNAME, CREATEDATE } }) =>
    keyOr(await feedbackApi.getdetail(hazardToken(), GUID), GUID, () =>
      keyInPages(
        (page, size) => feedbackApi.getmessageBoard(page, size, hazardToken(), PROBLEMNAME),
        (one) => holds(one, { USERNAME, CREATEDATE }),
      ),
    ),
)
export const answerStore = (PEOBLEMGUID: string) =>
  store(
    `answer:${PEOBLEMGUID}`,
    () => ({ PEOBLEMGUID, ANSWER: '', ANSWERTIME: timeText(), ...author() }),
    feedbackApi.saveanswer,
    async ({ data: { GUID, USERNAME, ANSWERTIME } }) =>
      keyIn(
        wholeOf(await feedbackApi.getAnswer(hazardToken(), PEOBLEMGUID))?.rows,
        (one) => one.GUID === GUID || holds(one, { USERNAME, ANSWERTIME }),
      ),
  )
