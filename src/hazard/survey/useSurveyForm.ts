/*
 * The form of a survey. Within a patrol, the user can also fill in the survey of an existing point offline. This survey
 * belongs to the declaration of the patrol, and a declaration can only be saved online. Until then, the phone stores the
 * user's input as a draft for the declaration, and the form shows this draft together with the local copy of the survey.
 * What the form shows decides where its input belongs (`ShownSurvey`):
 *
 * | shown                | `saveForPatrol` saves in | `moveToDeclaration`, when online again           |
 * | -------------------- | ------------------------ | ------------------------------------------------ |
 * | 'ownRecord'          | the record itself        | does nothing                                     |
 * | 'temporaryCopy'      | the draft                | switches to the server's store, with the input   |
 * | 'localCopy'          | the draft                | moves the input to the draft, creates a new form |
 * | 'localCopyWithDraft' | the draft                | moves the input to the draft, creates a new form |
 */
import { session } from '@/common/script/session'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import type { Page } from '@/platform/types'
import { skipRestoreQuestion } from '@/record/form/restoreQuestion'
import type { DraftInput } from '@/record/form/applyDraft'
import type { FormStore, OpenedForm, Outcome } from '@/record/form/store'
import type { FormTable } from '@/record/form/table'
import { useRecordForm, type RecordForm } from '@/record/form/useRecordForm'
import type { SurveyStores } from './surveyStores'

/** What the form shows. */
type ShownSurvey =
  /** The record that the form saves: a new point, a survey outside a patrol, or a survey that was read online. */
  | 'ownRecord'
  /** The local copy of a survey that was opened online, until the server responds again. Nothing was saved offline. */
  | 'temporaryCopy'
  /** The local copy of a survey that was opened offline, without input from a draft for the declaration. */
  | 'localCopy'
  /** The local copy together with the input from the draft for the declaration. */
  | 'localCopyWithDraft'

interface Settings {
  page: Page
  table: FormTable
  stores: SurveyStores
  /** "browse": read-only. */
  mode: () => string
  /** Key under which the phone stores the photos of the draft for the declaration; '' for a survey outside a patrol. */
  photoKey: string
  /** Asks the host page to create the form again. */
  recreate: () => void
}
export function useSurveyForm({ page, table, stores, mode, photoKey, recreate }: Settings) {
  /** Whether the form began with the server's store. */
  const wasOpenedOnServer = !stores.isAlwaysOnPhone && session.mode !== 'offline'
  const form: RecordForm = useRecordForm(table, storeWithDraft, {
    isOnline: () => session.mode === 'online',
    mode,
    draftKeys: () => stores.draftKeysOf(form.opened.value),
    onPhoneFilesChanged: () => void addToDeclarationDraft(),
  })

  function shownSurvey(): ShownSurvey {
    const { isNew, staysOnPhone } = form.opened.value
    if (!photoKey || isNew || !form.onPhone()) return 'ownRecord'
    if (staysOnPhone) return 'localCopyWithDraft'
    return wasOpenedOnServer ? 'temporaryCopy' : 'localCopy'
  }

  // ---- the draft for the declaration. The form's own draft is a different one, with input that was not saved offline.
  /** Within a patrol, the server's store saves the survey of the declaration. So it has the draft key of this draft. */
  const declarationStore = stores.createServerStore
  /**
   * Returns the store for online or offline work. `useRecordForm` calls this before `form` exists, so only `open` may use
   * the form.
   */
  function storeWithDraft(online: boolean): FormStore {
    const store = stores.storeFor(online)
    return store.onPhone ? { ...store, open: async (id) => withDeclarationDraft(await store.open(id)) } : store
  }
  /** Adds the input of the draft to the local copy of a patrolled point that was just read. */
  async function withDeclarationDraft(found?: OpenedForm): Promise<OpenedForm | undefined> {
    if (!found?.record || !photoKey || found.isNew) return found
    // Don't apply the drafts again if the form was already open when the network was lost: the form already shows
    // their input.
    const isOpen = form.state.value === 'ready'
    const drafts = isOpen ? [] : await form.askAboutDraftsOf(declarationStore(), photoKey)
    const record = Object.assign({ ...found.record }, ...drafts.map(({ fields }) => fields))
    return { ...found, key: photoKey, record, staysOnPhone: drafts.length > 0 }
  }
  /**
   * Adds input and the current photos to the draft, unless they belong to the record itself. `isSaved`: the input counts
   * as saved offline. Returns `false` if nothing was added: the phone may have no room for the draft.
   */
  async function addToDeclarationDraft(input: DraftInput = { fields: {} }, isSaved = false): Promise<boolean> {
    if (shownSurvey() === 'ownRecord') return false
    return !!(await form.addToDraftOf(declarationStore(), input, isSaved))
  }

  return {
    ...form,
    /** Saves the survey as a part of the patrol. */
    saveForPatrol: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (shownSurvey() === 'ownRecord') return own.save(record, saving)
          const isInDraft = await addToDeclarationDraft(form.unsavedInput(), true)
          if (!isInDraft) {
            // The phone has no room for the draft: save the survey in the local copy.
            await moveLocalMedia(photoKey, String(record.GUID))
            return own.save(record, saving)
          }
          // The form now shows a 'localCopyWithDraft', and only that draft has the input. If the page stays open and the
          // user goes online, the form keeps the phone's store (`storeSwitch.ts`), so that it does not replace the draft.
          saving.opened.staysOnPhone = true
          return { ok: true, keys: [] }
        },
      })),
    /**
     * Called online, before the declaration is saved. Moves the user's input to the survey of the declaration, and
     * opens that survey.
     */
    async moveToDeclaration(): Promise<void> {
      // A closed page can't create the form again.
      if (!page.ref.alive) return
      const shown = shownSurvey()
      if (shown === 'ownRecord') return
      // The form could not read the survey again when the session went online.
      if (shown === 'temporaryCopy') return form.switchStore(true)
      await form.waitForPendingWork()
      if (!(await addToDeclarationDraft(form.unsavedInput()))) return
      await form.finishDraft()
      skipRestoreQuestion(page.ref)
      recreate()
    },
    async discardInput(how?: { withDeferredSave: boolean }): Promise<void> {
      await form.discardInput(how)
      if (shownSurvey() === 'localCopyWithDraft') await form.discardDraftsOf(declarationStore())
      // Update the draft for the declaration. If that draft contained only the photos that are discarded now, the draft
      // is deleted.
      await addToDeclarationDraft()
    },
  }
}
