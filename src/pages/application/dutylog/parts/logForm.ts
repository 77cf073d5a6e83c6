/* Form and store for a new duty log. */
import { dutyApi } from '@/common/hazard/dutyApi'
import { hazardToken } from '@/common/script/hazardToken'
import { dayText, timeText } from '@/core/dates'
import type { Route, Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { date, multiline, opensPage, star, text, type FormTable } from '@/record/form/table'

const joined = (rows: Row[], field: string) => rows.map((row) => row[field]).join(',')

/** Row that opens a list to choose from. An empty choice changes nothing. */
const chosen = (label: string, field: string, route: Route, name: string, more: (rows: Row[]) => Row = () => ({})) =>
  opensPage(label, field, {
    ...star,
    route,
    query: () => ({ type: field }),
    answer: { key: field },
    take: (rows: Row[]) => (rows.length ? { [field]: joined(rows, name), ...more(rows) } : {}),
  })
const person = (label: string, field: string, more?: (rows: Row[]) => Row) =>
  chosen(label, field, 'pages/application/dutylog/dutyPeople', 'NAME', more)

/** The telephone number for the log: that of the last chosen person who has one. */
const telephone = (rows: Row[]): Row => {
  const last = rows.findLast(({ TEL }) => TEL)
  return last ? { DUTYTEL: last.TEL } : {}
}

export const logForm: FormTable = {
  layout: 'cards',
  nameOf: ({ DUTYDATE }) => `${dayText(DUTYDATE)} 值班日志`,
  sections: [
    {
      title: '',
      rows: [
        person('值班人', 'DUTYNAME', telephone),
        date('值班日期', 'DUTYDATE', { ...star, stamp: 'now', placeholder: '请选择' }),
        text('值班电话', 'DUTYTEL', { ...star, keyboard: 'tel' }),
        text('天气情况', 'WEATHER', star),
      ],
    },
    { title: '交班记录', rows: [person('交班人', 'PERSONJJ'), person('接班人', 'PERSONJB')] },
    { title: '值班情况记录', rows: [multiline('', 'DUTYRECORDS')] },
    { title: '应急处置工作记录', rows: [multiline('', 'RESULTS')] },
    {
      title: '日志接收',
      rows: [
        {
          ...chosen('接收单位', 'RBJS_text', 'pages/application/dutylog/dutyCity', 'F_AreaName'),
          star: undefined,
          removes: ['RBJS_text'],
        },
      ],
    },
  ],
  checks: [
    { field: 'DUTYNAME', message: '请选择值班人员！' },
    { field: 'DUTYDATE', message: '请选择值班日期！' },
    { field: 'DUTYTEL', message: '请输入值班电话！' },
    { field: 'WEATHER', message: '请输入天气情况！' },
    { field: 'PERSONJB', message: '请选择接班人！' },
    { field: 'PERSONJJ', message: '请选择交班人！' },
  ],
  saveMessages: {
    busy: '正在保存...',
    done: '保存成功!',
    doneAt: 'bottom',
    withTick: true,
    failed: '保存失败!',
    failedAlways: true,
    leaveAfter: 500,
    event: 'dutyAddSuccess',
  },
}

const FIELDS = [
  ...['DUTYNAME', 'LEADERDUTYDATE', 'DUTYDATE', 'DUTYTEL', 'DUTYENDDATE', 'WEATHER', 'DEVICEJCQK', 'PERSONJJ'],
  ...['PERSONJB', 'RBJS', 'DUTYRECORDS', 'RESULTS', 'DUTYLEADER', 'DUTYLEADERDATE'],
]

export const storeForNewLog: FormStore = {
  draftKey: 'dutylog:new',
  appendOnly: 'many',
  open: async () => ({
    record: { ...Object.fromEntries(FIELDS.map((field) => [field, ''])), DUTYDATE: timeText() },
    isNew: true,
  }),
  async save(record) {
    const RBJS = record.RBJS_text || undefined
    return outcomeOf(await dutyApi.saveZBRZ({ ...record, RBJS, RBJS_text: RBJS }))
  },
  find: ({ data: { DUTYNAME, DUTYDATE } }) =>
    findKeyInPages(
      (page, size) => dutyApi.getduty(page, size, hazardToken(), DUTYNAME),
      (log) => matchesSent(log, { DUTYDATE, DUTYNAME }),
      { sortedBy: ['DUTYDATE', DUTYDATE] },
    ),
}
