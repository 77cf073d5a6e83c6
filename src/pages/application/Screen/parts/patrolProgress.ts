/*
 * Progress of a patrol that is not completely saved: which of its parts the server has stored. The progress is kept on
 * the phone, so that a retry continues from there even after the app was closed. This module also moves the drafts of
 * such patrols.
 */
import { reactive } from 'vue'
import type { PatrolRecord } from '@/core/records'
import { POINT_CHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, patrolForm, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { findNewPointDrafts, patrolProgressKey } from '@/hazard/review/unsavedPatrolInput'
import { kept } from '@/platform/kept'
import type { Page, Row } from '@/platform/types'
import { photoPathsOf } from '@/record/form/draft'
import { askOnceToRestore, forgetRestoreAnswers, type DraftSummary } from '@/record/form/restoreQuestion'
import { isUnconfirmed, emptyProgress } from '@/record/form/saving'
import { deleteStoredDraft, findDraftsByPrefix, moveDrafts, type StoredDraft } from '@/record/form/storedDrafts'
import type { StoredParts, SavableForm } from './savePatrol'

export interface SaveProgress extends StoredParts {
  /** `by`: name of the form with which the declaration was last saved. `typed`: the input that was saved. */
  by: string
  typed: Row
}

/**
 * Returns the name of the declaration form for the result of a patrol (`ISYHDCHANGE`). '': the patrol found no change,
 * or has no result yet.
 */
const declarationTabOf = (result: unknown) =>
  ({ [POINT_CHANGED]: CHANGE_TAB, [POINT_WRITTEN_OFF]: WRITE_OFF_TAB })[String(result)] ?? ''
const progressFromRecord = ({ GUID = '', DECLAREGUID = '', ISYHDCHANGE }: Partial<PatrolRecord>): SaveProgress => ({
  XC_RECORDGUID: GUID,
  DECLAREGUID: GUID && DECLAREGUID,
  ZhdGuid: '',
  by: GUID && declarationTabOf(ISYHDCHANGE),
  typed: {},
})

// ---- drafts of patrols
/** Describes all drafts of one patrol for the question whether to restore them. `name`: the point's name, if known. */
export function summarizeDrafts(storedDrafts: StoredDraft[], name = ''): DraftSummary {
  const drafts = storedDrafts.map(({ draft }) => draft)
  const pointNames = drafts.map(({ first, fields }) => fields.DISASTERUNITNAME || first?.DISASTERUNITNAME)
  return {
    name: name || String(pointNames.find(Boolean) ?? ''),
    at: drafts.at(-1)?.at,
    unconfirmed: drafts.some(({ achieved }) => isUnconfirmed(achieved ?? emptyProgress())),
    photos: drafts.some((draft) => photoPathsOf(draft).length > 0),
  }
}

/**
 * Asks the user about each new point that an earlier page left unsaved, until they restore one or have discarded all.
 * The drafts and the progress of the restored point move to `draftKey`, the key of this page. `newPointPrefix`:
 * start of the draft keys of these points. `undefined`: the page closed before the user answered.
 */
export async function askAboutUnsavedPoints(
  page: Page,
  draftKey: string,
  newPointPrefix: string,
): Promise<true | undefined> {
  const drafts = (await findDraftsByPrefix(newPointPrefix)).filter(({ isBeingSaved }) => !isBeingSaved)
  const [first] = drafts
  if (!first) return true
  const draftsOfPoint = drafts.filter((offer) => offer.draftKey === first.draftKey)
  // Forget the user's answer about another point, so that this point gets its own question. The forms of the page reuse
  // the latest answer.
  forgetRestoreAnswers(page)
  const restores = await askOnceToRestore(page, 0, summarizeDrafts(draftsOfPoint))
  if (restores === undefined) return undefined
  const progress = restores && (await kept.get<SaveProgress>(patrolProgressKey(first.draftKey)))
  if (progress) await kept.set(patrolProgressKey(draftKey), progress)
  await (restores
    ? moveDrafts(draftKey, draftsOfPoint)
    : Promise.all(draftsOfPoint.map((offer) => deleteStoredDraft(offer))))
  await kept.remove(patrolProgressKey(first.draftKey))
  return restores || askAboutUnsavedPoints(page, draftKey, newPointPrefix)
}

/**
 * Moves the drafts of a new point to the task that the server has created for it. This is necessary after a save that
 * reached the server but got no response. `draftKey`: key of the task's patrol. `listedRecord`, `point`: the record
 * and the point in the task list.
 */
export async function moveNewPointDraftsToTask(
  draftKey: string,
  listedRecord: Partial<PatrolRecord>,
  point: Row,
): Promise<void> {
  for (const { draftKey: newPointDraftKey, record, drafts } of await findNewPointDrafts(listedRecord, point)) {
    if (drafts.some(({ isBeingSaved }) => isBeingSaved)) continue
    // The save that got no response sent the record together with the declaration. So store the record as an
    // unconfirmed save in the draft of its own form.
    const sentRecord = { ...record, DECLAREGUID: listedRecord.DECLAREGUID }
    await moveDrafts(draftKey, drafts, ({ storageKey, draft }) =>
      record && storageKey.includes(`:${patrolForm.name}:`)
        ? { ...draft, achieved: { ...emptyProgress(), tries: [{ data: {}, typed: sentRecord, at: draft.at ?? '' }] } }
        : draft,
    )
    await kept.remove(patrolProgressKey(newPointDraftKey))
  }
}

/**
 * Tracks which parts of a patrol the server has stored. `draftKey`: key of the patrol. `listedRecord`: its record in the task
 * list. `addToDraft` adds input to the draft of a declaration form. This form restores it when it is opened.
 */
export function trackSaveProgress(
  draftKey: string,
  listedRecord: Partial<PatrolRecord>,
  addToDraft: (tab: string, input: Row) => Promise<unknown>,
) {
  const storageKey = patrolProgressKey(draftKey)
  const storedParts = reactive(progressFromRecord(listedRecord))
  function noteStored(newParts: Partial<SaveProgress>): void {
    Object.assign(storedParts, newParts)
    void kept.set(storageKey, storedParts)
  }
  return {
    storedParts,
    noteStored,
    /** Continues from the progress of an earlier page, unless the task list already has the record. */
    async restore(): Promise<void> {
      const earlierProgress = await kept.get<SaveProgress>(storageKey)
      if (earlierProgress && !listedRecord.GUID) Object.assign(storedParts, earlierProgress)
    },
    /** Deletes the progress: the patrol is completely saved, or the user discarded it. */
    remove: () => kept.remove(storageKey),
    /**
     * Returns the key of the saved declaration if it fits the result of the patrol (`ISYHDCHANGE`). '': there is none,
     * or it was saved for another result.
     */
    declarationKeyFor: (result: string) => (declarationTabOf(result) === storedParts.by ? storedParts.DECLAREGUID : ''),
    /**
     * If the server has a record that the task list did not show yet, takes over the keys of this record. If the record
     * refers to a colleague's declaration, the user's own input becomes a draft for that declaration. Returns whether
     * the keys have changed.
     */
    async updateFromRecord(record: Partial<PatrolRecord>): Promise<boolean> {
      const { DECLAREGUID } = record
      if (storedParts.XC_RECORDGUID || !DECLAREGUID || storedParts.DECLAREGUID === DECLAREGUID) return false
      if (storedParts.DECLAREGUID) {
        await addToDraft(storedParts.by, storedParts.typed)
        await kept.remove(storageKey)
      }
      Object.assign(storedParts, progressFromRecord(record))
      return true
    },
    /**
     * Wraps a declaration form for `savePatrol`. A patrol has two declaration forms, which save to the same
     * declaration. So a form also counts as unsaved if the other form was saved after it.
     */
    wrapDeclarationForm: (form: SavableForm & { changed(): Row }, by: string): SavableForm => ({
      isSaved: () => form.isSaved() && storedParts.by === by,
      async Savedata(wrapStore) {
        const typed = { ...storedParts.typed, ...form.changed() }
        const outcome = await form.Savedata(wrapStore)
        if (outcome.ok) noteStored({ typed })
        return outcome
      },
    }),
  }
}
