/* What a check on site has found, on its way to the server or waiting on the phone. */
import { localRecords } from '@/common/script/db/localRecords'
import { hcApi } from '@/common/hazard/hcApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { timeText } from '@/core/dates'
import { names } from '@/core/options'
import type { CheckRecord } from '@/core/records'
import { decided } from '@/core/review'
import type { Row } from '@/platform/types'
import { answered, refused, type FormStore, type Outcome, type Saving, type Sent } from '@/record/form/store'
import { multiline, radio, star, type FormTable, type SaveWords } from '@/record/form/table'
import { accepted } from '@/common/script/request'
import { renewCheck } from '../offline/phoneCopy'
import { SAVED_HERE, saveOnPhone } from '../offline/saveOnPhone'

const PASSED = '通过'
const REFUSED = '不通过'

export const checkForm: FormTable = {
  name: 'check',
  called: ({ DISASTERUNITNAME }) => (DISASTERUNITNAME ? `${DISASTERUNITNAME}的核查` : '核查结果'),
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        radio('核查结果', 'ISTG', names(`${PASSED} ${REFUSED}`), star),
        multiline('核查意见', 'OPTION', { ...star, placeholder: '请输入' }),
      ],
    },
  ],
  checks: [
    { field: 'ISTG', message: '请选择核查结果！' },
    { field: 'OPTION', message: '请输入核查意见！' },
  ],
}
const checkWords = (online: boolean): SaveWords => ({
  busy: online ? '提交中...' : '保存中...',
  done: online ? '提交成功！' : SAVED_HERE,
  doneAt: 'bottom',
  marked: true,
  failed: '提交失败！',
  failedAlways: true,
  again: '数据已提交，请勿频繁操作！',
  tells: 'disasterAddSuccess',
})

/** A check: its own key, and the record that it is about. */
export interface CheckKeys {
  GUID: string
  sjlyid: string
  type: string
  DISASTERNAME: string
}

export function checkStore(
  { GUID, sjlyid, type, DISASTERNAME: DISASTERUNITNAME }: CheckKeys,
  online: boolean,
): FormStore {
  const resultOf = ({ ISTG, OPTION }: Row) => ({ ISTG: ISTG === PASSED ? '1' : '0', OPTION }) as const

  /** As the phone's table has it. */
  const onPhone = ({ ISTG, OPTION }: Row): Pick<CheckRecord, 'HCZT' | 'HCYJ'> => ({
    HCZT: ISTG === PASSED ? '2' : '3',
    HCYJ: OPTION,
  })
  /** It is there. Nobody waits for the disk. */
  function isIn(record: Row): string {
    void renewCheck({ GUID, ...onPhone(record), HCDATE: timeText() })
    return GUID
  }
  async function send(record: Row): Promise<Outcome> {
    const reply = await hcApi.checkComit(hazardToken(), resultOf(record), { GUID })
    return answered(reply, () => ({ keys: [isIn(record)] }), accepted(reply))
  }
  /** The server lists what is still to be checked. */
  async function find({ data }: Sent): Promise<string | false | undefined> {
    const open = await user.getHCDataSet(hazardToken(), GUID)
    if (!open?.Success) return undefined
    const left = Object.values(open.Result ?? {}).flat()
    return !left.some((row) => [row.GUID, row.guid].includes(GUID)) && isIn(data)
  }
  async function keep(record: Row, { tried }: Saving): Promise<Outcome> {
    const row = await localRecords.find('tbl_hc', 'GUID', GUID)
    if (row === null) return refused()
    const result: Partial<CheckRecord> = { ...onPhone(record), HCDATE: timeText() }
    const own = { GUID, SJLYID: sjlyid, SJLY: type, DISASTERUNITNAME }
    const saved = await saveOnPhone('tbl_hc', { ...own, ...row, ...result }, row, tried.map(onPhone))
    return saved ? { ok: true, keys: [] } : refused()
  }
  return {
    keptAs: GUID,
    async open() {
      const there = online ? undefined : await localRecords.find<CheckRecord>('tbl_hc', 'GUID', GUID)
      const ISTG = { 2: PASSED, 3: REFUSED }[Number(there?.HCZT)] ?? ''
      return { record: { ISTG, OPTION: ISTG && there!.HCYJ, DISASTERUNITNAME }, isNew: !ISTG }
    },
    // Without a check there is nothing that the result could belong to.
    save: async (record, saving) => (!GUID ? refused() : online ? send(record) : keep(record, saving)),
    words: () => checkWords(online),
    called: ({ ISTG, OPTION }) => decided(ISTG, OPTION),
    ...(online ? { find, onlyAdds: 'one' } : { onPhone: true }),
  }
}
