/* Views of the emergency documents of a hazard point, and of the projects that remove the danger. */
import { toOptionsCodedFromZero, type Option } from '@/core/options'
import { dict } from '@/record/codes'
import { numberedRows, named, phone, plain, type ViewRow, type ViewTable } from '@/record/view/table'

/** Shows the prevention plan (`plan`) with the basic record of the point (`basic`). */
export const preventionPlanView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('统一编号', 'basic.UNIFIEDCODE'),
        plain('灾害点名称', 'basic.DISASTERNAME'),
        named('规模等级', 'basic.DISASTERLEVEL', dict('DISASTERLEVEL'), { isSingleCode: true }),
        plain('野外编号', 'basic.OUTDOORCODE'),
        plain('省', 'basic.PROVINCENAME'),
        plain('市', 'basic.CITYNAME'),
        plain('县', 'basic.COUNTYNAME'),
        plain('乡镇', 'basic.TOWNNAME'),
        plain('村', 'basic.VILLAGE'),
        plain('组', 'basic.TEAM'),
        plain('地理位置', 'basic.LOCATION'),
        plain('X', 'basic.X'),
        plain('Y', 'basic.Y'),
        plain('经度', 'basic.LONGITUDE'),
        plain('纬度', 'basic.LATITUDE'),
        plain('威胁财产（万元）', 'basic.THREATENASSETS'),
        plain('威胁人口（人）', 'basic.THREATENPEOPLE'),
        named('险情等级', 'basic.DANGERLEVEL', dict('DANGERLEVEL'), { isSingleCode: true }),
      ],
    },
    {
      title: '防灾预案信息',
      rows: [
        plain('曾经发生灾害时间', 'plan.DISASTERTIME'),
        plain('稳定性分析', 'plan.STABILITYANALYSIS'),
        plain('引发因素', 'plan.TRIGGERFACTORS'),
        plain('地质环境条件', 'plan.GEOLOGICALENVIRONMENT'),
        plain('隐患点类型', 'plan.HIDDENPOINTTYPE'),
        plain('潜在危害', 'plan.POTENTIALHAZARDS'),
        plain('变形特征及历史活动情况', 'plan.DEFORMATIONHISTORICALE'),
        plain('临灾状态预测', 'plan.STATEPREDICTION'),
        plain('监测方法', 'plan.MONITORMETHOD'),
        plain('监测周期', 'plan.MONITORCYCLE'),
        plain('监测责任人', 'plan.MONITORRESPONSIBLE'),
        phone('监测责任人电话', 'plan.MONITORRESPONSIBLETEL'),
        plain('群测群防人员', 'plan.GROUPMONITORINGSTAFF'),
        phone('群测群防人员电话', 'plan.GROUPMONITORINGSTAFFTEL'),
        plain('报警方法', 'plan.ALARMMETHOD'),
        plain('报警信号', 'plan.ALARMSIGNAL'),
        plain('报警人', 'plan.ALARMPEOPLE'),
        phone('报警人电话', 'plan.ALARMTEL'),
        plain('预定避灾地点', 'plan.BOOKESCAPINGLOCATION'),
        plain('人员撤离路线', 'plan.EVACUATIONROUTES'),
        plain('防治建议', 'plan.TREATMENTSUGGESTION'),
      ],
    },
    { title: '媒体信息', rows: 'media', key: 'plan.GUID' },
  ],
}

/**
 * Shows the work card (`work`) with the basic record of the point (`basic`). The part of each
 * field before the dot is the name under which `createWorkCardStore` passes that record to
 * `combineStores`, so a name changed there must change in these rows too. The first section mixes
 * both records: number, location and type come from `basic`, but the triggering factors and the
 * threatened objects from `work`. The media section takes its key from `work.GUID`, so it depends
 * on the work card and not on the basic record. `householdCardView` reads some of the same `work`
 * fields, such as `work.RISKDUTYPHONE`.
 */
export const workCardView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('省编号', 'basic.PROVINCE'),
        plain('野外编号', 'basic.OUTDOORCODE'),
        plain('灾害位置', 'basic.LOCATION'),
        plain('类型及规模', 'basic.TYPEANDSIZE'),
        plain('诱发因素', 'work.TRIGGERFACTORS'),
        plain('威胁对象', 'work.POTENTIALHAZARDS'),
      ],
    },
    {
      title: '监测预报',
      rows: [
        plain('监测负责人', 'work.MONITORHEADER'),
        phone('负责人联系电话', 'work.MONITORHEADERTEL'),
        plain('主要迹象', 'work.MONITORMAJORSIGNS'),
        plain('主要方法和手段', 'work.MONITORMEANSMETHODS'),
        plain('临灾预报的判据', 'work.STATEPREDICTION'),
      ],
    },
    {
      title: '应急避险撤离',
      rows: [
        plain('疏散命令发布人', 'work.EVACUATIONCOMMANDPUBLISHER'),
        phone('疏散值班电话', 'work.EVACUATIONDUTYPHONE'),
        plain('抢排险单位负责人', 'work.RISKUNITANDHEADER'),
        plain('抢排险单位', 'work.RISKUNIT'),
        phone('抢排险值班电话', 'work.RISKDUTYPHONE'),
        plain('治安保卫单位负责人', 'work.PUBLICSECURITYUNITANDHEADER'),
        plain('治安保卫单位', 'work.PUBLICSECURITYUNIT'),
        phone('治安保卫值班电话', 'work.PUBLICSECURITYDUTYPHONE'),
        plain('医疗救护单位负责人', 'work.MEDICALCAREUNITHEADER'),
        plain('医疗救护单位', 'work.MEDICALCAREUNIT'),
        phone('医疗救护值班电话', 'work.MEDICALCAREDUTYPHONE'),
        plain('本卡发放单位', 'work.CARDRELEASUNIT'),
        phone('发放单位联系电话', 'work.CARDRELEASUNITTEL'),
        plain('发放日期', 'work.RELEASEDATE'),
        plain('持卡单位或个人', 'work.CARDUNITSINDIVIDUALS'),
        plain('此卡日期', 'work.DATECARD'),
        phone('持卡单位或个人联系电话', 'work.CARDUNITSINDIVIDUALSTEL'),
      ],
    },
    { title: '媒体信息', rows: 'media', key: 'work.GUID' },
  ],
}

/** A row for a field that some servers store in the household card, and others in the basic record of the point. */
const ofHousehold = (label: string, field: string): ViewRow =>
  plain(label, `household.${field}`, { ifEmpty: { field: `basic.${field}` } })

/** Shows the card of one household, with data from the other documents of its point. */
export const householdCardView: ViewTable = {
  sections: [
    {
      title: '户主信息',
      rows: [
        plain('户主姓名', 'household.HOUSEHOLDERNAME'),
        plain('家庭人数', 'household.HOUSEHOLDSIZE'),
        plain('房屋类型', 'household.HOUSINGTYPE'),
        plain('家庭住址', 'household.ADDRESS'),
      ],
    },
    {
      title: '家庭成员基本情况',
      rows: [
        ...numberedRows(8, (n) => [
          plain(`姓名${n}`, `household.NAME${n}`),
          plain(`性别${n}`, `household.SEX${n}`),
          plain(`年龄${n}`, `household.AGE1${n}`),
        ]),
      ],
    },
    {
      title: '基本情况',
      rows: [
        plain('统一编号', 'basic.UNIFIEDCODE'),
        plain('灾害点名称', 'basic.DISASTERNAME'),
        plain('灾害类型', 'basic.DISASTERTYPE'),
        plain('野外编号', 'basic.OUTDOORCODE'),
        plain('省编号', 'basic.PROVINCE'),
        ofHousehold('规模等级', 'SCALELEVEL'),
        ofHousehold('规模', 'SCALE'),
        ofHousehold('位置关系', 'POSITIONALRELATIONSHIP'),
        ofHousehold('诱发因素', 'TRIGGERFACTORS'),
        ofHousehold('本住户注意事项', 'HOUSEHOLDNOTES'),
      ],
    },
    {
      title: '监测与预警',
      rows: [
        plain('监测人', 'plan.MONITORRESPONSIBLE'),
        phone('监测人联系电话', 'plan.MONITORRESPONSIBLETEL'),
        plain('预警信号', 'plan.ALARMSIGNAL'),
        plain('预警信号发布人', 'plan.ALARMPEOPLE'),
        phone('发布人联系电话', 'plan.ALARMTEL'),
      ],
    },
    {
      title: '撤离与安置',
      rows: [
        plain('撤离路线', 'household.LEAVEROUTES'),
        plain('安置单位地点', 'household.RISKUNIT'),
        plain('安置单位负责人', 'work.RISKUNITANDHEADER'),
        phone('安置单位联系电话', 'work.RISKDUTYPHONE'),
        plain('救护单位', 'work.MEDICALCAREUNIT'),
        plain('救护单位负责人', 'work.MEDICALCAREUNITHEADER'),
        phone('救护单位联系电话', 'work.MEDICALCAREDUTYPHONE'),
        plain('发放单位负责人', 'household.CARDRELEASUNITHEADER'),
        plain('本卡发放单位', 'household.CARDRELEASUNIT'),
        phone('联系电话', 'household.CARDRELEASUNITTEL'),
        plain('日期', 'household.UPDATETIME'),
      ],
    },
    { title: '媒体信息', rows: 'media', key: 'household.GUID' },
  ],
}

/**
 * The code of an option is its position in the text, counted from 0. The "-" only takes up code 0,
 * and `slice(1)` then removes it, so 集中安置 has code 1, 分散安置 code 2, 购房安置 code 3 and 其他安置 code 4.
 * Without the "-" each code would be one too low, and a stored 1 would be shown as 分散安置. A new
 * option belongs at the end, because a word inserted earlier shifts the codes of those after it. A
 * stored 0 matches no option here, so `optionText` shows it unchanged.
 */
const settlements = toOptionsCodedFromZero('- 集中安置 分散安置 购房安置 其他安置').slice(1)
/**
 * Here 0 is a real code, so nothing is cut off: 否 is 0 and 是 is 1. The order of the two words
 * carries the meaning, and swapping them would reverse each answer in the relocation view that is
 * stored as a code. A record that contains the word 是 itself would still look right, because
 * `optionText` shows a value that is not a code as it is.
 */
const yesNo: Option[] = toOptionsCodedFromZero('否 是')
/**
 * A row that shows the text of an option. Old records contain this text instead of the code, so an unknown code is
 * shown unchanged.
 */
const optionText = (label: string, field: string, from: Option[]): ViewRow =>
  named(label, field, from, { isSingleCode: true, unknown: 'itself' })

/** Shows the relocation of a household. */
export const relocationView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('立项年度', 'ANNUAL'),
        plain('项目名称', 'XMMC'),
        plain('户主姓名', 'HOUSEHOLDERNAME'),
        plain('单户搬迁人数', 'MOVEDECIMAL'),
        optionText('安置方式', 'RESETTLEMENT', settlements),
        plain('安置点名称', 'AZDMC'),
        plain('搬迁户口性质', 'MINENATURE'),
        plain('搬迁原因', 'BQYY'),
        optionText('是否存在隐患', 'ISYH', yesNo),
        plain('就户籍地址', 'OLDHJDZ'),
        plain('旧房地址', 'JFDZ'),
        plain('旧房面积(㎡)', 'JFMJ'),
        plain('旧房经度', 'JFJD'),
        plain('旧房纬度', 'JFWD'),
        optionText('旧房是否拆除', 'ISDEMOLITION', yesNo),
        plain('旧房拆除时间', 'DEMOLITIONTIME'),
        plain('旧房拆除说明', 'JFCCSM'),
      ],
    },
    {
      title: '新户籍地址',
      rows: [
        plain('新户籍地址', 'NEWHJDZ'),
        plain('新房地址', 'XFDZ'),
        plain('新房面积(㎡)', 'XFMJ'),
        plain('新房经度', 'XFJD'),
        plain('新房纬度', 'XFWD'),
        plain('新房建成时间', 'XFJCDATA'),
        plain('新房迁入时间', 'XFQRDATA'),
        plain('补助标准', 'BZBZ'),
        plain('发放单位', 'FFDW'),
        plain('总安置补贴金额(万元)', 'ZAZBTJE'),
        plain('已发金额(万元)', 'YFJE'),
        plain('发放时间', 'FFSJ'),
        plain('待发金额(万元)', 'DFJR'),
        plain('经手人', 'JSR'),
        plain('建档立卡贫困户', 'JDLK'),
        optionText('是否完成', 'SFWC', yesNo),
        optionText('是否验收', 'SFYS', yesNo),
        optionText('是否公示', 'SFGS', yesNo),
        plain('安置点生活条件改善情况', 'SITUATION'),
        plain('认同情况及原因', 'IDENTITYWHY'),
        plain('后续工作建议', 'HXGZJY'),
      ],
    },
  ],
}

/** Shows engineering works at a point. */
export const engineeringWorksView: ViewTable = {
  sections: [
    {
      title: '项目立项',
      rows: [
        plain('治理工程名称', 'ZLGCNAME'),
        plain('立项时间', 'XMJLXSJ'),
        plain('工程地理位置', 'LOCATION'),
        plain('批复资金(万元)', 'XMPFZJ'),
        plain('负责单位', 'XMFZDW'),
        plain('批准部门', 'XMPZBM'),
        plain('批准文号', 'XMPZWH'),
        plain('建设单位', 'XMJSDW'),
        plain('建设任务', 'XMXMRW'),
      ],
    },
    { title: '媒体信息', rows: 'media', key: 'GUID' },
  ],
}
