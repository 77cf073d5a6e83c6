/*
 * Holds three view tables as constant data: the yearly checks, an emergency drill, and a shelter.
 * Each table is a list of titled sections, and each row pairs a label for the reader with the name
 * of the record field that it shows. The tables contain no conditions, so their sections and rows
 * are the same for every record, and they don't depend on one another.
 */
import { plain, type ViewTable } from '@/record/view/table'

/** The name of this server field is a guess. */
const SCALE = 'SCALEFEATURE'

/** The three inspections of a point in a year (三查): before, during and after the flood season. */
export const yearlyChecksView: ViewTable = {
  sections: [
    { title: '年度信息', rows: [plain('年度', 'INVESTIGATEYEAR')] },
    {
      title: '汛前排查',
      rows: [
        plain('日期', 'PREDATE'),
        plain('危害对象及范围', 'OBJECTSCOPE'),
        plain('地质灾害类型', 'HAZARDTYPE'),
        plain('规模及特征', SCALE),
        plain('引发因素及发展趋势', 'MONITORMEASURE'),
        plain('已采取的措施', 'MEASURES'),
        plain('防治工作建议', 'TREATMENTSUGGESTION'),
      ],
    },
    {
      title: '汛中检查',
      rows: [
        plain('日期', 'FLOODDATE'),
        plain('群测群防运行情况', 'RUNSTATUS'),
        plain('存在问题以及整改意见', 'CZWTJZGYJ'),
      ],
    },
    {
      title: '汛后核查',
      rows: [
        plain('日期', 'AFTERDATE'),
        plain('年度防治方案执行情况', 'NDFZFAZXQK'),
        plain('防灾预案执行情况', 'FZYAZXQK'),
        plain('存在问题及工作建议', 'CZWTJGZJY'),
      ],
    },
  ],
}

/**
 * Follows a drill in order: date and place, plan, preparation, execution, and assessment. The
 * second argument of each row has to match a key of the record exactly, while the label can be
 * reworded freely. Sections and rows stand here in the order in which they are listed for the
 * view.
 */
export const drillView: ViewTable = {
  sections: [
    { title: '基本信息', rows: [plain('日期', 'DRILLDATE'), plain('地点', 'LOCATION')] },
    {
      title: '演练计划',
      rows: [
        plain('报批情况', 'APPROVAL'),
        plain('目的', 'OBJECTIVE'),
        plain('形式', 'DRILLFORM'),
        plain('等级', 'DRILLLEVEL'),
        plain('对象', 'DRILLOBJECT'),
        plain('内容', 'DRILLCONTENT'),
        plain('参演人员', 'DRILLPEOPLE'),
        plain('参演部门', 'DRILLUNIT'),
        plain('组织经费', 'DRILLFUNDS'),
      ],
    },
    {
      title: '演练准备',
      rows: [plain('组织结构', 'ORGANIZATION'), plain('演练方案', 'DRILLPLANS'), plain('演练脚本', 'DRILLSCRIPT')],
    },
    { title: '演练实施', rows: [plain('实施情况', 'IMPLEMENTATION')] },
    {
      title: '评估总结',
      rows: [
        plain('评估', 'ASSESSMENT'),
        plain('现场点评', 'ONSITECOMMENTS'),
        plain('事后总结', 'POSTSUMMARY'),
        plain('改进建议', 'SUGGESTIONS'),
      ],
    },
  ],
}

/** Emergency shelter of a point, with the evacuation route and signal. */
export const shelterView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('应急避险场地', 'PLACENAME'),
        plain('撤离路线', 'EVACUATIONROUTES'),
        plain('撤离信号', 'EVACUATIONSIGNAL'),
        plain('应急避险牌', 'SAFEHAVEN'),
      ],
    },
  ],
}
