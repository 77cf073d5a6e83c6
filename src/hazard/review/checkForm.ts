/*
 * The form for the result of a check on site, and the store that saves the result on the server or in the phone
 * database.
 */
import { localRecords } from '@/common/script/db/localRecords'
import { hcApi } from '@/common/hazard/hcApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { timeText } from '@/core/dates'
import { optionsWithoutCodes } from '@/core/options'
import type { CheckRecord, DecisionInput } from '@/core/records'
import { decisionText } from '@/core/review'
import {
  outcomeOf,
  refusedOutcome,
  type FormStore,
  type FoundRecord,
  type Outcome,
  type SaveContext,
  type SearchResult,
  type UnconfirmedRequest,
} from '@/record/form/store'
import { multiline, radio, star, type FormTable, type SaveMessages } from '@/record/form/table'
import { isAccepted } from '@/common/script/request'
import { updateLocalCheck } from '../offline/localCopies'
import { SAVED_ON_PHONE_MESSAGE, saveOnPhone } from '../offline/saveOnPhone'

const PASSED = '通过'
const REFUSED = '不通过'

export const checkForm: FormTable = {
  name: 'check',
  nameOf: ({ DISASTERUNITNAME }) => (DISASTERUNITNAME ? `${DISASTERUNITNAME}的核查` : '核查结果'),
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        radio('核查结果', 'ISTG', optionsWithoutCodes(`${PASSED} ${REFUSED}`), star),
        multiline('核查意见', 'OPTION', { ...star, placeholder: '请输入' }),
      ],
    },
  ],
  checks: [
    { field: 'ISTG', message: '请选择核查结果！' },
    { field: 'OPTION', message: '请输入核查意见！' },
  ],
}
const checkMessages = (online: boolean): SaveMessages => ({
  busy: online ? '提交中...' : '保存中...',
  done: online ? '提交成功！' : SAVED_ON_PHONE_MESSAGE,
  doneAt: 'bottom',
  withTick: true,
  failed: '提交失败！',
  failedAlways: true,
  again: online ? '数据已提交，请勿频繁操作！' : '正在保存，请稍候',
  alreadyDone: '当前数据您已核查！',
  event: 'disasterAddSuccess',
})

/**
 * Identifies a check on site. `GUID`: key of the check. `type` and `sjlyid`: data source and key of the record that is
 * checked.
 */
export interface CheckKeys {
  GUID: string
  sjlyid: string
  type: string
  DISASTERNAME: string
}

export function createCheckStore(
  { GUID, sjlyid, type, DISASTERNAME: DISASTERUNITNAME }: CheckKeys,
  online: boolean,
): FormStore {
  const resultOf = ({ ISTG, OPTION }: DecisionInput) => ({ ISTG: ISTG === PASSED ? '1' : '0', OPTION }) as const

  /** Converts the result to the columns of the local table. */
  const toColumns = ({ ISTG, OPTION }: DecisionInput): Pick<CheckRecord, 'HCZT' | 'HCYJ'> => ({
    HCZT: ISTG === PASSED ? '2' : '3',
    HCYJ: OPTION,
  })
  /** Updates the local copy in the background, after the result has reached the server. */
  function updateLocalCopy(record: DecisionInput): void {
    void updateLocalCheck({ GUID, ...toColumns(record), HCDATE: timeText() })
  }
  async function saveOnline(record: DecisionInput): Promise<Outcome> {
    const reply = await hcApi.checkComit(hazardToken(), resultOf(record), { GUID })
    const outcome = outcomeOf(reply, () => ({ keys: [GUID] }), isAccepted(reply))
    if (outcome.ok) updateLocalCopy(record)
    return outcome
  }
  /**
   * Finds out whether the server has a result whose save got no response. The server lists only open checks, so a check
   * that is not in the list already has its result.
   */
  async function find({ data }: UnconfirmedRequest): Promise<SearchResult<FoundRecord>> {
    const reply = await user.getHCDataSet(hazardToken(), GUID)
    if (!reply?.Success) return 'noResponse'
    const openChecks = Object.values(reply.Result ?? {}).flat()
    const isStillOpen = openChecks.some((row) => [row.GUID, row.guid].includes(GUID))
    if (isStillOpen) return 'absent'
    updateLocalCopy(data)
    return { key: GUID }
  }
  async function saveOffline(record: DecisionInput, { unconfirmedRecords }: SaveContext): Promise<Outcome> {
    const row = await localRecords.find('tbl_hc', 'GUID', GUID)
    if (row === null) return refusedOutcome()
    const result: CheckRecord = { ...toColumns(record), HCDATE: timeText() }
    const keys = { GUID, SJLYID: sjlyid, SJLY: type, DISASTERUNITNAME }
    const saved = await saveOnPhone('tbl_hc', { ...keys, ...row, ...result }, row, unconfirmedRecords.map(toColumns))
    return saved ? { ok: true, keys: [] } : refusedOutcome()
  }
  return {
    draftKey: GUID,
    async open() {
      const stored = online ? undefined : await localRecords.find<CheckRecord>('tbl_hc', 'GUID', GUID)
      if (stored === null) return undefined
      const ISTG = { 2: PASSED, 3: REFUSED }[Number(stored?.HCZT)] ?? ''
      return { record: { ISTG, OPTION: ISTG && stored!.HCYJ, DISASTERUNITNAME }, isNew: !ISTG }
    },
    async save(record, context) {
      // Refuse a result without the key of its check: the server could not assign it to any check.
      if (!GUID) return refusedOutcome()
      return online ? saveOnline(record) : saveOffline(record, context)
    },
    saveMessages: () => checkMessages(online),
    nameOf: ({ ISTG, OPTION }) => decisionText(ISTG, OPTION),
    ...(online ? { find, appendOnly: 'one' } : { onPhone: true }),
  }
}
