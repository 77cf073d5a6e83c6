/* The filters of the hazard lists, section by section. */
import { dictionary } from '@/common/script/dictionary'
import { hazardKinds } from '../kinds'

export interface FilterOption {
  name: string
  value: string
}
/** `field`: where the list's filter keeps what was chosen. */
export type FilterSection = { title: string } & (
  | { kind: 'region'; depth: 3 | 4 }
  | { kind: 'options'; field: string; options: FilterOption[] }
  /** The day that was picked, with the time of the picking. */
  | { kind: 'time'; field: string }
  | { kind: 'range'; fields: [from: string, to: string]; placeholder: string }
)

const option = (name: string, value = name): FilterOption => ({ name, value })
const coded = (code: string) => dictionary.options(code).map(({ key, value }) => option(value, key))

export const kindOptions = hazardKinds.map(({ name }) => option(name))
/** How a point came to be as it is: codes of `MODIFYTYPE` and `UPDATETYPE`. */
export const changeOptions = [option('批量导入', 'I'), option('新增', 'A'), option('变更', 'U'), option('核销', 'D')]

export const areas = (depth: 3 | 4): FilterSection => ({ title: '行政区划', kind: 'region', depth })
const times: FilterSection[] = [
  { title: '开始时间', kind: 'time', field: 'STARTTIME' },
  { title: '结束时间', kind: 'time', field: 'ENDTIME' },
]
interface WorkLists {
  /** Kinds of work. */
  cllxList?: FilterOption[]
  czlxList?: FilterOption[]
  zhdList?: FilterOption[]
}
/** A list of options that a host does not give has no section. */
const work = ({ cllxList, czlxList, zhdList }: WorkLists): FilterSection[] =>
  (
    [
      ['处理类型', 'CATEGORY', cllxList],
      ['操作类型', 'UPDATETYPE', czlxList],
      ['灾害类型', 'DISASTERTYPE', zhdList],
    ] as const
  ).flatMap(([title, field, options]) => (options ? [{ title, kind: 'options', field, options }] : []))

/** Lists of work, done or not. */
export const filtrate = (lists: WorkLists, depth: 3 | 4 = 4) => [areas(depth), ...times, ...work(lists)]

/** Work and points to be downloaded. */
export const downLoadft = (lists: WorkLists) => filtrate(lists, 3)

/** Lists of hazard points. */
export const filtrate_new = (): FilterSection[] => [
  areas(4),
  { title: '灾情等级', kind: 'options', field: 'DISASTERLEVEL', options: coded('DISASTERLEVEL') },
  { title: '险情等级', kind: 'options', field: 'DANGERLEVEL', options: coded('DANGERLEVEL') },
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
