/* What is typed into a form outlives it: kept while it is filled in, offered when its record is opened again. */
import { nextTick, onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import { keepTyped, tellFull, whenHidden } from '@/common/script/typed'
import {
  asWaiting,
  dropLocalMedia,
  dropRows,
  dropWaiting,
  forgetRows,
  moveLocalMedia,
  takeOver,
  unsentMedia,
} from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { timeText } from '@/core/dates'
import type { Page, Row } from '@/platform/types'
import { choicesOf, type Choice, type Chosen } from '../choices'
import {
  askAnew,
  asksToRestore,
  draftsOf,
  forgetOffer,
  isSaved,
  joined,
  photosOf,
  type Draft,
  type Left,
  type Offer,
} from './draft'
import type { Form } from './engine'
import type { filesOf, Waiting } from './files'
import type { Choose } from './laidOver'
import { achievedBefore, arrived, foundKey, isUnanswered } from './saving'
import type { FormStore } from './store'
import { allRows, nameIn, type FormTable } from './table'
import { wordsOf } from './words'

/** What only the person can say of a draft: whose words stay. */
export interface Choosing {
  choices: Choice[]
  answer(chosen: Chosen): void
}

interface Around {
  page: Page
  table: FormTable
  form: Form
  files: ReturnType<typeof filesOf>
  store(): FormStore
  /** The files are kept on the phone at once, as those of this kind of record. */
  onPhone(): boolean
  /** What the record that is open is called, where it tells that itself, and what it was called in earlier builds. */
  names?: () => string[]
}

export function keepsTyping({ page, table, form, files, store, onPhone, names = () => [] }: Around) {
  const { record, state, opened } = form
  const mediaKey = ref('')
  /** The draft is to be written: there may be something that is neither saved nor thrown away. */
  let keeping = false
  /** What of it was saved without a network. */
  let saved: Draft['saved']
  const called = () =>
    (names().length ? names() : [store().keptAs, ...(store().begunAs ?? [])]) as [string, ...string[]]
  const name = () => called()[0]
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  /** When the typed words became what they are. */
  let last = { words: '', at: '' }
  const wordsNow = () => JSON.stringify([form.typedSoFar()?.fields, files.waitingOnline().length])
  const isSavedFile = ({ kept }: Waiting) => !!kept && !!saved?.photos.includes(kept)
  function describe(): Draft | undefined {
    if (!keeping) return saved && { ...saved, files: files.waitingOnline().filter(isSavedFile), saved }
    const typed = form.typedSoFar()
    const waiting = files.waitingOnline()
    const isNew = !!opened.value.isNew
    // On the phone the photos of a new record are kept under its key alone.
    const photos = isNew && onPhone() && files.waiting() > 0
    if (!waiting.length && !typed && !photos && !saved) return undefined
    const words = wordsNow()
    if (words !== last.words) last = { words, at: timeText() }
    return {
      ...(isNew && { id: form.id() }),
      fields: {},
      ...typed,
      files: waiting,
      ...(came.length && { here: came }),
      at: last.at,
      saved,
    }
  }
  const offered = table.drafts !== 'returned' && !!store().keptAs
  const drafts = offered ? draftsOf(table.name ?? page.ref.route, describe, () => tellFull(page)) : undefined
  const keepDraft = () => void (keeping && drafts?.changed())
  if (drafts) {
    watch(record, keepDraft)
    whenHidden(() => drafts.now())
    onBeforeUnmount(() => drafts.now())
  } else if (table.drafts === 'returned') {
    const secret = allRows(table).flatMap((row) => (row.kind === 'password' ? [row.field] : []))
    keepTyped({
      form: {
        get value() {
          return Object.fromEntries(Object.entries(form.changed()).filter(([field]) => !secret.includes(field)))
        },
        // The server may answer before or after this: what was typed goes over its answer in either case.
        set value(typed) {
          const restore = () => {
            if (state.value !== 'ready') return
            void form.restore({ fields: typed as Row })
            void nextTick(() => stop())
          }
          const stop = watch(state, restore, { immediate: true })
        },
      },
    })
  }

  // ---- somebody else has changed the same since
  const choosing = shallowRef<Choosing>()
  const choose: Choose = async (clashes, mine, theirs, came) => {
    const choices = choicesOf(clashes, mine, theirs, came, wordsOf(table))
    const chosen = await new Promise<Chosen>((answer) => (choosing.value = { choices, answer }))
    choosing.value = undefined
    const own = choices.filter(({ id }) => chosen[id] === 'mine').flatMap(({ fields }) => fields)
    return Object.fromEntries(own.map((field) => [field, mine[field]]))
  }

  /** Where photos of a draft lie that has become the record which is open; '': they are found without it. */
  function elsewhere(draft: Draft): string {
    return opened.value.isNew || photosOf(draft) === ownKey() ? '' : photosOf(draft)
  }
  /** On the phone the photos of a record that is there lie under its key. */
  const ownKey = () => (onPhone() && !opened.value.isNew && opened.value.key) || ''
  const placesOf = (offers: Offer[]) => [...new Set(offers.map(({ draft }) => elsewhere(draft)).filter(Boolean))]
  const unsentIn = async (places: string[]) => (await Promise.all(places.map(unsentMedia))).flat()
  /** What is back in the form; false: nothing of it. Nothing: the person has not said, and all stays as it is. */
  async function takesUp(offers: Offer[], n: number): Promise<Draft | false | undefined> {
    const draft = offers.map(({ draft }) => draft).reduce(joined)
    const photos = opened.value.isNew ? [] : await unsentIn(placesOf(offers))
    const hasFiles = !!draft.files?.length || photos.length > 0 || (!!opened.value.isNew && onPhone())
    // One that was taken since has not been saved.
    if (isSaved(draft) && photos.some(({ path }) => !draft.saved!.photos.includes(path))) draft.at = ''
    const of = { ...record, ...draft.first, ...draft.fields }
    const left: Left = {
      name: nameIn(table, of),
      at: draft.at,
      sent: isUnanswered(achievedBefore(draft.achieved)),
      photos: hasFiles || files.hasPhotos(draft.fields),
    }
    // It has arrived after all.
    const isOver = !!draft.saved && !isSaved(draft)
    if (!hasFiles && !isOver && !Object.keys(draft.achieved?.steps ?? {}).length && !form.adds(draft)) return false
    const restores = isSaved(draft) || offers.some(({ saving }) => saving) || (await asksToRestore(page, n, left))
    if (restores === undefined) return undefined
    if (!restores && !draft.saved) {
      // What lies there under the key of the record would go up with it.
      const here = (await unsentMedia(ownerOf())).filter(({ path }) => draft.here?.includes(path))
      if (here.length) await dropRows(here)
      return false
    }
    const taken = restores ? draft : await savedIn(draft, placesOf(offers))
    if (opened.value.isNew && draft.id && draft.id !== form.id()) await form.load(draft.id)
    return (state.value === 'ready' && (await form.restore(taken, choose)) && taken) || undefined
  }
  /** Without what came since: that is deleted. */
  async function savedIn(draft: Draft, places: string[]): Promise<Draft> {
    saved = draft.saved!
    const { files = [] } = draft
    await dropWaiting(files.filter((file) => !isSavedFile(file)))
    await dropRows((await unsentIn(places)).filter(({ path }) => !saved!.photos.includes(path)))
    return { ...saved, files: files.filter(isSavedFile), saved }
  }
  /** Those of new records that have become this one: the answer to their save was lost. */
  async function madeOf(left: Offer[], known: Offer[]): Promise<Offer[]> {
    const keys = Object.values(opened.value.record ?? {})
    const isThis = async ({ place, draft }: Offer) => {
      if (known.some((offer) => offer.place === place)) return false
      const { tries } = achievedBefore(draft.achieved)
      if (!tries.length || keys.includes(draft.id)) return !!tries.length
      const there = await arrived(tries, store().find)
      return !!there && keys.includes(foundKey(there.found))
    }
    const are = await Promise.all(left.map(isThis))
    return left.filter((_, n) => are[n])
  }
  async function goOnWith(offers: Offer[]): Promise<void> {
    saved = undefined
    let from: Offer[] = []
    let draft: Draft | false | undefined
    const isTyped = ({ draft }: Offer) => !isSaved(draft)
    /** What was typed goes over what was saved. */
    const together = [...offers.filter((offer) => !isTyped(offer)), ...offers.filter(isTyped)]
    // New records are apart; of one that is there all belongs together.
    const apart = opened.value.isNew ? offers.map((offer) => [offer]) : [together]
    for (const [n, some] of offers.length ? apart.entries() : []) {
      draft = await takesUp(some, n)
      // The page closed before the person answered: the drafts stay as they are, for the next time.
      if (draft === undefined) return
      if (draft) {
        from = some
        break
      }
      await Promise.all(some.map(forgetThat))
    }
    const { isNew } = opened.value
    // Under the key of what was given up there may be a record.
    if (!draft && isNew && offers.length) await form.load(NewGuid())
    if (draft) {
      await nextTick()
      await resumeFiles(draft.files ?? [], isNew ? [form.id()] : placesOf(from))
      last = { words: wordsNow(), at: draft.at ?? timeText() }
      saved = draft.saved
    }
    keeping = true
    // Until all of it is in the draft of now, it lies where it was.
    const places = from.map(({ place }) => place)
    await drafts?.begin(name(), isNew ? form.id() : '', places)
    await forgetResumed()
  }
  /** Files that the phone's table still has, and the lists of the form as well. */
  let resumed: Row[] = []
  /** They are noted in the draft, or with their record: a full phone has only that table until then. */
  async function forgetResumed(): Promise<void> {
    if (drafts?.isRefused()) return
    if (resumed.length) await forgetRows(resumed)
    resumed = []
  }
  /**
   * The files may have been taken with a network and are needed without one, or the other way round. `others`: of the
   * record as it was saved on the phone; they go with its upload.
   */
  async function resumeFiles(waited: Waiting[], places: string[], others: number[] = []): Promise<void> {
    if (onPhone()) {
      const owner = ownerOf()
      if (waited.length) await takeOver(waited, owner)
      for (const place of places) if (place !== owner) await moveLocalMedia(place, owner)
      return
    }
    resumed = (await unsentIn(places)).filter(({ id }) => !others.includes(id))
    files.resume([...waited, ...resumed.map(asWaiting)])
  }
  /** The person does not want this draft any more. */
  async function forgetThat(offer: Offer) {
    await files.drop(offer.draft.fields, [])
    await forgetOffer(offer, ownKey())
  }
  /** Nor what is in the form, unless it was `saved` before and not `all` of it is to go. */
  async function forget(all = false): Promise<void> {
    if (all) saved = undefined
    keeping = false
    await files.drop(
      record,
      files.waitingOnline().filter((file) => !isSavedFile(file)),
    )
    await drafts?.now()
    if (onPhone()) await dropRows((await unsentMedia(ownerOf())).filter(({ id }) => !known.includes(id)))
    else if (opened.value.isNew) await dropLocalMedia(form.id())
  }
  const ownerOf = () => opened.value.key || form.id()
  /** What lies there on the phone may be of others, too. Nobody waits for the tables where it can't be. */
  const isShared = () => onPhone() && !(opened.value.isNew && ownerOf() === form.id())
  /** Files that lay on the phone for this record before the form was opened there, or saved last. */
  let known: number[] = []
  /** Where those lie that came since. */
  let came: string[] = []
  /** `offers`: some may have come with a draft. */
  async function noteKnown(offers: Offer[] = []): Promise<void> {
    const here = offers.flatMap(({ draft }) => draft.here ?? [])
    const all = isShared() ? await unsentMedia(ownerOf()) : []
    known = all.filter(({ path }) => !here.includes(path)).map(({ id }) => id)
    came = all.flatMap(({ path }) => (here.includes(path) ? path : []))
  }
  async function noteCame(): Promise<void> {
    const all = await unsentMedia(ownerOf())
    came = all.filter(({ id }) => !known.includes(id)).map(({ path }) => path)
  }

  /** `came`: told as soon as the record is there. */
  async function load(came = () => {}): Promise<void> {
    const offersNow = () => drafts?.offers(name(), called().slice(1), store().isBegun) ?? []
    const before = name()
    let offers = await offersNow()
    const isFree = ({ saving }: Offer) => !saving
    await form.load(offers.find(isFree)?.draft.id || NewGuid())
    if (state.value !== 'ready') return
    came()
    // Some records tell only now what they are called.
    if (name() !== before) offers = await offersNow()
    if (opened.value.isNew) offers = offers.filter(isFree)
    else if (drafts) offers = [...offers, ...(await madeOf(await drafts.ofNew(), offers))]
    restored = form.locked() ? undefined : noteKnown(offers).then(() => goOnWith(offers))
    await restored
    mediaKey.value = opened.value.key ?? ''
  }

  return {
    mediaKey,
    choosing,
    load,
    /** A form that is filled in again and again: the next record. */
    async startAnew(came: () => void) {
      saved = undefined
      keeping = false
      await drafts?.now()
      askAnew(page)
      await load(came)
    },
    keepDraft,
    async filesChanged() {
      keepDraft()
      if (!isShared()) return
      await noteCame()
      keepDraft()
    },
    now: async () => drafts?.now(),
    during: <T>(save: Promise<T>): Promise<T> => drafts?.during(save) ?? save,
    forget,
    /** Neither is there anything left to keep, nor is it wanted. */
    async end() {
      saved = undefined
      keeping = false
      await Promise.all([drafts?.now(), noteKnown()])
      await forgetResumed()
    },
    /** What is typed from here on is kept again. */
    goOn() {
      keeping = true
      keepDraft()
    },
    isKeeping: () => keeping,
    /** Something was saved without a network: whether there is anything else by now. */
    isOverSaved: () => saved && !isSaved(describe()!),
    /** Its person reads that it is saved, although it waits here. */
    async setAside() {
      const { fields, before, achieved, at, files = [] } = (keeping && describe()) || {}
      if (!fields) return
      saved = { fields, before, achieved, at, photos: files.flatMap(({ kept }) => kept ?? []) }
      await drafts?.now()
    },
    /** There is no room for it on the phone. */
    isLost: () => !!drafts?.isRefused(),
    restored: () => restored,
    offerTo: (next: FormStore, draft: Draft, saved?: boolean) => drafts?.offerTo(next.keptAs, draft, saved),
    /** What waits for another record, the newest last. */
    leftFor: async (next: FormStore) => ((await drafts?.offers(next.keptAs)) ?? []).map(({ draft }) => draft),
    /** Another record stands in the place of this new one: what was typed is offered there, and ends here. */
    async giveTo(next: FormStore, takes: (field: string) => boolean) {
      const { fields, first, files, at } = describe() ?? {}
      if (!fields) return
      const taken = Object.fromEntries(Object.entries(fields).filter(([field]) => takes(field)))
      if (!(await drafts?.offerTo(next.keptAs, { fields: taken, before: first, files, at }))) return
      saved = undefined
      keeping = false
      await drafts?.now()
    },
    /** The form has moved to another store, with the files that waited in the old one. */
    async follow(waiting: Waiting[], keptUnder: string) {
      await drafts?.moveTo(name(), opened.value.isNew ? form.id() : '')
      // The list of files is another one now.
      mediaKey.value = ''
      const others = known
      await noteKnown()
      await nextTick()
      await resumeFiles(waiting, keptUnder ? [keptUnder] : [], others)
      mediaKey.value = opened.value.key ?? ''
      await drafts?.now()
      await forgetResumed()
    },
  }
}
