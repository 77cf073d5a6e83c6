/* The card that a household is given: who lives there, and what the documents of its point say to them. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { parseResult } from '@/common/script/request'
import { session } from '@/common/script/session'
import { agesOf, birthDatesOf } from '@/hazard/documents/ages'
import type { Query, Row } from '@/platform/types'
import { answered, keyIn, type FormStore } from '@/record/form/store'
import { allRows, date, fieldsOf, long, shown, star, text, type FormRow, type FormTable } from '@/record/form/table'

const typed = { placeholder: '请输入' }
const members: FormRow[] = [1, 2, 3, 4, 5, 6, 7, 8].flatMap((n) => [
  text(`姓名${n}`, `NAME${n}`, typed),
  text(`性别${n}`, `SEX${n}`, typed),
  text(`年龄${n}`, `AGE1${n}`, { ...typed, keyboard: 'numeric' }),
])

export const household: FormTable = {
  sections: [
    {
      title: '户主基本情况',
      rows: [
        text('户主姓名', 'HOUSEHOLDERNAME', { ...typed, ...star }),
        text('家庭人数', 'HOUSEHOLDSIZE', typed),
        text('房屋类型', 'HOUSINGTYPE', typed),
        long('家庭住址', 'ADDRESS', typed),
      ],
    },
    { title: '家庭成员基本情况', rows: members },
    {
      title: '基本情况',
      rows: [
        shown('统一编号', 'UNIFIEDCODE'),
        shown('灾害点名称', 'DISASTERNAME'),
        shown('灾害类型', 'DISASTERTYPE'),
        text('野外编号', 'OUTDOORCODE', typed),
        shown('省编号', 'PROVINCE'),
        text('规模等级', 'SCALELEVEL', typed),
        text('规模', 'SCALE', typed),
        long('位置关系', 'POSITIONALRELATIONSHIP', typed),
        shown('诱发因素', 'TRIGGERFACTORS'),
        long('本住户注意事项', 'HOUSEHOLDNOTES', typed),
      ],
    },
    {
      title: '监测与预警',
      rows: [
        shown('监测人', 'MONITORRESPONSIBLE'),
        shown('监测人联系电话', 'MONITORRESPONSIBLETEL'),
        shown('预警信号', 'ALARMSIGNAL'),
        shown('预警信号发布人', 'ALARMPEOPLE'),
        shown('发布人联系电话', 'ALARMTEL'),
      ],
    },
    {
      title: '撤离与安置',
      rows: [
        long('撤离路线', 'LEAVEROUTES', typed),
        shown('安置单位地点', 'RISKUNIT'),
        shown('安置单位负责人', 'RISKUNITANDHEADER'),
        shown('安置单位联系电话', 'RISKDUTYPHONE'),
        shown('救护单位', 'MEDICALCAREUNIT'),
        shown('救护单位负责人', 'MEDICALCAREUNITHEADER'),
        shown('救护单位联系电话', 'MEDICALCAREDUTYPHONE'),
        text('发放单位负责人', 'CARDRELEASUNITHEADER', typed),
        text('本卡发放单位', 'CARDRELEASUNIT', typed),
        text('联系电话', 'CARDRELEASUNITTEL', typed),
        date('日期', 'UPDATETIME', { placeholder: '选择时间' }),
      ],
    },
    { title: '多媒体', rows: 'media' },
  ],
  checks: [
    { field: 'UNIFIEDCODE', message: '请选择统一编号！' },
    { field: 'HOUSEHOLDERNAME', message: '请输入户主姓名！' },
  ],
  browse: 'all',
  saving: { done: '保存成功！', doneAt: 'bottom', marked: true },
}

/** What a card takes from each document of its point. */
const COPIED = {
  JBData: ['UNIFIEDCODE', 'DISASTERNAME', 'DISASTERTYPE', 'PROVINCE'],
  FZYAData: [
    ...['TRIGGERFACTORS', 'MONITORRESPONSIBLE', 'MONITORRESPONSIBLETEL', 'ALARMSIGNAL', 'ALARMPEOPLE', 'ALARMTEL'],
    'EVACUATIONROUTES',
  ],
  GZMBData: [
    ...['RISKUNIT', 'RISKUNITANDHEADER', 'RISKDUTYPHONE'],
    ...['MEDICALCAREUNIT', 'MEDICALCAREUNITHEADER', 'MEDICALCAREDUTYPHONE'],
  ],
}
const blank = () =>
  Object.fromEntries(
    allRows(household)
      .flatMap(fieldsOf)
      .map((field) => [field, '']),
  )

/** The card as it was handed over, and what the documents of its point say. One that did not come leaves the card. */
export function cardOf(query: Query): { card: Row; filled: Row } {
  const given = parseResult(query.data) ?? {}
  const card: Row = {
    ...blank(),
    OUTDOORCODE: parseResult(query.JBData)?.OUTDOORCODE ?? '',
    ...given,
    ...agesOf(given),
  }
  const filled: Row = {}
  for (const [name, fields] of Object.entries(COPIED)) {
    const document = parseResult(query[name])
    if (document && Object.keys(document).length) for (const field of fields) filled[field] = document[field] ?? ''
  }
  return { card, filled }
}

/** Whether it is the card that was sent. The server may write dates in its own way. */
const same = (sent: Row, there: Row) =>
  Object.entries(sent).every(
    ([field, value]) =>
      /^(GUID|UPDATETIME|AGE[1-8])$/.test(field) || String(there[field] ?? '') === String(value ?? ''),
  )

export function householdStore(query: Query): FormStore {
  const { card, filled } = cardOf(query)
  const GUID = query.type === 'news' ? '' : String(card.GUID ?? '')
  /** As others have it by now: a birth date that nobody here has changed is theirs. */
  let latest: Row | undefined = parseResult(query.data)
  const token = () => session.hazard().token ?? ''
  /** All cards of the point. Nothing: no answer. */
  async function cards(UNIFIEDCODE: unknown): Promise<Row[] | undefined> {
    const there = await qcqfApi.getBZList(token(), { UNIFIEDCODE })
    return there?.Success ? (there.Result ?? []) : undefined
  }
  return {
    draft: query.type === 'detail' ? '' : `household:${GUID || { ...card, ...filled }.UNIFIEDCODE}`,
    open: async () => ({ record: { ...card, GUID }, filled, key: GUID, isNew: !GUID }),
    async again() {
      const there = await cards(card.UNIFIEDCODE)
      const now = there?.find((one) => one.GUID === GUID)
      latest = now ?? latest
      return there && { record: now && { ...now, ...agesOf(now) } }
    },
    async save(record, { made }) {
      const sent: Row = { ...record, ...birthDatesOf(record, latest), GUID: record.GUID || made }
      const reply = await qcqfApi.saveBZMB(token(), sent)
      return answered(reply, ({ Result }) => {
        const key = Result?.resultdata?.GUID ?? sent.GUID
        return { keys: [key], record: { GUID: key } }
      })
    },
    find: async ({ data }) => keyIn(await cards(data.UNIFIEDCODE), (one) => same(data, one)),
  }
}
