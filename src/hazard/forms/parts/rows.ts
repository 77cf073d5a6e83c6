/* Rows and validation rules that the survey forms of several kinds share. */
import {
  attitude,
  date,
  decimal,
  dict,
  repeatedGroup,
  many,
  pick,
  text,
  type Check,
  type FormRow,
} from '@/record/form/table'
import * as lists from '../../surveyOptions'
import { latitudeRow, longitudeRow, townRow, unifiedCodeRow } from '../../survey/table'

type DateSettings = Parameters<typeof date>[2]
/** A date that the user picks or types. */
export const typeableDate = (label: string, field: string, more?: DateSettings) =>
  date(label, field, { typed: true, ...more })
/** A date with a time. When the user picks the date, the form adds the current time of day. */
export const dateWithTime = (label: string, field: string, more?: DateSettings) =>
  typeableDate(label, field, { stamp: 'now', ...more })

/** Rows for the region. When the user enters a new unified code, the form fills in the names of the region. */
export const regionRows: FormRow[] = [
  unifiedCodeRow,
  text('省', 'PROVINCENAME'),
  text('市', 'CITYNAME'),
  text('县', 'COUNTYNAME'),
  townRow,
  text('村', 'VILLAGE'),
  text('组', 'TEAM'),
]

const position = (zones: typeof lists.projectionZones, systems: typeof lists.projectionZones): FormRow[] => [
  longitudeRow,
  latitudeRow,
  pick('分带', 'FD', zones),
  pick('坐标系', 'ZBX', systems),
  decimal('X', 'X'),
  decimal('Y', 'Y'),
  decimal('Z', 'Z'),
]
export const positionRowsWithDigitCodes = position(lists.projectionZones, lists.coordinateSystems)
export const positionRowsWithLetterCodes = position(
  lists.projectionZonesWithLetterCodes,
  lists.coordinateSystemsWithLetterCodes,
)

export const countermeasureRows: FormRow[] = [
  many('群测群防', 'MASSMONITORING', lists.massMonitoring),
  many('专业监测', 'PROFESSIONMONITORING', lists.professionalMonitoring),
  many('搬迁避让', 'RELOCATION', lists.relocationMeasures),
  many('工程治理', 'ENGINEERINGMANAGEMENT', lists.engineeringMeasures),
]

export const controlSurfaceRows = repeatedGroup('控制面结构', 4, (n) => [
  pick(`类型${n}`, `CTRLSURFTYPE${n}`, dict('CONTROLSURFACETYPE')),
  attitude(`产状${n}`, `CTRLSURFDIRECTION${n}`, `CTRLSURFANGLE${n}`),
  decimal(`长度${n}(m)`, `CTRLSURFLENGTH${n}`),
  decimal(`间距${n}(m)`, `CTRLSURFSPACE${n}`),
])

export const requiredCheck = (field: string, message: string): Check => ({ field, message })
/** Validation rules for the name and the position of the point. */
export const placeChecks: Check[] = [
  requiredCheck('DISASTERUNITNAME', '请输入名称！'),
  requiredCheck('UNIFIEDCODE', '请输入统一编号！'),
  { ...requiredCheck('TOWNNAME', '请选择乡镇！'), onlineOnly: true },
  requiredCheck('LOCATION', '请输入地理位置！'),
  requiredCheck('LONGITUDE', '请输入经度！'),
  requiredCheck('LATITUDE', '请输入纬度！'),
]
export const levelCheck = requiredCheck('DISASTERLEVEL', '请选择灾情等级！')
export const threatChecks: Check[] = [
  requiredCheck('THREATENPEOPLE', '请输入威胁人数！'),
  requiredCheck('THREATENASSETS', '请输入威胁资产！'),
]
