/* Form and store for a new report of a disaster or a danger. */
import { hazardApi } from '@/common/hazard/hazardApi'
import { addressText, findAddress } from '@/common/script/addresses'
import { hazardToken } from '@/common/script/hazardToken'
import { parseRecord } from '@/common/script/request'
import { session } from '@/common/script/session'
import { createNumberWarning } from '@/components/form/inputWarnings'
import type { RegionChoice } from '@/components/region/pickerAddress.vue'
import { timeText } from '@/core/dates'
import { toOptionsWithLetterCodes } from '@/core/options'
import { withTimeout } from '@/core/withTimeout'
import AddressRow from '@/hazard/map/AddressRow.vue'
import { pointPickerRow } from '@/hazard/points/pointPickerRow'
import { countyOfPoint, placeOfPoint, regionOfPoint } from '@/hazard/points/reportFields'
import type { Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { date, longText, customRow, pick, region, readOnlyText, star, text } from '@/record/form/table'
import type { FormTable } from '@/record/form/table'
import { alarmSourceOptions } from './codes'

/** Returns the fields that a report copies from a hazard point. */
export const fieldsFromPoint = (point: Row): Row => ({
  DISASTRENAME: point.DISASTERNAME ?? '',
  DISASTERCODE: point.UNIFIEDCODE ?? '',
  DISASTRETYPE: point.DISASTERTYPE ?? '',
  ...regionOfPoint(point),
  ...(point.TOWN ? { XZQH: point.TOWN, XZQHNAME: point.TOWNNAME ?? '' } : countyOfPoint(point)),
})

const fromRegion = ({ province, city, area, town }: RegionChoice): Row => {
  const levels = { PROVINCE: province, CITY: city, COUNTY: area, TOWN: town }
  const lowest = town?.F_AreaId ? town : area
  return {
    ...Object.fromEntries(
      Object.entries(levels).flatMap(([field, division]) => [
        [field, division?.F_AreaCode ?? ''],
        [`${field}NAME`, division?.F_AreaName ?? ''],
      ]),
    ),
    XZQH: lowest?.F_AreaId ?? '',
    XZQHNAME: lowest?.F_AreaName ?? '',
  }
}

const amount = (label: string, field: string) =>
  text(label, field, { keyboard: 'decimal', warnAbout: createNumberWarning('提交时此项会空着') })

export const reportForm: FormTable = {
  layout: 'cards',
  sections: [
    {
      title: '基本信息',
      rows: [
        text('灾险情名称', 'DANGECASETITLE', star),
        pick('灾险情类型', 'ISZAIQINGORXIANQING', toOptionsWithLetterCodes('灾情 险情'), star),
        date('发生时间', 'OCCURTIME', { ...star, stamp: 'now', placeholder: '请选择' }),
        customRow(AddressRow, '地理位置', 'HAPPENPLACE'),
        readOnlyText('经度', 'LONGITUDE'),
        readOnlyText('纬度', 'LATITUDE'),
        pointPickerRow('灾害点名称', 'DISASTRENAME', fieldsFromPoint, { removes: Object.keys(fieldsFromPoint({})) }),
        readOnlyText('灾害类型', 'DISASTRETYPE'),
        readOnlyText('灾害点编号', 'DISASTERCODE'),
        region('行政区划', 'XZQHNAME', fromRegion, { ...star, hazard: true, at: ({ record }) => record.XZQH }),
        pick(
          '灾险情等级',
          'ALARMLEVEL',
          [...'DCBA'].map((key, n) => ({ key, value: ['小型', '中型', '大型', '特大型'][n]! })),
          star,
        ),
        date('上报时间', 'RECEIVEDATE', { stamp: 'now', placeholder: '请选择' }),
        text('联系电话', 'contact', { keyboard: 'tel' }),
        pick('报警信息来源', 'ALARMSOURCE', alarmSourceOptions.slice(0, 4)),
        text('报警人', 'ALARMPERSON'),
        text('报警人电话', 'PHONE', { keyboard: 'tel' }),
        date('接警时间', 'received', { stamp: 'now', placeholder: '请选择' }),
        text('接警单位', 'RECEIVEUNIT'),
        text('接警人', 'RECEIVEPERSON'),
        amount('威胁人口(人)', 'THREATENPERSON'),
        amount('威胁财产(万元)', 'THREATENMONEY'),
        amount('伤亡人口(人)', 'DAETH'),
        amount('损失财产(万元)', 'CAICHANLOSS'),
        longText('报警摘要', 'ALARMDETAIL'),
      ],
    },
    { title: '多媒体信息', rows: 'media' },
  ],
  checks: [
    { field: 'DANGECASETITLE', message: '请输入灾险情名称！' },
    { field: 'ISZAIQINGORXIANQING', message: '请选择灾险情类型！' },
    { field: 'OCCURTIME', message: '请选择发生时间！' },
    { field: 'XZQHNAME', message: '请选择行政区划！' },
    { field: 'ALARMLEVEL', message: '请选择灾害等级！' },
  ],
  saveMessages: { busy: '保存中...', done: '提交成功！', failed: '保存失败!', event: 'disasterAddSuccess' },
}

const EMPTY_REPORT = {
  DANGECASETITLE: '',
  ISZAIQINGORXIANQING: '',
  OCCURTIME: '',
  HAPPENPLACE: '',
  DISASTRENAME: '',
  DISASTRETYPE: '',
  DISASTERCODE: '',
  XZQH: '',
  XZQHNAME: '',
  ALARMLEVEL: '',
  ALARMSOURCE: '',
  RECEIVEUNIT: '',
  RECEIVEPERSON: '',
  ALARMDETAIL: '',
  LONGITUDE: '',
  LATITUDE: '',
  THREATENPERSON: '',
  THREATENMONEY: '',
  DAETH: '',
  CAICHANLOSS: '',
  PROVINCE: '',
  PROVINCENAME: '',
  CITY: '',
  CITYNAME: '',
  COUNTY: '',
  COUNTYNAME: '',
  TOWN: '',
  TOWNNAME: '',
}
/** Fields that the server expects as numbers. */
const NUMBERS = ['LONGITUDE', 'LATITUDE', 'THREATENPERSON', 'THREATENMONEY', 'DAETH', 'CAICHANLOSS']

/**
 * Converts the form's record to the report that the server expects. The server has no fields for the second phone
 * number and the time of the call, so the summary ends with them.
 */
export function reportToSend({ contact, received, ...record }: Row, ALARMTIME: string): Row {
  const line = (label: string, value = '') => value.trim() && `${label}：${value.trim()}`
  const summary = [record.ALARMDETAIL, line('联系电话', contact), line('接警时间', received)]
  const numberOf = (field: string) => {
    const value = Number(record[field] || 0)
    return Number.isNaN(value) ? null : value
  }
  return {
    ...record,
    // A draft of an earlier version has no region codes if the user has chosen a hazard point.
    ...regionOfPoint({ ...record, UNIFIEDCODE: record.DISASTERCODE }),
    ...Object.fromEntries(NUMBERS.map((field) => [field, numberOf(field)])),
    ALARMDETAIL: summary.filter(Boolean).join('\n'),
    ALARMTIME,
  }
}

/** A report waits no longer than this for the address of its position, or for the position of its hazard point. */
const PLACE_TIMEOUT_MS = 4000
/**
 * Looks up the address if the form does not have it yet: the user has just picked the position, or had no network then.
 * If the user has picked no position, reads the position and the address of the hazard point.
 */
async function readMissingPlace({
  HAPPENPLACE,
  LONGITUDE,
  LATITUDE,
  DISASTERCODE,
  XZQH = '',
}: Row): Promise<Row | undefined> {
  if (!LONGITUDE || !LATITUDE) {
    const reply =
      DISASTERCODE && (await withTimeout(PLACE_TIMEOUT_MS, hazardApi.getzhddetail(hazardToken(), DISASTERCODE)))
    const point = reply?.Success && reply.Result
    // If the user has corrected the region, the disaster is not at the point. But they may add or leave out the town.
    const region = String(point?.TOWN || point?.COUNTY || '')
    const isSameRegion = region.startsWith(XZQH) || String(XZQH).startsWith(region)
    return point && isSameRegion ? placeOfPoint(point) : undefined
  }
  if (HAPPENPLACE) return undefined
  const position = { longitude: Number(LONGITUDE), latitude: Number(LATITUDE) }
  return { HAPPENPLACE: addressText(await withTimeout(PLACE_TIMEOUT_MS, findAddress(position))) }
}

/** `data`: the hazard point that the report is about, as JSON. */
export const createStoreForNewDisasterReport = (data?: string): FormStore => {
  const point = parseRecord(data)
  const { userName = '', phone = '' } = session.user()
  return {
    draftKey: `report:${point?.UNIFIEDCODE ?? 'new'}`,
    appendOnly: 'many',
    open: async () => ({
      record: {
        ...EMPTY_REPORT,
        RECEIVEDATE: timeText(),
        ALARMPERSON: userName,
        PHONE: phone,
        ...(point && fieldsFromPoint(point)),
      },
      isNew: true,
    }),
    async save(record, { at }) {
      const reply = await hazardApi.saveDisaster(
        hazardToken(),
        reportToSend({ ...record, ...(await readMissingPlace(record)) }, at),
      )
      return outcomeOf(reply, ({ Result }) => ({ keys: [Result.resultdata] }))
    },
    /** Looks for the sent report among the reports with the same title. */
    find({ data, at }) {
      const filter = { sidx: 'OCCURTIME', DANGECASETITLE: data.DANGECASETITLE, ALARMLEVEL: '', DISASTRETYPE: '' }
      return findKeyInPages(
        (page, size) => hazardApi.gethomeList(page, size, hazardToken(), '', filter),
        (row) => matchesSent(row, { ALARMTIME: at }),
        { sortedBy: ['OCCURTIME', data.OCCURTIME], keyOf: ({ UNIFIEDCODE, GUID }) => UNIFIEDCODE || GUID },
      )
    },
  }
}
