/* What was typed into a form that ended without a save, as when the phone threw the page away, and the question whether
   to go on with it. */
import { session } from '@/common/script/session'
import { dropRows, dropWaiting, liesAt, takeOver, unsentAt } from '@/components/m-video/localMedia'
import { localDate, timeText } from '@/core/dates'
import { kept, keepWriting } from '@/platform/kept'
import type { Page, PageRef, Row } from '@/platform/types'
import type { Waiting } from './files'
import type { Typed } from './laidOver'
import { nothing } from './saving'

export interface Draft extends Typed {
  /** Key of a new record. */
  id?: string
  /** When something was typed last. */
  at?: string
  /** Its photos that wait for the server. */
  files?: Waiting[]
  /** Where those lie that the phone's table has, whatever the key of their record is by now. */
  here?: string[]
  /** What of it was saved without a network: nobody is asked about that, and it stays when the rest is given up. */
  saved?: Saved
}
export interface Saved extends Pick<Draft, 'fields' | 'before' | 'achieved' | 'at'> {
  /** Where they lie on the phone. */
  photos: string[]
}
type Photos = Pick<Draft, 'files' | 'here'>
/** Where they lie. */
export const photosOf = ({ files = [], here = [] }: Photos): string[] => [...files.map(liesAt), ...here]
/** Nothing was typed since that, and no photo was taken. */
export const isSaved = (draft: Draft): boolean =>
  !!draft.saved && draft.saved.at === draft.at && photosOf(draft).every((photo) => draft.saved!.photos.includes(photo))
/** What of it was saved without a network, and nothing that came since. */
export const savedIn = ({ saved, files = [], here = [] }: Photos & Pick<Draft, 'saved'>): Draft | undefined =>
  saved && {
    ...saved,
    files: files.filter((file) => saved.photos.includes(liesAt(file))),
    here: here.filter((photo) => saved.photos.includes(photo)),
    saved,
  }
/** Nobody wants its photos any more, but for those that were `saved`. */
export async function dropPhotos({ files = [], here = [] }: Photos, saved?: Saved): Promise<void> {
  const isLeft = (photo: string) => !saved?.photos.includes(photo)
  await dropWaiting(files.filter((file) => isLeft(liesAt(file))))
  await dropRows(await unsentAt(here.filter(isLeft)))
}
/** What was left of one record in two places. `later`: over the words of the other. */
export function joined(first: Draft, later: Draft): Draft {
  // What had been there before the earlier words.
  const since = Object.entries(later.before ?? {}).filter(([field]) => !(field in first.fields))
  const [one, other] = [first.achieved ?? nothing(), later.achieved ?? nothing()]
  return {
    ...first,
    ...later,
    fields: { ...first.fields, ...later.fields },
    before: (first.before || later.before) && { ...Object.fromEntries(since), ...first.before },
    achieved: (first.achieved || later.achieved) && {
      steps: { ...one.steps, ...other.steps },
      sent: { ...one.sent, ...other.sent },
      tries: [...one.tries, ...other.tries],
    },
    files: [...(first.files ?? []), ...(later.files ?? [])],
    here: [...(first.here ?? []), ...(later.here ?? [])],
  }
}

/** "今天 16:05", "3月17日 16:05". */
export function whenTyped(at: string): string {
  const [day = '', time = ''] = at.split(' ')
  const date = localDate(day)
  const named = day === timeText().slice(0, 10) ? '今天' : date && `${date.getMonth() + 1}月${date.getDate()}日`
  return `${named ?? ''} ${time.slice(0, 5)}`.trim()
}

/** What a person is told of a draft before he decides. */
export interface Left {
  /** '': it has none yet. */
  name: string
  at?: string
  /** It was sent, and nobody knows whether it has arrived. */
  sent: boolean
  /** Its photos wait on the phone. */
  photos: boolean
}

/** Nothing: the page has closed. */
async function askToRestore(page: Page, { name, at, sent, photos }: Left): Promise<boolean | undefined> {
  const title = '提示'
  const called = name && `“${name}”`
  const time = at ? `（${whenTyped(at)}）` : ''
  const text = sent
    ? `${called || '上次填写的内容'}${time}没有收到服务器的答复，可能已经保存。是否恢复并继续？不会重复保存。`
    : `${called}上次填写的内容没有保存，是否恢复？${time}`
  const answer = await page.dialog({ title, text, ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' || undefined
  // The back key answers "cancel" as well, perhaps by mistake, and a deleted draft is gone for good.
  const there = `如果服务器已经保存，记录不受影响${photos ? '，但可能缺少照片' : ''}。`
  const gone = sent
    ? `手机上保留的内容将被删除，无法找回。${there}`
    : `上次填写的内容${photos ? '和照片' : ''}将被删除，无法找回。`
  const sure = { title, text: gone, ok: '删除', cancel: '恢复' }
  const given = await page.dialog(sure)
  return given === 'dismissed' ? undefined : given === 'cancel'
}
/** What a page says of all its drafts. */
const about = new WeakMap<PageRef, Left>()
export const tellOfDrafts = (page: Page, left: Left) => void about.set(page.ref, left)
interface Answer {
  restores: Promise<boolean | undefined>
  /** When the user discarded the drafts. */
  discardedAt?: string
}
function ask(page: Page, left: Left): Answer {
  const answer: Answer = {
    restores: askToRestore(page, left).then((restores) => {
      if (restores === false) answer.discardedAt = timeText()
      return restores
    }),
  }
  return answer
}
/** The forms of one page share a question. */
const asked = new WeakMap<PageRef, Answer[]>()
/** `n`: which of several drafts. Input typed after the user discarded a draft is restored without a question. */
export async function asksToRestore(page: Page, n: number, left: Left): Promise<boolean | undefined> {
  const answers = asked.get(page.ref) ?? []
  asked.set(page.ref, answers)
  const { discardedAt } = answers[n] ?? {}
  if (discardedAt && left.at && left.at >= discardedAt) return true
  return (answers[n] ??= ask(page, about.get(page.ref) ?? left)).restores
}
/** He is in the middle of it, and goes on with all that he has left by now. */
export const goesOn = (page: Page) => {
  const restores = Promise.resolve(true)
  asked.set(page.ref, [{ restores }, { restores }])
}
/** The page begins another record: what was said of the drafts before says nothing of the next ones. */
export const askAnew = (page: Page) => void asked.delete(page.ref)

/** Saves of this app that are on their way; their page may have closed. */
const underWay = new Set<string>()
/** The form that writes at a place: the last one that has taken up what lies there. */
const writers = new Map<string, object>()

/** How the places of this person's drafts begin. */
const mine = () => `draft:${session.userId()}:`
/** Between the name of a new record's draft and its key. */
const NEW = ':new:'

/** Whether something was typed for that record and not saved. `forms`: how the names of its forms begin. */
export async function isDrafted(forms: string[], record: string): Promise<boolean> {
  const places = (await Promise.all(forms.map((form) => kept.keys(mine() + form)))).flat()
  return places.some((place) => place.endsWith(`:${record}`) || place.includes(`:${record}${NEW}`))
}
/** Whether a form holds words of that record which no save has taken. `who`: who has typed them. */
export async function isTyped(form: string, record: string, who = session.userId()): Promise<boolean> {
  const place = `draft:${who}:${form}:${record}`
  const places = [place, ...(await kept.keys(place + NEW))]
  const drafts = await Promise.all(places.map((place) => kept.get<Draft>(place)))
  return drafts.some((draft) => draft && !isSaved(draft) && Object.keys(draft.fields).length > 0)
}

/** A draft and where it lies. */
export interface Offer {
  place: string
  draft: Draft
  /** It is on its way up. */
  saving: boolean
}

async function offersAt(places: string[]): Promise<Offer[]> {
  const found = await Promise.all(places.map(async (place) => ({ place, draft: await kept.get<Draft>(place) })))
  return (
    found
      .flatMap(({ place, draft }) => (draft ? [{ place, draft, saving: underWay.has(place) }] : []))
      // What was typed into a new record after its save has no record that could be found again.
      .map(({ draft: { before, ...draft }, ...offer }) => ({
        ...offer,
        draft: draft.gone || draft.copied || !offer.place.includes(NEW) ? { ...draft, before } : draft,
      }))
      .sort((one, other) => (one.draft.at ?? '').localeCompare(other.draft.at ?? ''))
  )
}

/** Deletes a draft that nobody wants any more, with its photos. */
export async function forgetOffer({ place, draft }: Offer): Promise<void> {
  await dropPhotos(draft)
  // Nor does a form that was left during its save write it anew.
  writers.delete(place)
  await kept.remove(place)
}

/** The same of what was typed since it was `saved`. */
export async function forgetSince(offer: Offer): Promise<void> {
  const { place, draft } = offer
  if (!draft.saved) return forgetOffer(offer)
  await dropPhotos(draft, draft.saved)
  await kept.set(place, savedIn(draft))
}

/** Photos that wait for the server are in sight without a network, too. */
export async function putInTable({ place, draft: { files = [] }, saving }: Offer, owner: string): Promise<void> {
  if (!files.length || saving) return
  const names = files.map(liesAt)
  await takeOver(await unsentAt(names), files, owner)
  const there = (await unsentAt(names)).map(liesAt)
  const draft = await kept.get<Draft>(place)
  const left = files.filter((file) => !there.includes(liesAt(file)))
  if (draft) await kept.set(place, { ...draft, files: left, here: [...(draft.here ?? []), ...there] })
}

// ---- pages of several forms, whose drafts share a name
export interface Shared extends Offer {
  name: string
}
/** What such pages have left, by how their names begin. */
export async function leftUnder(begins: string): Promise<Shared[]> {
  const at = (place: string) => place.indexOf(`:${begins}`)
  const places = (await kept.keys(mine())).filter((place) => at(place) > 0)
  const nameIn = (place: string) => place.slice(at(place) + 1).split(NEW)[0]!
  return (await offersAt(places)).map((offer) => {
    const name = nameIn(offer.place)
    return { ...offer, name, saving: offer.saving || underWay.has(name) }
  })
}
/** They belong to the page of another name from here on. `as`: what they become there. */
export async function moveUnder(name: string, left: Shared[], as = (offer: Offer): Draft => offer.draft) {
  for (const offer of left)
    if (await kept.set(offer.place.replace(`:${offer.name}`, `:${name}`), as(offer))) await kept.remove(offer.place)
}
/** Nobody is asked about what the page of this name is saving. */
export function whileSaving<T>(name: string, save: Promise<T>): Promise<T> {
  underWay.add(name)
  return save.finally(() => underWay.delete(name))
}

/**
 * The drafts of one form, under the form's own name: two forms never share one. A record that is there has one draft,
 * each new one has its own. `describe` gives what there is to keep. Until `begin` nothing is written: a draft lies
 * untouched while its person is asked about it. `failed`: it could not be written.
 */
export function draftsOf(form: string, describe: () => Draft | undefined, failed?: () => void) {
  const me = {}
  const placeOf = (record: string) => `${mine()}${form}:${record}`
  const newOf = (record: string) => placeOf(record) + NEW
  let place = ''
  let writer: ReturnType<typeof keepWriting> | undefined
  const isMine = () => !!writer && writers.get(place) === me
  const now = async () => void (isMine() && (await writer!.now()))
  function writeAt(next: string) {
    place = next
    writers.set(place, me)
    writer = keepWriting(place, describe, failed)
  }

  return {
    /**
     * What was left for this record, the newest last. `older`: names under which it may have been begun; `isThis`: what
     * was typed there is of this record.
     */
    async offers(record: string, older: string[] = [], isThis: (typed: Row) => boolean = () => true): Promise<Offer[]> {
      const names = [record, ...older]
      const begun = await Promise.all(names.map((name) => kept.keys(newOf(name))))
      const left = await offersAt([...names.map(placeOf), ...begun.flat()])
      const isOlder = ({ place }: Offer) => older.some((name) => place.startsWith(placeOf(name)))
      return left.filter((offer) => !isOlder(offer) || isThis({ ...offer.draft.first, ...offer.draft.fields }))
    },
    /** What was left of new records, whatever they are called. */
    ofNew: async () => offersAt((await kept.keys(placeOf(''))).filter((place) => place.includes(NEW))),
    /** From here on what is typed is kept. `id`: of a new record; `from`: drafts that go on in this one. */
    async begin(record: string, id: string, from: string[] = []): Promise<void> {
      writeAt(id ? newOf(record) + id : placeOf(record))
      if (!from.length) return
      // A form that was left during its save writes there no more.
      for (const one of from) writers.set(one, me)
      await now()
      // A full phone keeps the old ones.
      if (!writer!.isRefused()) await Promise.all(from.filter((one) => one !== place).map(kept.remove))
    },
    changed: () => void (isMine() && writer!.changed()),
    /** Resolves when it is on the disk. */
    now,
    isRefused: () => isMine() && writer!.isRefused(),
    /** Until that is over, nobody is asked about what is on its way. */
    async during<T>(save: Promise<T>): Promise<T> {
      return place ? whileSaving(place, save) : save
    },
    drop: (at: string) => kept.remove(at),
    /** The record is known by another name from here on. */
    async moveTo(record: string, id: string): Promise<void> {
      const before = { place, writer }
      if (!before.writer || (id ? newOf(record) + id : placeOf(record)) === place) return
      writeAt(id ? newOf(record) + id : placeOf(record))
      await now()
      await before.writer.drop()
    },
    /**
     * Adds to the draft of another record: it is offered when this form opens that, or stands there at once if it was
     * `saved` here. false: there was no room for it.
     */
    async offerTo(record: string, more: Draft, saved = false): Promise<boolean> {
      const there = await kept.get<Draft>(placeOf(record))
      const all = joined(there ?? { fields: {} }, more)
      // He may have deleted some.
      all.here = (await unsentAt(all.here)).map(liesAt)
      const { fields, before, achieved } = all
      const photos = photosOf(all)
      // An empty one would say that something is left to do.
      if (!photos.length && !Object.keys(fields).length && !achieved) return !there || kept.remove(placeOf(record))
      const at = more.at ?? ((!Object.keys(more.fields).length && there?.at) || timeText())
      if (saved) all.saved = { fields, before, achieved, at, photos }
      return kept.set(placeOf(record), { ...all, at })
    },
  }
}
