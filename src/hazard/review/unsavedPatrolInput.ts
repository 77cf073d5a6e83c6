/* Finds input of a patrol that is still only on this phone. Such a patrol can't be submitted. */
import { session } from '@/common/script/session'
import { completesTask, POINT_WRITTEN_OFF } from '@/core/review'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { hasDraft, findPageDrafts, type PageDraft } from '@/record/form/storedDrafts'
import type { UnconfirmedRequest } from '@/record/form/store'
import { findPendingUploadsByRecord } from '../offline/pendingUploads'
import { patrolFormNames, NEW_POINT_DRAFT_KEY_PREFIX, draftKeyOfPatrol } from './patrolForm'

const text = (value: unknown) => String(value ?? '')
const HOW_TO_SAVE = '请在“巡排查”中编辑这条任务，保存后再提交'
export const UNSAVED_INPUT_MESSAGE = `这次巡查还有填写的内容可能没有保存到服务器，${HOW_TO_SAVE}`
const NOT_UPLOADED_MESSAGE = '这次巡查在手机上修改过，还没有上传，请上传后再提交'

/**
 * Storage key for the progress of a patrol: the parts of the patrol that the server already has. `draftKey`: draft key
 * of the patrol (`draftKeyOfPatrol`).
 */
export const patrolProgressKey = (draftKey: string): string => `filed:${session.userId()}:${draftKey}`
/**
 * The drafts for a new point that are still on the phone. `draftKey`: of the patrol that reports the point.
 * `record`: the patrol's record as it was sent.
 */
interface ReportedPoint {
  draftKey: string
  record?: Row
  drafts: PageDraft[]
}
/**
 * Finds the drafts of the new point that this patrol reports, by the key of the patrol. If a save got no response, the
 * server may have given the patrol another key. Then the drafts are found by the `declaration` of the patrol.
 * Both the code and the name must match: if a new point never reached the server, another new point can get the same
 * code.
 */
export async function findDraftsOfReportedPoint(patrol: Row, declaration?: Row | null): Promise<ReportedPoint[]> {
  const isSent = ({ data }: UnconfirmedRequest) =>
    !!declaration?.UNIFIEDCODE &&
    ['UNIFIEDCODE', 'DISASTERUNITNAME'].every((field) => data[field] === declaration[field])
  const found = await Promise.all(
    (await kept.keys(patrolProgressKey(NEW_POINT_DRAFT_KEY_PREFIX))).map(async (storageKey) => {
      const draftKey = storageKey.slice(patrolProgressKey('').length)
      const drafts = await findPageDrafts(draftKey)
      const { XC_RECORDGUID, record } = { ...(await kept.get<{ XC_RECORDGUID?: string; record?: Row }>(storageKey)) }
      const isOfThisPatrol = XC_RECORDGUID
        ? XC_RECORDGUID === patrol.GUID
        : record?.GUID === patrol.GUID || drafts.some(({ draft }) => draft.achieved?.tries.some(isSent))
      return isOfThisPatrol ? [{ draftKey, record, drafts }] : []
    }),
  )
  return found.flat()
}

/** Returns the names of the forms that the patrol needs for its result. A new point always needs a declaration. */
function neededForms(patrol: Row): string[] {
  const { record, change, writeOff, survey } = patrolFormNames
  if (text(patrol.ISYHDCHANGE) === POINT_WRITTEN_OFF) return [record, writeOff]
  return completesTask(patrol) ? [record] : [record, change, survey]
}

/**
 * Returns why the patrol can't be submitted yet; `undefined`: it can be submitted. `declaration`: of the
 * patrol.
 */
export async function whyNotSubmittable(patrol: Row, declaration?: Row | null): Promise<string | undefined> {
  const formNamePrefixes = neededForms(patrol).map((name) => `${name}:`)
  const reportedPoints = await findDraftsOfReportedPoint(patrol, declaration)
  for (const draftKey of [
    draftKeyOfPatrol(patrol.TASKGUID, patrol.GUID),
    ...reportedPoints.map(({ draftKey }) => draftKey),
  ])
    if (await hasDraft(formNamePrefixes, draftKey)) return UNSAVED_INPUT_MESSAGE
  const taskKey = text(patrol.TASKGUID)
  return taskKey && (await findPendingUploadsByRecord()).has(taskKey) ? NOT_UPLOADED_MESSAGE : undefined
}
