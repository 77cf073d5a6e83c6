import { named, plain, type ViewTable } from '@/record/view/table'

const levels = ['蓝色预警', '黄色预警', '橙色预警', '红色预警'].map((value, n) => ({ key: String(n + 1), value }))

export const weatherWarningView: ViewTable = {
  notFoundText: '没有查到这条预警',
  sections: [
    {
      title: '预警信息',
      rows: [plain('预警时间', 'ALARMTIME'), plain('公布人', 'PUBLISHUSER'), plain('', 'FORECASTERWORD')],
    },
  ],
}
export const monitoringWarningView: ViewTable = {
  notFoundText: '没有查到这条预警',
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('灾险情名称', 'DISTICNTNAME'),
        named('预警等级', 'LEVEL1', levels),
        plain('预警时间', 'ALARMTIME'),
        plain('公布人', 'PUBLISHUSER'),
      ],
    },
    { title: '预警信息', rows: [plain('', 'DESCRIPTION')] },
  ],
}
