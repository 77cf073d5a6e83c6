import { knowledgeApi } from '@/common/hazard/knowledgeApi'
import { hazardToken } from '@/common/script/hazardToken'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { multiline, photos, star, text, type FormTable } from '@/record/form/table'

export const articleForm: FormTable = {
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        text('标题', 'TITLE', { ...star, placeholder: '请输入标题' }),
        multiline('文本内容', 'CONTEND', { ...star, placeholder: '请输入预警内容', above: true }),
        photos('多媒体', 'PHOTOS'),
      ],
    },
  ],
  checks: [
    { field: 'TITLE', message: '请输入标题！' },
    { field: 'CONTEND', message: '请输入预警内容！' },
  ],
  saveMessages: { failed: '新增失败!', event: 'fzknowledgeAddSuccess' },
}

const FILES = {
  moduleId: 'dcd1d0aa-1d51-4142-ae82-db812158b0da',
  typeCode: '0105EAEE-30FE-47F4-92A9-B7F8EAC95C59',
}
export const storeForNewArticle: FormStore = {
  draftKey: 'knowledge:new',
  appendOnly: 'many',
  photoTarget: FILES,
  open: async () => ({ record: { TITLE: '', CONTEND: '', PHOTOS: [] }, isNew: true }),
  async save({ TITLE, CONTEND }, { at }) {
    const reply = await knowledgeApi.getreport(hazardToken(), { TITLE, CONTEND, SENDTIME: at })
    return outcomeOf(reply?.data, ({ Result }) => ({ keys: [Result?.resultdata] }))
  },
  find: ({ data, at }) =>
    findKeyInPages(
      (page, size) => knowledgeApi.getlist(page, size, hazardToken()),
      (row) => matchesSent(row, { TITLE: data.TITLE, SENDTIME: at }),
      { sortedBy: ['SENDTIME', at] },
    ),
}
