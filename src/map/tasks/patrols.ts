/* Task list of patrols (巡排查): hazard points that a project has assigned to the user for an inspection. */
import { HAZARD_TYPES, hazardListIcon } from '@/core/mapSymbols'
import { resultNeedsDeclaration } from '@/core/review'
import type { Row } from '@/platform/types'
import type { LocalDb } from '../web/db'
import {
  PAGE_SIZE,
  joinConditions,
  openPageAction,
  createListRequestBody,
  withAllOption,
  type FilterValues,
  type TaskList,
  type TaskRow,
} from './taskList'

const [DONE, OPEN] = ['已巡查', '待巡查']
/**
 * The server request uses this list when UPDATETYPE is '', so it asks for both states. The local
 * filter drops its state condition instead, with the same effect.
 */
const ALL_STATES = `${DONE},${OPEN}`
/**
 * Each value is a comma-separated list of states. '全选' names both, and the local filter finds
 * STATUS inside this text.
 */
const states = [
  { name: '全选', value: `${OPEN},${DONE}` },
  { name: OPEN, value: OPEN },
  { name: DONE, value: DONE },
]
const types = withAllOption(HAZARD_TYPES, '全选')

/**
 * Returns a WHERE fragment and its values, which must stay in the order of the placeholders: the
 * name comes first, then the used filters. For example, with only UPDATETYPE set to '待巡查', the
 * values are ['', '待巡查'].
 */
export function createLocalSqlFilter(s: FilterValues) {
  // The state condition looks for the column inside the filter value, so one placeholder can
  // accept several states. TASKTIME is cut to ten characters because the comparison is between
  // texts: with a time of day after the date, tasks of the last day would sort after ENDTIME and
  // drop out.
  const filter = joinConditions([
    ['DISASTERTYPE = ?', s.HazardType],
    ['instr(?, STATUS) > 0', s.UPDATETYPE],
    ['substr(TASKTIME, 1, 10) >= ?', s.STARTTIME],
    ['substr(TASKTIME, 1, 10) <= ?', s.ENDTIME],
  ])
  // This condition is necessary even without a search text: it leaves out rows without a name, which are no hazard
  // points.
  return { where: `AND instr(DISASTERNAME, ?) > 0 ${filter.where}`, values: [s.IDOrName ?? '', ...filter.values] }
}

const POINT = 'tbl_hazardbasicinfo_history'
/**
 * Translates the chosen SORD into an SQL expression, so its keys must match the option values of
 * the sort filter. The county is looked up in the point table through UNIFIEDCODE. An empty SORD
 * gives undefined.
 */
const ORDER: Record<string, string> = {
  TASKTIME: 'TASKTIME',
  COUNTY: `(SELECT COUNTY FROM ${POINT} p WHERE p.UNIFIEDCODE = tbl_task_assignment.UNIFIEDCODE)`,
}

/**
 * Adds the coordinates, the address and the project of the hazard point to each task. In the phone database, a task has
 * only the name, the kind and the code of its hazard point.
 */
async function withPointData(db: LocalDb, tasks: Row[]): Promise<Row[]> {
  const codes = tasks.map((task) => task.UNIFIEDCODE)
  const found = await db.queryAll(
    `SELECT UNIFIEDCODE, LOCATION, LONGITUDE, LATITUDE, PROJECTNAME FROM ${POINT}
     WHERE UNIFIEDCODE IN (${codes.map(() => '?').join()})`,
    codes,
  )
  // If the query fails, the map is empty and the tasks are still listed, just without point data.
  // If several rows have the same UNIFIEDCODE, the last one wins.
  const points = new Map(found.ok ? found.rows.map((point) => [point.UNIFIEDCODE, point]) : [])
  // Fields of the point overwrite fields of the task that have the same name. A task without a
  // point stays as it is.
  return tasks.map((task) => ({ ...task, ...points.get(task.UNIFIEDCODE) }))
}

/** Returns the buttons for the patrol of a task, and the text of the main button. */
function patrolButtons(r: Row): Pick<TaskRow, 'main' | 'buttons'> {
  // `record` is spread last and is passed only when a patrol record exists, so a new patrol opens
  // the form without record keys.
  const form = (type: string, record: Row = {}) =>
    openPageAction('pages/application/Screen/tabForm/tabForm', {
      type,
      GUID: r.GUID,
      UNIFIEDCODE: r.UNIFIEDCODE,
      ZHLX: r.DISASTERTYPE,
      DISASTERUNITNAME: r.DISASTERNAME,
      ...record,
    })
  const record = { XCRECORDGUID: r.XCRECORDGUID, DECLAREGUID: r.DECLAREGUID, ISYHDCHANGE: r.ISYHDCHANGE }
  // This check must come first: a finished patrol can also have a record key, but gets only the
  // browse button and no main button.
  if (r.STATUS === DONE) return { buttons: [['巡查记录', form('browse', record)]] }
  const isSaved = Boolean(r.XCRECORDGUID)
  if (!isSaved) return { main: '巡查', buttons: [['巡查', form('xpc')]] }
  // A result that needs a declaration but has none makes '编辑' the main button instead of '提交'.
  // Both buttons stay in the list.
  const lacksDeclaration = resultNeedsDeclaration(r.ISYHDCHANGE) && !r.DECLAREGUID
  return {
    main: lacksDeclaration ? '编辑' : '提交',
    buttons: [
      ['提交', { submit: r.XCRECORDGUID, ok: '确定' }],
      ['编辑', form('edit', record)],
    ],
  }
}

export const patrolsListDefinition: TaskList = {
  title: '巡排查',
  initialFilters: { IDOrName: '', HazardType: '', UPDATETYPE: '', SORD: '', STARTTIME: '', ENDTIME: '' },
  search: 'IDOrName',
  selects: [
    { title: '灾害点类型', field: 'HazardType', options: types },
    { title: '巡查状态', field: 'UPDATETYPE', options: states },
    {
      title: '排序',
      field: 'SORD',
      options: [
        { name: '时间', value: 'TASKTIME' },
        { name: '行政区划', value: 'COUNTY' },
      ],
    },
  ],
  filters: [
    { title: '灾害点类型', field: 'HazardType', options: types },
    { title: '巡查状态', field: 'UPDATETYPE', options: states },
  ],
  hasRegions: false,
  keptOnReset: ['IDOrName', 'SORD'],
  serverRequest: (s, { page, extras }) => ({
    path: '/api/TBL_TASK_ASSIGNMENTApi/GetPageListJson',
    body: createListRequestBody(page, PAGE_SIZE, s.SORD!, {
      TASKUSERNAME: '',
      PROJECTGUID: extras.projectGUID ?? '',
      STATUS: s.UPDATETYPE || ALL_STATES,
      DISASTERTYPE: s.HazardType,
      DISASTERNAME: s.IDOrName,
      TASKSTARTTIME: s.STARTTIME,
      TASKENDTIME: s.ENDTIME,
    }),
  }),
  offline: {
    // The point data is added after paging, so the lookup covers the tasks of one page and not all
    // matches. If the paging query gives no result, this returns undefined, which differs from a
    // page with zero rows.
    async rows(db, s, page) {
      const { where, values } = createLocalSqlFilter(s)
      const paging = { pageIndex: page, pageSize: PAGE_SIZE }
      const found = await db.queryPaging('tbl_task_assignment', where, values, paging, ORDER[s.SORD!])
      return found ? { rows: await withPointData(db, found.data), total: found.count } : undefined
    },
  },
  row(r) {
    const { main, buttons } = patrolButtons(r)
    const detail = openPageAction('pages/application/AuditList/common/detail/detail', {
      sjly: r.DECLAREGUID,
      type: r.DISASTERTYPE,
      origin: 'st',
      GUID: r.GUID,
      UNIFIEDCODE: r.UNIFIEDCODE,
      DISASTERNAME: r.DISASTERNAME,
    })
    // The project name can be the text 'null', which is shown as an empty value.
    return {
      badge: r.STATUS,
      icon: hazardListIcon(r.DISASTERTYPE),
      title: r.DISASTERNAME,
      lines: [
        ['项目名称：', r.PROJECTNAME === 'null' ? '' : r.PROJECTNAME],
        ['地理位置：', r.LOCATION],
        ['灾害类型：', r.DISASTERTYPE],
        ['状态：', r.STATUS],
        ['下发时间：', r.TASKTIME],
      ],
      main,
      buttons: [['详情', detail], ...buttons],
    }
  },
  // Offline, the coordinates come from withPointData, so they are undefined for a task whose point
  // was not found.
  markerData: (r) => ({ type: r.DISASTERTYPE, longitude: r.LONGITUDE, latitude: r.LATITUDE }),
}
