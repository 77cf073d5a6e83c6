/*
 * The survey of an existing point while its patrol is filled in offline. The survey belongs to the declaration of the
 * patrol, and a declaration can only be saved online. Until then, the phone stores the user's input as a draft for the
 * declaration. The phone stores the photos under a separate key, which the draft contains.
 *
 * The form shows the local copy of the survey together with the draft. The local copy itself stays unchanged, unless
 * the phone has no room for the draft.
 */
import { moveLocalMedia } from '@/components/m-video/localMedia'
import type { Page } from '@/platform/types'
import { skipRestoreQuestion } from '@/record/form/restoreQuestion'
import type { DraftInput } from '@/record/form/applyDraft'
import type { FormStore, OpenedForm, Outcome } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useRecordForm'

interface Settings {
  page: Page
  form: RecordForm
  /** Key under which the phone stores the photos; '' for a survey outside a patrol. */
  photoKey: string
  /** Whether the survey form was opened offline, or edits a record that is always saved on the phone. */
  openedOnPhone: boolean
  /** Store of the declaration's survey. */
  declarationStore: () => FormStore
  /** Asks the host page to create the form again. */
  recreate: () => void
}
export function useOfflinePatrolSurvey({ page, form, photoKey, openedOnPhone, declarationStore, recreate }: Settings) {
  /** Whether the survey form belongs to a patrol and now shows the local copy of an existing point. */
  const isOfflineSurvey = () => !!photoKey && form.onPhone() && !form.opened.value.isNew
  /**
   * Adds input and the current photos to the draft for the declaration. `isSaved`: the input counts as saved offline.
   * Returns `false` if there is no such draft, or if the phone has no room for it.
   */
  const addToDraft = async (input: DraftInput = { fields: {} }, isSaved = false): Promise<boolean> =>
    isOfflineSurvey() && !!(await form.addToDraftOf(declarationStore(), input, isSaved))

  return {
    /** Adds the input of the draft to a local copy that was just read. */
    async withDraft(found?: OpenedForm): Promise<OpenedForm | undefined> {
      if (!photoKey || !found?.record || found.isNew) return found
      // Don't apply the drafts again if the form was already open when the network was lost: the form already shows
      // their input.
      const drafts = form.state.value === 'ready' ? [] : await form.askAboutDraftsOf(declarationStore(), photoKey)
      const record = Object.assign({ ...found.record }, ...drafts.map(({ fields }) => fields))
      return { ...found, key: photoKey, record, staysOnPhone: drafts.length > 0 }
    },
    /** Call this when a photo was added or deleted. */
    updatePhotos: () => void addToDraft(),
    /** Saves the survey as a part of the patrol. */
    save: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (!isOfflineSurvey()) return own.save(record, saving)
          if (await addToDraft(form.unsavedInput(), true)) {
            // Only that draft has the input now. If the page stays open and the user goes online, the form must not
            // replace the draft.
            saving.opened.staysOnPhone = true
            return { ok: true, keys: [] }
          }
          // If the phone has no room for the draft, the survey is saved in the local copy.
          await moveLocalMedia(photoKey, String(record.GUID))
          return own.save(record, saving)
        },
      })),
    /**
     * Called online, before the declaration is saved. Moves the user's input to the survey of the declaration, and
     * opens that survey.
     */
    async moveToDeclaration(): Promise<void> {
      // A closed page can't create the form again.
      if (!page.ref.alive || !isOfflineSurvey()) return
      // The form was opened online, but could not read the survey again when the session went online.
      if (!openedOnPhone && !form.opened.value.staysOnPhone) return form.switchStore(true)
      await form.waitForPendingWork()
      if (!(await addToDraft(form.unsavedInput()))) return
      await form.finishDraft()
      skipRestoreQuestion(page.ref)
      recreate()
    },
    async discard(how?: { withDeferredSave: boolean }): Promise<void> {
      await form.discardInput(how)
      // Discard the draft for the declaration, too, if the form shows its input.
      if (isOfflineSurvey() && form.opened.value.staysOnPhone) await form.discardDraftsOf(declarationStore())
      // Update the draft for the declaration. If that draft contained only the photos that are discarded now, the draft
      // is deleted.
      await addToDraft()
    },
  }
}
