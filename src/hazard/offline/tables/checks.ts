/* Uploads the results of checks on site. */
import { hcApi } from '@/common/hazard/hcApi'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { isAccepted } from '@/common/script/request'
import { decisionText } from '@/core/review'
import { alreadySavedText } from '@/core/unconfirmed'
import type { CheckRecord } from '@/core/records'
import { checkForm } from '../../review/checkForm'
import { readMetadata, UNCONFIRMED_SAVES_TYPE } from '../rowMetadata'
import { deletionHint, noResponseError, UploadError, throwIfUnsavedInput, type UploadTable } from '../uploadTable'

export default {
  table: 'tbl_hc',
  groupColumn: 'GUID',
  title: ({ DISASTERUNITNAME }) => DISASTERUNITNAME || '核查结果',
  ownList: { listTitle: '核查', name: 'DISASTERUNITNAME', date: 'SBSJ' },

  /**
   * Looks for the result of the check. The server's list contains only open checks, which have no result yet. If the
   * check is not in this list, an earlier save that got no response may have sent this result. Throws an error if the
   * check has another result.
   */
  async findOnServer(row) {
    const { local, baseVersion } = row
    const reply = await user.getHCDataSet(hazardToken(), local.GUID)
    if (!reply?.Success) throw noResponseError()
    const openChecks = Object.values(reply.Result ?? {}).flat()
    if (openChecks.some(({ GUID, guid }) => [GUID, guid].includes(local.GUID))) {
      await throwIfUnsavedInput(row, checkForm.name!, local.GUID, '核查')
      return 'absent'
    }
    const unconfirmedSaves = (await readMetadata<CheckRecord[]>(UNCONFIRMED_SAVES_TYPE, local.GUID)) ?? []
    const sentResults = [...unconfirmedSaves, baseVersion].filter((result) => result?.HCYJ) as CheckRecord[]
    if (sentResults.some(({ HCYJ, HCZT }) => HCYJ === local.HCYJ && HCZT === local.HCZT)) return 'alreadySaved'
    const firstResult = sentResults[0]
    if (!firstResult) throw new UploadError('这一项已经核查过了')
    const message = alreadySavedText(decisionText(firstResult.HCZT === '2' ? '通过' : '不通过', firstResult.HCYJ))
    throw new UploadError(`${message}。${deletionHint('的“核查”')}`)
  },

  async saveOnServer(record, { local, author }) {
    const result = { ISTG: record.HCZT === '2' ? '1' : '0', OPTION: record.HCYJ } as const
    const reply = await hcApi.checkComit(hazardToken(), result, { GUID: local.GUID })
    if (!reply) throw noResponseError()
    if (!isAccepted(reply)) {
      const reason = reply.Result?.message
      if (!reason) throw new UploadError('核查结果没有提交成功')
      // The server may accept a result only from the checker.
      throw new UploadError(author ? `${reason}。请${author.name}本人登录后上传` : reason)
    }
    return { keys: [], row: record }
  },
} satisfies UploadTable
