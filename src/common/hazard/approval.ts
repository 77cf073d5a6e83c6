import { isAccepted } from '@/common/script/request'
import type { Declaration } from '@/core/records'
import { hazardApi } from './hazardApi'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { screenApi } from './screenApi'

/**
 * Whether a point or a declaration (申请表) can be changed. It can't while it is under approval, or after it was approved
 * or written off.
 */
export const isEditable = ({ AUDITSTATUS }: Declaration): boolean =>
  ['', '0', '2', '5', '6'].includes(String(AUDITSTATUS ?? ''))
export const NOT_EDITABLE_MESSAGE = '此灾害点存在审核数据，不可操作！'

/** `AUDITSTATUS` of a declaration that is still under approval. */
const UNDER_APPROVAL_STATUSES = ['3', '4']
const UNDER_APPROVAL_MESSAGE = '申请表正在审批，这次巡查只能查看。审批不通过时可以再修改。'
export const APPROVED_MESSAGE = '申请表已经审批通过，这次巡查只能查看。'

/**
 * Returns the reason why a declaration and its patrol are read-only; '' if they can be changed. `undefined`: no
 * response.
 */
export async function whyDeclarationReadOnly(
  token: string,
  declaration: Declaration | null | undefined,
): Promise<string | undefined> {
  if (!declaration || isEditable(declaration)) return ''
  // Ask the server whether the declaration was ever sent to an approval. Its status alone doesn't prove that: a
  // declaration that was filled from a survey can have the status of that survey.
  const reply = await hazardApi.getBuzinesGuid(token, { SJLYID: declaration.GUID, SJLY: '2', AUDITSTATUS: '' })
  if (typeof reply?.Success !== 'boolean') return undefined
  if (!isAccepted(reply)) return ''
  return UNDER_APPROVAL_STATUSES.includes(String(declaration.AUDITSTATUS)) ? UNDER_APPROVAL_MESSAGE : APPROVED_MESSAGE
}
/**
 * Like `whyDeclarationReadOnly`, but takes the key of the patrol's declaration. A patrol without a declaration can
 * always be changed.
 */
export async function whyPatrolReadOnly(token: string, declarationKey: unknown): Promise<string | undefined> {
  if (!declarationKey) return ''
  const reply = await screenApi.GetFormData(token, String(declarationKey))
  return reply && whyDeclarationReadOnly(token, reply.Result)
}

/**
 * Whether a declaration reports a new point: no existing point has the same code. Such a declaration always needs an
 * approval, even if the patrol found no change. `undefined`: no response, or the server refused the request.
 */
export async function declaresNewPoint(
  token: string,
  declared: Declaration | null | undefined,
): Promise<boolean | undefined> {
  if (!declared?.UNIFIEDCODE) return false
  const reply = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(token, declared.UNIFIEDCODE)
  return reply?.Success ? !reply.Result?.resultdata : undefined
}
/** Like `declaresNewPoint`, but takes the key of a declaration. */
export async function patrolDeclaresNewPoint(token: string, declarationKey: unknown): Promise<boolean | undefined> {
  if (!declarationKey) return false
  const reply = await screenApi.GetFormData(token, String(declarationKey))
  return reply && declaresNewPoint(token, reply.Result)
}
