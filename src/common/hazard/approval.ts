import { accepted } from '@/common/script/request'
import type { Row } from '@/platform/types'
import { hazardApi } from './hazardApi'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { screenApi } from './screenApi'

/** Points that wait for an approval or are written off stay as they are, whoever changes them from where. */
export const isOpenToChanges = ({ AUDITSTATUS }: Row): boolean =>
  ['', '0', '2', '5', '6'].includes(String(AUDITSTATUS ?? ''))
export const UNDER_APPROVAL = '此灾害点存在审核数据，不可操作！'

/** `AUDITSTATUS` while somebody has still to decide. */
const RUNNING = ['3', '4']
const HELD = '申请表正在审批，这次巡查只能查看。审批不通过时可以再修改。'
export const DECIDED = '申请表已经审批通过，这次巡查只能查看。'

/** Why a declaration, and the patrol that it was filed with, must stay as they are; '': they can be changed. Nothing: no answer. */
export async function heldBy(as: string, declaration: Row | null | undefined): Promise<string | undefined> {
  if (!declaration || isOpenToChanges(declaration)) return ''
  // Some have the status of the survey that they were filled from, and never went to an approval.
  const flow = await hazardApi.getBuzinesGuid(as, { SJLYID: declaration.GUID, SJLY: '2', AUDITSTATUS: '' })
  if (typeof flow?.Success !== 'boolean') return undefined
  if (!accepted(flow)) return ''
  return RUNNING.includes(String(declaration.AUDITSTATUS)) ? HELD : DECIDED
}
/** The same of the declaration that a patrol's record names. */
export async function patrolHeldBy(as: string, declaration: unknown): Promise<string | undefined> {
  if (!declaration) return ''
  const found = await screenApi.GetFormData(as, String(declaration))
  return found && heldBy(as, found.Result)
}

/**
 * Whether a declaration is of a point that nobody has known: then it goes to its approval whatever the patrol says of a
 * change. Nothing: no answer.
 */
export async function isOfNew(as: string, declared: Row | null | undefined): Promise<boolean | undefined> {
  if (!declared?.UNIFIEDCODE) return false
  const known = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(as, declared.UNIFIEDCODE)
  return known?.Success ? !known.Result?.resultdata : undefined
}
/** The same of the declaration that a patrol's record names. */
export async function declaresNew(as: string, declaration: unknown): Promise<boolean | undefined> {
  if (!declaration) return false
  const found = await screenApi.GetFormData(as, String(declaration))
  return found && isOfNew(as, found.Result)
}
