/* Finds, moves, discards and deletes the drafts on the phone, whether their forms are open or not. */
import { session } from '@/common/script/session'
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
  withoutLaterInput,
  draftPrefixOf,
  draftStorageKey,
  isDeferredSave,
  mergeDrafts,
  NEW_RECORD_MARK,
  photoPathsOf,
  toDeferredSave,
  type DeferredSave,
  type Draft,
  type DraftPhotos,
} from './draft'

export interface StoredDraft {
  storageKey: string
  draft: Draft
}

// ---- the drafts of one form
const isOfNewRecord = (storageKey: string) => storageKey.includes(NEW_RECORD_MARK)
/**
 * Removes `before` from the draft of a new record, so that its input is restored as another new record. Such a draft has
 * `before` if the user typed it after the record was saved, and it does not say which record that was.
 */
function withoutUnknownRecord({ storageKey, draft }: StoredDraft): StoredDraft {
  const { before, ...input } = draft
  const keepsBefore = draft.gone || draft.copied || !isOfNewRecord(storageKey)
  return { storageKey, draft: keepsBefore ? { ...input, before } : input }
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
  const isEarlier = ({ storageKey }: StoredDraft) => !storageKey.startsWith(storageKeys[0]!)
  const isOwn = await Promise.all(
    drafts.map((one) => !isEarlier(one) || isOfThisRecord({ ...one.draft.first, ...one.draft.fields })),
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
  const keys = (await Promise.all(formNames.map((name) => kept.keys(draftPrefixOf(userId) + name)))).flat()
  return keys.some((key) => key.endsWith(`:${draftKey}`) || key.includes(`:${draftKey}${NEW_RECORD_MARK}`))
}
/**
 * Whether a form has input for this record that was not saved, not even offline. Photos alone do not count. `userId`:
 * the user who typed it.
 */
export async function hasStoredInput(formName: string, draftKey: string, userId = session.userId()): Promise<boolean> {
  const firstKey = `${draftPrefixOf(userId)}${formName}:${draftKey}`
  const keys = [firstKey, ...(await kept.keys(firstKey + NEW_RECORD_MARK))]
  const drafts = await Promise.all(keys.map((key) => kept.get<Draft>(key)))
  return drafts.some((draft) => draft && !isDeferredSave(draft) && Object.keys(draft.fields).length > 0)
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
  if (!photoPathsOf(merged).length && !Object.keys(merged.fields).length && !merged.achieved)
    return !existing || kept.remove(storageKey)
  // New photos alone don't change the time of the last input.
  const timeOfEarlierInput = Object.keys(input.fields).length ? undefined : existing?.at
  merged.at = input.at ?? (timeOfEarlierInput || timeText())
  if (asDeferredSave) merged.saved = toDeferredSave(merged)
  return kept.set(storageKey, merged)
}

// ---- deleting drafts
/** Deletes a draft's photos from the phone, except those of its deferred save. */
export async function deleteDraftPhotos({ files = [], here = [] }: DraftPhotos, saved?: DeferredSave): Promise<void> {
  const isDiscarded = (photo: string) => !saved?.photos.includes(photo)
  await deletePendingAttachments(files.filter((file) => isDiscarded(fileLocation(file))))
  await deleteMediaRowsAndFiles((await findUnsentFiles(here.filter(isDiscarded))) ?? [])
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
  { storageKey, draft: { files = [] } }: StoredDraft,
  recordKey: string,
): Promise<void> {
  if (!files.length) return
  const paths = files.map(fileLocation)
  const rows = await findUnsentFiles(paths)
  if (!rows) return
  await assignFilesToRecord(rows, files, recordKey)
  const moved = ((await findUnsentFiles(paths)) ?? []).map(fileLocation)
  const draft = await kept.get<Draft>(storageKey)
  const remaining = files.filter((file) => !moved.includes(fileLocation(file)))
  if (draft) await kept.set(storageKey, { ...draft, files: remaining, here: [...(draft.here ?? []), ...moved] })
}

// ---- pages with several forms, whose drafts share a draft key
export interface PageDraft extends StoredDraft {
  draftKey: string
}
/** Returns the drafts of a user whose draft key begins with `prefix`, from all forms. */
export async function findDraftsByPrefix(prefix: string, userId?: string): Promise<PageDraft[]> {
  const positionIn = (storageKey: string) => storageKey.indexOf(`:${prefix}`)
  const storageKeys = (await kept.keys(draftPrefixOf(userId))).filter((key) => positionIn(key) > 0)
  return (await readDrafts(storageKeys)).map((stored) => {
    const draftKey = stored.storageKey.slice(positionIn(stored.storageKey) + 1).split(NEW_RECORD_MARK)[0]!
    return { ...stored, draftKey }
  })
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
    if (await kept.set(stored.storageKey.replace(`:${stored.draftKey}`, `:${nextDraftKey}`), change(stored)))
      await kept.remove(stored.storageKey)
}
