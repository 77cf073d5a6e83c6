import { forecastApi } from '@/common/hazard/forecastApi'
import { hazardToken } from '@/common/script/hazardToken'
import { timeText } from '@/core/dates'
import { optionsWithoutCodes } from '@/core/options'
import { pointPickerRow } from '@/hazard/points/pointPickerRow'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { date, multiline, pick, star, type FormTable } from '@/record/form/table'

export const warningForm: FormTable = {
  layout: 'cards',
  timeField: 'WARNINGTIME',
  isPublication: true,
  sections: [
    {
      title: '基本信息',
      rows: [
        pointPickerRow(
          '隐患点名称',
          'DISASTERNAME',
          ({ DISASTERNAME = '', UNIFIEDCODE = '' }) => ({ DISASTERNAME, UNIFIEDCODE }),
          star,
        ),
        date('预警时间', 'WARNINGTIME', { ...star, stamp: 'now', placeholder: '请选择' }),
        pick('预警级别', 'WARNINGLEVEL', optionsWithoutCodes('蓝色预警 黄色预警 橙色预警 红色预警'), star),
      ],
    },
    { title: '预警内容', rows: [multiline('', 'WARNINGCONTENT', { placeholder: '请输入预警内容' })] },
  ],
  checks: [
    { field: 'DISASTERNAME', message: '请选择隐患点名称！' },
    { field: 'WARNINGTIME', message: '请选择预警时间！' },
    { field: 'WARNINGLEVEL', message: '请选择预警级别！' },
  ],
  saveMessages: { busy: '', failed: '新增失败!', failedAt: 'top', event: 'forecAddSuccess' },
}

export const storeForNewWarning: FormStore = {
  draftKey: 'forecast:new',
  appendOnly: 'many',
  open: async () => ({
    record: { DISASTERNAME: '', UNIFIEDCODE: '', WARNINGTIME: timeText(), WARNINGLEVEL: '', WARNINGCONTENT: '' },
    isNew: true,
  }),
  async save(record) {
    const { success, data } = await forecastApi.addwaring(hazardToken(), record)
    return outcomeOf(success ? data : undefined)
  },
  find: ({ data: { DISASTERNAME, WARNINGTIME, WARNINGLEVEL } }) =>
    findKeyInPages(
      async (page, size) => (await forecastApi.getWarnlist(page, size, hazardToken(), DISASTERNAME)).data,
      (row) => matchesSent(row, { WARNINGTIME, WARNINGLEVEL }),
      { sortedBy: ['WARNINGTIME', WARNINGTIME] },
    ),
}
