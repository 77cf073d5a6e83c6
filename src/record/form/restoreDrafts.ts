/*
 * What happens to the drafts of a record when the user opens the record again:
 * - If the server already has the input of a draft, the draft is deleted.
 * - If the draft is a deferred save, or if its save has just failed (`runningSaves.ts`), it is restored without a
 *   question.
 * - Otherwise the app asks the user, and asks again before it deletes anything. If they don't want the draft, its input
 *   and its photos are deleted. A deferred save within the draft is restored. The photos of the record itself stay.
 */
import { LOCAL_READ_FAILED_MESSAGE } from '@/common/script/db/db'
import { fileLocation, findUnsentFiles } from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import type { Page } from '@/platform/types'
import type { ChooseValues } from './applyDraft'
import { withoutLaterInput, isDeferredSave, mergeDrafts, photoPathsOf, type Draft } from './draft'
import type { Form } from './engine'
import type { createFormFiles } from './files'
import { askOnceToRestore, type DraftSummary } from './restoreQuestion'
import { emptyProgress, findArrivedAttempt, isUnconfirmed, keyOfFoundRecord } from './saving'
import type { FormStore } from './store'
import { deleteDraftPhotos, deleteStoredDraft, discardStoredDraft, type StoredDraft } from './storedDrafts'
import { recordName, type FormTable } from './table'

interface Context {
  page: Page
  table: FormTable
  form: Form
  files: ReturnType<typeof createFormFiles>
  store(): FormStore
  /** Asks the user which values to keep if a colleague has changed the same fields. */
  choose: ChooseValues
}

export function createDraftRestorer({ page, table, form, files, store, choose }: Context) {
  const { record, state, opened } = form
  const summaryOf = (draft: Draft): DraftSummary => ({
    name: recordName(table, { ...record, ...draft.first, ...draft.fields }),
    at: draft.at,
    unconfirmed: isUnconfirmed(draft.achieved ?? emptyProgress()),
    photos: photoPathsOf(draft).length > 0 || files.hasPhotos(draft.fields),
  })

  /**
   * Merges these drafts into one and restores it, if necessary after asking the user. `unsentPhotos`: paths of the
   * drafts' photos that have not been uploaded since. `questionNumber`: see `askOnceToRestore`. 'delete': the server has
   * the input, or the user doesn't want it. `undefined`: the user has not answered, or the record did not load.
   */
  async function mergeAndRestore(
    drafts: StoredDraft[],
    unsentPhotos: string[],
    questionNumber: number,
  ): Promise<Draft | 'delete' | undefined> {
    const merged = drafts.map(({ draft }) => draft).reduce(mergeDrafts)
    const draft = { ...merged, here: unsentPhotos.filter((path) => merged.here?.includes(path)) }
    const hasLaterInput = !!draft.saved && !isDeferredSave(draft)
    const hasSavedSteps = Object.keys(draft.achieved?.steps ?? {}).length > 0
    // If the draft would change nothing in the record, the server already has its input.
    if (!photoPathsOf(draft).length && !hasLaterInput && !hasSavedSteps && !form.wouldChangeRecord(draft))
      return 'delete'

    const isWanted = isDeferredSave(draft) || (await askOnceToRestore(page, questionNumber, summaryOf(draft)))
    if (isWanted === undefined) return undefined
    const toRestore = isWanted ? draft : withoutLaterInput(draft)
    if (!toRestore) return 'delete'
    if (!isWanted) await deleteDraftPhotos(draft, draft.saved)
    // If an earlier draft was discarded, the form still has the record key of that draft.
    if (opened.value.isNew && draft.id && draft.id !== form.keyIfNew()) await form.load(draft.id)
    if (state.value !== 'ready') return undefined
    return (await form.restore(toRestore, choose)) ? toRestore : undefined
  }

  return {
    /**
     * Restores one draft of the open record, and deletes the drafts before it. Returns the restored draft and the
     * storage keys of its parts. `undefined`: the user has not answered, or the record did not load. Then the drafts
     * stay. This can load a new record again, under the record key of its draft.
     */
    async restoreDrafts(drafts: StoredDraft[]): Promise<{ draft?: Draft; storageKeys: string[] } | undefined> {
      if (!drafts.length) return { storageKeys: [] }
      const unsentFiles = await findUnsentFiles(drafts.flatMap(({ draft }) => draft.here ?? []))
      if (!unsentFiles) {
        // Without the phone database, the form would lose the photos of its drafts. The user can try again.
        form.refusal.value = LOCAL_READ_FAILED_MESSAGE
        state.value = 'failed'
        return undefined
      }
      const unsentPhotos = unsentFiles.map(fileLocation)
      // In a merge, later drafts override earlier ones. Put deferred saves first, so that typed input overrides them.
      const isDeferred = ({ draft }: StoredDraft) => isDeferredSave(draft)
      const deferredFirst = [...drafts.filter(isDeferred), ...drafts.filter((one) => !isDeferred(one))]
      // For new records, each draft is a record of its own, so ask about each draft separately. All drafts of an
      // existing record are merged.
      const groups = opened.value.isNew ? drafts.map((one) => [one]) : [deferredFirst]
      for (const [n, group] of groups.entries()) {
        const draft = await mergeAndRestore(group, unsentPhotos, n)
        if (!draft) return undefined
        if (draft !== 'delete') return { draft, storageKeys: group.map(({ storageKey }) => storageKey) }
        await Promise.all(
          group.map(async (stored) => {
            await files.deletePhotos(stored.draft.fields)
            await deleteStoredDraft(stored)
          }),
        )
      }
      // Take a new record key. The form still has the key of the draft that the user has just discarded, and a record
      // on the server may have the same key.
      if (opened.value.isNew) await form.load(NewGuid())
      return { storageKeys: [] }
    },

    /** Returns the drafts of new records whose save has created this record, although the response was lost. */
    async findDraftsThatCreatedRecord(ofNewRecords: StoredDraft[], known: StoredDraft[]): Promise<StoredDraft[]> {
      const values = Object.values(opened.value.record ?? {})
      const isThis = async ({ storageKey, draft }: StoredDraft) => {
        if (known.some((one) => one.storageKey === storageKey)) return false
        const { tries } = draft.achieved ?? emptyProgress()
        if (!tries.length) return false
        if (values.includes(draft.id)) return true
        const arrived = await findArrivedAttempt(tries, store().find)
        return !!arrived && values.includes(keyOfFoundRecord(arrived.found))
      }
      const matches = await Promise.all(ofNewRecords.map(isThis))
      return ofNewRecords.filter((_, n) => matches[n])
    },

    /** Asks the user about the drafts of another record, and discards those that they don't want. */
    async askAndDiscard(drafts: StoredDraft[]): Promise<void> {
      for (const stored of drafts) {
        if (isDeferredSave(stored.draft)) continue
        if ((await askOnceToRestore(page, 0, summaryOf(stored.draft))) === false) await discardStoredDraft(stored)
      }
    },
  }
}
