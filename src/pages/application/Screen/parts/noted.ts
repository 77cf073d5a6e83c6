/*
 * Progress of a patrol that is not completely saved: which of its parts the server has stored. The progress is kept on
 * the phone, so that a retry continues from there even after the app was closed. Drafts of such patrols are moved here,
 * too.
 */
import { reactive } from 'vue'
import type { PatrolRecord } from '@/core/records'
import { CHANGED, WRITTEN_OFF } from '@/core/review'
import { CHANGE, patrolForm, WRITE_OFF } from '@/hazard/review/patrolForm'
import { begunAsNew, filedAt } from '@/hazard/review/unfinished'
import { kept } from '@/platform/kept'
import type { Page, Row } from '@/platform/types'
import {
  askAnew,
  asksToRestore,
  forgetOffer,
  leftUnder,
  moveUnder,
  photosOf,
  type Left,
  type Offer,
} from '@/record/form/draft'
import { isUnanswered, nothing } from '@/record/form/saving'
import type { Filed, Part } from './filing'

export interface Noted extends Filed {
  /** The form that the declaration was last saved with, and the input that was saved. */
  by: string
  typed: Row
}

/** Name of the declaration form for an answer (`ISYHDCHANGE`). '': that answer needs no declaration. */
const formOf = (answer: unknown) => ({ [CHANGED]: CHANGE, [WRITTEN_OFF]: WRITE_OFF })[String(answer)] ?? ''
const notedOf = ({ GUID = '', DECLAREGUID = '', ISYHDCHANGE }: Partial<PatrolRecord>): Noted => ({
  XC_RECORDGUID: GUID,
  DECLAREGUID: GUID && DECLAREGUID,
  ZhdGuid: '',
  by: GUID && formOf(ISYHDCHANGE),
  typed: {},
})

// ---- drafts of patrols
/** Describes all drafts of one patrol for the question whether to restore them. `name`: the point's name, if known. */
export function leftOf(offers: Offer[], name = ''): Left {
  const drafts = offers.map(({ draft }) => draft)
  const named = drafts.map(({ first, fields }) => fields.DISASTERUNITNAME || first?.DISASTERUNITNAME)
  return {
    name: name || String(named.find(Boolean) ?? ''),
    at: drafts.at(-1)?.at,
    sent: drafts.some(({ achieved }) => isUnanswered(achieved ?? nothing())),
    photos: drafts.some((draft) => photosOf(draft).length > 0),
  }
}

/**
 * Asks the user about new points that an earlier page left unsaved, until one is restored or all are discarded. The
 * drafts and the progress of a restored one move to this page's draft key, `name`. `prefix`: how the draft keys of new
 * points begin. `undefined`: the page closed before the user answered.
 */
export async function takeUpNew(page: Page, name: string, prefix: string): Promise<true | undefined> {
  const drafts = (await leftUnder(prefix)).filter(({ saving }) => !saving)
  const [first] = drafts
  if (!first) return true
  const ofFirst = drafts.filter((offer) => offer.name === first.name)
  // The forms of the page ask the same question, and reuse this answer.
  askAnew(page)
  const restores = await asksToRestore(page, 0, leftOf(ofFirst))
  if (restores === undefined) return undefined
  const progress = restores && (await kept.get<Noted>(filedAt(first.name)))
  if (progress) await kept.set(filedAt(name), progress)
  await (restores ? moveUnder(name, ofFirst) : Promise.all(ofFirst.map((offer) => forgetOffer(offer))))
  await kept.remove(filedAt(first.name))
  return restores || takeUpNew(page, name, prefix)
}

/**
 * Moves the drafts of a new point to its task. The save of the point got no response but did arrive, and the server has
 * created a task for it. `name`: draft key of the task's patrol; `listed`, `point`: record and point from the task
 * list.
 */
export async function takeOverNew(name: string, listed: Partial<PatrolRecord>, point: Row): Promise<void> {
  for (const { name: from, record, left } of await begunAsNew(listed, point)) {
    if (left.some(({ saving }) => saving)) continue
    // The record was sent together with the declaration: note it as an unconfirmed save of the record's own form.
    const typed = { ...record, DECLAREGUID: listed.DECLAREGUID }
    await moveUnder(name, left, ({ place, draft }) =>
      record && place.includes(`:${patrolForm.name}:`)
        ? { ...draft, achieved: { ...nothing(), tries: [{ data: {}, typed, at: draft.at ?? '' }] } }
        : draft,
    )
    await kept.remove(filedAt(from))
  }
}

/**
 * Tracks which parts of a patrol the server has stored. `name`: the patrol's draft key; `listed`: its record from the
 * task list; `offer` stores input as a draft of a form, to be restored when that form is opened.
 */
export function noteFiled(
  name: string,
  listed: Partial<PatrolRecord>,
  offer: (form: string, typed: Row) => Promise<unknown>,
) {
  const storageKey = filedAt(name)
  const filed = reactive(notedOf(listed))
  function reached(now: Partial<Noted>): void {
    Object.assign(filed, now)
    void kept.set(storageKey, filed)
  }
  return {
    filed,
    reached,
    /** Continues from the progress of an earlier page, unless the task list already has the record. */
    async resume(): Promise<void> {
      const earlier = await kept.get<Noted>(storageKey)
      if (earlier && !listed.GUID) Object.assign(filed, earlier)
    },
    /** Deletes the progress: the patrol is completely saved, or the user discarded it. */
    over: () => kept.remove(storageKey),
    /**
     * Key of the declaration that belongs to an answer. '': the declaration was saved with the form of another answer.
     */
    declaredAs: (answer: string) => (formOf(answer) === filed.by ? filed.DECLAREGUID : ''),
    /**
     * Takes over the keys of a record that the server has and the task list did not show yet. If it refers to a
     * colleague's declaration, the input of our own one is offered as a draft of theirs. Returns whether the keys
     * changed.
     */
    async hear(record: Partial<PatrolRecord>): Promise<boolean> {
      const { DECLAREGUID } = record
      if (filed.XC_RECORDGUID || !DECLAREGUID || filed.DECLAREGUID === DECLAREGUID) return false
      if (filed.DECLAREGUID) {
        await offer(filed.by, filed.typed)
        await kept.remove(storageKey)
      }
      Object.assign(filed, notedOf(record))
      return true
    },
    /** Wraps a declaration form, which counts as unsaved once the other declaration form has overwritten it. */
    asLast: (form: Part & { changed(): Row }, by: string): Part => ({
      isSaved: () => form.isSaved() && filed.by === by,
      async Savedata(way) {
        const typed = { ...filed.typed, ...form.changed() }
        const outcome = await form.Savedata(way)
        if (outcome.ok) reached({ typed })
        return outcome
      },
    }),
  }
}
