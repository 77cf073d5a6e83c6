/* Results of checks on site. */
import { hcApi } from '@/common/hazard/hcApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { accepted } from '@/common/script/request'
import { decided } from '@/core/review'
import { firstStands } from '@/core/unheard'
import type { Row } from '@/platform/types'
import { checkForm } from '../../review/checkForm'
import { readBeside, TRIED } from '../beside'
import { mayGo, noAnswer, Trouble, waitForSave, type UploadTable } from '../uploadTable'

export default {
  table: 'tbl_hc',
  of: 'GUID',
  title: ({ DISASTERUNITNAME }) => DISASTERUNITNAME || '核查结果',
  shown: { as: '核查', name: 'DISASTERUNITNAME', date: 'SBSJ' },

  /** The server gives only what is still to be checked. '': our result is there, its answer was lost. */
  async find(sending) {
    const { own, came } = sending
    const open = await user.getHCDataSet(hazardToken(), own.GUID)
    if (!open?.Success) throw noAnswer()
    const rows = Object.values(open.Result ?? {}).flat()
    if (rows.some((row) => [row.GUID, row.guid].includes(own.GUID))) {
      await waitForSave(sending, checkForm.name!, own.GUID, '核查')
      return { key: own.GUID }
    }
    const tried = (await readBeside<Row[]>(TRIED, own.GUID)) ?? []
    const sent = [...tried, came].filter((one) => one?.HCYJ) as Row[]
    if (sent.some(({ HCYJ, HCZT }) => HCYJ === own.HCYJ && HCZT === own.HCZT)) return { key: '' }
    const first = sent[0]
    if (!first) throw new Trouble('这一项已经核查过了')
    const stands = firstStands(decided(first.HCZT === '2' ? '通过' : '不通过', first.HCYJ))
    throw new Trouble(`${stands}。${mayGo('的“核查”')}`)
  },

  async sends(key, record) {
    if (key) {
      const result = { ISTG: record.HCZT === '2' ? '1' : '0', OPTION: record.HCYJ } as const
      const reply = await hcApi.checkComit(hazardToken(), result, { GUID: key })
      if (!reply) throw noAnswer()
      if (!accepted(reply)) throw new Trouble(reply.Result?.message || '核查结果没有提交成功')
    }
    return { keys: [], row: record }
  },
} satisfies UploadTable
