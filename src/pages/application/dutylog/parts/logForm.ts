/* Form and store for a new duty log. */
import { dutyApi } from '@/common/hazard/dutyApi'
import { hazardToken } from '@/common/script/hazardToken'
import { dayText, timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { date, multiline, opensPage, star, text, type FormTable, type OpensRow } from '@/record/form/table'

type ListRowOptions = Pick<OpensRow, 'route' | 'star' | 'removes'>
/** Row that opens a list. `toFields` converts the chosen entries to fields of the log. An empty choice changes nothing. */
const listRow = (label: string, field: string, options: ListRowOptions, toFields: (chosen: Row[]) => Row) =>
  opensPage(label, field, {
    ...options,
    query: () => ({ type: field }),
    answer: { key: field },
    take: (chosen: Row[]) => (chosen.length ? toFields(chosen) : {}),
  })

const peopleList: ListRowOptions = { ...star, route: 'pages/application/dutylog/dutyPeople' }
const joinNames = (people: Row[]): string => people.map(({ NAME }) => NAME).join(',')
/** Returns the telephone number for the log: that of the last chosen person who has one. */
function telephoneField(people: Row[]): Row {
  const last = people.findLast(({ TEL }) => TEL)
  return last ? { DUTYTEL: last.TEL } : {}
}

export const logForm: FormTable = {
  layout: 'cards',
  nameOf: ({ DUTYDATE }) => `${dayText(DUTYDATE)} 值班日志`,
  sections: [
    {
      title: '',
      rows: [
        listRow('值班人', 'DUTYNAME', peopleList, (people) => ({
          DUTYNAME: joinNames(people),
          ...telephoneField(people),
        })),
        date('值班日期', 'DUTYDATE', { ...star, stamp: 'now', placeholder: '请选择' }),
        text('值班电话', 'DUTYTEL', { ...star, keyboard: 'tel' }),
        text('天气情况', 'WEATHER', star),
      ],
    },
    {
      title: '交班记录',
      rows: [
        listRow('交班人', 'PERSONJJ', peopleList, (people) => ({ PERSONJJ: joinNames(people) })),
        listRow('接班人', 'PERSONJB', peopleList, (people) => ({ PERSONJB: joinNames(people) })),
      ],
    },
    { title: '值班情况记录', rows: [multiline('', 'DUTYRECORDS')] },
    { title: '应急处置工作记录', rows: [multiline('', 'RESULTS')] },
    {
      title: '日志接收',
      rows: [
        listRow(
          '接收单位',
          'RBJS_text',
          { route: 'pages/application/dutylog/dutyCity', removes: ['RBJS_text'] },
          (regions) => ({ RBJS_text: regions.map(({ F_AreaName }) => F_AreaName).join(',') }),
        ),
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

const createEmptyLog = () => ({
  DUTYNAME: '',
  LEADERDUTYDATE: '',
  DUTYDATE: timeText(),
  DUTYTEL: '',
  DUTYENDDATE: '',
  WEATHER: '',
  DEVICEJCQK: '',
  PERSONJJ: '',
  PERSONJB: '',
  RBJS: '',
  DUTYRECORDS: '',
  RESULTS: '',
  DUTYLEADER: '',
  DUTYLEADERDATE: '',
})

export const storeForNewLog: FormStore = {
  draftKey: 'dutylog:new',
  appendOnly: 'many',
  open: async () => ({ record: createEmptyLog(), isNew: true }),
  async save(record) {
    // Without a receiver, leave out both fields.
    const receiver = record.RBJS_text || undefined
    return outcomeOf(await dutyApi.saveZBRZ({ ...record, RBJS: receiver, RBJS_text: receiver }))
  },
  find: ({ data: { DUTYNAME, DUTYDATE } }) =>
    findKeyInPages(
      (page, size) => dutyApi.getduty(page, size, hazardToken(), DUTYNAME),
      (log) => matchesSent(log, { DUTYDATE, DUTYNAME }),
      { sortedBy: ['DUTYDATE', DUTYDATE] },
    ),
}
