import { hazardToken } from '@/common/script/hazardToken'
import { infoDisclosure } from '@/common/script/infoDisclosure'
import { timeText } from '@/core/dates'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { date, multiline, star, text, type FormTable } from '@/record/form/table'

export const NOTICE_CATEGORY = '通知公告'

export const noticeForm: FormTable = {
  layout: 'cards',
  timeField: 'F_CreateDate',
  isPublication: true,
  sections: [
    {
      title: '基本信息',
      rows: [
        text('标题', 'F_FullHead', star),
        text('发布人', 'F_AuthorName', { ...star, placeholder: '请输入发布人' }),
        date('发布时间', 'F_CreateDate', { ...star, stamp: 'now', placeholder: '请选择' }),
      ],
    },
    { title: '内容', rows: [multiline('', 'text', { placeholder: '请输入内容' })] },
  ],
  checks: [
    { field: 'F_FullHead', message: '请输入标题！' },
    { field: 'F_AuthorName', message: '请输入发布人！' },
    { field: 'F_CreateDate', message: '请选择发布时间！' },
  ],
  saveMessages: { busy: '', failed: '新增失败!', failedAt: 'top', event: 'noticeAddSuccess' },
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
/** Returns the typed text as one HTML paragraph, with special characters escaped. */
const toHtmlParagraph = (text: string): string => `<p>${text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!)}</p>`

export const storeForNewNotice: FormStore = {
  draftKey: 'notice:new',
  appendOnly: 'many',
  open: async () => ({
    record: { F_FullHead: '', F_AuthorName: '', F_CreateDate: timeText(), text: '' },
    isNew: true,
  }),
  async save({ text, ...record }) {
    const { success, data } = await infoDisclosure.SaveForm(hazardToken(), {
      ...record,
      F_NewsContent: toHtmlParagraph(text),
      F_Category: NOTICE_CATEGORY,
      F_CategoryId: NOTICE_CATEGORY,
    })
    return outcomeOf(success ? data : undefined)
  },
  find: ({ data: { F_FullHead, F_CreateDate }, at }) =>
    findKeyInPages(
      async (page, size) =>
        (await infoDisclosure.getNewsList(page, size, hazardToken(), { CategoryId: NOTICE_CATEGORY })).data,
      (row) => matchesSent(row, { F_FullHead, F_CreateDate }),
      // The server sorts by release time, which is either the time of the save or the date that the user entered. So
      // search back to the earlier of the two.
      { sortedBy: ['F_ReleaseTime', [at, F_CreateDate].sort()[0]], keyOf: ({ F_NewsId }) => F_NewsId },
    ),
}
