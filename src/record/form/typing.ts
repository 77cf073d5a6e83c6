/* Keeps the input of a form as a draft while it is filled in, and offers the draft when the record is opened again. */
import { nextTick, onBeforeUnmount, ref, watch } from 'vue'
import { tellFull, whenHidden } from '@/common/script/typed'
import { asWaiting, forgetRows, liesAt, takeOver, unsentAt } from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { timeText } from '@/core/dates'
import type { Page } from '@/platform/types'
import { asksWhose } from './asksWhose'
import {
  askAnew,
  asksToRestore,
  draftsOf,
  dropPhotos,
  forgetOffer,
  forgetSince,
  isSaved,
  joined,
  photosOf,
  putInTable,
  savedIn,
  type Draft,
  type Left,
  type Offer,
} from './draft'
import type { Form } from './engine'
import type { filesOf, Waiting } from './files'
import { keepReturned } from './returned'
import { arrived, foundKey, isUnanswered, nothing } from './saving'
import type { FormStore } from './store'
import { nameIn, type FormTable } from './table'

interface FormContext {
  page: Page
  table: FormTable
  form: Form
  files: ReturnType<typeof filesOf>
  store(): FormStore
  /** Whether the files of this record are stored on the phone, in its media table. */
  onPhone(): boolean
  /**
   * Draft keys of the open record, where the record itself determines them. The current key comes first, then earlier
   * ones.
   */
  names?: () => string[]
}

export function keepsTyping({ page, table, form, files, store, onPhone, names = () => [] }: FormContext) {
  const { record, state, opened } = form
  const mediaKey = ref('')
  /**
   * Whether input is written to the draft: `false` until the drafts are restored, and after the input was saved or
   * discarded.
   */
  let keeping = false
  /** The part of the draft that was saved offline. */
  let savedPart: Draft['saved']
  /** Paths of the draft's photos that are in the phone's media table. */
  let localPhotos: string[] = []
  const draftKeys = () =>
    (names().length ? names() : [store().keptAs, ...(store().begunAs ?? [])]) as [string, ...string[]]
  const draftKey = () => draftKeys()[0]
  /** Resolves when the drafts are restored, with their photos. A save waits for it. */
  let restoring: Promise<void> | undefined

  /** The latest input, and when it was typed. */
  let last = { input: '', at: '' }
  const currentInput = () => JSON.stringify(form.typedSoFar()?.fields)
  function describe(): Draft | undefined {
    const waiting = files.waitingOnline()
    if (!keeping) return savedIn({ files: waiting, here: localPhotos, saved: savedPart })
    const typed = form.typedSoFar()
    const isNew = !!opened.value.isNew
    // Photos alone need no draft in an existing record of the phone: they are uploaded with that record.
    if (!typed && !waiting.length && !(isNew && localPhotos.length) && !savedPart) return undefined
    const input = currentInput()
    if (input !== last.input) last = { input, at: timeText() }
    return {
      ...(isNew && { id: form.id() }),
      fields: {},
      ...typed,
      files: waiting,
      here: localPhotos,
      at: last.at,
      saved: savedPart,
    }
  }
  const offersDrafts = table.drafts !== 'returned' && !!store().keptAs
  const drafts = offersDrafts ? draftsOf(table.name ?? page.ref.route, describe, () => tellFull(page)) : undefined
  const keepDraft = () => void (keeping && drafts?.changed())
  if (drafts) {
    watch(record, keepDraft)
    whenHidden(() => drafts.now())
    onBeforeUnmount(() => drafts.now())
  } else if (table.drafts === 'returned') keepReturned(table, form)

  const { choosing, choose } = asksWhose(table)

  const summaryOf = (draft: Draft): Left => ({
    name: nameIn(table, { ...record, ...draft.first, ...draft.fields }),
    at: draft.at,
    sent: isUnanswered(draft.achieved ?? nothing()),
    photos: photosOf(draft).length > 0 || files.hasPhotos(draft.fields),
  })
  /**
   * Asks whether to restore these drafts, and restores them. `false`: none was restored. `undefined`: the user has not
   * answered, and nothing changes.
   */
  async function askAndRestore(offers: Offer[], n: number): Promise<Draft | false | undefined> {
    const draft = offers.map(({ draft }) => draft).reduce(joined)
    // Some photos may have been uploaded since.
    draft.here = (await unsentAt(draft.here)).map(liesAt)
    const hasFiles = !!draft.files?.length || draft.here.length > 0
    const hasLaterInput = !!draft.saved && !isSaved(draft)
    // A draft that changes nothing needs no question: its save has arrived after all.
    if (!hasFiles && !hasLaterInput && !Object.keys(draft.achieved?.steps ?? {}).length && !form.adds(draft))
      return false
    const restores =
      isSaved(draft) || offers.some(({ saving }) => saving) || (await asksToRestore(page, n, summaryOf(draft)))
    if (restores === undefined) return undefined
    const toRestore = restores ? draft : savedIn(draft)
    if (!toRestore) return false
    if (!restores) await dropPhotos(draft, draft.saved)
    if (opened.value.isNew && draft.id && draft.id !== form.id()) await form.load(draft.id)
    return (state.value === 'ready' && (await form.restore(toRestore, choose)) && toRestore) || undefined
  }
  /** Finds drafts of new records that have become this record: their save arrived, but the response was lost. */
  async function findDraftsOfThisRecord(candidates: Offer[], known: Offer[]): Promise<Offer[]> {
    const keys = Object.values(opened.value.record ?? {})
    const isThis = async ({ place, draft }: Offer) => {
      if (known.some((offer) => offer.place === place)) return false
      const { tries } = draft.achieved ?? nothing()
      if (!tries.length || keys.includes(draft.id)) return !!tries.length
      const found = await arrived(tries, store().find)
      return !!found && keys.includes(foundKey(found.found))
    }
    const matches = await Promise.all(candidates.map(isThis))
    return candidates.filter((_, n) => matches[n])
  }
  async function continueWith(offers: Offer[]): Promise<void> {
    savedPart = undefined
    localPhotos = []
    let restoredFrom: Offer[] = []
    let draft: Draft | false | undefined
    const isTyped = ({ draft }: Offer) => !isSaved(draft)
    /**
     * Typed drafts come last, since later drafts override earlier ones and typed input overrides what was saved
     * offline.
     */
    const inOrder = [...offers.filter((offer) => !isTyped(offer)), ...offers.filter(isTyped)]
    // Each new record has a draft of its own. All drafts of an existing record belong together.
    const groups = opened.value.isNew ? offers.map((offer) => [offer]) : [inOrder]
    for (const [n, group] of offers.length ? groups.entries() : []) {
      draft = await askAndRestore(group, n)
      // The page closed before the user answered: the drafts stay for the next time.
      if (draft === undefined) return
      if (draft) {
        restoredFrom = group
        break
      }
      await Promise.all(group.map(deleteDraft))
    }
    const { isNew } = opened.value
    // Take a new record key: the form was opened with that of a discarded draft, which a record on the server may have.
    if (!draft && isNew && offers.length) await form.load(NewGuid())
    if (draft) {
      await nextTick()
      localPhotos = draft.here ?? []
      await movePhotos(draft.files)
      last = { input: currentInput(), at: draft.at ?? timeText() }
      savedPart = draft.saved
    }
    keeping = true
    // The old drafts stay until the new draft contains all of them.
    const places = restoredFrom.map(({ place }) => place)
    await drafts?.begin(draftKey(), isNew ? form.id() : '', places)
    await clearPhotoRows()
  }
  /**
   * Moves photos to where this form needs them: the phone's media table offline, the list of pending uploads online.
   */
  async function movePhotos(waited: Waiting[] = []): Promise<void> {
    // The table may have some of these photos already: a full phone could not note in the draft that they were moved.
    if (onPhone()) localPhotos = [...new Set([...localPhotos, ...waited.map(liesAt)])]
    const rows = await unsentAt(localPhotos)
    if (onPhone()) await takeOver(rows, waited, opened.value.key!)
    else files.resume([...waited, ...rows.map(asWaiting)])
  }
  /**
   * Deletes the rows of the draft's photos from the phone's media table, once the draft itself lists them. On a full
   * phone the rows stay, since the draft could not be written.
   */
  async function clearPhotoRows(): Promise<void> {
    if (onPhone() || !localPhotos.length || drafts?.isRefused()) return
    await forgetRows(await unsentAt(localPhotos))
    localPhotos = []
  }
  /** Deletes a draft that the user does not want, with its photos. */
  async function deleteDraft(offer: Offer) {
    await files.drop(offer.draft.fields)
    await forgetOffer(offer)
  }
  /** Discards the input of this form. The part that was saved offline stays, unless `all` is set. */
  async function forget(all = false): Promise<void> {
    if (all) savedPart = undefined
    keeping = false
    await files.drop(record)
    await dropPhotos({ files: files.waitingOnline(), here: localPhotos }, savedPart)
    await drafts?.now()
  }

  /** Discards the drafts of another record, except for the parts that were saved offline. */
  async function forgetFor(next: FormStore): Promise<void> {
    for (const offer of (await drafts?.offers(next.keptAs)) ?? []) if (!offer.saving) await forgetSince(offer)
  }

  /** Opens the record and restores its drafts. `onLoaded` is called as soon as the record is loaded. */
  async function load(onLoaded = () => {}): Promise<void> {
    const readOffers = () => drafts?.offers(draftKey(), draftKeys().slice(1), store().isBegun) ?? []
    const firstKey = draftKey()
    let offers = await readOffers()
    const isFree = ({ saving }: Offer) => !saving
    if (!(await form.load(offers.find(isFree)?.draft.id || NewGuid()))) return
    onLoaded()
    // Some records determine their draft key only once they are loaded.
    if (draftKey() !== firstKey) offers = await readOffers()
    if (opened.value.isNew) offers = offers.filter(isFree)
    else if (drafts) offers = [...offers, ...(await findDraftsOfThisRecord(await drafts.ofNew(), offers))]
    restoring = form.locked() ? undefined : continueWith(offers)
    await restoring
    mediaKey.value = opened.value.key ?? ''
  }

  return {
    mediaKey,
    choosing,
    load,
    /** Opens the next record, in a form that is filled in again and again. */
    async startAnew(onLoaded: () => void) {
      savedPart = undefined
      keeping = false
      await drafts?.now()
      askAnew(page)
      await load(onLoaded)
    },
    keepDraft,
    /** `paths`: photos that were added on the phone (`added`) or deleted. */
    async filesChanged(paths: string[] = [], added = false) {
      localPhotos = [...localPhotos.filter((place) => !paths.includes(place)), ...(added ? paths : [])]
      // Write the draft at once: the next photo may open the camera, and the phone may close the app meanwhile.
      if (added && keeping) void drafts?.now()
      else keepDraft()
      if (!added || onPhone()) return
      // The form may have gone online while the photo was being chosen.
      await movePhotos()
      await drafts?.now()
      await clearPhotoRows()
    },
    now: async () => drafts?.now(),
    during: <T>(save: Promise<T>): Promise<T> => drafts?.during(save) ?? save,
    forget,
    forgetFor,
    /** Ends the draft: its input was saved, or is stored elsewhere. */
    async end() {
      // Offline the photos belong to the record. Online a full phone may still have rows of photos that are being
      // uploaded.
      const sent = onPhone() ? [] : [...localPhotos, ...files.waitingOnline().map(liesAt)]
      savedPart = undefined
      keeping = false
      localPhotos = []
      await drafts?.now()
      if (sent.length) await forgetRows(await unsentAt(sent))
    },
    /** Keeps new input in the draft again, for a form that stays open after its save. */
    goOn() {
      keeping = true
      keepDraft()
    },
    isKeeping: () => keeping,
    /** Whether discarding the draft would delete photos. */
    hasPhotos: () =>
      photosOf({ files: files.waitingOnline(), here: localPhotos }).some((photo) => !savedPart?.photos.includes(photo)),
    /** Whether something was typed since the draft was saved offline. `undefined`: it was not saved offline. */
    isOverSaved: () => savedPart && !isSaved(describe()!),
    /**
     * Marks the draft as saved offline: the user reads that the input is saved, although it is stored in the draft
     * only.
     */
    async setAside() {
      const draft = keeping && describe()
      if (!draft) return
      const { fields, before, achieved, at } = draft
      const earlier = savedPart
      savedPart = { fields, before, achieved, at, photos: photosOf(draft) }
      await drafts?.now()
      if (drafts?.isRefused()) savedPart = earlier
    },
    /** Whether the phone has no room for the draft. */
    isLost: () => !!drafts?.isRefused(),
    restored: () => restoring,
    offerTo: (next: FormStore, draft: Draft, saved?: boolean) =>
      drafts?.offerTo(next.keptAs, { ...draft, here: localPhotos }, saved),
    /**
     * Returns the drafts of another record, the newest last. Their photos move to the phone's media table, under the
     * record key `owner`.
     */
    async leftFor(next: FormStore, owner: string) {
      const readOffers = async () => (await drafts?.offers(next.keptAs)) ?? []
      // The caller fills its form with these drafts: ask first, and discard what the user does not want.
      for (const offer of await readOffers()) {
        const isAsked = !offer.saving && !isSaved(offer.draft)
        if (isAsked && (await asksToRestore(page, 0, summaryOf(offer.draft))) === false) await forgetSince(offer)
      }
      const offers = await readOffers()
      await Promise.all(offers.map((offer) => putInTable(offer, owner)))
      return offers.map(({ draft }) => draft)
    },
    /**
     * Moves the input of this new record to the draft of an existing record that takes its place. `accepts`: which
     * fields it takes.
     */
    async giveTo(next: FormStore, accepts: (field: string) => boolean) {
      const { fields, first, files, here, at } = describe() ?? {}
      if (!fields) return
      const accepted = Object.fromEntries(Object.entries(fields).filter(([field]) => accepts(field)))
      if (!(await drafts?.offerTo(next.keptAs, { fields: accepted, before: first, files, here, at }))) return
      savedPart = undefined
      keeping = false
      await drafts?.now()
    },
    /**
     * Takes the draft along when the form has moved to another store. `waiting`: files that waited for an upload there.
     */
    async follow(waiting: Waiting[]) {
      await drafts?.moveTo(draftKey(), opened.value.isNew ? form.id() : '')
      // The new store shows its files in another list: clear the key until the photos are moved.
      mediaKey.value = ''
      await nextTick()
      await movePhotos(waiting)
      mediaKey.value = opened.value.key ?? ''
      await drafts?.now()
      await clearPhotoRows()
    },
  }
}
