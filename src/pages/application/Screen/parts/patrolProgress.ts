/*
 * Progress of a patrol that is not completely saved: which of its parts the server has stored. The progress is kept on
 * the phone, so that a retry continues from there even after the app was closed. Drafts of such patrols are moved here,
 * too.
 */
import { reactive } from 'vue'
import type { PatrolRecord } from '@/core/records'
import { CHANGED, WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, patrolForm, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { findNewPointDrafts, patrolProgressKey } from '@/hazard/review/submitChecks'
import { kept } from '@/platform/kept'
import type { Page, Row } from '@/platform/types'
import {
  forgetAnswers,
  confirmRestore,
  deleteStoredDraft,
  draftsByPrefix,
  moveDrafts,
  photoPathsOf,
  type DraftSummary,
  type StoredDraft,
} from '@/record/form/draft'
import { isUnconfirmed, noProgress } from '@/record/form/saving'
import type { PatrolProgress, SavableForm } from './savePatrol'

export interface StoredProgress extends PatrolProgress {
  /** The form that the declaration was last saved with, and the input that was saved. */
  by: string
  typed: Row
}

/** Name of the declaration form for an answer (`ISYHDCHANGE`). '': that answer needs no declaration. */
const formOf = (answer: unknown) => ({ [CHANGED]: CHANGE_TAB, [WRITTEN_OFF]: WRITE_OFF_TAB })[String(answer)] ?? ''
const notedOf = ({ GUID = '', DECLAREGUID = '', ISYHDCHANGE }: Partial<PatrolRecord>): StoredProgress => ({
  XC_RECORDGUID: GUID,
  DECLAREGUID: GUID && DECLAREGUID,
  ZhdGuid: '',
  by: GUID && formOf(ISYHDCHANGE),
  typed: {},
})

// ---- drafts of patrols
/** Describes all drafts of one patrol for the question whether to restore them. `name`: the point's name, if known. */
export function describeDrafts(offers: StoredDraft[], name = ''): DraftSummary {
  const drafts = offers.map(({ draft }) => draft)
  const named = drafts.map(({ first, fields }) => fields.DISASTERUNITNAME || first?.DISASTERUNITNAME)
  return {
    name: name || String(named.find(Boolean) ?? ''),
    at: drafts.at(-1)?.at,
    unconfirmed: drafts.some(({ achieved }) => isUnconfirmed(achieved ?? noProgress())),
    photos: drafts.some((draft) => photoPathsOf(draft).length > 0),
  }
}

/**
 * Asks the user about new points that an earlier page left unsaved, until one is restored or all are discarded. The
 * drafts and the progress of a restored one move to this page's draft key, `name`. `prefix`: how the draft keys of new
 * points begin. `undefined`: the page closed before the user answered.
 */
export async function restoreNewPoint(page: Page, name: string, prefix: string): Promise<true | undefined> {
  const drafts = (await draftsByPrefix(prefix)).filter(({ saving }) => !saving)
  const [first] = drafts
  if (!first) return true
  const ofFirst = drafts.filter((offer) => offer.draftKey === first.draftKey)
  // The forms of the page ask the same question, and reuse this answer.
  forgetAnswers(page)
  const restores = await confirmRestore(page, 0, describeDrafts(ofFirst))
  if (restores === undefined) return undefined
  const progress = restores && (await kept.get<StoredProgress>(patrolProgressKey(first.draftKey)))
  if (progress) await kept.set(patrolProgressKey(name), progress)
  await (restores ? moveDrafts(name, ofFirst) : Promise.all(ofFirst.map((offer) => deleteStoredDraft(offer))))
  await kept.remove(patrolProgressKey(first.draftKey))
  return restores || restoreNewPoint(page, name, prefix)
}

/**
 * Moves the drafts of a new point to its task. The save of the point got no response but did arrive, and the server has
 * created a task for it. `name`: draft key of the task's patrol; `listed`, `point`: record and point from the task
 * list.
 */
export async function moveNewPointDrafts(name: string, listed: Partial<PatrolRecord>, point: Row): Promise<void> {
  for (const { name: from, record, left } of await findNewPointDrafts(listed, point)) {
    if (left.some(({ saving }) => saving)) continue
    // The record was sent together with the declaration: note it as an unconfirmed save of the record's own form.
    const typed = { ...record, DECLAREGUID: listed.DECLAREGUID }
    await moveDrafts(name, left, ({ key, draft }) =>
      record && key.includes(`:${patrolForm.name}:`)
        ? { ...draft, achieved: { ...noProgress(), tries: [{ data: {}, typed, at: draft.at ?? '' }] } }
        : draft,
    )
    await kept.remove(patrolProgressKey(from))
  }
}

/**
 * Tracks which parts of a patrol the server has stored. `name`: the patrol's draft key; `listed`: its record from the
 * task list; `offer` stores input as a draft of a form, to be restored when that form is opened.
 */
export function trackProgress(
  name: string,
  listed: Partial<PatrolRecord>,
  offer: (form: string, typed: Row) => Promise<unknown>,
) {
  const storageKey = patrolProgressKey(name)
  const filed = reactive(notedOf(listed))
  function reached(now: Partial<StoredProgress>): void {
    Object.assign(filed, now)
    void kept.set(storageKey, filed)
  }
  return {
    filed,
    reached,
    /** Continues from the progress of an earlier page, unless the task list already has the record. */
    async restore(): Promise<void> {
      const earlier = await kept.get<StoredProgress>(storageKey)
      if (earlier && !listed.GUID) Object.assign(filed, earlier)
    },
    /** Deletes the progress: the patrol is completely saved, or the user discarded it. */
    remove: () => kept.remove(storageKey),
    /**
     * Key of the declaration that belongs to an answer. '': the declaration was saved with the form of another answer.
     */
    declarationFor: (answer: string) => (formOf(answer) === filed.by ? filed.DECLAREGUID : ''),
    /**
     * Takes over the keys of a record that the server has and the task list did not show yet. If it refers to a
     * colleague's declaration, the input of our own one is offered as a draft of theirs. Returns whether the keys
     * changed.
     */
    async updateFromRecord(record: Partial<PatrolRecord>): Promise<boolean> {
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
    declarationForm: (form: SavableForm & { changed(): Row }, by: string): SavableForm => ({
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
