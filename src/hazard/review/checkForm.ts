/* What a check on site has found, on its way to the server or waiting on the phone. */
import { localRecords } from '@/common/script/db/localRecords'
import { hcApi } from '@/common/script/hcApi'
import { session } from '@/common/script/session'
import { SURVEY } from '@/components/m-video/localMedia'
import { timeText } from '@/core/dates'
import { names } from '@/core/options'
import type { Row } from '@/platform/types'
import { refused, type FormStore, type Outcome } from '@/record/form/store'
import { multiline, radio, star, type FormTable, type SaveWords } from '@/record/form/table'
import { accepted } from './records'

const PASSED = '通过'

export const checkForm: FormTable = {
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        radio('核查结果', 'ISTG', names(`${PASSED} 不通过`), star),
        multiline('核查意见', 'OPTION', { ...star, placeholder: '请输入' }),
      ],
    },
    { title: '', rows: 'media' },
  ],
  checks: [
    { field: 'ISTG', message: '请选择核查结果！' },
    { field: 'OPTION', message: '请输入核查意见！' },
  ],
}
export const checkWords = (online: boolean): SaveWords => ({
  busy: online ? '提交中...' : '保存中...',
  done: online ? '提交成功！' : '已保存在手机上，有网络后请上传！',
  doneAt: 'bottom',
  marked: true,
  failed: '提交失败！',
  again: '数据已提交，请勿频繁操作！',
  tells: 'disasterAddSuccess',
})

/** A check: its own key, and the record that it is about. */
export interface CheckKeys {
  GUID: string
  sjlyid: string
  type: string
}

export function checkStore({ GUID, sjlyid, type }: CheckKeys, online: boolean): FormStore {
  async function send({ ISTG, OPTION }: Row): Promise<Outcome> {
    const result = { ISTG: ISTG === PASSED ? '1' : '0', OPTION } as const
    const reply = await hcApi.checkComit(session.hazard().token ?? '', result, { GUID })
    return accepted(reply) ? { ok: true, added: false, keys: [GUID] } : refused(reply?.Result?.message)
  }
  async function keep({ ISTG, OPTION }: Row): Promise<Outcome> {
    const row = await localRecords.find('tbl_hc', 'GUID', GUID)
    if (row === null) return refused()
    const result = { HCZT: ISTG === PASSED ? '2' : '3', HCYJ: OPTION, HCDATE: timeText() }
    const { ok } = await localRecords.save('tbl_hc', { GUID, SJLYID: sjlyid, SJLY: type, ...row, ...result }, row)
    return ok ? { ok: true, added: false, keys: [] } : refused()
  }
  return {
    draft: GUID && `check:${GUID}`,
    open: async () => ({ record: { ISTG: '', OPTION: '' }, key: GUID, ...(!online && { onPhone: SURVEY }) }),
    // Without a check there is nothing that the result could belong to.
    save: async (record) => (!GUID ? refused() : online ? send(record) : keep(record)),
  }
}
