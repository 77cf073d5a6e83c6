/* Task list with all open tasks of the user: checks, approvals and patrols. */
import { HAZARD_TYPES, hazardListIcon } from '@/core/mapSymbols'
import type { Row } from '@/platform/types'
import {
  CHANGE_KIND_OPTIONS,
  PAGE_SIZE,
  pickButtons,
  toChangeKindName,
  openPageAction,
  createListRequestBody,
  toDataSourceName,
  toCheckStateColour,
  withAllOption,
  type RowAction,
  type TaskList,
  type TaskRow,
} from './taskList'

/**
 * The names serve twice: as values of the HCZT filter, which the server gets as CATEGORY, and as
 * texts that `row` looks for in the category of a task.
 */
const KINDS = ['核查', '审批', '巡排查'].map((name) => ({ name, value: name }))

/**
 * Chooses the detail page by category. Approval is tested first, so it wins if a category contains
 * several kinds, and the last return takes everything else. `row` calls this for each task, even
 * if the button is then left out, so it must accept an empty category.
 */
function detail(r: Row, category: string): RowAction {
  const shared = {
    DISASTERNAME: r.disasterunitname,
    // The opened pages use other names than the server: `origin` for the data source, `sjly` for the id of the source
    // record.
    origin: r.sjly,
    sjly: r.sjlyid,
    UNIFIEDCODE: r.unifiedcode,
    type: r.disastertype,
    GUID: r.guid,
  }
  if (category.includes('审批'))
    return openPageAction('pages/application/AuditList/common/AuditListDetail/AuditListDetail', {
      ...shared,
      UPDATETYPE: r.updatetype,
      SHYJ: '',
    })
  if (category.includes('巡排查')) return openPageAction('pages/application/AuditList/common/detail/detail', shared)
  return openPageAction('pages/application/onCheck/examine/examine', { ...shared, UPDATETYPE: r.updatetype, HCYJ: '' })
}

/**
 * Turns the codes into names, for example 2 into '巡排查' and U into '变更'. An unknown code is shown
 * unchanged.
 */
const source = (r: Row): TaskRow['lines'] => [
  ['数据来源：', toDataSourceName(r.sjly)],
  ['操作类型：', toChangeKindName(r.updatetype)],
]

export const todoListDefinition: TaskList = {
  title: '我的待办',
  initialFilters: {
    DISASTERUNITNAME: '',
    HazardType: '',
    UPDATETYPE: '',
    HCZT: '',
    STARTTIME: '',
    ENDTIME: '',
    province: '',
    city: '',
    county: '',
  },
  search: 'DISASTERUNITNAME',
  selects: [
    { title: '灾害点类型', field: 'HazardType', options: HAZARD_TYPES },
    { title: '操作类型', field: 'UPDATETYPE', options: CHANGE_KIND_OPTIONS },
    { title: '数据类型', field: 'HCZT', options: KINDS },
  ],
  filters: [
    { title: '数据类型', field: 'HCZT', options: withAllOption(KINDS) },
    { title: '灾害点类型', field: 'HazardType', options: HAZARD_TYPES },
    { title: '操作类型', field: 'UPDATETYPE', options: CHANGE_KIND_OPTIONS },
  ],
  hasRegions: true,
  keptOnReset: ['DISASTERUNITNAME'],
  // The whole body is sent as JSON text here, so `queryJson` inside it is encoded twice. The
  // patrol list passes an object instead. The sort field is fixed because this list offers no
  // choice of order.
  serverRequest: (s, { page }) => ({
    path: '/api/TBL_HAZARDBASICINFOApi/WorkProgressList',
    body: JSON.stringify(
      createListRequestBody(page, PAGE_SIZE, 'sbsj', {
        ISCL: '',
        STARTTIME: s.STARTTIME,
        ENDTIME: s.ENDTIME,
        DISASTERUNITNAME: s.DISASTERUNITNAME,
        UPDATETYPE: s.UPDATETYPE,
        CATEGORY: s.HCZT,
        DISASTERTYPE: s.HazardType,
        PROVINCE: s.province,
        CITY: s.city,
        COUNTY: s.county,
        TOWN: '',
      }),
    ),
  }),
  // The main button must name a button that is in the list. For example, category '巡排查' with a
  // record key gives '详情', '巡排查' and '巡排查提交', the last being the main one. Without the key, the
  // submit button is missing and '巡排查' is the main one.
  row(r) {
    // A missing category becomes '', which matches no kind, so such a task has neither a main
    // button nor other buttons.
    const category = String(r.category ?? '')
    const isPatrol = category.includes('巡排查')
    // In this query `type` is the code of the data source, whereas in `detail` it is the kind of
    // hazard.
    const work = { sjlyid: r.sjlyid, type: r.sjly, GUID: r.guid, DISASTERNAME: r.disasterunitname }
    // `HCZT` of a row is the state of its check and sets the tint, unlike the filter field of the
    // same name, which holds a category.
    return {
      badge: category,
      tint: toCheckStateColour(r.HCZT),
      icon: hazardListIcon(r.disastertype),
      title: r.disasterunitname,
      lines: [['地理位置：', r.location], ...(isPatrol ? [] : source(r)), ['上报时间：', r.sbsj]],
      main:
        isPatrol && r.xcrecordguid ? '巡排查提交' : ['核查', '审批', '巡排查'].find((one) => category.includes(one)),
      buttons: pickButtons(
        [KINDS.some(({ name }) => category.includes(name)), '详情', detail(r, category)],
        [category.includes('核查'), '核查', openPageAction('pages/application/onCheck/checked/checked', work)],
        [
          category.includes('审批'),
          '审批',
          openPageAction('pages/user/ShenPi/ShenPi', { ...work, UNIFIEDCODE: r.unifiedcode }),
        ],
        [isPatrol, '巡排查', openPageAction('pages/user/Screening/Screening', { data: r })],
        [isPatrol && r.xcrecordguid, '巡排查提交', { submit: r.xcrecordguid, ok: '保存' }],
      ),
    }
  },
  // The rows of this list have field names in lower case, unlike those of the patrols.
  markerData: (r) => ({ type: r.disastertype, longitude: r.longitude, latitude: r.latitude }),
}
