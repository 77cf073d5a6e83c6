/* Task list of checks: changes to hazard points that the user has to inspect on site (核查). */
import { HAZARD_TYPES, hazardListIcon } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import type { LocalDb } from '../web/db'
import type { LoadRegions } from '../list/regions'
import {
  CHANGE_KIND_OPTIONS,
  PAGE_SIZE,
  toChangeKindName,
  toCheckStateName,
  joinConditions,
  openPageAction,
  createListRequestBody,
  toDataSourceName,
  toCheckStateColour,
  withAllOption,
  type FilterValues,
  type RowAction,
  type TaskList,
} from './taskList'

const PENDING = '待核查'

/** Returns the SQL condition for the smallest region that the user has chosen, and the value for this condition. */
function regionOf({ province, city, county }: FilterValues): [string, string | undefined] {
  if (county) return ['COUNTY = ?', county]
  return city ? ['CITY = ?', city] : ['PROVINCE = ?', province]
}

export function createLocalSqlFilter(s: FilterValues) {
  const isPending = "ifnull(HCZT, '') IN ('', '1', '待核查')"
  return joinConditions([
    ['(instr(DISASTERUNITNAME, ?) > 0 OR instr(HCR, ?) > 0)', s.IDOrName],
    ['DISASTERTYPE = ?', s.HazardType],
    ['UPDATETYPE = ?', s.UPDATETYPE],
    // The column HCZT contains codes in some rows and texts in others. So filter only by whether the check is pending.
    [`(${isPending}) = (? = '${PENDING}')`, s.HCZT],
    ['substr(SBSJ, 1, 10) >= ?', s.STARTTIME],
    ['substr(SBSJ, 1, 10) <= ?', s.ENDTIME],
    regionOf(s),
  ])
}

const localRegions =
  (db: LocalDb): LoadRegions =>
  async (parent) => {
    const isTop = parent === '0'
    const found = await db.queryAll(
      `SELECT F_AREAID, F_AREANAME FROM lr_base_area WHERE length(F_AREACODE) = 6 AND ${
        isTop ? "substr(F_AREACODE, 3) = '0000'" : 'F_PARENTID = ?'
      } ORDER BY F_AREACODE`,
      isTop ? [] : [parent],
    )
    return found.ok ? found.rows.map((r) => ({ name: r.F_AREANAME, value: r.F_AREAID })) : undefined
  }

/** Whether the check is assigned to a colleague. The user can see such a check but can't enter a result. */
const isForColleague = ({ HCR }: Row, { userName }: Row) => Boolean(HCR && userName && HCR !== userName)

function checkAction(r: Row, user: Row): RowAction {
  if (r.HCYJ) return { refuse: '当前数据您已核查！' }
  if (isForColleague(r, user)) return { refuse: `这项核查由${r.HCRREALNAME || r.HCR}负责，请他登录后核查。` }
  return openPageAction('pages/application/onCheck/checked/checked', {
    sjlyid: r.SJLYID,
    type: r.SJLY,
    GUID: r.GUID,
    DISASTERNAME: r.DISASTERUNITNAME,
  })
}

export const checksListDefinition: TaskList = {
  title: '核查',
  initialFilters: {
    IDOrName: '',
    HazardType: '',
    UPDATETYPE: '',
    SORD: 'HCDATE',
    HCZT: '',
    STARTTIME: '',
    ENDTIME: '',
    province: '',
    city: '',
    county: '',
  },
  search: 'IDOrName',
  selects: [
    { title: '灾害点类型', field: 'HazardType', options: withAllOption(HAZARD_TYPES) },
    { title: '操作类型', field: 'UPDATETYPE', options: withAllOption(CHANGE_KIND_OPTIONS) },
    {
      title: '排序',
      field: 'SORD',
      options: [
        { name: '时间', value: 'HCDATE' },
        { name: '行政区划', value: 'COUNTY' },
      ],
    },
  ],
  filters: [
    {
      title: '核查状态',
      field: 'HCZT',
      options: withAllOption([PENDING, '已核查'].map((name) => ({ name, value: name }))),
    },
    { title: '灾害点类型', field: 'HazardType', options: withAllOption(HAZARD_TYPES) },
    { title: '操作类型', field: 'UPDATETYPE', options: withAllOption(CHANGE_KIND_OPTIONS) },
  ],
  hasRegions: true,
  keptOnReset: ['IDOrName', 'SORD'],
  serverRequest: (s, { page, user }) => ({
    path: '/api/TBL_HCApi/GetPageListJson',
    body: createListRequestBody(page, PAGE_SIZE, s.SORD!, {
      HCR: user.userName,
      STARTTIME: s.STARTTIME,
      ENDTIME: s.ENDTIME,
      HCZT: s.HCZT,
      txt_Key: s.IDOrName,
      UPDATETYPE: s.UPDATETYPE,
      DISASTERTYPE: s.HazardType,
      PROVICE: s.province,
      CITY: s.city,
      COUNTY: s.county,
    }),
  }),
  offline: {
    async rows(db, s, page) {
      const { where, values } = createLocalSqlFilter(s)
      const found = await db.queryPaging('tbl_hc', where, values, { pageIndex: page, pageSize: PAGE_SIZE }, s.SORD)
      return found ? { rows: found.data, total: found.count } : undefined
    },
    regions: localRegions,
  },
  row(r, user) {
    const isOpen = !r.HCYJ && !isForColleague(r, user)
    const detail = openPageAction('pages/application/onCheck/examine/examine', {
      action: 'add',
      sjly: r.SJLYID,
      type: r.DISASTERTYPE,
      origin: r.SJLY,
      // The opened page shows the tab for the result only if its query contains `HCYJ`.
      ...(!isForColleague(r, user) && { HCYJ: r.HCYJ }),
      GUID: r.GUID,
      UNIFIEDCODE: r.UNIFIEDCODE,
      DISASTERNAME: r.DISASTERUNITNAME,
      MODIFYTYPE: r.MODIFYTYPE,
      UPDATETYPE: r.UPDATETYPE,
    })
    const hasNoApproval = String(r.SJLY) === '4'
    return {
      badge: toCheckStateName(r.HCZT),
      tint: toCheckStateColour(r.HCZT),
      icon: hazardListIcon(r.DISASTERTYPE),
      // Rows from the phone database have no `RWMC`: show the name of the hazard point.
      // eslint-disable-next-line house/field-names -- only real back-ends send this field, not the stand-in
      title: r.RWMC || r.DISASTERUNITNAME,
      lines: [
        ['地理位置：', r.LOCATION],
        ['数据来源：', toDataSourceName(r.SJLY)],
        ['操作类型：', toChangeKindName(r.UPDATETYPE)],
        ['上报时间：', r.SBSJ],
      ],
      onBadge: hasNoApproval
        ? { refuse: '暂无审批流程！' }
        : openPageAction('pages/user/ShenPiDetail/ShenPiDetail', { item: r }),
      main: isOpen ? '核查' : undefined,
      buttons: [
        ['详情', detail],
        ['核查', checkAction(r, user)],
      ],
    }
  },
  markerData: (r) => ({ type: r.DISASTERTYPE, longitude: r.LONGITUDE, latitude: r.LATITUDE }),
}
