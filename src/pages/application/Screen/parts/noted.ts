/*
 * What the server has of a patrol that is not complete yet, as far as its page knows. It is noted on the phone at once: a
 * later try goes on from there, also after the app was closed.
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
  /** The form that its declaration was last saved on, and what was typed there. */
  by: string
  typed: Row
}

/** The form on which a patrol with such an answer declares something. */
const formOf = (answer: unknown) => ({ [CHANGED]: CHANGE, [WRITTEN_OFF]: WRITE_OFF })[String(answer)] ?? ''
const notedOf = ({ GUID = '', DECLAREGUID = '', ISYHDCHANGE }: Partial<PatrolRecord>): Noted => ({
  XC_RECORDGUID: GUID,
  DECLAREGUID: GUID && DECLAREGUID,
  ZhdGuid: '',
  by: GUID && formOf(ISYHDCHANGE),
  typed: {},
})

// ---- what was left of patrols
/** What is asked about it. `name`: of its point, where that is known. */
export function leftOf(left: Offer[], name = ''): Left {
  const drafts = left.map(({ draft }) => draft)
  const named = drafts.map(({ first, fields }) => fields.DISASTERUNITNAME || first?.DISASTERUNITNAME)
  return {
    name: name || String(named.find(Boolean) ?? ''),
    at: drafts.at(-1)?.at,
    sent: drafts.some(({ achieved }) => isUnanswered(achieved ?? nothing())),
    photos: drafts.some((draft) => photosOf(draft).length > 0),
  }
}

/**
 * A new point that was begun on an earlier page goes on under the name of this one, or ends, as its person wants. `begins`
 * its name. Nothing: he has not said.
 */
export async function takeUpNew(page: Page, name: string, begins: string): Promise<true | undefined> {
  const left = (await leftUnder(begins)).filter(({ saving }) => !saving)
  const [first] = left
  if (!first) return true
  const own = left.filter((offer) => offer.name === first.name)
  // Its forms take the answer over.
  askAnew(page)
  const goesOn = await asksToRestore(page, 0, leftOf(own))
  if (goesOn === undefined) return undefined
  const before = goesOn && (await kept.get<Noted>(filedAt(first.name)))
  if (before) await kept.set(filedAt(name), before)
  await (goesOn ? moveUnder(name, own) : Promise.all(own.map((offer) => forgetOffer(offer))))
  await kept.remove(filedAt(first.name))
  return goesOn || takeUpNew(page, name, begins)
}

/** A new point whose answer was lost is a task by now: what was left of it is offered there. `point`: as the list has it. */
export async function takeOverNew(name: string, listed: Partial<PatrolRecord>, point: Row): Promise<void> {
  for (const { name: from, record, left } of await begunAsNew(listed, point)) {
    if (left.some(({ saving }) => saving)) continue
    // Its record went out with the declaration.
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
 * `name`: of the patrol; `listed`: its record, as the list of tasks tells of it; `offer` keeps what was typed into a form
 * until that is opened again.
 */
export function noteFiled(
  name: string,
  listed: Partial<PatrolRecord>,
  offer: (form: string, typed: Row) => Promise<unknown>,
) {
  const place = filedAt(name)
  const filed = reactive(notedOf(listed))
  function reached(now: Partial<Noted>): void {
    Object.assign(filed, now)
    void kept.set(place, filed)
  }
  return {
    filed,
    reached,
    /** Goes on from an earlier try, unless the list knows more. */
    async resume(): Promise<void> {
      const before = await kept.get<Noted>(place)
      if (before && !listed.GUID) Object.assign(filed, before)
    },
    over: () => kept.remove(place),
    declaredAs: (answer: string) => (formOf(answer) === filed.by ? filed.DECLAREGUID : ''),
    /**
     * The list may not have heard yet that there is a record, with its declaration. When that is a colleague's, what was
     * declared from here before is offered on his. true: there was something new.
     */
    async hear(record: Partial<PatrolRecord>): Promise<boolean> {
      const { DECLAREGUID } = record
      if (filed.XC_RECORDGUID || !DECLAREGUID || filed.DECLAREGUID === DECLAREGUID) return false
      if (filed.DECLAREGUID) {
        await offer(filed.by, filed.typed)
        await kept.remove(place)
      }
      Object.assign(filed, notedOf(record))
      return true
    },
    /** A declaration form; the other kind may have been saved over it. */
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
