/*
 * Drafts of patrols that an earlier page has left unsaved. All forms of a patrol store their drafts under the same draft
 * key, and its progress is stored under this key, too. When a page opens, it looks for these drafts:
 * - Under its own draft key: `prepareRestoreQuestion` leaves them there, and the forms restore them.
 * - Of another new point, if the page adds a new point: `offerToRestoreUnsavedPoint` asks the user. The drafts and the
 *   progress of the restored point move to the draft key of the page.
 * - Of a new point for which the server has created the task of this page: `moveNewPointDraftsToTask` moves the drafts
 *   to the draft key of the page, and deletes the progress, because the task list has the keys of the saved parts.
 *
 * A colleague may be the first to save the patrol. `addToDeclarationDraft` then adds the user's own input to the draft for
 * the colleague's declaration.
 *
 * The phone may close the app between two steps. So a draft is stored under its new key before it is deleted under the
 * old one. The progress is copied before the drafts move, and deleted after them.
 */
import type { Declaration, Patrol } from '@/core/records'
import { isDeclaredPointOnPhone } from '@/hazard/offline/samePoint'
import { NEW_POINT_DRAFT_KEY_PREFIX, patrolForm, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { findDraftsOfReportedPoint, patrolProgressKey } from '@/hazard/review/unsavedPatrolInput'
import { kept } from '@/platform/kept'
import type { Page } from '@/platform/types'
import { draftStorageKey, isDeferredSave, NEW_RECORD_MARK, photoPathsOf, type Draft } from '@/record/form/draft'
import {
  askOnceToRestore,
  forgetRestoreAnswers,
  setRestoreQuestionSummary,
  type DraftSummary,
} from '@/record/form/restoreQuestion'
import { isSavedElsewhere } from '@/record/form/runningSaves'
import { isUnconfirmed, type SaveAttempt } from '@/record/form/saving'
import {
  addToDraft,
  deleteStoredDraft,
  discardStoredDraft,
  findDraftsByPrefix,
  findDraftsOfRecord,
  findPageDrafts,
  moveDrafts,
  type PageDraft,
  type StoredDraft,
} from '@/record/form/storedDrafts'
import { bgScreen, hxScreen } from './declarationForms'
import type { PatrolProgress } from './patrolProgress'

/** Describes all drafts of one patrol for the question whether to restore them. `name`: the point's name, if known. */
function summarizeDrafts(storedDrafts: StoredDraft[], name = ''): DraftSummary {
  const drafts = storedDrafts.map(({ draft }) => draft)
  const pointNames = drafts.map(({ first, fields }) => fields.DISASTERUNITNAME || first?.DISASTERUNITNAME)
  return {
    name: name || String(pointNames.find(Boolean) ?? ''),
    at: drafts.at(-1)?.at,
    unconfirmed: drafts.some(({ achieved }) => !!achieved && isUnconfirmed(achieved)),
    photos: drafts.some((draft) => photoPathsOf(draft).length > 0),
  }
}

/**
 * Discards the first draft of each form, except for deferred saves. If a form has drafts of several new records, it asks
 * a separate question about each of the others. A draft that has changed since it was found stays: on a slow line, the
 * user may have typed into an open form before the question appeared.
 */
export async function discardFirstDrafts(storedDrafts: StoredDraft[]): Promise<void> {
  const firstDrafts = new Map<string, StoredDraft>()
  for (const stored of [...storedDrafts].reverse())
    firstDrafts.set(stored.storageKey.split(NEW_RECORD_MARK)[0]!, stored)
  for (const stored of firstDrafts.values())
    if ((await kept.get<Draft>(stored.storageKey))?.at === stored.draft.at) await discardStoredDraft(stored)
}

/**
 * Finds the drafts that earlier pages have left, and returns them. The first form that restores its draft then asks one
 * question about all of them. Deferred saves are restored without a question.
 */
export async function prepareRestoreQuestion(page: Page, draftKey: string, pointName: string): Promise<StoredDraft[]> {
  const drafts = (await findPageDrafts(draftKey)).filter(({ draft }) => !isDeferredSave(draft))
  if (drafts.length)
    setRestoreQuestionSummary(page, summarizeDrafts(drafts, pointName), () => discardFirstDrafts(drafts))
  return drafts
}

/** A new point that an earlier page has left unsaved. */
interface UnsavedPoint {
  draftKey: string
  drafts: PageDraft[]
  /**
   * Whether the point was begun offline, where there are no projects. It may belong to another project than this page,
   * so its drafts stay even if the user does not restore them here.
   */
  hasNoProject: boolean
}
/** Finds an unsaved point: first those of this project. `skippedKeys`: draft keys of points that are left out. */
async function findUnsavedPoint(
  page: Page,
  newPointPrefix: string,
  prefixWithoutProject: string,
  skippedKeys: string[],
): Promise<UnsavedPoint | undefined> {
  const isOfThisProject = ({ draftKey }: PageDraft) => draftKey.startsWith(newPointPrefix)
  // If the save of a point without a project has begun, the server may already have the point.
  const begunSaves = await kept.keys(patrolProgressKey(prefixWithoutProject))
  const isUnsentWithoutProject = ({ draftKey }: PageDraft) =>
    draftKey.startsWith(prefixWithoutProject) && !begunSaves.includes(patrolProgressKey(draftKey))
  const drafts = (await findDraftsByPrefix(NEW_POINT_DRAFT_KEY_PREFIX)).filter(
    (stored) =>
      (isOfThisProject(stored) || isUnsentWithoutProject(stored)) &&
      !skippedKeys.includes(stored.draftKey) &&
      !isSavedElsewhere(page.ref, [stored.draftKey]),
  )
  const firstDraft = drafts.find(isOfThisProject) ?? drafts[0]
  if (!firstDraft) return undefined
  const { draftKey } = firstDraft
  return {
    draftKey,
    drafts: drafts.filter((stored) => stored.draftKey === draftKey),
    hasNoProject: !isOfThisProject(firstDraft),
  }
}
/** Whether the phone has this point: offline, the app advises the user to register it in another form. */
async function isRegisteredOnPhone({ drafts }: UnsavedPoint): Promise<boolean> {
  const areRegistered = drafts.map(({ draft }) => isDeclaredPointOnPhone({ ...draft.first, ...draft.fields }, draft.at))
  return (await Promise.all(areRegistered)).includes(true)
}
/** Moves the drafts and the progress of the point to the page with this draft key. */
async function movePoint(point: UnsavedPoint, pageDraftKey: string): Promise<void> {
  const progress = await kept.get<PatrolProgress>(patrolProgressKey(point.draftKey))
  if (progress) await kept.setShort(patrolProgressKey(pageDraftKey), progress)
  await moveDrafts(pageDraftKey, point.drafts)
  await kept.remove(patrolProgressKey(point.draftKey))
}
async function deletePoint({ draftKey, drafts }: UnsavedPoint): Promise<void> {
  await Promise.all(drafts.map(deleteStoredDraft))
  await kept.remove(patrolProgressKey(draftKey))
}

/**
 * Asks the user about each new point that an earlier page left unsaved, until they restore one or have answered for all.
 * The restored point moves to `pageDraftKey`. `newPointPrefix`: start of the draft keys of points in this project.
 * `prefixWithoutProject`: the same for points that were begun offline. Returns whether the forms can open: `false` if the
 * page closed before the user answered.
 */
export async function offerToRestoreUnsavedPoint(
  page: Page,
  pageDraftKey: string,
  newPointPrefix: string,
  prefixWithoutProject: string,
): Promise<boolean> {
  const skippedKeys: string[] = []
  for (;;) {
    // Search again after each question: the drafts may have changed while the user was reading it.
    const point = await findUnsavedPoint(page, newPointPrefix, prefixWithoutProject, skippedKeys)
    if (!point) return true
    skippedKeys.push(point.draftKey)
    if (point.hasNoProject && (await isRegisteredOnPhone(point))) continue
    // Forget the user's answer about another point, so that this point gets its own question. The forms of the page
    // reuse the latest answer.
    forgetRestoreAnswers(page)
    const summary = { ...summarizeDrafts(point.drafts), stays: point.hasNoProject }
    const answer = await askOnceToRestore(page, 0, summary)
    if (answer === 'unanswered') return false
    if (answer === 'restore') {
      await movePoint(point, pageDraftKey)
      return true
    }
    if (!point.hasNoProject) await deletePoint(point)
  }
}

/**
 * Moves the drafts of a new point to the task that the server has created for it. This is necessary after a save that
 * reached the server but got no response. `taskDraftKey`: draft key of the task's patrol. `listedRecord`, `point`: the
 * record and the point in the task list.
 */
export async function moveNewPointDraftsToTask(
  taskDraftKey: string,
  listedRecord: Patrol,
  point: Declaration,
): Promise<void> {
  for (const { draftKey: newPointDraftKey, record, drafts } of await findDraftsOfReportedPoint(listedRecord, point)) {
    await moveDrafts(taskDraftKey, drafts, ({ storageKey, draft }) => {
      const isOfRecordForm = storageKey.includes(`:${patrolForm.name}:`)
      if (!record || !isOfRecordForm) return draft
      // The save that got no response sent the record together with the declaration. So store the record as an
      // unconfirmed save in the draft of its own form.
      const createdRecord = { ...record, DECLAREGUID: listedRecord.DECLAREGUID }
      const attempt: SaveAttempt = { data: {}, typed: createdRecord, at: draft.at ?? '' }
      return { ...draft, achieved: { steps: {}, sent: {}, tries: [attempt] } }
    })
    await kept.remove(patrolProgressKey(newPointDraftKey))
  }
}

/**
 * Adds input to the draft of the declaration form in this tab. Where the draft already has a value, this value stays,
 * because it is newer.
 */
export async function addToDeclarationDraft(draftKey: string, tab: string, input: Declaration): Promise<void> {
  const formName = (tab === WRITE_OFF_TAB ? hxScreen : bgScreen).name!
  const storageKey = draftStorageKey(formName, draftKey)
  const newest = (await findDraftsOfRecord(formName, [draftKey])).at(-1)
  const { files, here, fields, at } = newest?.draft ?? {}
  const draftWithInput: Draft = { files, here, fields: { ...input, ...fields }, at }
  if (newest?.storageKey === storageKey) {
    await kept.set(storageKey, draftWithInput)
    return
  }
  // The draft of a new declaration has another storage key. Delete it only after its content is stored again.
  const isStored = await addToDraft(formName, draftKey, draftWithInput)
  if (newest && isStored) await kept.remove(newest.storageKey)
}
