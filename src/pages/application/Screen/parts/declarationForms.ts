/* Form tables for the declarations of a patrol: one for a new or changed hazard point, one for a write-off. */
import { dictionary } from '@/common/script/dictionary'
import { isSameCode } from '@/common/script/sameCode'
import { chosenRegionName } from '@/components/region/chosenRegionName'
import { removeOptionCodes, type Option } from '@/core/options'
import { threatenedObjects } from '@/hazard/surveyOptions'
import { CHANGE_TAB, patrolTabTable, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { changeTypeOptions } from '@/hazard/review/records'
import { PLACE_FIELD_GROUPS } from '@/hazard/survey/placeFields'
import type { Row } from '@/platform/types'
import {
  date,
  dict,
  heading,
  many,
  customRow,
  pick,
  region,
  star,
  text,
  type Check,
  type FormRow,
} from '@/record/form/table'
import type { FormTable, RegionRowTable } from '@/record/form/table'
import { extractRecord } from '@/record/form/store'
import CodeRow from './CodeRow.vue'
import { DFM_to_D } from './degrees'
import PositionRow from './PositionRow.vue'

export interface DeclarationTable extends FormTable {
  /** `STATETYPE` of the declaration, for a point that the server knows: "U" changes it, "D" writes it off. */
  stateType: string
  /** Whether input in the declaration form is copied into the survey form of the same patrol. */
  feedsSurvey?: true
}

/** Hazard kinds as options. The record stores the name of the kind, not its code. */
const kinds = (): Option[] => removeOptionCodes(dictionary.options('HazardType'))

const regionCodeOf = ({ TOWN, COUNTY }: Row) => TOWN || COUNTY
/**
 * Returns the fields that are set when the user chooses a region. If the point is already there, its address stays,
 * because it may continue with a village, which nobody can type here.
 */
const regionFields: RegionRowTable['choose'] = ({ province, city, area, town }, record) => {
  const chosenCode = (town ?? area)?.F_AreaId
  if (record.place && chosenCode && isSameCode(chosenCode, regionCodeOf(record))) return {}
  const levels = { PROVINCE: province, CITY: city, COUNTY: area, TOWN: town }
  const LOCATION = chosenRegionName({ province, city, area, town })
  const regions = Object.entries(levels).flatMap(([field, one]) => [
    [field, one?.F_AreaId ?? ''],
    [`${field}NAME`, one?.F_AreaName ?? ''],
  ])
  return { place: LOCATION, LOCATION, ...Object.fromEntries(regions), DISTRICTCODE: area?.F_AreaId ?? '' }
}

const numeric = { keyboard: 'decimal' } as const
const pointRows = (when: { disabled?: boolean }): FormRow[] => [
  pick('灾害等级', 'DISASTERLEVEL', dict('DISASTERLEVEL'), star),
  pick('隐患点类型', 'DISASTERTYPE', kinds, { ...star, lockedWhen: ({ mode }) => !['', 'add'].includes(mode) }),
  customRow(CodeRow, '隐患点编号', 'UNIFIEDCODE', { ...star, placeholder: '请点击生成' }),
  region('地理位置', 'place', regionFields, {
    ...star,
    hazard: true,
    at: ({ record }) => regionCodeOf(record),
  }),
  date('发生时间', 'OCCURTIME', { ...star, ...when, placeholder: '请选择时间' }),
  customRow(PositionRow, '经度', 'orzLongitude', { ...star, above: true }),
  customRow(PositionRow, '纬度', 'orzLatitude', { ...star, above: true }),
  heading('威胁人数财产'),
  text('户', 'WXHS', { ...star, ...numeric }),
  text('人', 'THREATENPEOPLE', { ...star, ...numeric }),
  text('万元', 'THREATENASSETS', { ...star, ...numeric }),
  text('规模(m3/m2)', 'SCALE'),
]
const applicantRows: FormRow[] = [
  text('申报单位意见', 'SBDWYJ'),
  text('联系人', 'LXR'),
  text('联系人电话', 'LXRDH', { keyboard: 'tel' }),
  date('申报日期', 'SBDATE'),
  text('申报人', 'EDITOR'),
]

/**
 * Refuses a declaration without valid degrees if the point is new or has no position. Without degrees, a new point
 * would stay at its initial position, the centre of the map.
 */
const positionCheck = (name: string, degreesField: string, most: 180 | 90, message: string): Check => ({
  field: degreesField,
  message,
  refuse: (record, { mode }) =>
    (mode === 'add' || !record[name]) && !DFM_to_D(extractRecord(record, degreesField), most),
})
const checks: Check[] = [
  { field: 'DISASTERUNITNAME', message: '请输入隐患点名称！' },
  { field: 'DISASTERLEVEL', message: '请选择灾害等级！' },
  { field: 'DISASTERTYPE', message: '请选择隐患点类型！' },
  { field: 'UNIFIEDCODE', message: '请选择隐患点编号！' },
  { field: 'place', message: '请选择地理位置！' },
  positionCheck('LONGITUDE', 'orzLongitude', 180, '请输入经度！'),
  positionCheck('LATITUDE', 'orzLatitude', 90, '请输入纬度！'),
  { field: 'WXHS', message: '请输入威胁户数！' },
  { field: 'THREATENPEOPLE', message: '请输入威胁人数！' },
  { field: 'THREATENASSETS', message: '请输入威胁财产！' },
]
/**
 * All fields of the position: in decimal degrees, and in degrees, minutes and seconds. In a conflict, they are treated
 * as one value.
 */
const POSITION_FIELDS = [
  ...['LONGITUDE', 'LATITUDE', 'YSJD', 'YSWD'],
  ...['orzLongitude', 'orzLatitude'].flatMap((name) => ['degree', 'minute', 'second'].map((part) => `${name}.${part}`)),
]
const shared = {
  layout: 'cards',
  lockedWhenBrowsing: 'all',
  checks,
  fieldGroups: [POSITION_FIELDS, ...PLACE_FIELD_GROUPS],
  saveMessages: { done: '保存成功！', doneAt: 'bottom', withTick: true, failed: '' },
} satisfies Partial<FormTable>

/** The form for a new or changed hazard point: "bg" stands for 变更. */
export const bgScreen: DeclarationTable = {
  ...shared,
  name: patrolTabTable[CHANGE_TAB].formName,
  stateType: 'U',
  feedsSurvey: true,
  sections: [
    {
      title: '',
      rows: [
        text('隐患点名称', 'DISASTERUNITNAME', star),
        ...pointRows({ disabled: true }),
        many('威胁对象', 'WXDX', threatenedObjects),
        text('威胁对象详情', 'WXDXXQ'),
        pick('申报类型', 'STATETYPE', changeTypeOptions, { always: true, lockedWhen: ({ mode }) => mode === 'xpc' }),
        text('基本信息', 'JBXX'),
        text('相关材料', 'XGCL'),
        ...applicantRows,
      ],
    },
    { title: '', rows: 'media' },
  ],
}

/** The form for a write-off: "hx" stands for 核销. */
export const hxScreen: DeclarationTable = {
  ...shared,
  name: patrolTabTable[WRITE_OFF_TAB].formName,
  stateType: 'D',
  sections: [
    {
      title: '',
      rows: [
        text('隐患点名称:', 'DISASTERUNITNAME', star),
        ...pointRows({}),
        text('核销说明', 'HXSM', star),
        pick('符合核销条件', 'FHHXTJ', dict('FHHXTJ')),
        date('搬迁时间', 'BQSJ'),
        text('搬迁户数', 'BQHS', numeric),
        text('搬迁人', 'BQRS', numeric),
        pick('房屋现状', 'FWXZ', dict('FWXZ')),
        text('资料清单', 'XGCL'),
        ...applicantRows,
      ],
    },
    { title: '', rows: 'media' },
  ],
}
