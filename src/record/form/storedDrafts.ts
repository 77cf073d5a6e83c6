/*
 * Finds, moves, discards and deletes the drafts on the phone, whether their forms are open or not. What the fields of a
 * stored draft contain (`Draft`):
 * - `fields`: the input. `before`, `first`: what an existing or new record contained before the user typed.
 * - `here`, `files`: the photos that are in the phone's media table, and those that are not.
 * - `saved`: the part that is a deferred save. `achieved`: the progress of a save that has not succeeded.
 */
import {
  assignFilesToRecord,
  deleteMediaRowsAndFiles,
  deletePendingAttachments,
  fileLocation,
  findUnsentFiles,
} from '@/components/m-video/localMedia'
import { timeText } from '@/core/dates'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import {
  draftPrefixOf,
  draftStorageKey,
  findDraftKey,
  hasDraftKey,
  isDeferredSave,
  isOfNewRecord,
  mergeDrafts,
  NEW_RECORD_MARK,
  photoPathsOf,
  replaceDraftKey,
  toDeferredSave,
  withoutLaterInput,
  type DeferredSave,
  type Draft,
  type DraftPhotos,
} from './draft'

export interface StoredDraft {
  storageKey: string
  draft: Draft
}
const hasFields = ({ fields }: Draft) => Object.keys(fields).length > 0

// ---- the drafts of one form
/**
 * Removes `before` from the draft of a new record, so that its input is restored as another new record. Such a draft has
 * `before` if the user typed it after the record was saved, and it does not say which record that was.
 */
function withoutUnknownRecord(stored: StoredDraft): StoredDraft {
  const { storageKey, draft } = stored
  const { copied: wasCopied, gone: wasDeletedOnServer } = draft
  if (!isOfNewRecord(storageKey) || wasCopied || wasDeletedOnServer) return stored
  return { storageKey, draft: { ...draft, before: undefined } }
}
/** Returns the drafts with these storage keys, the newest last, ready to be restored. */
async function readDrafts(storageKeys: string[]): Promise<StoredDraft[]> {
  const drafts = await Promise.all(storageKeys.map((storageKey) => kept.get<Draft>(storageKey)))
  return storageKeys
    .flatMap((storageKey, n) => (drafts[n] ? [withoutUnknownRecord({ storageKey, draft: drafts[n] })] : []))
    .sort((one, other) => (one.draft.at ?? '').localeCompare(other.draft.at ?? ''))
}
/**
 * Returns the drafts of a record, the newest last. `earlierDraftKeys`: keys that the record may have had before. Other
 * records may have used these keys, too, so `isOfThisRecord` checks the input of such a draft.
 */
export async function findDraftsOfRecord(
  formName: string,
  [draftKey, ...earlierDraftKeys]: [string, ...string[]],
  isOfThisRecord: (input: Row) => boolean | Promise<boolean> = () => true,
): Promise<StoredDraft[]> {
  const storageKeys = [draftKey, ...earlierDraftKeys].map((key) => draftStorageKey(formName, key))
  const ofNewRecords = await Promise.all(storageKeys.map((key) => kept.keys(key + NEW_RECORD_MARK)))
  const drafts = await readDrafts([...storageKeys, ...ofNewRecords.flat()])
  // Don't build the key again: the id of the user may have changed since the drafts were read.
  const hasCurrentKey = (storageKey: string) => storageKey.startsWith(storageKeys[0]!)
  const isOwn = await Promise.all(
    drafts.map(
      ({ storageKey, draft }) => hasCurrentKey(storageKey) || isOfThisRecord({ ...draft.first, ...draft.fields }),
    ),
  )
  return drafts.filter((_, index) => isOwn[index])
}
/** Returns the drafts of all new records in this form, whatever their draft keys. */
export const findDraftsOfNewRecords = async (formName: string) =>
  readDrafts((await kept.keys(draftStorageKey(formName, ''))).filter(isOfNewRecord))

/**
 * Whether the record has a draft in one of the forms whose names begin with `formNames`. `userId`: the user who typed it.
 */
export async function hasDraft(formNames: string[], draftKey: string, userId?: string): Promise<boolean> {
  const storageKeys = await Promise.all(formNames.map((name) => kept.keys(draftPrefixOf(userId) + name)))
  return storageKeys.flat().some((storageKey) => hasDraftKey(storageKey, draftKey))
}
/**
 * Whether a form has input for this record that was not saved, not even offline. Photos alone do not count. `userId`:
 * the user who typed it.
 */
export async function hasStoredInput(formName: string, draftKey: string, userId?: string): Promise<boolean> {
  const keyIfExisting = draftStorageKey(formName, draftKey, '', userId)
  const storageKeys = [keyIfExisting, ...(await kept.keys(keyIfExisting + NEW_RECORD_MARK))]
  const drafts = await Promise.all(storageKeys.map((key) => kept.get<Draft>(key)))
  return drafts.some((draft) => draft && !isDeferredSave(draft) && hasFields(draft))
}

/**
 * Adds input to the draft of a record that is not open. When the record is opened, the app asks the user whether to
 * restore the draft, unless `asDeferredSave` is set. Returns `false` if the phone has no room for the draft.
 */
export async function addToDraft(
  formName: string,
  draftKey: string,
  input: Draft,
  asDeferredSave = false,
): Promise<boolean> {
  const storageKey = draftStorageKey(formName, draftKey)
  const existing = await kept.get<Draft>(storageKey)
  const merged = mergeDrafts(existing ?? { fields: {} }, input)
  // Leave out photos that were deleted or uploaded meanwhile. Keep all if the phone database can't be read.
  merged.here = (await findUnsentFiles(merged.here))?.map(fileLocation) ?? merged.here
  // Store no empty draft: it would count as unfinished input.
  const isEmpty = !hasFields(merged) && !photoPathsOf(merged).length && !merged.achieved
  if (isEmpty) return !existing || kept.remove(storageKey)
  // New photos alone don't change the time of the last input.
  const timeOfEarlierInput = hasFields(input) ? undefined : existing?.at
  merged.at = input.at ?? (timeOfEarlierInput || timeText())
  if (asDeferredSave) merged.saved = toDeferredSave(merged)
  return kept.set(storageKey, merged)
}

// ---- deleting drafts
/** Deletes a draft's photos from the phone, except those of its deferred save. */
export async function deleteDraftPhotos(
  { files: pendingUploads = [], here: localPaths = [] }: DraftPhotos,
  deferredSave?: DeferredSave,
): Promise<void> {
  const isDiscarded = (path: string) => !deferredSave?.photos.includes(path)
  await deletePendingAttachments(pendingUploads.filter((file) => isDiscarded(fileLocation(file))))
  await deleteMediaRowsAndFiles((await findUnsentFiles(localPaths.filter(isDiscarded))) ?? [])
}
/** Deletes a draft and its photos, even if it is a deferred save. Doesn't delete photos in `fields`. */
export async function deleteStoredDraft({ storageKey, draft }: StoredDraft): Promise<void> {
  await deleteDraftPhotos(draft)
  await kept.remove(storageKey)
}
/** Deletes a draft and its photos, except for its deferred save. */
export async function discardStoredDraft(stored: StoredDraft): Promise<void> {
  const { storageKey, draft } = stored
  if (!draft.saved) return deleteStoredDraft(stored)
  await deleteDraftPhotos(draft, draft.saved)
  await kept.set(storageKey, withoutLaterInput(draft))
}

/**
 * Moves the draft's photos from its list of pending uploads to the phone's media table, so that they are shown offline,
 * too.
 */
export async function movePhotosToMediaTable(
  { storageKey, draft: { files: pendingUploads = [] } }: StoredDraft,
  recordKey: string,
): Promise<void> {
  if (!pendingUploads.length) return
  const paths = pendingUploads.map(fileLocation)
  const earlierRows = await findUnsentFiles(paths)
  if (!earlierRows) return
  await assignFilesToRecord(earlierRows, pendingUploads, recordKey)
  // On a full phone, some photos could not be moved: they stay pending uploads.
  const movedPaths = ((await findUnsentFiles(paths)) ?? []).map(fileLocation)
  const files = pendingUploads.filter((file) => !movedPaths.includes(fileLocation(file)))
  const draft = await kept.get<Draft>(storageKey)
  if (draft) await kept.set(storageKey, { ...draft, files, here: [...(draft.here ?? []), ...movedPaths] })
}

// ---- pages with several forms, whose drafts share a draft key
export interface PageDraft extends StoredDraft {
  draftKey: string
}
/** Returns the drafts of a user whose draft key begins with `prefix`, from all forms. */
export async function findDraftsByPrefix(prefix: string, userId?: string): Promise<PageDraft[]> {
  const draftKeyOf = (storageKey: string) => findDraftKey(storageKey, prefix)
  const storageKeys = (await kept.keys(draftPrefixOf(userId))).filter(draftKeyOf)
  return (await readDrafts(storageKeys)).map((stored) => ({ ...stored, draftKey: draftKeyOf(stored.storageKey)! }))
}
/** Returns the drafts of all forms of the page with this draft key, whether the forms are open or not. */
export const findPageDrafts = async (draftKey: string, userId?: string): Promise<PageDraft[]> =>
  (await findDraftsByPrefix(draftKey, userId)).filter((stored) => stored.draftKey === draftKey)
/**
 * Moves drafts to the page with the draft key `nextDraftKey`. `change` can change a draft before it is stored there.
 */
export async function moveDrafts(
  nextDraftKey: string,
  drafts: PageDraft[],
  change = ({ draft }: StoredDraft) => draft,
) {
  for (const stored of drafts)
    if (await kept.set(replaceDraftKey(stored.storageKey, stored.draftKey, nextDraftKey), change(stored)))
      await kept.remove(stored.storageKey)
}
