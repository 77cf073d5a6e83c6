/* What is typed into a form outlives it: kept while it is filled in, offered when its record is opened again. */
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

interface Around {
  page: Page
  table: FormTable
  form: Form
  files: ReturnType<typeof filesOf>
  store(): FormStore
  /** The files are kept on the phone at once, as those of this kind of record. */
  onPhone(): boolean
  /** What the record that is open is called, where it tells that itself, and what it was called before. */
  names?: () => string[]
}

export function keepsTyping({ page, table, form, files, store, onPhone, names = () => [] }: Around) {
  const { record, state, opened } = form
  const mediaKey = ref('')
  /** The draft is to be written: there may be something that is neither saved nor thrown away. */
  let keeping = false
  /** What of it was saved without a network. */
  let saved: Draft['saved']
  /** Where its photos lie that the phone's table has. */
  let here: string[] = []
  const called = () =>
    (names().length ? names() : [store().keptAs, ...(store().begunAs ?? [])]) as [string, ...string[]]
  const name = () => called()[0]
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  /** When the typed words became what they are. */
  let last = { words: '', at: '' }
  const wordsNow = () => JSON.stringify(form.typedSoFar()?.fields)
  function describe(): Draft | undefined {
    const waiting = files.waitingOnline()
    if (!keeping) return savedIn({ files: waiting, here, saved })
    const typed = form.typedSoFar()
    const isNew = !!opened.value.isNew
    // Photos alone go up with a record that the phone has.
    if (!typed && !waiting.length && !(isNew && here.length) && !saved) return undefined
    const words = wordsNow()
    if (words !== last.words) last = { words, at: timeText() }
    return { ...(isNew && { id: form.id() }), fields: {}, ...typed, files: waiting, here, at: last.at, saved }
  }
  const offered = table.drafts !== 'returned' && !!store().keptAs
  const drafts = offered ? draftsOf(table.name ?? page.ref.route, describe, () => tellFull(page)) : undefined
  const keepDraft = () => void (keeping && drafts?.changed())
  if (drafts) {
    watch(record, keepDraft)
    whenHidden(() => drafts.now())
    onBeforeUnmount(() => drafts.now())
  } else if (table.drafts === 'returned') keepReturned(table, form)

  const { choosing, choose } = asksWhose(table)

  const leftIn = (draft: Draft): Left => ({
    name: nameIn(table, { ...record, ...draft.first, ...draft.fields }),
    at: draft.at,
    sent: isUnanswered(draft.achieved ?? nothing()),
    photos: photosOf(draft).length > 0 || files.hasPhotos(draft.fields),
  })
  /** What is back in the form; false: nothing of it. Nothing: the person has not said, and all stays as it is. */
  async function takesUp(offers: Offer[], n: number): Promise<Draft | false | undefined> {
    const draft = offers.map(({ draft }) => draft).reduce(joined)
    // Some may have gone up since.
    draft.here = (await unsentAt(draft.here)).map(liesAt)
    const hasFiles = !!draft.files?.length || draft.here.length > 0
    // It has arrived after all.
    const isOver = !!draft.saved && !isSaved(draft)
    if (!hasFiles && !isOver && !Object.keys(draft.achieved?.steps ?? {}).length && !form.adds(draft)) return false
    const restores =
      isSaved(draft) || offers.some(({ saving }) => saving) || (await asksToRestore(page, n, leftIn(draft)))
    if (restores === undefined) return undefined
    const taken = restores ? draft : savedIn(draft)
    if (!taken) return false
    if (!restores) await dropPhotos(draft, draft.saved)
    if (opened.value.isNew && draft.id && draft.id !== form.id()) await form.load(draft.id)
    return (state.value === 'ready' && (await form.restore(taken, choose)) && taken) || undefined
  }
  /** Those of new records that have become this one: the answer to their save was lost. */
  async function madeOf(left: Offer[], known: Offer[]): Promise<Offer[]> {
    const keys = Object.values(opened.value.record ?? {})
    const isThis = async ({ place, draft }: Offer) => {
      if (known.some((offer) => offer.place === place)) return false
      const { tries } = draft.achieved ?? nothing()
      if (!tries.length || keys.includes(draft.id)) return !!tries.length
      const there = await arrived(tries, store().find)
      return !!there && keys.includes(foundKey(there.found))
    }
    const are = await Promise.all(left.map(isThis))
    return left.filter((_, n) => are[n])
  }
  async function goOnWith(offers: Offer[]): Promise<void> {
    saved = undefined
    here = []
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
      here = draft.here ?? []
      await takePhotos(draft.files)
      last = { words: wordsNow(), at: draft.at ?? timeText() }
      saved = draft.saved
    }
    keeping = true
    // Until all of it is in the draft of now, it lies where it was.
    const places = from.map(({ place }) => place)
    await drafts?.begin(name(), isNew ? form.id() : '', places)
    await leaveTable()
  }
  /** They may have been taken with a network and are needed without one, or the other way round. */
  async function takePhotos(waited: Waiting[] = []): Promise<void> {
    // The table may have some already: a full phone could not note that they went there.
    if (onPhone()) here = [...new Set([...here, ...waited.map(liesAt)])]
    const rows = await unsentAt(here)
    if (onPhone()) await takeOver(rows, waited, opened.value.key!)
    else files.resume([...waited, ...rows.map(asWaiting)])
  }
  /** They are noted in the draft, or with their record: a full phone has only its table until then. */
  async function leaveTable(): Promise<void> {
    if (onPhone() || !here.length || drafts?.isRefused()) return
    await forgetRows(await unsentAt(here))
    here = []
  }
  /** The person does not want this draft any more. */
  async function forgetThat(offer: Offer) {
    await files.drop(offer.draft.fields)
    await forgetOffer(offer)
  }
  /** The person does not want what is in the form. What was `saved` before stays, unless `all` of it is to go. */
  async function forget(all = false): Promise<void> {
    if (all) saved = undefined
    keeping = false
    await files.drop(record)
    await dropPhotos({ files: files.waitingOnline(), here }, saved)
    await drafts?.now()
  }

  /** Nor what waits for another record, but for what was saved of it. */
  async function forgetFor(next: FormStore): Promise<void> {
    for (const offer of (await drafts?.offers(next.keptAs)) ?? []) if (!offer.saving) await forgetSince(offer)
  }

  /** `came`: told as soon as the record is there. */
  async function load(came = () => {}): Promise<void> {
    const offersNow = () => drafts?.offers(name(), called().slice(1), store().isBegun) ?? []
    const before = name()
    let offers = await offersNow()
    const isFree = ({ saving }: Offer) => !saving
    if (!(await form.load(offers.find(isFree)?.draft.id || NewGuid()))) return
    came()
    // Some records tell only now what they are called.
    if (name() !== before) offers = await offersNow()
    if (opened.value.isNew) offers = offers.filter(isFree)
    else if (drafts) offers = [...offers, ...(await madeOf(await drafts.ofNew(), offers))]
    restored = form.locked() ? undefined : goOnWith(offers)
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
    /** `places`: of photos that came onto the phone here, or are deleted. */
    async filesChanged(places: string[] = [], came = false) {
      here = [...here.filter((place) => !places.includes(place)), ...(came ? places : [])]
      // The next one may take the camera, and the phone the app.
      if (came && keeping) void drafts?.now()
      else keepDraft()
      if (!came || onPhone()) return
      // The form went on with a network while it was chosen.
      await takePhotos()
      await drafts?.now()
      await leaveTable()
    },
    now: async () => drafts?.now(),
    during: <T>(save: Promise<T>): Promise<T> => drafts?.during(save) ?? save,
    forget,
    forgetFor,
    /** What was typed is saved, or waits elsewhere: nothing of it is kept here any more. */
    async end() {
      // On the phone they are its record's. A full one may still have in its table what goes to the server now.
      const sent = onPhone() ? [] : [...here, ...files.waitingOnline().map(liesAt)]
      saved = undefined
      keeping = false
      here = []
      await drafts?.now()
      if (sent.length) await forgetRows(await unsentAt(sent))
    },
    /** What is typed from here on is kept again. */
    goOn() {
      keeping = true
      keepDraft()
    },
    isKeeping: () => keeping,
    /** Some go when it is given up. */
    hasPhotos: () => photosOf({ files: files.waitingOnline(), here }).some((photo) => !saved?.photos.includes(photo)),
    /** Something was saved without a network: whether there is anything else by now. */
    isOverSaved: () => saved && !isSaved(describe()!),
    /** Its person reads that it is saved, although it waits here. */
    async setAside() {
      const draft = keeping && describe()
      if (!draft) return
      const { fields, before, achieved, at } = draft
      const earlier = saved
      saved = { fields, before, achieved, at, photos: photosOf(draft) }
      await drafts?.now()
      if (drafts?.isRefused()) saved = earlier
    },
    /** There is no room for it on the phone. */
    isLost: () => !!drafts?.isRefused(),
    restored: () => restored,
    offerTo: (next: FormStore, draft: Draft, saved?: boolean) =>
      drafts?.offerTo(next.keptAs, { ...draft, here }, saved),
    /** What waits for another record, the newest last. Its photos lie on the phone under the key `owner` from here on. */
    async leftFor(next: FormStore, owner: string) {
      const offers = async () => (await drafts?.offers(next.keptAs)) ?? []
      // The caller fills its form with these drafts: ask first, and discard what the user does not want.
      for (const offer of await offers()) {
        const isAsked = !offer.saving && !isSaved(offer.draft)
        if (isAsked && (await asksToRestore(page, 0, leftIn(offer.draft))) === false) await forgetSince(offer)
      }
      const left = await offers()
      await Promise.all(left.map((offer) => putInTable(offer, owner)))
      return left.map(({ draft }) => draft)
    },
    /** Another record stands in the place of this new one: what was typed is offered there, and ends here. */
    async giveTo(next: FormStore, takes: (field: string) => boolean) {
      const { fields, first, files, here, at } = describe() ?? {}
      if (!fields) return
      const taken = Object.fromEntries(Object.entries(fields).filter(([field]) => takes(field)))
      if (!(await drafts?.offerTo(next.keptAs, { fields: taken, before: first, files, here, at }))) return
      saved = undefined
      keeping = false
      await drafts?.now()
    },
    /** The form has moved to another store, with the files that waited in the old one. */
    async follow(waiting: Waiting[]) {
      await drafts?.moveTo(name(), opened.value.isNew ? form.id() : '')
      // The list of files is another one now.
      mediaKey.value = ''
      await nextTick()
      await takePhotos(waiting)
      mediaKey.value = opened.value.key ?? ''
      await drafts?.now()
      await leaveTable()
    },
  }
}
