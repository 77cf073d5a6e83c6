/*
 * Drafts of patrols that an earlier page has left unsaved. All forms of a patrol store their drafts under the same
 * draft key. This module moves the drafts of a new point, whose draft key changes. It also adds the user's input to the
 * draft for a colleague's declaration, if the colleague was the first to save the patrol.
 */
import type { Declaration, Patrol } from '@/core/records'
import { isDeclaredPointOnPhone } from '@/hazard/offline/samePoint'
import { NEW_POINT_DRAFT_KEY_PREFIX, patrolForm, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { findDraftsOfReportedPoint, patrolProgressKey } from '@/hazard/review/unsavedPatrolInput'
import { kept } from '@/platform/kept'
import type { Page } from '@/platform/types'
import { draftStorageKey, NEW_RECORD_MARK, photoPathsOf, type Draft } from '@/record/form/draft'
import { askOnceToRestore, forgetRestoreAnswers, type DraftSummary } from '@/record/form/restoreQuestion'
import { isSavedElsewhere } from '@/record/form/runningSaves'
import { isUnconfirmed } from '@/record/form/saving'
import {
  addToDraft,
  deleteStoredDraft,
  discardStoredDraft,
  findDraftsByPrefix,
  findDraftsOfRecord,
  moveDrafts,
  type PageDraft,
  type StoredDraft,
} from '@/record/form/storedDrafts'
import { bgScreen, hxScreen } from './declarationForms'
import type { PatrolProgress } from './patrolProgress'

/** Describes all drafts of one patrol for the question whether to restore them. `name`: the point's name, if known. */
export function summarizeDrafts(storedDrafts: StoredDraft[], name = ''): DraftSummary {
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

/** Whether the phone has the point of these drafts: offline, the app advises the user to register it in another form. */
const isPointRegistered = async (drafts: StoredDraft[]): Promise<boolean> =>
  (
    await Promise.all(drafts.map(({ draft }) => isDeclaredPointOnPhone({ ...draft.first, ...draft.fields }, draft.at)))
  ).includes(true)

/**
 * Asks the user about each new point that an earlier page left unsaved, until they restore one or have discarded all.
 * The drafts and the progress of the restored point move to `draftKey`, the key of this page. Those of a discarded
 * point are deleted. `newPointPrefix`: start of the draft keys of these points. `prefixWithoutProject`: the same for
 * points that were begun offline, where there are no projects. They may belong to another project, so the app deletes
 * none of them here; `skipped` has those that the user does not want to restore, and those that are registered. `true`:
 * the forms can open. `undefined`: the page closed before the user answered.
 */
export async function offerToRestoreUnsavedPoint(
  page: Page,
  draftKey: string,
  newPointPrefix: string,
  prefixWithoutProject: string,
  skipped: string[] = [],
): Promise<true | undefined> {
  const isOfThisProject = ({ draftKey: key }: PageDraft) => key.startsWith(newPointPrefix)
  // If the save of a point without a project has begun, the server may already have the point.
  const begunSaves = await kept.keys(patrolProgressKey(prefixWithoutProject))
  const isUnsentWithoutProject = ({ draftKey: key }: PageDraft) =>
    key.startsWith(prefixWithoutProject) && !begunSaves.includes(patrolProgressKey(key))
  const drafts = (await findDraftsByPrefix(NEW_POINT_DRAFT_KEY_PREFIX)).filter(
    (stored) =>
      (isOfThisProject(stored) || isUnsentWithoutProject(stored)) &&
      !skipped.includes(stored.draftKey) &&
      !isSavedElsewhere(page.ref, [stored.draftKey]),
  )
  const firstDraft = drafts.find(isOfThisProject) ?? drafts[0]
  if (!firstDraft) return true
  const draftsOfPoint = drafts.filter((draft) => draft.draftKey === firstDraft.draftKey)
  const stays = !isOfThisProject(firstDraft)
  const offerNext = () =>
    offerToRestoreUnsavedPoint(page, draftKey, newPointPrefix, prefixWithoutProject, [...skipped, firstDraft.draftKey])
  if (stays && (await isPointRegistered(draftsOfPoint))) return offerNext()
  // Forget the user's answer about another point, so that this point gets its own question. The forms of the page reuse
  // the latest answer.
  forgetRestoreAnswers(page)
  const restores = await askOnceToRestore(page, 0, { ...summarizeDrafts(draftsOfPoint), stays })
  if (restores === undefined) return undefined
  if (restores || !stays) {
    const progress = restores && (await kept.get<PatrolProgress>(patrolProgressKey(firstDraft.draftKey)))
    if (progress) await kept.setShort(patrolProgressKey(draftKey), progress)
    await (restores ? moveDrafts(draftKey, draftsOfPoint) : Promise.all(draftsOfPoint.map(deleteStoredDraft)))
    await kept.remove(patrolProgressKey(firstDraft.draftKey))
  }
  return restores || offerNext()
}

/**
 * Moves the drafts of a new point to the task that the server has created for it. This is necessary after a save that
 * reached the server but got no response. `draftKey`: key of the task's patrol. `listedRecord`, `point`: the record
 * and the point in the task list.
 */
export async function moveNewPointDraftsToTask(
  draftKey: string,
  listedRecord: Patrol,
  point: Declaration,
): Promise<void> {
  for (const { draftKey: newPointDraftKey, record, drafts } of await findDraftsOfReportedPoint(listedRecord, point)) {
    // The save that got no response sent the record together with the declaration. So store the record as an
    // unconfirmed save in the draft of its own form.
    const sentRecord = { ...record, DECLAREGUID: listedRecord.DECLAREGUID }
    await moveDrafts(draftKey, drafts, ({ storageKey, draft }) =>
      record && storageKey.includes(`:${patrolForm.name}:`)
        ? { ...draft, achieved: { steps: {}, sent: {}, tries: [{ data: {}, typed: sentRecord, at: draft.at ?? '' }] } }
        : draft,
    )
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
  const draft = { files, here, fields: { ...input, ...fields }, at }
  // Delete the old draft only after its content is stored again: the phone may close the app in between.
  if (newest?.storageKey === storageKey) await kept.set(storageKey, draft)
  else if ((await addToDraft(formName, draftKey, draft)) && newest) await kept.remove(newest.storageKey)
}
