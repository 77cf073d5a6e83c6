/* Form and store for the prevention plan and the work card of a point. One form edits both. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReasonOrDefault } from '@/common/script/request'
import type { Row } from '@/platform/types'
import { matchesSent, isFilled } from '@/record/form/findSent'
import {
  outcomeOf,
  extractRecord,
  outdatedOutcome,
  refusedOutcome,
  combineRecords,
  notSentOutcome,
  type FormStore,
  type Outcome,
} from '@/record/form/store'
import {
  allRows,
  date,
  dict,
  fieldsOf,
  longText,
  opensPage,
  text,
  pick,
  readOnlyText,
  star,
  type FormState,
  type FormTable,
  type OpensRow,
} from '@/record/form/table'

const editable = { placeholder: '请输入' }
const fixed = { ...editable, disabled: true }
const unlessDetail = { ...editable, lockedWhen: ({ mode }: FormState) => mode === 'detail' }
const day = { placeholder: '选择时间' }
const level = (label: string, field: string, list: string) =>
  pick(label, `basic.${field}`, dict(list), { disabled: true, placeholder: '' })

/** Returns the fields that the work card copies from its point. */
const workFieldsOf = ({ PROVINCE, OUTDOORCODE, LOCATION }: Row): Row => ({
  PROVINCE: PROVINCE ?? '',
  OUTDOORCODE: OUTDOORCODE ?? '',
  LOCATION: LOCATION ?? '',
})
/** Returns the fields that change when the user chooses a point. The fields of the previous point are cleared. */
const fieldsOfPoint = (point: Row, { record }: FormState): Row => ({
  ...Object.fromEntries(Object.keys(extractRecord(record, 'basic')).map((field) => [`basic.${field}`, ''])),
  ...combineRecords({ basic: point, work: workFieldsOf(point) }),
  'plan.UNIFIEDCODE': point.UNIFIEDCODE,
})
/** Row that opens the list of responsible persons. `origin` tells the list which field gets the chosen person. */
const official = (field: string, origin: string, event: string): OpensRow =>
  opensPage('监测责任人', field, {
    route: 'pages/application/qcqf/selectZRR/selectZRR',
    query: () => ({ origin }),
    answer: { event },
    take: ({ NAME, PHONE }: Row) => ({ [field]: NAME, [`${field}TEL`]: PHONE }),
  })

export const PLAN_TAB = '防灾预案表'
export const WORK_CARD_TAB = '工作明白卡'

export const documentsForm: FormTable = {
  nameOf: ({ 'basic.DISASTERNAME': name }) => (name ? `${name}的预案` : ''),
  sections: [
    {
      part: PLAN_TAB,
      title: '基本信息',
      rows: [
        opensPage('统一编号', 'basic.UNIFIEDCODE', {
          ...star,
          placeholder: '点击关联灾害点',
          route: 'pages/application/qcqf/selectBH/selectBH',
          answer: { event: 'setJBInfo' },
          take: fieldsOfPoint,
        }),
        readOnlyText('灾害点名称', 'basic.DISASTERNAME', star),
        level('规模等级', 'DISASTERLEVEL', 'DISASTERLEVEL'),
        readOnlyText('野外编号', 'basic.OUTDOORCODE'),
        readOnlyText('省', 'basic.PROVINCENAME'),
        readOnlyText('市', 'basic.CITYNAME'),
        readOnlyText('县', 'basic.COUNTYNAME'),
        readOnlyText('乡镇', 'basic.TOWNNAME'),
        readOnlyText('村', 'basic.VILLAGE'),
        readOnlyText('组', 'basic.TEAM'),
        readOnlyText('地理位置', 'basic.LOCATION'),
        readOnlyText('X', 'basic.X'),
        readOnlyText('Y', 'basic.Y'),
        readOnlyText('经度', 'basic.LONGITUDE'),
        readOnlyText('纬度', 'basic.LATITUDE'),
        readOnlyText('威胁财产(万元)', 'basic.THREATENASSETS'),
        readOnlyText('威胁人口(人)', 'basic.THREATENPEOPLE'),
        level('险情等级', 'DANGERLEVEL', 'DANGERLEVEL'),
      ],
    },
    {
      part: PLAN_TAB,
      title: '防灾预案信息',
      rows: [
        date('曾经发生灾害时间', 'plan.DISASTERTIME', day),
        longText('稳定性分析', 'plan.STABILITYANALYSIS', editable),
        longText('引发因素', 'plan.TRIGGERFACTORS', editable),
        longText('地质环境条件', 'plan.GEOLOGICALENVIRONMENT', editable),
        longText('隐患点类型', 'plan.HIDDENPOINTTYPE', editable),
        longText('潜在危害', 'plan.POTENTIALHAZARDS', editable),
        longText('变形特征及历史活动情况', 'plan.DEFORMATIONHISTORICALE', editable),
        longText('临灾状态预测', 'plan.STATEPREDICTION', editable),
        longText('监测方法', 'plan.MONITORMETHOD', editable),
        longText('监测周期', 'plan.MONITORCYCLE', editable),
        official('plan.MONITORRESPONSIBLE', 'fzya', 'setFZZRR'),
        text('监测责任人电话', 'plan.MONITORRESPONSIBLETEL', editable),
        opensPage('群测群防人员', 'plan.GROUPMONITORINGSTAFF', {
          route: 'pages/application/qcqf/selectQCQFR/selectQCQFR',
          answer: { event: 'setQCQFR' },
          take: ({ OBSERVATIONPEOPLE, OBSERVATIONPHONE, GUID }: Row) => ({
            'plan.GROUPMONITORINGSTAFF': OBSERVATIONPEOPLE,
            'plan.GROUPMONITORINGSTAFFTEL': OBSERVATIONPHONE,
            'plan.GROUPMONITORINGSTAFFID': GUID,
          }),
        }),
        text('群测群防人员电话', 'plan.GROUPMONITORINGSTAFFTEL', editable),
        longText('报警方法', 'plan.ALARMMETHOD', editable),
        longText('报警信号', 'plan.ALARMSIGNAL', editable),
        longText('报警人', 'plan.ALARMPEOPLE', editable),
        text('报警人电话', 'plan.ALARMTEL', editable),
        longText('预定避灾地点', 'plan.BOOKESCAPINGLOCATION', editable),
        longText('人员撤离路线', 'plan.EVACUATIONROUTES', editable),
        longText('防治建议', 'plan.TREATMENTSUGGESTION', editable),
      ],
    },
    { part: PLAN_TAB, title: '附件', rows: 'media', key: 'plan.GUID' },
    {
      part: WORK_CARD_TAB,
      title: '基本信息',
      rows: [
        longText('省编号', 'work.PROVINCE', fixed),
        longText('野外编号', 'work.OUTDOORCODE', fixed),
        longText('灾害位置', 'work.LOCATION', fixed),
        longText('类型及规模', 'work.TYPEANDSIZE', fixed),
        longText('诱发因素', 'work.TRIGGERFACTORS', unlessDetail),
        longText('威胁对象', 'work.POTENTIALHAZARDS', fixed),
      ],
    },
    {
      part: WORK_CARD_TAB,
      title: '监测预报',
      rows: [
        official('work.MONITORHEADER', 'gz', 'setGZZRR'),
        text('监测责任人电话', 'work.MONITORHEADERTEL', fixed),
        longText('主要迹象', 'work.MONITORMAJORSIGNS', editable),
        longText('主要手段和方法', 'work.MONITORMEANSMETHODS', editable),
        longText('临灾预报的判据', 'work.STATEPREDICTION', unlessDetail),
      ],
    },
    {
      part: WORK_CARD_TAB,
      title: '应急避险撤离',
      rows: [
        longText('疏散命令发布人', 'work.EVACUATIONCOMMANDPUBLISHER', unlessDetail),
        text('疏散值班电话', 'work.EVACUATIONDUTYPHONE', unlessDetail),
        longText('抢排险单位负责人', 'work.RISKUNITANDHEADER', unlessDetail),
        longText('抢排险单位', 'work.RISKUNIT', unlessDetail),
        text('抢排线值班电话', 'work.RISKDUTYPHONE', unlessDetail),
        longText('治安保卫单位负责人', 'work.PUBLICSECURITYUNITANDHEADER', unlessDetail),
        longText('治安保卫单位', 'work.PUBLICSECURITYUNIT', unlessDetail),
        text('治安保卫值班电话', 'work.PUBLICSECURITYDUTYPHONE', unlessDetail),
        longText('医疗救护单位负责人', 'work.MEDICALCAREUNITHEADER', unlessDetail),
        longText('医疗救护单位', 'work.MEDICALCAREUNIT', unlessDetail),
        text('医疗救护值班电话', 'work.MEDICALCAREDUTYPHONE', unlessDetail),
        longText('本卡发放单位', 'work.CARDRELEASUNIT', unlessDetail),
        text('发放单位联系电话', 'work.CARDRELEASUNITTEL', unlessDetail),
        date('发放日期', 'work.RELEASEDATE', day),
        longText('持卡单位或个人', 'work.CARDUNITSINDIVIDUALS', unlessDetail),
        date('持卡日期', 'work.DATECARD', day),
        text('持卡单位或个人联系电话', 'work.CARDUNITSINDIVIDUALSTEL', unlessDetail),
      ],
    },
    { part: WORK_CARD_TAB, title: '附件', rows: 'media', key: 'work.GUID' },
  ],
  checks: [
    { field: 'basic.UNIFIEDCODE', message: '请选择统一编号！' },
    // The name comes with the code. Until then, the user can't fill it in.
    {
      field: 'basic.DISASTERNAME',
      message: '请输入灾害点名称！',
      refuse: (record) => !!record['basic.UNIFIEDCODE'] && !String(record['basic.DISASTERNAME'] ?? '').trim(),
    },
  ],
  saveMessages: { done: '保存成功！', doneAt: 'bottom', withTick: true },
}

/** Returns a new plan or work card, in which all fields are empty texts. It does not have the fields `less`. */
function blank(name: string, ...less: string[]): Row {
  const all = Object.fromEntries(allRows(documentsForm).flatMap((row) => fieldsOf(row).map((field) => [field, ''])))
  const record: Row = { ...extractRecord(all, name), UNIFIEDCODE: '', GUID: '' }
  for (const field of less) delete record[field]
  return record
}
const blankPlan = () => blank('plan')
/** Returns a new work card without two fields, which are sent only once they have a value. */
const blankWork = () => blank('work', 'TRIGGERFACTORS', 'POTENTIALHAZARDS')

/**
 * Message if a colleague has saved the documents first. A point has only one plan and one work card, and a second save
 * would hide the colleague's documents.
 */
const WRITTEN_MEANWHILE = '此灾害点的预案已由他人填写。'

type Reply = Awaited<ReturnType<typeof qcqfApi.getJBEntity>>
export type PointDocuments = { [name in 'basic' | 'plan' | 'work']: Row | null }

/**
 * Reads a point and its documents. `undefined`: one of the requests got no response; `responses` then contains the
 * other responses for the next attempt.
 */
export async function readPointWithDocuments(
  code: string,
  responses: Reply[] = [],
): Promise<PointDocuments | { refused: string } | undefined> {
  const calls = [qcqfApi.getJBEntity, qcqfApi.getFZYAEntity, qcqfApi.getGZKEntity]
  const replies = await Promise.all(calls.map((ask, n) => responses[n] ?? ask(hazardToken(), code)))
  // All three responses are needed: a document that was not read would be overwritten with an empty one.
  const isWhole = replies.every(Boolean)
  responses.splice(0, responses.length, ...(isWhole ? [] : replies))
  if (!isWhole) return undefined
  const refusal = replies.find((reply) => !reply!.Success)
  if (refusal) return { refused: refusalReasonOrDefault(refusal) }
  const [basic = null, plan = null, work = null] = replies.map((reply) => reply!.Result)
  return { basic, plan, work }
}
const toFormRecord = ({ basic, plan, work }: PointDocuments): Row => {
  const code = { UNIFIEDCODE: plan?.UNIFIEDCODE || basic?.UNIFIEDCODE || '' }
  return combineRecords({ basic: basic ?? {}, plan: { ...(plan ?? blankPlan()), ...code }, work: work ?? blankWork() })
}

/** Returns whether the user fills in the field. All other fields are set when the user chooses a point. */
export const isFilledInByUser = (field: string): boolean =>
  /^(plan|work)\./.test(field) && !/\.(GUID|UNIFIEDCODE)$/.test(field) && !(field in pointFields)
const pointFields = combineRecords({ work: workFieldsOf({}) })
const userFieldsOf = (record: Row): Row =>
  Object.fromEntries(Object.entries(record).filter(([field, value]) => isFilledInByUser(field) && isFilled(value)))
const isSameDocuments = ({ plan, work }: PointDocuments, record: Row): boolean =>
  plan?.GUID === record['plan.GUID'] || work?.GUID === record['work.GUID']

/** `UNIFIEDCODE`: code of the point. '': the documents are new, and the user chooses their point in the form. */
export function createDocumentsStore(UNIFIEDCODE: string, onSaved?: () => void): FormStore {
  const responses: Reply[] = []
  /** The point, and which documents it had when they were last read or saved. */
  let lastKnown = { code: UNIFIEDCODE, plan: false, work: false }
  /** The point in the last save. If there was no response, the server may have moved the documents to this point. */
  let sentCode = UNIFIEDCODE
  const isGone = ({ plan, work }: PointDocuments) => (lastKnown.plan && !plan) || (lastKnown.work && !work)

  /**
   * Returns why the documents can't be saved for the point that the user has chosen, for example because it already has
   * other documents. `undefined`: nothing prevents the save.
   */
  async function findObstacle(record: Row, isNew = false): Promise<Outcome | undefined> {
    const code = record['plan.UNIFIEDCODE']
    if (!isNew && code === lastKnown.code) return undefined
    const found = await readPointWithDocuments(code)
    if (!found) return notSentOutcome
    if ('refused' in found) return refusedOutcome(found.refused)
    const hasDocuments = found.plan || found.work
    if (!hasDocuments || isSameDocuments(found, record)) return undefined
    return isNew ? outdatedOutcome(WRITTEN_MEANWHILE) : refusedOutcome(`${WRITTEN_MEANWHILE}请选择其他灾害点。`)
  }
  return {
    onSaved,
    draftKey: `documents:${UNIFIEDCODE || 'new'}`,
    // New documents get their point in the form, and can then be opened from the list.
    sharedKeys: (record) => [record['plan.UNIFIEDCODE'] || UNIFIEDCODE],
    async open() {
      if (!UNIFIEDCODE) return { record: combineRecords({ plan: blankPlan(), work: blankWork() }), isNew: true }
      const found = await readPointWithDocuments(UNIFIEDCODE, responses)
      if (!found || 'refused' in found) return found
      lastKnown = { code: UNIFIEDCODE, plan: !!found.plan, work: !!found.work }
      return {
        record: toFormRecord(found),
        prefilled: combineRecords({ work: workFieldsOf(found.basic ?? {}) }),
        isNew: !found.plan && !found.work,
      }
    },
    async reread({ record = {} }) {
      const found = await readPointWithDocuments(lastKnown.code)
      if (!found || 'refused' in found) return found
      if (!isGone(found)) return { record: toFormRecord(found), isNew: false }
      if (sentCode === lastKnown.code) return { record: toFormRecord(found), isNew: true }
      // The documents are gone from their point. The last save may have moved them to another one.
      const moved = await readPointWithDocuments(sentCode)
      if (!moved || 'refused' in moved) return moved
      if (!isSameDocuments(moved, record)) return { record: toFormRecord(moved), isNew: true }
      lastKnown.code = sentCode
      return { record: toFormRecord(moved), isNew: false }
    },
    async save(record, { opened }) {
      const obstacle = await findObstacle(record, opened.isNew)
      if (obstacle) return obstacle
      const plan = extractRecord(record, 'plan')
      const work = extractRecord(record, 'work')
      sentCode = plan.UNIFIEDCODE
      const reply = await qcqfApi.QCQFSaveForm(hazardToken(), plan, work)
      const outcome = outcomeOf(reply, ({ Result }) => {
        const { a, b } = Result?.resultdata ?? {}
        return { record: { 'plan.GUID': a ?? plan.GUID, 'work.GUID': b ?? work.GUID } }
      })
      if (outcome.ok) lastKnown = { code: plan.UNIFIEDCODE, plan: true, work: true }
      return outcome
    },
    async find({ data }) {
      const found = await readPointWithDocuments(data['plan.UNIFIEDCODE'])
      if (!found || 'refused' in found) return 'noResponse'
      if (!found.plan && !found.work) return 'absent'
      const record = toFormRecord(found)
      const sent = userFieldsOf(data)
      // If the user had filled in nothing, only empty documents on the server can come from their save.
      const isOwn = Object.keys(sent).length ? matchesSent(record, sent) : !Object.keys(userFieldsOf(record)).length
      return isOwn ? { key: String(found.plan?.GUID ?? found.work?.GUID), record } : 'absent'
    },
  }
}
