/* Filter panels for the lists of the hazard side. */
import { dictionary } from '@/common/script/dictionary'
import { removeOptionCodes, optionsWithoutCodes, type Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { withAllOption, type FilterSection } from '@/record/list/table'
import { hazardKinds } from '../kinds'

export const kindOptions = hazardKinds.map(({ name }): Option => ({ key: name, value: name }))
/** Options of `MODIFYTYPE` and `UPDATETYPE`: how a point was added, changed or written off. */
export const changeTypeFilterOptions: Option[] = [
  { key: 'I', value: '批量导入' },
  { key: 'A', value: '新增' },
  { key: 'U', value: '变更' },
  { key: 'D', value: '核销' },
]

export const regionFilter = (depth: 3 | 4): FilterSection => ({ title: '行政区划', kind: 'region', depth })
const times: FilterSection[] = [
  { title: '开始时间', kind: 'time', field: 'STARTTIME' },
  { title: '结束时间', kind: 'time', field: 'ENDTIME' },
]
const wholeDay = (picked: string | undefined, time: string) => picked && `${picked.slice(0, 10)} ${time}`
/**
 * Makes a filter cover its first and its last day completely. The filter contains the times at which the user picked
 * these days.
 */
export const withWholeDays = (filter: Row): Row => ({
  ...filter,
  STARTTIME: wholeDay(filter.STARTTIME, '00:00:00'),
  ENDTIME: wholeDay(filter.ENDTIME, '23:59:59'),
})
interface WorkLists {
  /** Options for the type of work (处理类型). */
  cllxList?: Option[]
  czlxList?: Option[]
  zhdList?: Option[]
}
/** Returns one filter section for each list of options that the page passes. */
const work = ({ cllxList, czlxList, zhdList }: WorkLists): FilterSection[] =>
  (
    [
      ['处理类型', 'CATEGORY', cllxList],
      ['操作类型', 'UPDATETYPE', czlxList],
      ['灾害类型', 'DISASTERTYPE', zhdList],
    ] as const
  ).flatMap(([title, field, options]) => (options ? [{ title, kind: 'options', field, options }] : []))

/** Filters by region, by time, and by the options that the page passes in `lists`. */
export const filtrate = (lists: WorkLists, depth: 3 | 4 = 4) => [regionFilter(depth), ...times, ...work(lists)]

/** Filters for declarations that are under approval or were decided. It is no dialog, despite its name. */
export const AuditModal: FilterSection[] = [
  { title: '灾害点名称', kind: 'text', field: 'DISASTERUNITNAME', placeholder: '请输入...' },
  { title: '灾害点编号', kind: 'text', field: 'UNIFIEDCODE', placeholder: '请输入...' },
  { title: '开始时间', kind: 'time', field: 'STARTTIME', stamp: 'day', placeholder: '请选择' },
  { title: '结束时间', kind: 'time', field: 'ENDTIME', stamp: 'day', placeholder: '请选择' },
  {
    title: '审批状态',
    kind: 'options',
    field: 'SPSTATUS',
    options: withAllOption(optionsWithoutCodes('待审批 已审批'), '全部'),
  },
]

/** Filters for tasks, checks and points that can be downloaded. */
export const downLoadft = (lists: WorkLists) => filtrate(lists, 3)

/** Filters for the list of points that have prevention documents (两卡一表). It is no dialog, despite its name. */
export const qcqfModal = (): FilterSection[] => [
  {
    title: '行政区划',
    kind: 'region',
    depth: 4,
    fields: ['PROVINCE', 'CITY', 'COUNTY', 'TOWN'],
    town: '请选择街道',
  },
  { title: '灾害点编号', kind: 'text', field: 'UNIFIEDCODE', placeholder: '请输入...' },
  {
    title: '灾害类型',
    kind: 'options',
    field: 'DISASTERTYPE',
    // The server expects the name of a kind, not its code.
    options: withAllOption(removeOptionCodes(dictionary.options('HazardType')), '全部'),
  },
  { title: '地理位置', kind: 'text', field: 'LOCATION', placeholder: '请输入...' },
  { title: '监测责任人', kind: 'text', field: 'MONITORRESPONSIBLE', placeholder: '请输入...' },
  { title: '群测群防人员', kind: 'text', field: 'GROUPMONITORINGSTAFF', placeholder: '请输入...' },
]

/** Filters for lists of hazard points. */
export const filtrate_new = (): FilterSection[] => [
  regionFilter(4),
  { title: '灾情等级', kind: 'options', field: 'DISASTERLEVEL', options: dictionary.options('DISASTERLEVEL') },
  { title: '险情等级', kind: 'options', field: 'DANGERLEVEL', options: dictionary.options('DANGERLEVEL') },
  {
    title: '威胁人口(人)',
    kind: 'range',
    fields: ['THREATENPEOPLEBEGIN', 'THREATENPEOPLEEND'],
    placeholder: '威胁人口',
  },
  {
    title: '威胁财产(万元)',
    kind: 'range',
    fields: ['THREATENASSETSBEGIN', 'THREATENASSETSEND'],
    placeholder: '资金范围',
  },
]
