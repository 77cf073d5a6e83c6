import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import { splitNames } from '@/core/splitNames'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardPageCall, hazardPostCall, toCallOutcome } from './hazardCall'

const TABLE = '/api/TBL_QCQF_MONITORRECORDApi'
const NEW_RECORD = { keyValue: '' }

// ---- builders for the calls below. Each of these calls returns an object, even if there was no response.
const read = <A extends unknown[], T>(operation: string, keys: (...a: A) => Row) =>
  hazardGetCall(`${TABLE}/${operation}`, keys, toCallOutcome<HazardResult<T>>)
const send = <T>(operation: string, keys: Row, body: (record: Row) => unknown) =>
  hazardPostCall(
    `${TABLE}/${operation}`,
    (_record: Row) => keys,
    body,
    toCallOutcome<HazardResult<SaveResult & { resultdata: T }>>,
  )
const list = <A extends unknown[]>(method: 'GET' | 'POST', path: string, sidx: string, filter: (...a: A) => Row) =>
  hazardPageCall(
    method,
    method === 'POST' ? `${path}?queryJson=` : path,
    (...a: A) => ({ sord: 'desc', sidx, queryJson: JSON.stringify(filter(...a)) }),
    toCallOutcome<HazardResult<HazardPage<Row>>>,
  )

const pickFields = (fields: string[], record: Row): Row =>
  Object.fromEntries(fields.map((field) => [field, record[field]]))
const PATROL_FIELDS = splitNames(`
  UNIFIEDCODE DISASTERNAME DISASTERTYPE MONITORTIME WEATHER UPLOADID UPLOADNAME
`)
const DEBRIS_FLOW_FIELDS = splitNames(`
  DEBRISFLOWTYPE MUDLEVEL GULLYSLOPE WATERFLOW HOUSEFLOOD FARMLANDINUNDATION ROADDESTRUCTION GULLYBOOM GULLYDIM
  RIVERRISE RIVERINTERRUPT ANIMALSABNORMAL
`)
const SLOPE_FIELDS = splitNames(`
  GUID SLOPEPOSTERIOR SLOPEMIDDLE SLOPEFRONT FALLOFUPPER MIDDLEDEPRESSION TOEUPLIFT SLOPESUEFACE OTHERDEFORMATION
  WALLASKEW FLOORCRACKS HOUSECOLLAPSE ROADSUBSIDENCE TREESASKEW OTHERBODIES DRYSPRING DRYANDTURBID WITHEROFTREES
  ANIMALSABNORMAL REMARKS
`)

/** Reads the cracks of a point, as JSON text. A crack has the fields `GUID`, `MONITORPOINTCODE` and `MONITORTYPE`. */
const relations = read<[UNIFIEDCODE: string], string>('GetRealtionFormJson', (unifiedcode) => ({ unifiedcode }))
/** Reads all measured widths of all cracks of a point, as JSON text. */
const history = read<[UNIFIEDCODE: string], string>('GetHistoryFormJson', (UNIFIEDCODE) => ({
  queryJson: { UNIFIEDCODE },
}))

/** Calls for the patrols of watched points (群测群防), and for the cracks that are measured there. */
export class monitorRecordApi {
  static GetLineCHartRealtion = relations
  /** Reads the measured widths of one crack. `relationguids`: key of the crack. */
  static GetLineChartData = read<[option: { startTime?: string; endTime?: string; relationguids?: string }], Row[]>(
    'GetValueFormList',
    ({ startTime = '', endTime = '', relationguids = '908a9210-c184-4ca7-be27-ddaf1c5ffdb4' }) => ({
      queryJson: { STARTTIME: startTime, ENDTIME: endTime, relationguids },
    }),
  )
  /** Lists the watched points of one user. */
  static GetSJSBPageListJson = list<[DISASTERNAME: string, PEOPLE: string]>(
    'POST',
    '/api/TBL_QCQF_LAYOUTPOINTINFOApi/GetSJSBPageListJson',
    'GUID',
    (DISASTERNAME, PEOPLE) => ({ DISASTERNAME, PEOPLE }),
  )
  /** Lists the patrols of a watched point, newest first. */
  static getWarnlist = list<[UNIFIEDCODE: string]>(
    'POST',
    `${TABLE}/GetPageListJson`,
    'MONITORTIME',
    (UNIFIEDCODE) => ({ UNIFIEDCODE }),
  )
  /** Saves a patrol of a watched point that is a debris flow. `resultdata`: the key of the patrol. */
  static addwaring = send<string>('SaveForm', NEW_RECORD, (record) => ({
    ...pickFields([...PATROL_FIELDS, ...DEBRIS_FLOW_FIELDS], record),
    GUID: '',
  }))
  /** Saves a patrol of a watched point that is a landslide, rockfall or slope. `values`: the widths of its cracks. */
  static addwaringHP = send<string>('SaveEntity_All', {}, (record) => ({
    MonitorRecordEntity: pickFields([...PATROL_FIELDS, ...SLOPE_FIELDS], record),
    MonitorDataList: record.values,
  }))
  /** Adds a crack of a watched point, so that its width can be measured. `resultdata`: the crack with its key. */
  static addLF = send<Row>('SaveRelationForm', NEW_RECORD, (crack) => ({
    ...pickFields(['MONITORPOINTCODE', 'MONITORTYPE', 'UNIFIEDCODE'], crack),
    GUID: '',
  }))
  static GetHistory = history
  static GetRealtion = relations
  /** `Result`: one patrol of a watched point, as JSON text. */
  static getDetail = read<[GUID: string], string>('GetFormJson', (keyValue) => ({ keyValue }))

  // ---- calls that no page uses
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
