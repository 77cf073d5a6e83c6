/*
 * What the draft of an open form contains now: the input, the photos, and perhaps a deferred save. `useDraft.ts` decides
 * when the phone stores it.
 */
import { timeText } from '@/core/dates'
import { isDeferredSave, photoPathsOf, withoutLaterInput, type DeferredSave, type Draft } from './draft'
import type { createDraftPhotos } from './draftPhotos'
import type { Form } from './engine'

export function createDraftContent(form: Form, photos: ReturnType<typeof createDraftPhotos>) {
  /** The part of the draft that is a deferred save. */
  let deferredSave: DeferredSave | undefined
  /** The latest input, and when it was typed. `isDeferredSave` compares this time. */
  let latest = { input: '', at: '' }
  const inputText = () => JSON.stringify(form.unsavedInput()?.fields)
  /** Returns when the current input was typed: now, if it has changed since the last call. */
  function noteInputTime(): string {
    const input = inputText()
    if (input !== latest.input) latest = { input, at: timeText() }
    return latest.at
  }
  /** Returns the whole draft. `undefined`: there is nothing to store. */
  function wholeDraft(): Draft | undefined {
    const isNew = !!form.opened.value.isNew
    const typed = form.unsavedInput()
    const { files, here } = photos.current()
    // If an existing record is stored on the phone, new photos alone need no draft: they are uploaded with the record.
    const hasPhotos = files.length > 0 || (isNew && here.length > 0)
    if (!typed && !hasPhotos && !deferredSave) return undefined
    const at = noteInputTime()
    return { ...(isNew && { id: form.keyIfNew() }), fields: {}, ...typed, files, here, at, saved: deferredSave }
  }

  return {
    wholeDraft,
    /** Returns the draft as it was at its deferred save. `undefined`: the draft has no deferred save. */
    deferredPart: (): Draft | undefined => withoutLaterInput({ ...photos.current(), saved: deferredSave }),
    /** Call this when the form has restored a draft: its input keeps its time and its deferred save. */
    continueDraft(restored: Draft): void {
      latest = { input: inputText(), at: restored.at ?? timeText() }
      deferredSave = restored.saved
    },

    // ---- deferred save
    deferredSave: () => deferredSave,
    setDeferredSave: (next: DeferredSave | undefined) => void (deferredSave = next),
    hasDeferredSave: () => !!deferredSave,
    /** Whether input or photos were added since the deferred save. */
    hasInputSinceDeferredSave: () => !!deferredSave && !isDeferredSave(wholeDraft()!),
    /** Whether photos were added since the deferred save, or without one. Discarding the draft would delete them. */
    hasPhotosSinceDeferredSave: () =>
      photoPathsOf(photos.current()).some((photo) => !deferredSave?.photos.includes(photo)),
  }
}
