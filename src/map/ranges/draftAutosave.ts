/* Stores the unsaved shapes of the range map, so that they survive a restart of the app. */
import { createAutosave, kept } from '@/platform/kept'
import type { Messages } from '@/platform/types'
import type { DrawFeature } from '../editor/shapes'
import type { ShownRecord } from './rangeRecords'

/** Phones have stored such drafts, so the names of the fields can't change. */
export interface RangeDraft {
  LAYERID: string
  /** Whether the layer was read from the server, not from the phone. */
  online: boolean
  /** Records of the layer when it was loaded; `undefined`: loading failed. */
  records?: ShownRecord[]
  /** The drawn shapes. `of` is the index of the shape's record in `records`, or -1 for a new shape. */
  shapes: { of: number; shape: DrawFeature }[]
  /** Contents of unconfirmed saves: the server may have stored them, but did not respond. */
  sent: string[]
}

/** Merges the shapes of two drafts. A shape that is in both drafts appears once in the result. */
export function mergeDrafts(draft: RangeDraft | undefined, otherDraft: RangeDraft | undefined): RangeDraft | undefined {
  if (!draft || !otherDraft) return draft ?? otherDraft
  const knownShapes = new Set(draft.shapes.map(({ shape }) => JSON.stringify(shape)))
  const others = otherDraft.shapes.filter(({ shape }) => !knownShapes.has(JSON.stringify(shape)))
  return { ...draft, shapes: [...draft.shapes, ...others] }
}

/** Asks the user whether to restore the draft. `undefined`: the user has not decided. */
export async function askToRestoreDraft(messages: Messages): Promise<boolean | undefined> {
  const text = '上次画的范围没有保存，是否恢复？'
  const answer = await messages.dialog({ title: '提示', text, ok: '恢复', cancel: '不恢复' })
  if (answer !== 'cancel') return answer === 'ok' || undefined
  // Ask again before deleting: the back key also chooses "cancel", and a deleted draft can't be recovered.
  const confirmation = { title: '提示', text: '上次画的范围将被删除，无法找回。', ok: '删除', cancel: '恢复' }
  const secondAnswer = await messages.dialog(confirmation)
  return secondAnswer === 'dismissed' ? undefined : secondAnswer === 'cancel'
}

/**
 * What is known about the earlier draft, the one of the previous visit. The draft key contains it until the user has
 * decided whether to restore it. Until then, the phone stores the shapes of this visit under a second key.
 *
 * - `unread`: nothing is stored.
 * - `undecided`: the second key gets the new shapes.
 * - `discarded`: also undecided, but the user has discarded the shapes of this visit.
 * - `decided`: the draft key gets all shapes, and the second key is deleted.
 */
type EarlierDraftState = 'unread' | 'undecided' | 'discarded' | 'decided'

/** Stores the draft of the range map, so that an earlier draft is not overwritten before the user has decided about it. */
export function createDraftAutosave(
  draftKey: string,
  allShapes: () => RangeDraft | undefined,
  newShapes: () => RangeDraft | undefined,
  onWriteFailed: () => void,
) {
  const secondKey = `${draftKey}:beside`
  /** What the second key contained when it was read: shapes of earlier visits that had not decided either. */
  let earlierNewShapes: RangeDraft | undefined
  let state: EarlierDraftState = 'unread'
  function draftForSecondKey(): RangeDraft | undefined {
    switch (state) {
      case 'unread':
      case 'decided':
        return undefined
      case 'undecided':
        return mergeDrafts(earlierNewShapes, newShapes())
      case 'discarded':
        return earlierNewShapes
    }
  }
  const mainWriter = createAutosave(draftKey, allShapes, onWriteFailed)
  const secondWriter = createAutosave(secondKey, draftForSecondKey, onWriteFailed)
  const writers = { unread: undefined, undecided: secondWriter, discarded: secondWriter, decided: mainWriter }

  return {
    async read(): Promise<RangeDraft | undefined> {
      // Read the second key only once, because later it also contains the shapes of this visit.
      if (state === 'unread') {
        earlierNewShapes = await kept.get<RangeDraft>(secondKey)
        state = 'undecided'
      }
      return mergeDrafts(await kept.get<RangeDraft>(draftKey), earlierNewShapes)
    },
    /**
     * Call this when the user has decided about the earlier draft, or if there is none. Overwrites the earlier draft
     * with the shapes that are unsaved now, or deletes it if there are none.
     */
    async replaceEarlierDraft() {
      state = 'decided'
      await mainWriter.writeNow()
      await secondWriter.writeNow()
    },
    storeSoon: () => writers[state]?.scheduleWrite(),
    storeNow: async () => writers[state]?.writeNow(),
    /** Discards the shapes of this visit. An earlier draft stays if the user has not decided about it yet. */
    async discard() {
      switch (state) {
        case 'decided':
          await mainWriter.removeForGood()
          break
        case 'undecided':
        case 'discarded':
          state = 'discarded'
          await secondWriter.writeNow()
      }
    },
  }
}
