/* What is typed into a form outlives it: kept while it is filled in, offered when its record is opened again. */
import { nextTick, onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import { keepTyped, tellFull, whenHidden } from '@/common/script/typed'
import {
  asWaiting,
  dropLocalMedia,
  forgetUnsent,
  moveLocalMedia,
  takeOver,
  unsentMedia,
} from '@/components/m-video/localMedia'
import { NewGuid } from '@/core/ids'
import { timeText } from '@/core/dates'
import type { Page, Row } from '@/platform/types'
import { choicesOf, type Choice, type Chosen } from '../choices'
import { askAnew, asksToRestore, draftsOf, forgetOffer, photosOf, type Draft, type Left, type Offer } from './draft'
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
  onPhone(): string
  /** What the record that is open is called, where it tells that itself, and what it was called in earlier builds. */
  names?: () => string[]
}

export function keepsTyping({ page, table, form, files, store, onPhone, names = () => [] }: Around) {
  const { record, state, opened } = form
  const mediaKey = ref('')
  /** Files of a draft that are not back in their lists yet. */
  let awaited: Waiting[] = []
  /** Others of them lie on the phone under this key, which is not that of the record. */
  let keptUnder = ''
  /** The draft is to be written: there may be something that is neither saved nor thrown away. */
  let keeping = false
  const called = () =>
    (names().length ? names() : [store().keptAs, ...(store().begunAs ?? [])]) as [string, ...string[]]
  const name = () => called()[0]
  /** A save waits for the photos of the draft. */
  let restored: Promise<void> | undefined

  /** When the typed words became what they are. */
  let last = { words: '', at: '' }
  function describe(): Draft | undefined {
    if (!keeping) return undefined
    const typed = form.typedSoFar()
    const waiting = [...awaited, ...files.waitingOnline()]
    const isNew = !!opened.value.isNew
    // On the phone the photos of a new record are kept under its key alone.
    const photos = isNew && onPhone() && files.waiting() > 0
    if (!waiting.length && !typed && !photos && !keptUnder) return undefined
    const words = JSON.stringify([typed?.fields, waiting.length])
    if (words !== last.words) last = { words, at: timeText() }
    const places = { ...(isNew && { id: form.id() }), ...(keptUnder && { keptUnder }) }
    return { ...places, fields: {}, ...typed, files: waiting, at: last.at }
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
  /** Whether the draft is back in the form. Nothing: the person has not said, and it stays as it is. */
  async function takesUp({ draft, saving }: Offer, n: number): Promise<boolean | undefined> {
    const hasFiles =
      !!draft.files?.length || (opened.value.isNew ? !!onPhone() : (await unsentMedia(elsewhere(draft))).length > 0)
    const of = { ...record, ...draft.first, ...draft.fields }
    const left: Left = {
      name: nameIn(table, of),
      at: draft.at,
      sent: isUnanswered(achievedBefore(draft.achieved)),
      photos: hasFiles || files.hasPhotos(draft.fields),
    }
    // It has arrived after all.
    if (!hasFiles && !Object.keys(draft.achieved?.steps ?? {}).length && !form.adds(draft)) return false
    const restores = saving || (await asksToRestore(page, n, left))
    if (!restores) return restores
    if (opened.value.isNew && draft.id && draft.id !== form.id()) await form.load(draft.id)
    return (state.value === 'ready' && (await form.restore(draft, choose))) || undefined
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
    let from: Offer | undefined
    for (const [n, offer] of offers.entries()) {
      const taken = await takesUp(offer, n)
      // The page closed before the person answered: the drafts stay as they are, for the next time.
      if (taken === undefined) return
      if (taken) {
        from = offer
        break
      }
      await forget(offer)
    }
    const { isNew } = opened.value
    if (from) {
      awaited = from.draft.files ?? []
      keptUnder = elsewhere(from.draft)
      last = { words: JSON.stringify([form.typedSoFar()?.fields, awaited.length]), at: from.draft.at ?? timeText() }
    } else if (isNew && offers.length) {
      // Under the key of what was given up there may be a record.
      await form.load(NewGuid())
    }
    keeping = true
    await drafts?.begin(name(), isNew ? form.id() : '', from?.place)
    if (!from) return
    await nextTick()
    await resumeFiles(awaited, isNew ? form.id() : keptUnder)
    keptUnder = ''
    keepDraft()
  }
  /** The files may have been taken with a network and are needed without one, or the other way round. */
  async function resumeFiles(waited: Waiting[], under: string) {
    if (onPhone()) {
      const owner = opened.value.key || form.id()
      if (waited.length) await takeOver(waited, owner)
      if (under && under !== owner) await moveLocalMedia(under, owner)
      awaited = []
      return
    }
    files.resume(waited)
    awaited = []
    const there = (await unsentMedia(under)).map(asWaiting)
    if (!there.length) return
    files.resume(there)
    // Noted in the draft before the phone's own table forgets them.
    await drafts?.now()
    await forgetUnsent(under)
  }
  /** The person does not want it any more: what is in the form, or a draft. */
  async function forget(offer?: Offer) {
    if (!offer) {
      keeping = false
      await files.drop(record, files.waitingOnline())
      await drafts?.now()
      if (opened.value.isNew) await dropLocalMedia(form.id())
      return
    }
    await files.drop(offer.draft.fields, [])
    await forgetOffer(offer, ownKey())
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
      keeping = false
      await drafts?.now()
      askAnew(page)
      await load(came)
    },
    keepDraft,
    now: async () => drafts?.now(),
    during: <T>(save: Promise<T>): Promise<T> => drafts?.during(save) ?? save,
    forget: () => forget(),
    /** Neither is there anything left to keep, nor is it wanted. */
    end() {
      keeping = false
      void drafts?.now()
    },
    /** What is typed from here on is kept again. */
    goOn() {
      keeping = true
      keepDraft()
    },
    isKeeping: () => keeping,
    /** There is no room for it on the phone. */
    isLost: () => !!drafts?.isRefused(),
    restored: () => restored,
    offerTo: (next: FormStore, draft: Draft) => drafts?.offerTo(next.keptAs, draft),
    /** What waits for another record, the newest last. */
    leftFor: async (next: FormStore) => ((await drafts?.offers(next.keptAs)) ?? []).map(({ draft }) => draft),
    /** Another record stands in the place of this new one: what was typed is offered there, and ends here. */
    async giveTo(next: FormStore, takes: (field: string) => boolean) {
      const { fields, first, files, at } = describe() ?? {}
      if (!fields) return
      const taken = Object.fromEntries(Object.entries(fields).filter(([field]) => takes(field)))
      await drafts?.offerTo(next.keptAs, { fields: taken, before: first, files, at })
      keeping = false
      await drafts?.now()
    },
    /** The form has moved to another store, with the files that waited in the old one. */
    async follow(waiting: Waiting[], keptUnder: string) {
      await drafts?.moveTo(name(), opened.value.isNew ? form.id() : '')
      // The list of files is another one now.
      mediaKey.value = ''
      await nextTick()
      await resumeFiles(waiting, keptUnder)
      mediaKey.value = opened.value.key ?? ''
      keepDraft()
    },
  }
}
