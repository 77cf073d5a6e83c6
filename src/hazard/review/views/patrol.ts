import { patrolLevelOptions } from '@/core/review'
import { named, plain, type ViewTable } from '@/record/view/table'

export const patrolView: ViewTable = {
  notFoundText: '这项任务还没有巡查记录',
  sections: [
    {
      title: '基本信息',
      rows: [
        named('巡查级别', 'XCLEVEL', patrolLevelOptions, { unknown: 'itself' }),
        plain('时间', 'XCTIME'),
        plain('单位', 'XCUNITNAME'),
        plain('人员', 'XCPEOPLE'),
        plain('巡查情况', 'XCINFO'),
        plain('存在问题', 'STAYQUESTION'),
        plain('处理措施', 'DEALWAY'),
        plain('备注', 'NOTE'),
      ],
    },
    { title: '多媒体', rows: 'media' },
  ],
}
