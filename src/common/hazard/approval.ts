import { isAccepted } from '@/common/script/request'
import type { Row } from '@/platform/types'
import { hazardApi } from './hazardApi'
import { hazardBasicInfoApi } from './hazardBasicInfoApi'
import { screenApi } from './screenApi'

/**
 * Whether the status of a point or a declaration allows changes: not while it is under approval, and not once it was
 * approved or written off.
 */
export const isEditable = ({ AUDITSTATUS }: Row): boolean =>
  ['', '0', '2', '5', '6'].includes(String(AUDITSTATUS ?? ''))
export const NOT_EDITABLE_MESSAGE = '此灾害点存在审核数据，不可操作！'

/** `AUDITSTATUS` of a declaration that is still under approval. */
const RUNNING = ['3', '4']
const UNDER_REVIEW = '申请表正在审批，这次巡查只能查看。审批不通过时可以再修改。'
export const APPROVED_MESSAGE = '申请表已经审批通过，这次巡查只能查看。'

/** Returns why a declaration and its patrol are read-only; '': they can be changed. `undefined`: no response. */
export async function whyReadOnly(token: string, declaration: Row | null | undefined): Promise<string | undefined> {
  if (!declaration || isEditable(declaration)) return ''
  // The status alone proves nothing: some declarations copied it from the survey that they were filled from, and never
  // went to an approval.
  const reply = await hazardApi.getBuzinesGuid(token, { SJLYID: declaration.GUID, SJLY: '2', AUDITSTATUS: '' })
  if (typeof reply?.Success !== 'boolean') return undefined
  if (!isAccepted(reply)) return ''
  return RUNNING.includes(String(declaration.AUDITSTATUS)) ? UNDER_REVIEW : APPROVED_MESSAGE
}
/** Like `whyReadOnly`, for the key of a declaration. '' stands for a patrol without one, which can be changed. */
export async function whyPatrolReadOnly(token: string, declaration: unknown): Promise<string | undefined> {
  if (!declaration) return ''
  const reply = await screenApi.GetFormData(token, String(declaration))
  return reply && whyReadOnly(token, reply.Result)
}

/**
 * Whether a declaration reports a new point: no point has its code yet. Such a declaration always goes to an approval,
 * even if the patrol found no change. `undefined`: no response.
 */
export async function declaresNewPoint(token: string, declared: Row | null | undefined): Promise<boolean | undefined> {
  if (!declared?.UNIFIEDCODE) return false
  const reply = await hazardBasicInfoApi.GetEntityByUNIFIEDCODE(token, declared.UNIFIEDCODE)
  return reply?.Success ? !reply.Result?.resultdata : undefined
}
/** Like `declaresNewPoint`, for the key of a declaration. */
export async function patrolDeclaresNewPoint(token: string, declaration: unknown): Promise<boolean | undefined> {
  if (!declaration) return false
  const reply = await screenApi.GetFormData(token, String(declaration))
  return reply && declaresNewPoint(token, reply.Result)
}
