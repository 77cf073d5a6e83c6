/* The card that a household is given: who lives there, and what the documents of its point say to them. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { parseResult } from '@/common/script/request'
import { agesOf, birthDatesOf } from '@/hazard/documents/ages'
import type { Query, Row } from '@/platform/types'
import { holds } from '@/record/form/search'
import { answered, apart, refused, unsent, type FormStore } from '@/record/form/store'
import { allRows, date, fieldsOf, long, shown, star, text, type FormRow, type FormTable } from '@/record/form/table'
import { documentsOf, type Documents } from './documents'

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
  basic: ['UNIFIEDCODE', 'DISASTERNAME', 'DISASTERTYPE', 'PROVINCE'],
  plan: [
    ...['TRIGGERFACTORS', 'MONITORRESPONSIBLE', 'MONITORRESPONSIBLETEL', 'ALARMSIGNAL', 'ALARMPEOPLE', 'ALARMTEL'],
    'EVACUATIONROUTES',
  ],
  work: [
    ...['RISKUNIT', 'RISKUNITANDHEADER', 'RISKDUTYPHONE'],
    ...['MEDICALCAREUNIT', 'MEDICALCAREUNITHEADER', 'MEDICALCAREDUTYPHONE'],
  ],
}
/** A document that did not come leaves the card as it is. `unsaved`: typed in the editor of the documents. */
function copiedFrom(documents: Partial<Documents>, unsaved: Row = {}): Row {
  const copied: Row = {}
  for (const [name, fields] of Object.entries(COPIED)) {
    const document = documents[name as keyof Documents]
    if (!document || !Object.keys(document).length) continue
    const now: Row = { ...document, ...apart(unsaved, name) }
    for (const field of fields) copied[field] = now[field] ?? ''
  }
  return copied
}
const blank = () =>
  Object.fromEntries(
    allRows(household)
      .flatMap(fieldsOf)
      .map((field) => [field, '']),
  )

/** The card as it was handed over, and what the documents of its point say. */
export function cardOf({ data, JBData, FZYAData, GZMBData }: Query): { card: Row; filled: Row } {
  const given = parseResult(data) ?? {}
  const [basic, plan, work] = [JBData, FZYAData, GZMBData].map((document) => parseResult(document))
  const card: Row = { ...blank(), OUTDOORCODE: basic?.OUTDOORCODE ?? '', ...given, ...agesOf(given) }
  return { card, filled: copiedFrom({ basic, plan, work }) }
}

/** Keys of the cards that a point had when a new one was begun: none of them is that one. Stays on the phone. */
const BEFORE = 'cardsBefore'
const NOT_OWN = [BEFORE, 'GUID', 'UPDATETIME', ...Object.values(COPIED).flat()]
/** What tells a card from those of other households. */
const ownOf = (card: Row): Row =>
  Object.fromEntries(Object.entries(card).filter(([field]) => !NOT_OWN.includes(field) && !/^AGE\d$/.test(field)))
const inForm = (there: Row): Row => ({ ...there, ...agesOf(there) })

export function householdStore(query: Query): FormStore {
  const { card, filled } = cardOf(query)
  let GUID = query.type === 'news' ? '' : String(card.GUID ?? '')
  let point = card.UNIFIEDCODE || filled.UNIFIEDCODE
  /** As others have it by now: what nobody here has changed is theirs. */
  let latest: Row | undefined = parseResult(query.data)
  /** What was typed in the editor of the documents and not saved there. Nothing: nobody knows. */
  const unsaved: Row | undefined = parseResult(query.unsaved)
  /** All cards of the point. Nothing: no answer. */
  async function cards(UNIFIEDCODE: unknown): Promise<Row[] | undefined> {
    const there = await qcqfApi.getBZList(hazardToken(), { UNIFIEDCODE })
    return there?.Success ? (there.Result ?? []) : undefined
  }
  async function before(): Promise<Row | undefined> {
    const there = await cards(point)
    return there && { [BEFORE]: JSON.stringify(there.map((one) => one.GUID)) }
  }
  return {
    keptAs: query.type === 'detail' ? '' : `household:${GUID || point}`,
    open: async () => ({
      record: { ...card, GUID },
      filled,
      key: GUID,
      isNew: !GUID,
      late: !GUID && point ? [before()] : [],
    }),
    async again() {
      const there = await cards(point)
      const now = there?.find((one) => one.GUID === GUID)
      latest = now ?? latest
      return there && { record: now && inForm(now), isNew: !now }
    },
    async save({ [BEFORE]: _, ...record }, { opened, made }) {
      const now = unsaved ? await documentsOf(record.UNIFIEDCODE) : ({} as Partial<Documents>)
      if (!now) return unsent
      if ('refused' in now) return refused(now.refused)
      const copied = copiedFrom(now, unsaved)
      const sent: Row = { ...record, ...copied, ...birthDatesOf(record, latest), GUID: record.GUID || made }
      // The day of the card is typed like the rest.
      if (latest && record.UPDATETIME === opened.record?.UPDATETIME) sent.UPDATETIME = latest.UPDATETIME
      const reply = await qcqfApi.saveBZMB(hazardToken(), sent)
      const outcome = answered(reply, ({ Result }) => {
        const key = Result?.resultdata?.GUID ?? sent.GUID
        return { keys: [key], record: { ...copied, GUID: key } }
      })
      if (outcome.ok) [GUID, point] = [outcome.keys[0]!, sent.UNIFIEDCODE]
      return outcome
    },
    async find({ data }) {
      const there = await cards(data.UNIFIEDCODE)
      const own = there?.find((one) => !data[BEFORE]?.includes(one.GUID) && holds(inForm(one), ownOf(data)))
      latest = own ?? latest
      return own ? { key: String(own.GUID), record: inForm(own) } : there && false
    },
  }
}
