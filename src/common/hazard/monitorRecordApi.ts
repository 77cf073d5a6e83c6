import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { hazardGet, hazardPaged, hazardPost, outcomeOf } from './hazardCall'

const TABLE = '/api/TBL_QCQF_MONITORRECORDApi'
const NEW = { keyValue: '' }

const read = <A extends unknown[], T>(operation: string, keys: (...a: A) => Row) =>
  hazardGet(`${TABLE}/${operation}`, keys, outcomeOf<HazardResult<T>>)
const send = <T>(operation: string, keys: Row, body: (record: Row) => unknown) =>
  hazardPost(
    `${TABLE}/${operation}`,
    (_record: Row) => keys,
    body,
    outcomeOf<HazardResult<SaveResult & { resultdata: T }>>,
  )
const list = <A extends unknown[]>(method: 'GET' | 'POST', path: string, sidx: string, filter: (...a: A) => Row) =>
  hazardPaged(
    method,
    method === 'POST' ? `${path}?queryJson=` : path,
    (...a: A) => ({ sord: 'desc', sidx, queryJson: JSON.stringify(filter(...a)) }),
    outcomeOf<HazardResult<HazardPage<Row>>>,
  )

const only = (fields: string[], record: Row): Row => Object.fromEntries(fields.map((field) => [field, record[field]]))
const PATROL = ['UNIFIEDCODE', 'DISASTERNAME', 'DISASTERTYPE', 'MONITORTIME', 'WEATHER', 'UPLOADID', 'UPLOADNAME']
const FLOW = [
  ...['DEBRISFLOWTYPE', 'MUDLEVEL', 'GULLYSLOPE', 'WATERFLOW', 'HOUSEFLOOD', 'FARMLANDINUNDATION', 'ROADDESTRUCTION'],
  ...['GULLYBOOM', 'GULLYDIM', 'RIVERRISE', 'RIVERINTERRUPT', 'ANIMALSABNORMAL'],
]
const SLOPE = [
  ...['GUID', 'SLOPEPOSTERIOR', 'SLOPEMIDDLE', 'SLOPEFRONT', 'FALLOFUPPER', 'MIDDLEDEPRESSION', 'TOEUPLIFT'],
  ...['SLOPESUEFACE', 'OTHERDEFORMATION', 'WALLASKEW', 'FLOORCRACKS', 'HOUSECOLLAPSE', 'ROADSUBSIDENCE', 'TREESASKEW'],
  ...['OTHERBODIES', 'DRYSPRING', 'DRYANDTURBID', 'WITHEROFTREES', 'ANIMALSABNORMAL', 'REMARKS'],
]

/** Cracks of a point, as JSON text: `GUID`, `MONITORPOINTCODE`, `MONITORTYPE`. */
const relations = read<[UNIFIEDCODE: string], string>('GetRealtionFormJson', (unifiedcode) => ({ unifiedcode }))
/** All widths of all its cracks, as JSON text. */
const history = read<[UNIFIEDCODE: string], string>('GetHistoryFormJson', (UNIFIEDCODE) => ({
  queryJson: { UNIFIEDCODE },
}))

/** Patrols of the points that people watch, and the cracks that they measure there. */
export class monitorRecordApi {
  static GetLineCHartRealtion = relations
  /** Widths of one crack. */
  static GetLineChartData = read<[option: { startTime?: string; endTime?: string; relationguids?: string }], Row[]>(
    'GetValueFormList',
    ({ startTime = '', endTime = '', relationguids = '908a9210-c184-4ca7-be27-ddaf1c5ffdb4' }) => ({
      queryJson: { STARTTIME: startTime, ENDTIME: endTime, relationguids },
    }),
  )
  /** Points that a person watches. */
  static GetSJSBPageListJson = list<[DISASTERNAME: string, PEOPLE: string]>(
    'POST',
    '/api/TBL_QCQF_LAYOUTPOINTINFOApi/GetSJSBPageListJson',
    'GUID',
    (DISASTERNAME, PEOPLE) => ({ DISASTERNAME, PEOPLE }),
  )
  /** Patrols of a point, newest first. */
  static getWarnlist = list<[UNIFIEDCODE: string]>(
    'POST',
    `${TABLE}/GetPageListJson`,
    'MONITORTIME',
    (UNIFIEDCODE) => ({ UNIFIEDCODE }),
  )
  /** A patrol of a debris flow. `resultdata`: its key. */
  static addwaring = send<string>('SaveForm', NEW, (record) => ({ ...only([...PATROL, ...FLOW], record), GUID: '' }))
  /** A patrol of a slope, with the widths of its cracks in `values`. */
  static addwaringHP = send<string>('SaveEntity_All', {}, (record) => ({
    MonitorRecordEntity: only([...PATROL, ...SLOPE], record),
    MonitorDataList: record.values,
  }))
  /** A crack that is measured from now on. `resultdata`: the crack with its key. */
  static addLF = send<Row>('SaveRelationForm', NEW, (crack) => ({
    ...only(['MONITORPOINTCODE', 'MONITORTYPE', 'UNIFIEDCODE'], crack),
    GUID: '',
  }))
  static GetHistory = history
  static GetRealtion = relations
  /** `Result`: the patrol as JSON text. */
  static getDetail = read<[GUID: string], string>('GetFormJson', (keyValue) => ({ keyValue }))

  // ---- called by no page
  static GetChartHistory = history
  static GetDisasterInfobyMonitor = list<[DISASTERNAME: string, PEOPLE: string]>(
    'GET',
    `${TABLE}/GetDisasterInfobyMonitor`,
    'UNIFIEDCODE',
    (DISASTERNAME, PEOPLE) => ({ DISASTERNAME, PEOPLE }),
  )
  static GetPageListOnly = list<[DISASTERNAME: string]>(
    'GET',
    `${TABLE}/GetPageListOnly`,
    'MONITORTIME',
    (DISASTERNAME) => ({ DISASTERNAME }),
  )
}
