import { heading, plain, slot, type ViewTable } from '@/record/view/table'

export const noticeView: ViewTable = {
  notFoundText: '没有查到这条信息',
  sections: [
    {
      title: '详细信息',
      rows: [
        plain('标题', 'F_FullHead'),
        plain('发布人', 'F_AuthorName'),
        plain('发布时间', 'F_CreateDate'),
        heading('内容'),
        slot('content'),
      ],
    },
  ],
}
