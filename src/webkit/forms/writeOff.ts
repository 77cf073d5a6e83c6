/* The fields of the write-off form for a hazard point, from top to bottom. */
export type LineKind = 'shown' | 'text' | 'date' | 'heading'
export interface FormLine {
  label: string
  field: string
  kind: LineKind
}
export type WriteOffReason = 'ISZLGC' | 'ISBQBR' | 'ISZRZT'

const line = (kind: LineKind, label: string, field: string): FormLine => ({ kind, label, field })

export const BASIC_LINES: FormLine[] = [
  line('shown', '灾害点名称', 'DISASTERNAME'),
  line('text', '野外编号', 'OUTDOORCODE'),
  line('shown', '灾害类型', 'DISASTERTYPE'),
  line('text', '地理位置', 'LOCATION'),
  line('text', '坐标（经度）', 'LONGITUDE'),
  line('text', '坐标（纬度）', 'LATITUDE'),
  line('date', '批准销号时间', 'XHSJ'),
]
/**
 * The reasons for a write-off. Each reason has a checkbox and form lines. While the checkbox is not selected,
 * the lines are empty and disabled.
 */
export const WRITE_OFF_REASONS: { box: WriteOffReason; label: string; lines: FormLine[] }[] = [
  {
    box: 'ISZLGC',
    label: '完成治理工程',
    lines: [
      line('text', '防治工程等级/工程投资', 'ZLGCQK'),
      line('text', '主要防治措施', 'ZLGCQK2'),
      line('text', '工程竣工时间与竣工验收情况', 'ZLGCQK3'),
      line('text', '治理效果和监测情况', 'ZLGCQK4'),
      line('text', '现场核实治理工程变形情况丶毁损丶完整性丶稳定情况', 'ZLGCQK5'),
    ],
  },
  {
    box: 'ISBQBR',
    label: '完成搬迁避让',
    lines: [
      line('text', '搬迁户数/人数', 'BQBQQK'),
      line('text', '搬迁避让项目实施部门', 'BQBQQK2'),
      line('text', '是否全部实施搬迁', 'BQBQQK3'),
      line('text', '影响范围内有误耕地以外的其他保护对象', 'BQBQQK4'),
      line('text', '搬迁后房屋是否全部拆除丶居民有无回流可能', 'BQBQQK5'),
      line('text', '搬迁地质灾害点是否已设置警示标志', 'BQBQQK6'),
    ],
  },
  { box: 'ISZRZT', label: '确认责任主体', lines: [line('text', '责任主体明确情况', 'ZRZTQK')] },
]
export const OTHER_LINES: FormLine[] = [line('heading', '其他', ''), line('text', '灾害点现状', 'ZHDXZ')]
export const OFFICER_LINES: FormLine[] = [
  line('text', '同意销号意见', 'BZ'),
  line('text', '填表单位', 'FILLTABLEUNIT'),
  line('text', '填表人', 'FILLTABLEPEOPLE'),
  line('text', '复核人', 'VERIFYPEOPLE'),
  line('date', '填表日期', 'FILLTABLEDATE'),
]
