/* Finds input of a patrol that is still only on this phone. Such a patrol can't be submitted. */
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { session } from '@/common/script/session'
import type { Declaration, Patrol } from '@/core/records'
import { patrolCompletesTask, PATROLS_PLACE, POINT_CHANGED, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { kept } from '@/platform/kept'
import { hasDraft, findPageDrafts, type PageDraft } from '@/record/form/storedDrafts'
import type { UnconfirmedRequest } from '@/record/form/store'
import { findPendingUploadsByRecord } from '../offline/pendingUploads'
import { draftKeyOfPatrol, formNamesForResult, NEW_POINT_DRAFT_KEY_PREFIX } from './patrolForm'

export const UNSAVED_INPUT_MESSAGE = `这次巡查还有填写的内容可能没有保存到服务器，请在${PATROLS_PLACE}中编辑这条任务，保存后再提交`
const NOT_UPLOADED_MESSAGE = '这次巡查在手机上修改过，还没有上传，请上传后再提交'
export const UPLOADS_UNKNOWN_MESSAGE = `${LOCAL_READ_FAILED_MESSAGE}，不能确认这次巡查是否还有内容没有上传，请稍后重试`

const progressKeyPrefix = () => `filed:${session.userId()}:`
/**
 * Storage key for the progress of a patrol: the parts of the patrol that the server already has. `draftKey`: draft key
 * of the patrol (`draftKeyOfPatrol`).
 */
export const patrolProgressKey = (draftKey: string): string => progressKeyPrefix() + draftKey

/** A new point that is not completely saved. */
interface UnsavedNewPoint {
  /** Draft key of the patrol that reports the point. */
  draftKey: string
  drafts: PageDraft[]
  /** From the stored progress: key of the patrol's record, if the server has confirmed this record. */
  XC_RECORDGUID?: string
  /** From the stored progress: the patrol's record as it was last sent. */
  record?: Patrol
}

/** Whether `patrol` is the patrol that reports `newPoint`. `declaration`: of `patrol`. */
function isReportedBy(newPoint: UnsavedNewPoint, patrol: Patrol, declaration: Declaration): boolean {
  if (newPoint.XC_RECORDGUID) return newPoint.XC_RECORDGUID === patrol.GUID
  if (newPoint.record?.GUID === patrol.GUID) return true
  // If a save got no response, the server may have given the patrol another key. Then look for a request that sent this
  // declaration. Both the code and the name must match: if a new point never reached the server, another new point can
  // get the same code.
  const { UNIFIEDCODE, DISASTERUNITNAME } = declaration
  if (!UNIFIEDCODE) return false
  const hasSentDeclaration = ({ data }: UnconfirmedRequest) =>
    data.UNIFIEDCODE === UNIFIEDCODE && data.DISASTERUNITNAME === DISASTERUNITNAME
  return newPoint.drafts.some(({ draft }) => draft.achieved?.tries.some(hasSentDeclaration))
}
/** Reads a new point with its drafts. `storageKey`: of the progress of its patrol. */
async function readNewPoint(storageKey: string): Promise<UnsavedNewPoint> {
  const draftKey = storageKey.slice(progressKeyPrefix().length)
  const drafts = await findPageDrafts(draftKey)
  const { XC_RECORDGUID, record } = (await kept.get<Partial<UnsavedNewPoint>>(storageKey)) ?? {}
  return { draftKey, drafts, XC_RECORDGUID, record }
}
/**
 * Finds the drafts of the new point that this patrol reports. `declaration`: of the patrol, or another record with the
 * code and the name of the point.
 */
export async function findDraftsOfReportedPoint(
  patrol: Patrol,
  declaration?: Declaration | null,
): Promise<UnsavedNewPoint[]> {
  const storageKeys = await kept.keys(patrolProgressKey(NEW_POINT_DRAFT_KEY_PREFIX))
  const newPoints = await Promise.all(storageKeys.map(readNewPoint))
  return newPoints.filter((newPoint) => isReportedBy(newPoint, patrol, declaration ?? {}))
}

/**
 * Returns the names of the forms that the patrol needs for its result. A patrol that found no change but has a
 * declaration reports a new point, and needs the same forms as a change.
 */
function neededForms(patrol: Patrol): string[] {
  if (patrolCompletesTask(patrol)) return formNamesForResult(POINT_UNCHANGED)
  const writesOff = String(patrol.ISYHDCHANGE) === POINT_WRITTEN_OFF
  return formNamesForResult(writesOff ? POINT_WRITTEN_OFF : POINT_CHANGED)
}

/** Returns why the patrol can't be submitted yet; `undefined`: it can be submitted. `declaration`: of the patrol. */
export async function whyNotSubmittable(patrol: Patrol, declaration?: Declaration | null): Promise<string | undefined> {
  const formNames = neededForms(patrol)
  const reportedPoints = await findDraftsOfReportedPoint(patrol, declaration)
  const draftKeys = [draftKeyOfPatrol(patrol.TASKGUID, patrol.GUID), ...reportedPoints.map(({ draftKey }) => draftKey)]
  for (const draftKey of draftKeys) if (await hasDraft(formNames, draftKey)) return UNSAVED_INPUT_MESSAGE
  // Don't use `hasPendingUpload` here: it ignores pending files and the changes of colleagues.
  const pendingUploads = await findPendingUploadsByRecord()
  if (!pendingUploads) return UPLOADS_UNKNOWN_MESSAGE
  const taskKey = String(patrol.TASKGUID ?? '')
  return taskKey && pendingUploads.has(taskKey) ? NOT_UPLOADED_MESSAGE : undefined
}
