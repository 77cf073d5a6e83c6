/*
 * The form of a survey. Within a patrol, the user can also fill in the survey of an existing point offline. This survey
 * belongs to the declaration of the patrol, and a declaration can only be saved online. Until then, the phone stores the
 * user's input as a draft for the declaration. The phone stores the photos under a separate key, which the draft
 * contains.
 *
 * The form shows the local copy of the survey together with the draft. The local copy itself stays unchanged, unless
 * the phone has no room for the draft.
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

interface Settings {
  page: Page
  table: FormTable
  stores: SurveyStores
  /** "browse": read-only. */
  mode: () => string
  /** Key under which the phone stores the photos; '' for a survey outside a patrol. */
  photoKey: string
  /** Asks the host page to create the form again. */
  recreate: () => void
}
export function useSurveyForm({ page, table, stores, mode, photoKey, recreate }: Settings) {
  /** Whether the form was opened offline, or edits a record that is always saved on the phone. */
  const openedOnPhone = stores.isAlwaysOnPhone || session.mode === 'offline'
  /** Within a patrol, the server's store is that of the declaration's survey. */
  const declarationStore = stores.createServerStore
  const form: RecordForm = useRecordForm(table, storeWithDraft, {
    isOnline: () => session.mode === 'online',
    mode,
    draftKeys: () => stores.draftKeysOf(form.opened.value),
    onPhoneFilesChanged: () => void addToDraft(),
  })

  /**
   * Returns the store for online or offline work. `useRecordForm` calls this before `form` exists, so only `open` may use
   * the form.
   */
  function storeWithDraft(online: boolean): FormStore {
    const store = stores.storeFor(online)
    return store.onPhone ? { ...store, open: async (id) => withDraft(await store.open(id)) } : store
  }
  /** Adds the input of the draft for the declaration to a local copy that was just read. */
  async function withDraft(found?: OpenedForm): Promise<OpenedForm | undefined> {
    if (!found?.record || !isPatrolledPoint(found)) return found
    // Don't apply the drafts again if the form was already open when the network was lost: the form already shows
    // their input.
    const isOpen = form.state.value === 'ready'
    const drafts = isOpen ? [] : await form.askAboutDraftsOf(declarationStore(), photoKey)
    const record = Object.assign({ ...found.record }, ...drafts.map(({ fields }) => fields))
    return { ...found, key: photoKey, record, staysOnPhone: drafts.length > 0 }
  }

  /** Whether the survey describes a point that a patrol inspects, and not a new point or a point outside a patrol. */
  function isPatrolledPoint({ isNew }: OpenedForm): boolean {
    return !!photoKey && !isNew
  }
  /**
   * Where the input in the form belongs now. 'ownRecord': to the record that the form saves. 'declaration': to the
   * declaration of the patrol, because the form shows the local copy of the patrolled point.
   */
  function inputBelongsTo(): 'ownRecord' | 'declaration' {
    return form.onPhone() && isPatrolledPoint(form.opened.value) ? 'declaration' : 'ownRecord'
  }
  /**
   * Adds input and the current photos to the draft for the declaration, if the input belongs there. `isSaved`: the input
   * counts as saved offline. Returns `false` if nothing was added: the phone may have no room for the draft.
   */
  async function addToDraft(input: DraftInput = { fields: {} }, isSaved = false): Promise<boolean> {
    if (inputBelongsTo() === 'ownRecord') return false
    return !!(await form.addToDraftOf(declarationStore(), input, isSaved))
  }

  return {
    ...form,
    /** Saves the survey as a part of the patrol. */
    saveForPatrol: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (inputBelongsTo() === 'ownRecord') return own.save(record, saving)
          const isInDraft = await addToDraft(form.unsavedInput(), true)
          if (!isInDraft) {
            // The phone has no room for the draft: save the survey in the local copy.
            await moveLocalMedia(photoKey, String(record.GUID))
            return own.save(record, saving)
          }
          // Only that draft has the input now. If the page stays open and the user goes online, the form must not replace
          // the draft.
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
      if (!page.ref.alive || inputBelongsTo() === 'ownRecord') return
      // The form was opened online, but could not read the survey again when the session went online.
      const wasOpenedOnServer = !openedOnPhone && !form.opened.value.staysOnPhone
      if (wasOpenedOnServer) return form.switchStore(true)
      await form.waitForPendingWork()
      if (!(await addToDraft(form.unsavedInput()))) return
      await form.finishDraft()
      skipRestoreQuestion(page.ref)
      recreate()
    },
    async discardInput(how?: { withDeferredSave: boolean }): Promise<void> {
      await form.discardInput(how)
      const showsInputOfDraft = inputBelongsTo() === 'declaration' && form.opened.value.staysOnPhone
      if (showsInputOfDraft) await form.discardDraftsOf(declarationStore())
      // Update the draft for the declaration. If that draft contained only the photos that are discarded now, the draft
      // is deleted.
      await addToDraft()
    },
  }
}
