/*
 * What a draft contains, and under which key the phone stores it. Read on in:
 * - `useDraft.ts`: connects an open form with its draft.
 * - `restoreDrafts.ts`: what happens to the drafts of a record when the user opens the record again.
 * - `restoreQuestion.ts`: the question whether to restore drafts. All forms of a page share the answer.
 * - `runningSaves.ts`: makes a record wait while a closed page is still saving it, before its drafts are read.
 * - `draftWriter.ts`: writes the draft of an open form, and knows whether the phone had room for it.
 * - `draftContent.ts`: what the draft of an open form contains now, and which part of it is a deferred save.
 * - `draftInput.ts`: the unsaved input of an open form, and how it is restored. `applyDraft.ts` merges it.
 * - `draftPhotos.ts`: the photos of an open form's draft.
 * - `conflictDialog.ts`: asks the user which values to keep if a colleague has changed the same fields as a draft.
 * - `keepInputWithPage.ts`: keeps the input of forms that have no draft, because they pass their record to another page.
 * - `otherDrafts.ts`: the drafts of another record, to which a form adds its input.
 * - `storedDrafts.ts`: finds, moves and deletes drafts, whether their forms are open or not.
 */
import { session } from '@/common/script/session'
import { fileLocation } from '@/components/m-video/localMedia'
import type { Row } from '@/platform/types'
import type { DraftInput } from './applyDraft'
import type { WaitingFile } from './fileLists'
import type { SaveProgress } from './saving'

/**
 * A draft as the phone stores it: the input (`DraftInput`), and what belongs to it. Phones have stored drafts, so the
 * names of the fields can't change.
 */
export interface Draft extends DraftInput {
  /** Record key of a new record. */
  id?: string
  /** Time of the last input. */
  at?: string
  /** Files that were added online and wait for the save of their record. */
  files?: WaitingFile[]
  /** Paths of the draft's photos in the phone's media table. They stay valid when the record key changes. */
  here?: string[]
  /** The part of the draft that is a deferred save. */
  saved?: DeferredSave
}
/**
 * Input that the user has saved offline, although only the draft contains it. It is restored without a question. If the
 * user discards the draft, only later input and photos are deleted: the draft then contains this part alone.
 */
export interface DeferredSave extends Omit<Draft, 'files' | 'here' | 'saved'> {
  /** Paths of the photos that belong to this part of the draft. */
  photos: string[]
}
export type DraftPhotos = Pick<Draft, 'files' | 'here'>
export const photoPathsOf = ({ files = [], here = [] }: DraftPhotos): string[] => [...files.map(fileLocation), ...here]
/** Returns the whole draft as a deferred save. */
export const toDeferredSave = ({ files, here, saved: _, ...input }: Draft): DeferredSave => ({
  ...input,
  photos: photoPathsOf({ files, here }),
})
/**
 * Whether the draft is only a deferred save: since that save, the user has typed nothing, which would have changed
 * `at`, and has added no photo.
 */
export const isDeferredSave = (draft: Draft): boolean =>
  !!draft.saved &&
  draft.saved.at === draft.at &&
  photoPathsOf(draft).every((photo) => draft.saved!.photos.includes(photo))
/** Returns the draft as it was at its deferred save. `undefined`: the draft has no deferred save. */
export function withoutLaterInput({ saved, files = [], here = [] }: DraftPhotos & Pick<Draft, 'saved'>) {
  if (!saved) return undefined
  return {
    ...saved,
    files: files.filter((file) => saved.photos.includes(fileLocation(file))),
    here: here.filter((photo) => saved.photos.includes(photo)),
    saved,
  }
}

// ---- merging two drafts of one record
/**
 * Merges `before`, the values that the record had before the user typed. If both drafts contain a field, only the
 * earlier draft has the original value.
 */
function mergeValuesBefore(earlier: Draft, later: Draft): Row | undefined {
  if (!earlier.before && !later.before) return undefined
  const onlyInLater = Object.entries(later.before ?? {}).filter(([field]) => !(field in earlier.fields))
  return { ...Object.fromEntries(onlyInLater), ...earlier.before }
}
function mergeProgress(earlier?: SaveProgress, later?: SaveProgress): SaveProgress | undefined {
  if (!earlier && !later) return undefined
  return {
    steps: { ...earlier?.steps, ...later?.steps },
    sent: { ...earlier?.sent, ...later?.sent },
    tries: [...(earlier?.tries ?? []), ...(later?.tries ?? [])],
  }
}
/** Merges two drafts of one record. If both contain a field, the value in `later` is used. */
export function mergeDrafts(earlier: Draft, later: Draft): Draft {
  return {
    ...earlier,
    ...later,
    fields: { ...earlier.fields, ...later.fields },
    before: mergeValuesBefore(earlier, later),
    achieved: mergeProgress(earlier.achieved, later.achieved),
    files: [...(earlier.files ?? []), ...(later.files ?? [])],
    here: [...(earlier.here ?? []), ...(later.here ?? [])],
  }
}

// ---- storage keys
/*
 * - An existing record: `draft:USER:FORM:DRAFTKEY`
 * - A new record: `draft:USER:FORM:DRAFTKEY:new:RECORDKEY`, because each new record has a draft of its own.
 * Names of forms and draft keys can contain colons, too. So these functions only look for a draft key that is already
 * known, or for its beginning.
 */
/** Prefix of the storage keys of all drafts of a user. */
export const draftPrefixOf = (userId = session.userId()) => `draft:${userId}:`
/** Separates the draft key from the record key in the storage key of a new record. */
export const NEW_RECORD_MARK = ':new:'
/** Returns the storage key of a draft. `newRecordKey`: '' for an existing record. */
export const draftStorageKey = (formName: string, draftKey: string, newRecordKey = '', userId?: string) =>
  `${draftPrefixOf(userId)}${formName}:${draftKey}${newRecordKey && NEW_RECORD_MARK + newRecordKey}`
export const isOfNewRecord = (storageKey: string): boolean => storageKey.includes(NEW_RECORD_MARK)
export const hasDraftKey = (storageKey: string, draftKey: string): boolean =>
  storageKey.endsWith(`:${draftKey}`) || storageKey.includes(`:${draftKey}${NEW_RECORD_MARK}`)
/** Returns the draft key if it begins with `prefix`. */
export function findDraftKey(storageKey: string, prefix: string): string | undefined {
  const position = storageKey.indexOf(`:${prefix}`)
  return position < 0 ? undefined : storageKey.slice(position + 1).split(NEW_RECORD_MARK)[0]
}
export const replaceDraftKey = (storageKey: string, draftKey: string, nextDraftKey: string): string =>
  storageKey.replace(`:${draftKey}`, `:${nextDraftKey}`)
