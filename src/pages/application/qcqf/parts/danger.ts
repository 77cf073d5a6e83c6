/* Form and store for the report of a danger at a point, with the persons who receive it. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { timeText } from '@/core/dates'
import { toOptionsCodedFromOne } from '@/core/options'
import { withTimeout } from '@/core/withTimeout'
import { countyOfPoint, placeOfPoint, regionOfPoint } from '@/hazard/points/reportFields'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages, findByKeyOr } from '@/record/form/findSent'
import type { FormStore } from '@/record/form/store'
import {
  date,
  multiline,
  opensPage,
  pick,
  readOnlyText,
  star,
  text,
  type FormTable,
  type OpensRow,
} from '@/record/form/table'
import { DANGER_PHOTOS_MODULE_ID, createStoreForNewReport, createPhotoSection, saveMessages } from './report'

/**
 * For each form field in which the user chooses persons: which field of a person is copied into which field of the
 * report.
 */
export const copiedPersonFields = {
  RECEIVEPERSON: {
    UserName: 'RECEIVEPERSON',
    ContactPeopleID: 'RECEIVEPERSONID',
    Dept: 'RECEIVEUNITID',
    DeptName: 'RECEIVEUNIT',
  },
  JSR: { UserName: 'JSR', ContactPeopleID: 'CHECKPERSONID', Dept: 'CHECKUNITID', DeptName: 'JSDW' },
}
const people = (label: string, key: keyof typeof copiedPersonFields, action: string): OpensRow =>
  opensPage(label, key, {
    ...star,
    route: 'pages/application/qcqf/qcqfPeople',
    query: () => ({ type: key, action }),
    answer: { key },
    take: (chosen: Row[]) =>
      chosen.length
        ? Object.fromEntries(
            Object.entries(copiedPersonFields[key]).map(([from, to]) => [
              to,
              chosen.map((person) => person[from] ?? '').join(','),
            ]),
          )
        : {},
  })

export const dangerForm: FormTable = {
  layout: 'cards',
  timeField: 'OCCURTIME',
  sections: [
    {
      title: '险情基本信息',
      rows: [
        text('名称', 'DANGECASETITLE', star),
        date('时间', 'OCCURTIME', { ...star, stamp: 'now', placeholder: '请选择' }),
        pick('级别', 'ALARMLEVEL', toOptionsCodedFromOne('小型 中型 大型 特大型'), star),
        readOnlyText('灾害点', 'DISASTRENAME', star),
      ],
    },
    {
      title: '其他信息',
      rows: [
        readOnlyText('报警人', 'ALARMPERSON', star),
        people('接警人', 'RECEIVEPERSON', 'single'),
        readOnlyText('单位', 'RECEIVEUNIT', star),
        people('接收人', 'JSR', 'muli'),
        readOnlyText('单位', 'JSDW', star),
      ],
    },
    { title: '险情摘要', rows: [multiline('', 'ALARMDETAIL')] },
    createPhotoSection('上传图片'),
  ],
  checks: [
    { field: 'DANGECASETITLE', message: '请输入名称！' },
    { field: 'OCCURTIME', message: '请选择时间！' },
    { field: 'ALARMLEVEL', message: '请选择级别！' },
    { field: 'RECEIVEPERSON', message: '请选择接警人！' },
    { field: 'JSR', message: '请选择接收人！' },
  ],
  saveMessages: saveMessages,
}

/** Fields that are empty in a new report. The server also expects those that this form never fills in. */
const FIELDS = [
  ...['DANGECASETITLE', 'OCCURPLACE', 'PHONE', 'ALARMTIME', 'VILLAGE', 'ALARMLEVEL', 'ALARMDETAIL', 'RECEIVEPERSONID'],
  ...['RECEIVEUNITID', 'STATUS', 'CHECKPERSONID', 'CHECKUNITID', 'RECEIVEPERSON', 'RECEIVEUNIT', 'THREATENPERSON'],
  ...['THREATENMONEY', 'DAETH', 'CAICHANLOSS', 'DISASTRENAME', 'HAPPENPLACE', 'DISASTRETYPE', 'JSR', 'JSDW', 'XZQH'],
  'XZQHNAME',
]

/**
 * Reads the fields that the report copies from its point. The form opens before they are loaded, so that the user can
 * report a danger at once.
 */
async function readPointFields(UNIFIEDCODE: string): Promise<Row | undefined> {
  const reply = await hazardApi.getzhddetail(hazardToken(), UNIFIEDCODE)
  const found = reply?.Success && reply.Result
  if (!found) return undefined
  return {
    DISASTRENAME: found.DISASTERNAME,
    DISASTRETYPE: found.DISASTERTYPE,
    ...countyOfPoint(found),
    ...regionOfPoint(found),
    ...placeOfPoint(found),
  }
}

/** A report waits no longer than this for the fields of its point. */
const POINT_TIMEOUT_MS = 4000

export const createDangerStore = (UNIFIEDCODE: string): FormStore =>
  createStoreForNewReport({
    draftKey: `danger:${UNIFIEDCODE}`,
    moduleId: DANGER_PHOTOS_MODULE_ID,
    blank: () => ({
      ...Object.fromEntries(FIELDS.map((field) => [field, ''])),
      DISASTERCODE: UNIFIEDCODE,
      ALARMTYPE: '5',
      ALARMSOURCE: '1',
      ISZAIQINGORXIANQING: '2',
      OCCURTIME: timeText(),
      ALARMPERSON: session.user().RealName ?? '',
    }),
    send: async ({ GUID, ...record }, position) =>
      hazardApi.saveDisaster2(hazardToken(), {
        // The report also needs its region if the point could not be read.
        ...regionOfPoint({ UNIFIEDCODE }),
        ...record,
        // There may have been no network when the form was opened.
        ...(!record.DISASTRENAME && (await withTimeout(POINT_TIMEOUT_MS, readPointFields(UNIFIEDCODE)))),
        UNIFIEDCODE: GUID,
        ALARMLEVEL: Number(record.ALARMLEVEL),
        ...(position && { LONGITUDE: position.longitude, LATITUDE: position.latitude }),
        RECEIVEDATE: timeText(),
      }),
    async find({ data: { GUID, DANGECASETITLE, OCCURTIME, ALARMPERSON } }) {
      const filter = { sidx: 'OCCURTIME', DANGECASETITLE, ALARMLEVEL: '', DISASTRETYPE: '' }
      return findByKeyOr(await hazardApi.getdisasterdetail(hazardToken(), GUID), GUID, () =>
        findKeyInPages(
          (page, size) => hazardApi.gethomeList(page, size, hazardToken(), '', filter),
          (row) => matchesSent(row, { DANGECASETITLE, OCCURTIME, ALARMPERSON }),
          { sortedBy: ['OCCURTIME', OCCURTIME], keyOf: (row) => row.UNIFIEDCODE || row.GUID },
        ),
      )
    },
    readLateFields: () => readPointFields(UNIFIEDCODE),
  })
