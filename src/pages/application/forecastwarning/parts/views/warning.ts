import { plain, type ViewTable } from '@/record/view/table'

export const warningView: ViewTable = {
  notFoundText: '没有查到这条预警',
  sections: [
    {
      title: '详细信息',
      rows: [
        plain('隐患点名称', 'DISASTERNAME'),
        plain('预警时间', 'WARNINGTIME'),
        plain('预警级别', 'WARNINGLEVEL'),
        plain('预警内容', 'WARNINGCONTENT'),
      ],
    },
  ],
}
