/* Rows that are the same in the surveys of several hazard kinds. */
import { dict } from '@/record/codes'
import {
  attitude,
  numberedRows,
  fieldsOfItem,
  group,
  heading,
  ifAnyFilled,
  ifAllEmpty,
  named,
  plain,
  type FieldValue,
  type ViewItem,
} from '@/record/view/table'
import * as lists from '../surveyOptions'

/** Rows for one sign of deformation. A record has up to eight signs. */
export const deformationSignRows = (n: number): ViewItem[] => [
  named(`名称${n}`, `DISTORTIONSIGN${n}`, dict('DISTORTIONSIGN1BT')),
  plain(`部位${n}`, `DISTORTIONPLACE${n}`),
  plain(`特征${n}`, `DISTORTIONCHARACTER${n}`),
  plain(`初现时间${n}`, `DISTORTIONINITDATE${n}`),
]
const eighth = deformationSignRows(8)
/** Rows for seven signs of deformation. The rows for an eighth sign are shown only if the record has one. */
export const allDeformationSignRows: ViewItem[] = [
  ...numberedRows(7, deformationSignRows),
  group(ifAnyFilled(...eighth.flatMap(fieldsOfItem)), eighth),
]

/** Rows for the name, the project, the map sheet and the code. */
export const nameAndCodeRows: ViewItem[] = [
  plain('名称', 'DISASTERUNITNAME'),
  plain('项目名称', 'F_PROJECTNAME'),
  plain('图幅名称', 'MAPNAME'),
  plain('图幅编号', 'MAPID'),
  plain('统一编号', 'UNIFIEDCODE'),
]

/** Rows for the administrative divisions, from the province to the group (组) within a village. */
export const administrativeDivisionRows: ViewItem[] = [
  plain('省', 'PROVINCENAME'),
  plain('市', 'CITYNAME'),
  plain('县', 'COUNTYNAME'),
  plain('乡镇', 'TOWNNAME'),
  plain('村', 'VILLAGE'),
  plain('组', 'TEAM'),
]
/** Rows for the administrative divisions and the location. */
export const regionRows: ViewItem[] = [...administrativeDivisionRows, plain('地理位置', 'LOCATION')]

/** Rows for the position: degrees and grid coordinates. */
const position = (zones: typeof lists.projectionZones, systems: typeof lists.projectionZones): ViewItem[] => [
  plain('经度', 'LONGITUDE'),
  plain('纬度', 'LATITUDE'),
  named('分带', 'FD', zones),
  named('坐标系', 'ZBX', systems),
  plain('X', 'X'),
  plain('Y', 'Y'),
  plain('Z', 'Z'),
]
export const positionRowsWithDigitCodes = position(lists.projectionZones, lists.coordinateSystems)
export const positionRowsWithLetterCodes = position(
  lists.projectionZonesWithLetterCodes,
  lists.coordinateSystemsWithLetterCodes,
)

/** Rows for the people who made the survey, its date, and the reason for a new point. */
export const surveyorRows: ViewItem[] = [
  plain('调查负责人', 'SURVEYHEADER'),
  plain('填表人', 'FILLTABLEPEOPLE'),
  plain('审批人', 'VERIFYPEOPLE'),
  plain('调查时间', 'FILLTABLEDATE'),
  plain('调查单位', 'SURVEYDEPT'),
  plain('新增点原因', 'ZHDADDREASON'),
]

/** Rows for the surroundings of a landslide, rockfall or slope: rock, structure, rain and water levels. */
export const surroundingRows: ViewItem[] = [
  plain('时代', 'STRATIGRAPHICTIME'),
  plain('岩性', 'LITHOLOGY'),
  attitude('产状', 'STRATUMDIRECTION', 'STRATUMANGLE'),
  heading('地质构造'),
  plain('构造部位', 'TECTONICREGION'),
  named('地震烈度', 'EARTHQUAKEINTENSITY', dict('DIZHENLIEDU')),
  named('微地貌', 'MICROTOPOGRAPHY', dict('MICROTOPOGRAPHYBT')),
  named('地下水类型', 'GROUNDWATERTYPE', dict('GROUNDWATERTYPEBT')),
  heading('降水量(mm)'),
  plain('年均', 'AVERAGEYEARRAINFALL'),
  plain('日最大', 'MAXDAYRAINFALL'),
  plain('时最大', 'MAXHOURRAINFALL'),
  plain('洪水位(m)', 'MAXWATERLEVEL'),
  plain('枯水位(m)', 'MINWATERLEVEL'),
]

/** Rows for the structure of the rock. */
export const rockRows: ViewItem[] = [
  heading('岩体结构'),
  plain('厚度', 'ROCKDEPTH'),
  plain('裂隙组数(组)', 'FRACTUREGROUPNUM'),
  heading('块度(长×宽×高)m³'),
  plain('长', 'ROCKLENGTH'),
  plain('宽', 'ROCKWIDTH'),
  plain('高', 'ROCKHEIGHT'),
  named('结构类型', 'ROCKARCHTYPE', dict('ROCKSTRUCTURETYPE')),
  named('斜坡结构类型1', 'SLOPEARCHTYPE', dict('SLOPEARCHTYPE_YHD')),
  named('斜坡结构类型2', 'SLOPEASPECTARCHTYPE', dict('SLOPEASPECTARCHTYPE')),
]

/** Rows for the soil and the rock beneath it. */
export const groundRows: ViewItem[] = [
  plain('全风化带深度/m', 'WEATHEREDZONEDEPTH'),
  plain('卸荷裂缝深度/m', 'UNLOADCRACKDEPTH'),
  heading('土地名称及特征'),
  plain('名称', 'SOILTEXTURENAME'),
  named('密实度', 'SOILDENSITYDEGREE', dict('SOILDENSITYDEGREEBT')),
  plain('稠度', 'SOILCONSISTENCY'),
  heading('下伏基岩特征'),
  plain('岩性', 'BEDROCKLITHOLOGY'),
  plain('时代', 'BEDROCKTIME'),
  attitude('产状', 'BEDROCKDIRECTION', 'BEDROCKANGLE'),
]

/**
 * The suggested monitoring in older records. Newer records have the suggested monitoring in another field, which
 * depends on the hazard kind.
 */
export const olderMonitoringField: FieldValue = { field: 'MONITORMEASURETYPE', from: dict('MONITORSUGGESTION') }

/** Rows for the people and property in danger. */
export const threatenedRows: ViewItem[] = [
  plain('威胁人数(人)', 'THREATENPEOPLE', ifAllEmpty('THREATENPEOPLEGD', 'THREATENPEOPLELD')),
  plain('威胁人数(固定)', 'THREATENPEOPLEGD'),
  plain('威胁人数(流动)', 'THREATENPEOPLELD'),
  plain('威胁资产(万元)', 'THREATENASSETS'),
  named('隐患点', 'HIDDENDANGER', dict('HIDDENDANGER')),
  named('险情等级', 'DANGERLEVEL', dict('DANGERLEVEL')),
  named('威胁对象', 'THREATENOBJECT', dict('DISASTERBEARINGTYPE')),
]

/** Rows for a further disaster that the surveyed disaster caused. */
export const inducedDisasterRows: ViewItem[] = [
  heading('诱发灾害'),
  plain('灾害类型', 'INDUCEDDAMAGETYPE'),
  plain('波及范围', 'INDUCEDDAMAGERANGE'),
  plain('造成损失(万元)', 'INDUCEDDAMAGELOSS'),
]
