/*
 * The survey form of a patrol while the phone is offline. The survey belongs to the patrol's declaration (the request
 * to change the hazard point), and a declaration can only be saved online. Until then, the phone stores the user's
 * input as a draft for the declaration. The phone stores the photos under a separate key, which the draft contains.
 *
 * The form shows the local copy of the point together with the draft. The copy itself stays unchanged, unless the
 * phone has no room for the draft.
 */
import { moveLocalMedia } from '@/components/m-video/localMedia'
import type { Page } from '@/platform/types'
import { restoreWithoutAsking } from '@/record/form/draft'
import type { DraftInput } from '@/record/form/applyDraft'
import type { FormStore, OpenedForm, Outcome } from '@/record/form/store'
import type { RecordForm } from '@/record/form/useForm'

interface Settings {
  page: Page
  form: RecordForm
  /** Key under which the phone stores the photos; '' for a survey outside a patrol. */
  photoKey: string
  /** The form was opened offline, or edits a record that is always saved on the phone. */
  openedOnPhone: boolean
  /** Store of the declaration's survey. */
  declarationStore: () => FormStore
  /** Asks the host page to create the form again. */
  recreate: () => void
}
export function useOfflinePatrolSurvey({ page, form, photoKey, openedOnPhone, declarationStore, recreate }: Settings) {
  const isOfflineSurvey = () => !!photoKey && form.onPhone() && !form.opened.value.isNew
  const saveDraft = async (typed: DraftInput = { fields: {} }, saved = false): Promise<boolean> =>
    isOfflineSurvey() && !!(await form.addToDraftOf(declarationStore(), typed, saved))

  return {
    /** Returns the local copy of the point, with the patrol's draft applied. */
    async opened(found?: OpenedForm): Promise<OpenedForm | undefined> {
      if (!photoKey || !found?.record || found.isNew) return found
      // Don't apply the drafts again if the form was already open when the network was lost: the form already shows
      // their input.
      const drafts = form.state.value === 'ready' ? [] : await form.askAboutDraftsOf(declarationStore(), photoKey)
      const record = Object.assign({ ...found.record }, ...drafts.map(({ fields }) => fields))
      return { ...found, key: photoKey, record, staysOnPhone: drafts.length > 0 }
    },
    photographed: () => void saveDraft(),
    /** Saves the survey as a part of the patrol. */
    save: (): Promise<Outcome> =>
      form.Savedata((own) => ({
        ...own,
        async save(record, saving) {
          if (!isOfflineSurvey()) return own.save(record, saving)
          if (await saveDraft(form.typedSoFar(), true)) return { ok: true, keys: [] }
          // If the phone has no room for the draft, the survey is saved in the local copy of the point.
          await moveLocalMedia(photoKey, String(record.GUID))
          return own.save(record, saving)
        },
      })),
    /**
     * Called online, before the declaration is saved. Moves the user's input to the survey of the declaration, and
     * opens that survey.
     */
    async toDeclaration(): Promise<void> {
      if (!isOfflineSurvey() || !(openedOnPhone || form.opened.value.staysOnPhone)) return
      await form.waitForPendingWork()
      if (!(await saveDraft(form.typedSoFar()))) return
      await form.deleteDraft()
      restoreWithoutAsking(page)
      recreate()
    },
    async discard(all?: boolean): Promise<void> {
      await form.discardInput(all)
      // If the form was opened online and then continued on the phone, its online draft still exists. Discard that
      // draft, too.
      if (isOfflineSurvey() && !openedOnPhone && form.opened.value.staysOnPhone)
        await form.discardDraftsOf(declarationStore())
      // Update the draft for the declaration. If that draft contained only the photos that are discarded now, the draft
      // is deleted.
      await saveDraft()
    },
  }
}
