/*
 * What happens to the drafts of a record when the user opens the record again. `restoreDrafts` goes through them, the
 * oldest first, and does what `decide` returns:
 *
 * | decision                | the user                               | the stored draft               | then       |
 * | ----------------------- | -------------------------------------- | ------------------------------ | ---------- |
 * | 'restore'               | wants the draft, or is not asked       | stays until it is replaced     | stop       |
 * | 'restore deferred save' | wants only the deferred save in it     | the same, without later photos | stop       |
 * | 'delete'                | doesn't want the draft, or it is saved | is deleted, with its photos    | next draft |
 * | 'keep'                  | has closed the page without an answer  | stays                          | stop       |
 *
 * The drafts of an existing record are merged first, so there is only one. Each draft of a new record is a record of
 * its own, with its own record key, and the form takes over this key.
 */
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { fileLocation, findUnsentFiles } from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import type { Page } from '@/platform/types'
import type { ChooseValues } from './applyDraft'
import { withoutLaterInput, isDeferredSave, mergeDrafts, photoPathsOf, type Draft } from './draft'
import type { Form } from './engine'
import type { PhotoFields } from './photoFields'
import { askOnceToRestore, type DraftSummary } from './restoreQuestion'
import { emptyProgress, findArrivedAttempt, isUnconfirmed } from './saving'
import type { FormStore } from './store'
import { deleteDraftPhotos, deleteStoredDraft, discardStoredDraft, type StoredDraft } from './storedDrafts'
import { recordName, type FormTable } from './table'

interface Context {
  page: Page
  table: FormTable
  form: Form
  photoFields: PhotoFields
  store(): FormStore
  /** Asks the user which values to keep if a colleague has changed the same fields. */
  choose: ChooseValues
}
type Decision = 'restore' | 'restore deferred save' | 'delete' | 'keep'
/** `draft`: the restored draft, if there was one. `storageKeys`: the stored drafts from which it was merged. */
interface Restored {
  draft?: Draft
  storageKeys: string[]
}
/**
 * Why no draft was restored. The drafts then stay on the phone. 'unanswered': the user has closed the page instead of
 * answering a question. 'notLoaded': the record or the phone database could not be read.
 */
type NotRestored = 'unanswered' | 'notLoaded'

export function createDraftRestorer({ page, table, form, photoFields, store, choose }: Context) {
  const { record, state, opened } = form
  const summaryOf = (draft: Draft): DraftSummary => ({
    name: recordName(table, { ...record, ...draft.first, ...draft.fields }),
    at: draft.at,
    unconfirmed: isUnconfirmed(draft.achieved ?? emptyProgress()),
    photos: photoPathsOf(draft).length > 0 || photoFields.hasPhotos(draft.fields),
  })

  // ---- deciding
  /** Returns the drafts that are merged into one draft, for each record. */
  function groupByRecord(drafts: StoredDraft[]): StoredDraft[][] {
    // Each draft of a new record is a record of its own.
    if (opened.value.isNew) return drafts.map((one) => [one])
    // In a merge, later drafts override earlier ones. Put deferred saves first, so that typed input overrides them.
    const isDeferred = ({ draft }: StoredDraft) => isDeferredSave(draft)
    return [[...drafts.filter(isDeferred), ...drafts.filter((one) => !isDeferred(one))]]
  }
  /** Whether the server already has the draft's input: the draft would change nothing in the record. */
  function isAlreadySaved(draft: Draft): boolean {
    const hasLaterInput = !!draft.saved && !isDeferredSave(draft)
    const hasSavedSteps = Object.keys(draft.achieved?.steps ?? {}).length > 0
    return !photoPathsOf(draft).length && !hasLaterInput && !hasSavedSteps && !form.wouldChangeRecord(draft)
  }
  /**
   * Returns what happens to a draft, and changes nothing itself. `questionNumber`: see `askOnceToRestore`. The
   * user is not asked about a draft whose save has just failed (`skipRestoreQuestion`).
   */
  async function decide(draft: Draft, questionNumber: number): Promise<Decision> {
    if (isAlreadySaved(draft)) return 'delete'
    if (isDeferredSave(draft)) return 'restore'
    switch (await askOnceToRestore(page, questionNumber, summaryOf(draft))) {
      case 'restore':
        return 'restore'
      case 'decline':
        return draft.saved ? 'restore deferred save' : 'delete'
      case 'unanswered':
        return 'keep'
    }
  }

  // ---- carrying out the decision
  /** Restores the draft that was merged from `storedDrafts`. `recordKey`: that of the draft, if it is a new record. */
  async function restoreIntoForm(
    draft: Draft,
    storedDrafts: StoredDraft[],
    recordKey: string | undefined,
  ): Promise<Restored | NotRestored> {
    // If an earlier draft was deleted, the form still has the record key of that draft.
    if (opened.value.isNew && recordKey && recordKey !== form.keyIfNew()) await form.load(recordKey)
    if (state.value !== 'ready') return 'notLoaded'
    if (!(await form.restore(draft, choose))) return 'unanswered'
    return { draft, storageKeys: storedDrafts.map(({ storageKey }) => storageKey) }
  }
  async function deleteWithPhotos(stored: StoredDraft): Promise<void> {
    await photoFields.deletePhotos(stored.draft.fields)
    await deleteStoredDraft(stored)
  }

  return {
    /**
     * Restores one draft of the open record, and deletes the drafts before it. This can load a new record again, under
     * the record key of its draft.
     */
    async restoreDrafts(drafts: StoredDraft[]): Promise<Restored | NotRestored> {
      if (!drafts.length) return { storageKeys: [] }
      const unsentFiles = await findUnsentFiles(drafts.flatMap(({ draft }) => draft.here ?? []))
      if (!unsentFiles) {
        // Without the phone database, the form would lose the photos of its drafts. The user can try again.
        form.refusal.value = LOCAL_READ_FAILED_MESSAGE
        state.value = 'failed'
        return 'notLoaded'
      }
      const unsentPhotos = unsentFiles.map(fileLocation)
      for (const [questionNumber, storedDrafts] of groupByRecord(drafts).entries()) {
        const merged = storedDrafts.map(({ draft }) => draft).reduce(mergeDrafts)
        const draft = { ...merged, here: unsentPhotos.filter((path) => merged.here?.includes(path)) }
        switch (await decide(draft, questionNumber)) {
          case 'keep':
            return 'unanswered'
          case 'restore':
            return restoreIntoForm(draft, storedDrafts, draft.id)
          case 'restore deferred save':
            await deleteDraftPhotos(draft, draft.saved)
            // `saved` can have a record key although the draft has none: the record existed when the user typed on.
            return restoreIntoForm(withoutLaterInput(draft)!, storedDrafts, draft.id)
          case 'delete':
            await Promise.all(storedDrafts.map(deleteWithPhotos))
        }
      }
      // Take a new record key. The form still has the key of the draft that the user has just discarded, and a record
      // on the server may have the same key.
      if (opened.value.isNew) await form.load(NewGuid())
      return { storageKeys: [] }
    },

    /** Returns the drafts of new records whose save has created this record, although the response was lost. */
    async findDraftsThatCreatedRecord(ofNewRecords: StoredDraft[], known: StoredDraft[]): Promise<StoredDraft[]> {
      const values = Object.values(opened.value.record ?? {})
      const hasCreatedRecord = async ({ storageKey, draft }: StoredDraft) => {
        if (known.some((one) => one.storageKey === storageKey)) return false
        const { tries } = draft.achieved ?? emptyProgress()
        if (!tries.length) return false
        if (values.includes(draft.id)) return true
        const arrived = await findArrivedAttempt(tries, store().find)
        return typeof arrived === 'object' && values.includes(arrived.found.key)
      }
      const matches = await Promise.all(ofNewRecords.map(hasCreatedRecord))
      return ofNewRecords.filter((_, n) => matches[n])
    },

    /** Asks the user about the drafts of another record, and discards those that they don't want. */
    async askAndDiscard(drafts: StoredDraft[]): Promise<void> {
      for (const stored of drafts) {
        if (isDeferredSave(stored.draft)) continue
        const answer = await askOnceToRestore(page, 0, summaryOf(stored.draft))
        if (answer === 'decline') await discardStoredDraft(stored)
      }
    },
  }
}
