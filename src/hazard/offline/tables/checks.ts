/* Results of checks on site. */
import { hcApi } from '@/common/hazard/hcApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { accepted } from '@/common/script/request'
import { noAnswer, Trouble, type UploadTable } from '../uploadTable'

export default {
  table: 'tbl_hc',
  of: 'GUID',
  title: ({ DISASTERUNITNAME }) => DISASTERUNITNAME || '核查结果',
  filesOf: ({ GUID }) => GUID,

  /** The server gives only what is still to be checked. '': our result is there, its answer was lost. */
  async find({ own, came }) {
    const open = await user.getHCDataSet(hazardToken(), own.GUID)
    if (!open?.Success) throw noAnswer()
    const rows = Object.values(open.Result ?? {}).flat()
    if (rows.some((row) => [row.GUID, row.guid].includes(own.GUID))) return { key: own.GUID }
    if (came?.HCYJ !== own.HCYJ) throw new Trouble('这一项已经核查过了')
    return { key: '' }
  },

  async sends(key, record) {
    if (key) {
      const result = { ISTG: record.HCZT === '2' ? '1' : '0', OPTION: record.HCYJ } as const
      const reply = await hcApi.checkComit(hazardToken(), result, { GUID: key })
      if (!reply) throw noAnswer()
      if (!accepted(reply)) throw new Trouble(reply.Result?.message || '核查结果没有提交成功')
    }
    return { keys: [record.GUID], row: record }
  },
} satisfies UploadTable
