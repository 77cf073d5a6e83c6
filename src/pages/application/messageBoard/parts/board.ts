/* Forms and stores for the questions and answers of the message board. */
import { currentAuthor, feedbackApi } from '@/common/hazard/feedbackApi'
import { hazardToken } from '@/common/script/hazardToken'
import type { HazardResult, SaveResult } from '@/common/types'
import { readWholeList } from '@/common/script/request'
import { timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages, findByKeyOr } from '@/record/form/findSent'
import { outcomeOf, findKeyInRows, type FindSent, type FormStore } from '@/record/form/store'
import { multiline, readOnlyText, star, text, type FormTable, type SaveMessages } from '@/record/form/table'

const saveMessages: SaveMessages = {
  busy: '正在保存...',
  done: '保存成功!',
  doneAt: 'bottom',
  withTick: true,
  failed: '保存失败!',
  failedAlways: true,
  leaveAfter: 500,
}

export const questionForm: FormTable = {
  layout: 'cards',
  timeField: 'CREATEDATE',
  isPublication: true,
  sections: [
    { title: '基本信息', rows: [readOnlyText('发布人', 'USERNAME', star), text('标题', 'PROBLEMNAME', star)] },
    { title: '提问内容', rows: [multiline('', 'DESCRIBTION')] },
  ],
  checks: [
    { field: 'PROBLEMNAME', message: '请选择标题！' },
    { field: 'DESCRIBTION', message: '请输入内容！' },
  ],
  saveMessages: { ...saveMessages, event: 'messageledgeAddSuccess' },
}
export const answerForm: FormTable = {
  layout: 'cards',
  timeField: 'ANSWERTIME',
  isPublication: true,
  sections: [{ title: '回复内容', rows: [multiline('', 'ANSWER')] }],
  checks: [{ field: 'ANSWER', message: '请输入回复内容！' }],
  saveMessages,
}

/** Store for a new question or answer of the message board. The phone generates the key of the new record. */
const createBoardStore = (
  draftKey: string,
  blank: () => Row,
  send: (record: never) => Promise<HazardResult<SaveResult> | undefined>,
  find: FindSent<Row>,
): FormStore => ({
  draftKey,
  appendOnly: 'many',
  open: async (GUID) => ({ record: { GUID, ...blank() }, isNew: true }),
  save: async (record) => outcomeOf(await send(record as never)),
  find,
})
export const storeForNewQuestion = createBoardStore(
  'question:new',
  () => ({ PROBLEMNAME: '', PEOBLEMTYPE: '', DESCRIBTION: '', CREATEDATE: timeText(), ...currentAuthor() }),
  feedbackApi.saveboard,
  async ({ data: { GUID, PROBLEMNAME, USERNAME, CREATEDATE } }) =>
    findByKeyOr(await feedbackApi.getdetail(hazardToken(), GUID), GUID, () =>
      findKeyInPages(
        (page, size) => feedbackApi.getmessageBoard(page, size, hazardToken(), PROBLEMNAME),
        (one) => matchesSent(one, { USERNAME, CREATEDATE }),
      ),
    ),
)
export const createStoreForNewAnswer = (PEOBLEMGUID: string) =>
  createBoardStore(
    `answer:${PEOBLEMGUID}`,
    () => ({ PEOBLEMGUID, ANSWER: '', ANSWERTIME: timeText(), ...currentAuthor() }),
    feedbackApi.saveanswer,
    async ({ data: { GUID, USERNAME, ANSWERTIME } }) =>
      findKeyInRows(
        readWholeList(await feedbackApi.getAnswer(hazardToken(), PEOBLEMGUID))?.rows,
        (one) => one.GUID === GUID || matchesSent(one, { USERNAME, ANSWERTIME }),
      ),
  )
