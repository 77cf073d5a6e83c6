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
 * Stores the draft of the range map. An earlier draft is not overwritten before the user has decided whether to restore
 * it: until then, only the new shapes are stored, under a second key. After the decision the first key gets all shapes.
 */
export function createDraftAutosave(
  draftKey: string,
  allShapes: () => RangeDraft | undefined,
  newShapes: () => RangeDraft | undefined,
  onWriteFailed: () => void,
) {
  const secondKey = `${draftKey}:beside`
  let earlierDraft: RangeDraft | undefined
  let state: 'unread' | 'asking' | 'decided' | 'discarded' = 'unread'
  const mainWriter = createAutosave(draftKey, allShapes, onWriteFailed)
  const secondWriter = createAutosave(
    secondKey,
    () =>
      state === 'decided' ? undefined : mergeDrafts(earlierDraft, state === 'discarded' ? undefined : newShapes()),
    onWriteFailed,
  )
  /** Returns the writer for the current key; `undefined` before the earlier draft was read. */
  const writer = () => (state === 'decided' ? mainWriter : state === 'unread' ? undefined : secondWriter)

  return {
    async read(): Promise<RangeDraft | undefined> {
      // Read the second key only once, because later it also contains the shapes of this visit.
      if (state === 'unread') {
        earlierDraft = await kept.get<RangeDraft>(secondKey)
        state = 'asking'
      }
      return mergeDrafts(await kept.get<RangeDraft>(draftKey), earlierDraft)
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
    storeSoon: () => writer()?.scheduleWrite(),
    storeNow: async () => writer()?.writeNow(),
    /** Discards the shapes of this visit. An earlier draft stays if the user has not decided about it yet. */
    async discard() {
      if (state === 'decided') return void (await mainWriter.removeForGood())
      if (state === 'unread') return
      state = 'discarded'
      await secondWriter.writeNow()
    },
  }
}
