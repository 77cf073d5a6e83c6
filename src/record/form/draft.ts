/* Stores drafts, and asks the user whether to restore them. A draft is input that was not saved, for example because
   the phone closed the app. */
import { session } from '@/common/script/session'
import {
  deleteMediaRowsAndFiles,
  deletePendingAttachments,
  fileLocation,
  assignFiles,
  findUnsentFiles,
} from '@/components/m-video/localMedia'
import { localDate, timeText } from '@/core/dates'
import { kept, createAutosave } from '@/platform/kept'
import type { Page, PageRef, Row } from '@/platform/types'
import type { Waiting } from './files'
import type { DraftInput } from './applyDraft'
import { emptyProgress } from './saving'

export interface Draft extends DraftInput {
  /** Record key of a new record. */
  id?: string
  /** Time of the last input. */
  at?: string
  /** Files that were added online and wait for the save of their record. */
  files?: Waiting[]
  /** Paths of the draft's photos in the phone's media table. They stay valid when the record key changes. */
  here?: string[]
  /**
   * The part of the draft that was saved offline. It is restored without a question. If the user discards the draft,
   * this part is kept.
   */
  saved?: DeferredSave
}
export interface DeferredSave extends Omit<Draft, 'files' | 'here' | 'saved'> {
  /** Paths of the photos that belong to this part of the draft. */
  photos: string[]
}
type Photos = Pick<Draft, 'files' | 'here'>
export const photoPathsOf = ({ files = [], here = [] }: Photos): string[] => [...files.map(fileLocation), ...here]
/** Returns the whole draft as a part that was saved offline. */
export const toDeferredSave = ({ files, here, saved: _, ...input }: Draft): DeferredSave => ({
  ...input,
  photos: photoPathsOf({ files, here }),
})
/** Whether the whole draft was saved offline: since then nothing was typed and no photo was added. */
export const isDeferredSave = (draft: Draft): boolean =>
  !!draft.saved &&
  draft.saved.at === draft.at &&
  photoPathsOf(draft).every((photo) => draft.saved!.photos.includes(photo))
/** Returns the part of a draft that was saved offline, without later input. */
export const deferredSaveOf = ({ saved, files = [], here = [] }: Photos & Pick<Draft, 'saved'>): Draft | undefined =>
  saved && {
    ...saved,
    files: files.filter((file) => saved.photos.includes(fileLocation(file))),
    here: here.filter((photo) => saved.photos.includes(photo)),
    saved,
  }
/** Deletes a draft's photos from the phone, except those of the part that was saved offline. */
export async function deleteDraftPhotos({ files = [], here = [] }: Photos, saved?: DeferredSave): Promise<void> {
  const isDiscarded = (photo: string) => !saved?.photos.includes(photo)
  await deletePendingAttachments(files.filter((file) => isDiscarded(fileLocation(file))))
  await deleteMediaRowsAndFiles(await findUnsentFiles(here.filter(isDiscarded)))
}
/** Merges two drafts of one record. If both contain a field, the value in `later` is used. */
export function mergeDrafts(first: Draft, later: Draft): Draft {
  // `before` contains the values that the record had before the user typed. If both drafts contain a field, only the
  // first draft has the original value.
  const laterBefore = Object.entries(later.before ?? {}).filter(([field]) => !(field in first.fields))
  const [firstProgress, laterProgress] = [first.achieved ?? emptyProgress(), later.achieved ?? emptyProgress()]
  return {
    ...first,
    ...later,
    fields: { ...first.fields, ...later.fields },
    before: (first.before || later.before) && { ...Object.fromEntries(laterBefore), ...first.before },
    achieved: (first.achieved || later.achieved) && {
      steps: { ...firstProgress.steps, ...laterProgress.steps },
      sent: { ...firstProgress.sent, ...laterProgress.sent },
      tries: [...firstProgress.tries, ...laterProgress.tries],
    },
    files: [...(first.files ?? []), ...(later.files ?? [])],
    here: [...(first.here ?? []), ...(later.here ?? [])],
  }
}

/** A time as the user reads it: "今天 16:05", "3月17日 16:05". */
export function draftTimeText(at: string): string {
  const [day = '', time = ''] = at.split(' ')
  const date = localDate(day)
  const named = day === timeText().slice(0, 10) ? '今天' : date && `${date.getMonth() + 1}月${date.getDate()}日`
  return `${named ?? ''} ${time.slice(0, 5)}`.trim()
}

/** Summary of a draft, for the question whether to restore it. */
export interface DraftSummary {
  /** Name of the record; '' if it has none yet. */
  name: string
  at?: string
  /** Whether the draft was sent, but the response was lost: the server may have saved it. */
  unconfirmed: boolean
  /** Whether the draft has photos on the phone. */
  photos: boolean
}

/** Asks the user whether to restore a draft. `undefined`: the page was closed before the user answered. */
async function askToRestore(page: Page, { name, at, unconfirmed, photos }: DraftSummary): Promise<boolean | undefined> {
  const title = '提示'
  const quotedName = name && `“${name}”`
  const time = at ? `（${draftTimeText(at)}）` : ''
  const text = unconfirmed
    ? `${quotedName || '上次填写的内容'}${time}没有收到服务器的答复，可能已经保存。是否恢复并继续？不会重复保存。`
    : `${quotedName}上次填写的内容没有保存，是否恢复？${time}`
  const answer = await page.dialog({ title, text, ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' || undefined
  // Ask again before deleting the draft, because it can't be recovered. The user may have pressed the back key, which
  // also counts as "cancel".
  const onServer = `如果服务器已经保存，记录不受影响${photos ? '，但可能缺少照片' : ''}。`
  const warning = unconfirmed
    ? `手机上保留的内容将被删除，无法找回。${onServer}`
    : `上次填写的内容${photos ? '和照片' : ''}将被删除，无法找回。`
  const confirmation = { title, text: warning, ok: '删除', cancel: '恢复' }
  const secondAnswer = await page.dialog(confirmation)
  return secondAnswer === 'dismissed' ? undefined : secondAnswer === 'cancel'
}
/**
 * For pages with several forms: one summary of all drafts. The question whether to restore shows this summary instead
 * of the summary of a single draft.
 */
const pageSummaries = new WeakMap<PageRef, DraftSummary>()
export const setRestoreQuestionSummary = (page: Page, summary: DraftSummary) =>
  void pageSummaries.set(page.ref, summary)
interface Answer {
  restores: Promise<boolean | undefined>
  /** Time at which the user discarded the draft. */
  discardedAt?: string
}
function ask(page: Page, summary: DraftSummary): Answer {
  const answer: Answer = {
    restores: askToRestore(page, summary).then((restores) => {
      if (restores === false) answer.discardedAt = timeText()
      return restores
    }),
  }
  return answer
}
/**
 * For each page, the user's answers to the question whether to restore a draft. The forms of a page share the answers,
 * so that not every form asks the user.
 */
const answersByPage = new WeakMap<PageRef, Answer[]>()
/**
 * Asks the user whether to restore a draft, and returns the answer. All forms of a page share the answer for their
 * draft number `n`. Returns `true` without a question if the draft was typed after the user discarded an earlier draft
 * on this page.
 */
export async function confirmRestore(page: Page, n: number, summary: DraftSummary): Promise<boolean | undefined> {
  const answers = answersByPage.get(page.ref) ?? []
  answersByPage.set(page.ref, answers)
  const { discardedAt } = answers[n] ?? {}
  if (discardedAt && summary.at && summary.at >= discardedAt) return true
  return (answers[n] ??= ask(page, pageSummaries.get(page.ref) ?? summary)).restores
}
/**
 * Makes a page restore its drafts without a question. For a page that replaces a form while the user is filling it in:
 * the new form continues with the input of the old form.
 */
export const restoreWithoutAsking = (page: Page) => {
  const restores = Promise.resolve(true)
  answersByPage.set(page.ref, [{ restores }, { restores }])
}
/**
 * Makes a page ask the user again whether to restore drafts. For a page that starts another record: the answers for the
 * previous record do not apply to it.
 */
export const forgetRestoreAnswers = (page: Page) => void answersByPage.delete(page.ref)

/**
 * Storage keys of drafts, and draft keys of pages, whose save is still running. Until it ends, no page asks the user
 * whether to restore these drafts.
 */
const beingSaved = new Set<string>()
/** For each storage key, the only form that may write the draft: the form that opened it last. */
const writers = new Map<string, object>()

/** Prefix of the storage keys of this user's drafts. */
const ownPrefix = () => `draft:${session.userId()}:`
/** Separates the draft key from the record key in the storage key of a new record. */
const NEW = ':new:'

/** Whether the record has a draft in one of the given forms. `forms`: prefixes of the form names. */
export async function hasDraft(forms: string[], record: string): Promise<boolean> {
  const keys = (await Promise.all(forms.map((form) => kept.keys(ownPrefix() + form)))).flat()
  return keys.some((key) => key.endsWith(`:${record}`) || key.includes(`:${record}${NEW}`))
}
/**
 * Whether a form has input for this record that was not saved, not even offline. Photos alone do not count. `who`: id
 * of the user who typed it.
 */
export async function hasUnsavedInput(form: string, record: string, who = session.userId()): Promise<boolean> {
  const firstKey = `draft:${who}:${form}:${record}`
  const keys = [firstKey, ...(await kept.keys(firstKey + NEW))]
  const drafts = await Promise.all(keys.map((key) => kept.get<Draft>(key)))
  return drafts.some((draft) => draft && !isDeferredSave(draft) && Object.keys(draft.fields).length > 0)
}

/** A stored draft with its storage key. */
export interface StoredDraft {
  key: string
  draft: Draft
  /** Whether the draft is being saved now. */
  saving: boolean
}

async function readDrafts(keys: string[]): Promise<StoredDraft[]> {
  const found = await Promise.all(keys.map(async (key) => ({ key, draft: await kept.get<Draft>(key) })))
  return (
    found
      .flatMap(({ key, draft }) => (draft ? [{ key, draft, saving: beingSaved.has(key) }] : []))
      // After a new record is saved, the user may type more before the page closes. The draft does not say which record
      // the save created, so restore this input as another new record: remove `before`, which only drafts of existing
      // records have.
      .map(({ draft: { before, ...draft }, ...offer }) => ({
        ...offer,
        draft: draft.gone || draft.copied || !offer.key.includes(NEW) ? { ...draft, before } : draft,
      }))
      .sort((one, other) => (one.draft.at ?? '').localeCompare(other.draft.at ?? ''))
  )
}

/** Deletes a draft and its photos. */
export async function deleteStoredDraft({ key, draft }: StoredDraft): Promise<void> {
  await deleteDraftPhotos(draft)
  // Stop a form that is still saving after its page was closed: it must not write the draft again.
  writers.delete(key)
  await kept.remove(key)
}

/** Discards what was typed since the draft was saved offline; a draft that was never saved offline is deleted. */
export async function discardStoredDraft(offer: StoredDraft): Promise<void> {
  const { key, draft } = offer
  if (!draft.saved) return deleteStoredDraft(offer)
  await deleteDraftPhotos(draft, draft.saved)
  await kept.set(key, deferredSaveOf(draft))
}

/**
 * Moves the draft's photos from its list of pending uploads to the phone's media table, so that they are shown offline,
 * too.
 */
export async function movePhotosToMediaTable(
  { key, draft: { files = [] }, saving }: StoredDraft,
  owner: string,
): Promise<void> {
  if (!files.length || saving) return
  const names = files.map(fileLocation)
  await assignFiles(await findUnsentFiles(names), files, owner)
  const moved = (await findUnsentFiles(names)).map(fileLocation)
  const draft = await kept.get<Draft>(key)
  const remaining = files.filter((file) => !moved.includes(fileLocation(file)))
  if (draft) await kept.set(key, { ...draft, files: remaining, here: [...(draft.here ?? []), ...moved] })
}

// ---- pages with several forms, whose drafts share a draft key
export interface PageDraft extends StoredDraft {
  draftKey: string
}
/** Returns the drafts whose draft key begins with `begins`, from all pages with several forms. */
export async function findDraftsByPrefix(begins: string): Promise<PageDraft[]> {
  const indexIn = (key: string) => key.indexOf(`:${begins}`)
  const keys = (await kept.keys(ownPrefix())).filter((key) => indexIn(key) > 0)
  const nameIn = (key: string) => key.slice(indexIn(key) + 1).split(NEW)[0]!
  return (await readDrafts(keys)).map((offer) => {
    const draftKey = nameIn(offer.key)
    return { ...offer, draftKey, saving: offer.saving || beingSaved.has(draftKey) }
  })
}
/** Returns the drafts of all forms of the page with this draft key, whether the forms are open or not. */
export const findPageDrafts = async (draftKey: string): Promise<PageDraft[]> =>
  (await findDraftsByPrefix(draftKey)).filter((offer) => offer.draftKey === draftKey)
/** Moves drafts to the page with the draft key `name`. `as` can change a draft before it is stored there. */
export async function moveDrafts(name: string, drafts: PageDraft[], as = (offer: StoredDraft): Draft => offer.draft) {
  for (const offer of drafts)
    if (await kept.set(offer.key.replace(`:${offer.draftKey}`, `:${name}`), as(offer))) await kept.remove(offer.key)
}
/**
 * Marks drafts as being saved until `save` ends. During that time, no page asks the user whether to restore them.
 * `name`: the storage key of one draft, or the draft key of a page.
 */
export function markSaving<T>(name: string, save: Promise<T>): Promise<T> {
  beingSaved.add(name)
  return save.finally(() => beingSaved.delete(name))
}

/**
 * Manages the drafts of one form. Each record has a draft of its own, and two forms never share a draft. `describe`
 * returns the input to store. Nothing is written before `start`, so that a draft stays unchanged while the user is
 * asked about it. `failed` is called when the phone has no room for the draft.
 */
export function createFormDrafts(form: string, describe: () => Draft | undefined, failed?: () => void) {
  const self = {}
  const keyOf = (record: string) => `${ownPrefix()}${form}:${record}`
  const newKeyPrefix = (record: string) => keyOf(record) + NEW
  let currentKey = ''
  let writer: ReturnType<typeof createAutosave> | undefined
  const isMine = () => !!writer && writers.get(currentKey) === self
  const now = async () => void (isMine() && (await writer!.writeNow()))
  function writeAt(next: string) {
    currentKey = next
    writers.set(currentKey, self)
    writer = createAutosave(currentKey, describe, failed)
  }

  return {
    /**
     * Returns the drafts of this record, the newest last. Also searches for drafts under `earlierDraftKeys`. Other
     * records may have used these keys, too, so `isThis` returns whether such a draft belongs to this record.
     */
    async storedDrafts(
      record: string,
      earlierDraftKeys: string[] = [],
      isThis: (typed: Row) => boolean = () => true,
    ): Promise<StoredDraft[]> {
      const names = [record, ...earlierDraftKeys]
      const newRecordKeys = await Promise.all(names.map((name) => kept.keys(newKeyPrefix(name))))
      const found = await readDrafts([...names.map(keyOf), ...newRecordKeys.flat()])
      const isOlder = ({ key }: StoredDraft) => earlierDraftKeys.some((name) => key.startsWith(keyOf(name)))
      return found.filter((offer) => !isOlder(offer) || isThis({ ...offer.draft.first, ...offer.draft.fields }))
    },
    /** Returns the drafts of all new records in this form, whatever their draft keys. */
    draftsOfNewRecords: async () => readDrafts((await kept.keys(keyOf(''))).filter((key) => key.includes(NEW))),
    /**
     * Starts to write the draft. `id`: record key of a new record. `from`: storage keys of the restored drafts, which
     * the new draft replaces.
     */
    async start(record: string, id: string, from: string[] = []): Promise<void> {
      writeAt(id ? newKeyPrefix(record) + id : keyOf(record))
      if (!from.length) return
      // Stop a form that is still saving after its page was closed: it must not write these drafts again.
      for (const oldKey of from) writers.set(oldKey, self)
      await now()
      // Keep the old drafts if the phone is full, because then the new draft was not written.
      if (!writer!.hasFailed()) await Promise.all(from.filter((one) => one !== currentKey).map(kept.remove))
    },
    changed: () => void (isMine() && writer!.scheduleWrite()),
    /** Writes the draft immediately, without waiting for further input. Resolves when the draft is stored. */
    now,
    isRefused: () => isMine() && writer!.hasFailed(),
    /** Call this with the running save of the record: until it ends, no page asks the user whether to restore the draft. */
    async during<T>(save: Promise<T>): Promise<T> {
      return currentKey ? markSaving(currentKey, save) : save
    },
    remove: (at: string) => kept.remove(at),
    /** Moves the draft to another draft key. */
    async moveTo(record: string, id: string): Promise<void> {
      const previous = { key: currentKey, writer }
      if (!previous.writer || (id ? newKeyPrefix(record) + id : keyOf(record)) === currentKey) return
      writeAt(id ? newKeyPrefix(record) + id : keyOf(record))
      await now()
      await previous.writer.removeForGood()
    },
    /**
     * Adds input to the draft of another record. When that record is opened, the app asks the user whether to restore
     * the draft. `saved`: the input counts as saved offline, and is restored without a question. Returns `false` if the
     * phone has no room for the draft.
     */
    async addToDraft(record: string, more: Draft, saved = false): Promise<boolean> {
      const existing = await kept.get<Draft>(keyOf(record))
      const merged = mergeDrafts(existing ?? { fields: {} }, more)
      // Leave out photos that were deleted or uploaded meanwhile.
      merged.here = (await findUnsentFiles(merged.here)).map(fileLocation)
      // Store no empty draft: it would count as unfinished input.
      if (!photoPathsOf(merged).length && !Object.keys(merged.fields).length && !merged.achieved)
        return !existing || kept.remove(keyOf(record))
      merged.at = more.at ?? ((!Object.keys(more.fields).length && existing?.at) || timeText())
      if (saved) merged.saved = toDeferredSave(merged)
      return kept.set(keyOf(record), merged)
    },
  }
}
