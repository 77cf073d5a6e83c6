/* Form and store for a household's card: its members, and instructions copied from the point's documents. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { parseRecord } from '@/common/script/request'
import { agesFromBirthDates, birthDatesFromAges } from '@/hazard/documents/ages'
import type { Query, Row } from '@/platform/types'
import { matchesSent } from '@/record/form/findSent'
import { outcomeOf, extractRecord, refusedOutcome, notSentOutcome, type FormStore } from '@/record/form/store'
import {
  allRows,
  date,
  fieldsOf,
  longText,
  readOnlyText,
  star,
  text,
  type FormRow,
  type FormTable,
} from '@/record/form/table'
import { readPointWithDocuments, type PointDocuments } from './documents'

const editable = { placeholder: '请输入' }
const members: FormRow[] = [1, 2, 3, 4, 5, 6, 7, 8].flatMap((n) => [
  text(`姓名${n}`, `NAME${n}`, editable),
  text(`性别${n}`, `SEX${n}`, editable),
  text(`年龄${n}`, `AGE1${n}`, { ...editable, keyboard: 'numeric' }),
])

export const householdForm: FormTable = {
  sections: [
    {
      title: '户主基本情况',
      rows: [
        text('户主姓名', 'HOUSEHOLDERNAME', { ...editable, ...star }),
        text('家庭人数', 'HOUSEHOLDSIZE', editable),
        text('房屋类型', 'HOUSINGTYPE', editable),
        longText('家庭住址', 'ADDRESS', editable),
      ],
    },
    { title: '家庭成员基本情况', rows: members },
    {
      title: '基本情况',
      rows: [
        readOnlyText('统一编号', 'UNIFIEDCODE'),
        readOnlyText('灾害点名称', 'DISASTERNAME'),
        readOnlyText('灾害类型', 'DISASTERTYPE'),
        text('野外编号', 'OUTDOORCODE', editable),
        readOnlyText('省编号', 'PROVINCE'),
        text('规模等级', 'SCALELEVEL', editable),
        text('规模', 'SCALE', editable),
        longText('位置关系', 'POSITIONALRELATIONSHIP', editable),
        readOnlyText('诱发因素', 'TRIGGERFACTORS'),
        longText('本住户注意事项', 'HOUSEHOLDNOTES', editable),
      ],
    },
    {
      title: '监测与预警',
      rows: [
        readOnlyText('监测人', 'MONITORRESPONSIBLE'),
        readOnlyText('监测人联系电话', 'MONITORRESPONSIBLETEL'),
        readOnlyText('预警信号', 'ALARMSIGNAL'),
        readOnlyText('预警信号发布人', 'ALARMPEOPLE'),
        readOnlyText('发布人联系电话', 'ALARMTEL'),
      ],
    },
    {
      title: '撤离与安置',
      rows: [
        longText('撤离路线', 'LEAVEROUTES', editable),
        readOnlyText('安置单位地点', 'RISKUNIT'),
        readOnlyText('安置单位负责人', 'RISKUNITANDHEADER'),
        readOnlyText('安置单位联系电话', 'RISKDUTYPHONE'),
        readOnlyText('救护单位', 'MEDICALCAREUNIT'),
        readOnlyText('救护单位负责人', 'MEDICALCAREUNITHEADER'),
        readOnlyText('救护单位联系电话', 'MEDICALCAREDUTYPHONE'),
        text('发放单位负责人', 'CARDRELEASUNITHEADER', editable),
        text('本卡发放单位', 'CARDRELEASUNIT', editable),
        text('联系电话', 'CARDRELEASUNITTEL', editable),
        date('日期', 'UPDATETIME', { placeholder: '选择时间' }),
      ],
    },
    { title: '多媒体', rows: 'media' },
  ],
  checks: [
    { field: 'UNIFIEDCODE', message: '请选择统一编号！' },
    { field: 'HOUSEHOLDERNAME', message: '请输入户主姓名！' },
  ],
  lockedWhenBrowsing: 'all',
  saveMessages: { done: '保存成功！', doneAt: 'bottom', withTick: true },
}

/** For each document of a hazard point: the fields that the card of a household copies from it. */
const COPIED = {
  basic: ['UNIFIEDCODE', 'DISASTERNAME', 'DISASTERTYPE', 'PROVINCE'],
  plan: [
    'TRIGGERFACTORS',
    'MONITORRESPONSIBLE',
    'MONITORRESPONSIBLETEL',
    'ALARMSIGNAL',
    'ALARMPEOPLE',
    'ALARMTEL',
    'EVACUATIONROUTES',
  ],
  work: [
    'RISKUNIT',
    'RISKUNITANDHEADER',
    'RISKDUTYPHONE',
    'MEDICALCAREUNIT',
    'MEDICALCAREUNITHEADER',
    'MEDICALCAREDUTYPHONE',
  ],
}
/**
 * Returns the fields that the card copies from the documents. The fields of a missing document are left out. `unsaved`:
 * unsaved input in the form of the documents.
 */
function copiedFrom(documents: Partial<PointDocuments>, unsaved: Row = {}): Row {
  const copied: Row = {}
  for (const [name, fields] of Object.entries(COPIED)) {
    const document = documents[name as keyof PointDocuments]
    if (!document || !Object.keys(document).length) continue
    const currentDocument: Row = { ...document, ...extractRecord(unsaved, name) }
    for (const field of fields) copied[field] = currentDocument[field] ?? ''
  }
  return copied
}
const blank = () =>
  Object.fromEntries(
    allRows(householdForm)
      .flatMap(fieldsOf)
      .map((field) => [field, '']),
  )

/** What the query of the page contains. All its records are JSON texts. */
interface HouseholdQuery {
  /** Key of the card. '': the card is new. */
  key: string
  isReadOnly: boolean
  /** The card as the form shows it. */
  card: Row
  /** The card as the server has it. `undefined`: the server does not have the card yet. */
  serverVersion?: Row
  /** The fields that the card copies from the documents of its point. */
  copied: Row
  /** Unsaved input in the form of the documents. `undefined`: not known. */
  unsavedDocuments?: Row
}
export function readHouseholdQuery({ type, data, JBData, FZYAData, GZMBData, unsaved }: Query): HouseholdQuery {
  const serverVersion = parseRecord(data)
  const [basic, plan, work] = [JBData, FZYAData, GZMBData].map((document) => parseRecord(document))
  const card: Row = {
    ...blank(),
    OUTDOORCODE: basic?.OUTDOORCODE ?? '',
    ...serverVersion,
    ...agesFromBirthDates(serverVersion ?? {}),
  }
  return {
    key: type === 'news' ? '' : String(card.GUID ?? ''),
    isReadOnly: type === 'detail',
    card,
    serverVersion,
    copied: copiedFrom({ basic, plan, work }),
    unsavedDocuments: parseRecord(unsaved),
  }
}

/**
 * Field with the keys of all cards that the point had when the user started a new card. It is never sent to the server.
 * After a save without a response, only a card whose key is not in this field can be the new card.
 */
const CARDS_BEFORE = 'cardsBefore'
const NOT_OWN = [CARDS_BEFORE, 'GUID', 'UPDATETIME', ...Object.values(COPIED).flat()]
/** Returns the fields that the user filled in. They distinguish a card from those of other households. */
const inputOf = (card: Row): Row =>
  Object.fromEntries(Object.entries(card).filter(([field]) => !NOT_OWN.includes(field) && !/^AGE\d$/.test(field)))
const toFormRecord = (saved: Row): Row => ({ ...saved, ...agesFromBirthDates(saved) })

/** Reads all cards of a point. `undefined`: the cards could not be read. */
async function readCards(UNIFIEDCODE: unknown): Promise<Row[] | undefined> {
  const reply = await qcqfApi.getBZList(hazardToken(), { UNIFIEDCODE })
  return reply?.Success ? (reply.Result ?? []) : undefined
}

export function createHouseholdStore(query: Query): FormStore {
  const given = readHouseholdQuery(query)
  const { key: GUID, isReadOnly, card, copied: prefilled, unsavedDocuments } = given
  const pointOf = (record: Row) => record.UNIFIEDCODE || prefilled.UNIFIEDCODE
  /** The card as the server has last returned or accepted it. `undefined`: the server does not have the card yet. */
  let serverVersion = given.serverVersion

  async function readExistingKeys(): Promise<Row | undefined> {
    const existing = await readCards(pointOf(card))
    return existing && { [CARDS_BEFORE]: JSON.stringify(existing.map((one) => one.GUID)) }
  }
  return {
    draftKey: isReadOnly ? '' : `household:${GUID || pointOf(card)}`,
    // The list below this page still shows the card as it was before a save that has just ended.
    open: async (_, saved) => ({
      record: { ...card, ...saved, GUID },
      prefilled,
      key: GUID,
      isNew: !GUID,
      lateFields: !GUID && pointOf(card) ? [readExistingKeys()] : [],
    }),
    async reread({ record = {} }) {
      const cards = await readCards(pointOf(record))
      if (!cards) return undefined
      const current = cards.find((one) => one.GUID === record.GUID)
      if (!current) return { isNew: true }
      serverVersion = current
      return { record: toFormRecord(current), isNew: false }
    },
    async save({ [CARDS_BEFORE]: _, ...record }, { opened, existingKey }) {
      let copied: Row = {}
      if (unsavedDocuments) {
        const documents = await readPointWithDocuments(record.UNIFIEDCODE)
        if (!documents) return notSentOutcome
        if ('refused' in documents) return refusedOutcome(documents.refused)
        copied = copiedFrom(documents, unsavedDocuments)
      }
      const sent: Row = {
        ...record,
        ...copied,
        ...birthDatesFromAges(record, serverVersion),
        GUID: record.GUID || existingKey,
      }
      // `UPDATETIME` is an input field like the others: keep a colleague's date if the user has not changed it.
      if (serverVersion && record.UPDATETIME === opened.record?.UPDATETIME) sent.UPDATETIME = serverVersion.UPDATETIME
      const reply = await qcqfApi.saveBZMB(hazardToken(), sent)
      const outcome = outcomeOf(reply, ({ Result }) => {
        const key = Result?.resultdata?.GUID ?? sent.GUID
        return { keys: [key], record: { ...copied, GUID: key } }
      })
      if (outcome.ok) serverVersion = sent
      return outcome
    },
    async find({ data }) {
      const cards = await readCards(data.UNIFIEDCODE)
      if (!cards) return 'noResponse'
      const newCard = cards.find(
        (one) => !data[CARDS_BEFORE]?.includes(one.GUID) && matchesSent(toFormRecord(one), inputOf(data)),
      )
      if (!newCard) return 'absent'
      serverVersion = newCard
      return { key: String(newCard.GUID), record: toFormRecord(newCard) }
    },
  }
}
