import { named, phone, plain, type Settings, type ViewTable } from '@/record/view/table'
import { alarmSourceOptions } from '../codes'

/** Hides the position if it is 0, 0: the report then has no position. */
const ifPositioned: Settings = {
  when: { fields: ['LONGITUDE', 'LATITUDE'], is: (...degrees) => degrees.some((one) => Number(one) !== 0) },
}

/**
 * View of a disaster report. The record must contain the names of the kind and the level, not their codes, because the
 * codes exist in two formats.
 */
export const reportView: ViewTable = {
  notFoundText: '没有查到这条灾险情',
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('灾险情名称', 'DANGECASETITLE'),
        plain('灾险情类型', 'ISZAIQINGORXIANQING'),
        plain('发生地点', 'HAPPENPLACE'),
        plain('经度', 'LONGITUDE', ifPositioned),
        plain('纬度', 'LATITUDE', ifPositioned),
        plain('灾害点名称', 'DISASTRENAME'),
        plain('灾害点类型', 'DISASTRETYPE'),
        plain('灾害点编号', 'DISASTERCODE'),
        plain('灾险情等级', 'ALARMLEVEL'),
        plain('发生时间', 'OCCURTIME'),
        plain('上报时间', 'RECEIVEDATE'),
        phone('联系电话', 'PHONE'),
        named('信息来源', 'ALARMSOURCE', alarmSourceOptions, { unknown: 'itself' }),
        plain('报警人', 'ALARMPERSON'),
        phone('报警电话', 'PHONE'),
        plain('威胁人口(人)', 'THREATENPERSON'),
        plain('威胁财产(万元)', 'THREATENMONEY'),
        plain('财产损失', 'CAICHANLOSS'),
        plain('报警摘要', 'ALARMDETAIL'),
      ],
    },
    { title: '媒体信息', rows: 'media' },
  ],
}
