import { plain, type ViewTable } from '@/record/view/table'

export const logView: ViewTable = {
  notFoundText: '没有查到这条值班日志',
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('值班人', 'DUTYNAME'),
        plain('值班日期', 'DUTYDATE'),
        plain('值班电话', 'DUTYTEL'),
        plain('天气情况', 'WEATHER'),
        plain('交班人', 'PERSONJJ'),
        plain('接班人', 'PERSONJB'),
        plain('值班情况记录', 'DUTYRECORDS'),
        plain('应急处置工作记录', 'RESULTS'),
        plain('日志接收', 'RBJS'),
      ],
    },
  ],
}
