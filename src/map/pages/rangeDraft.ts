/* Stores the unsaved shapes of the range map, so that they survive a restart of the app. */
import { createAutosave, kept } from '@/platform/kept'
import type { DrawFeature } from '../editor/shapes'
import type { LoadedRange } from './ranges'

export interface RangeDraft {
  LAYERID: string
  /** Whether the layer was read from the server, not from the phone. */
  online: boolean
  /** Records of the layer when it was loaded; `undefined`: loading failed. */
  records?: LoadedRange[]
  /** `of`: index of the shape's record in `records`; -1 for a new shape. */
  shapes: { of: number; shape: DrawFeature }[]
  /** Texts that were sent and got no response; they may have arrived. */
  sent: string[]
}

/** Merges the shapes of two drafts. If the app was closed suddenly, a shape may be in both. */
export function mergeDrafts(draft: RangeDraft | undefined, beside: RangeDraft | undefined): RangeDraft | undefined {
  if (!draft || !beside) return draft ?? beside
  const knownShapes = new Set(draft.shapes.map(({ shape }) => JSON.stringify(shape)))
  const others = beside.shapes.filter(({ shape }) => !knownShapes.has(JSON.stringify(shape)))
  return { ...draft, shapes: [...draft.shapes, ...others] }
}

/**
 * Writes the draft of one visit to the page. Until the user has answered whether to restore an earlier draft, that one
 * stays untouched, and `fresh`, the shapes drawn since, is stored beside it. `failed` is called when a write fails.
 */
export function rangeDraft(
  draftKey: string,
  all: () => RangeDraft | undefined,
  fresh: () => RangeDraft | undefined,
  failed: () => void,
) {
  const besideKey = `${draftKey}:beside`
  let earlier: RangeDraft | undefined
  let state: 'unread' | 'asking' | 'answered' | 'dropped' = 'unread'
  const mainWriter = createAutosave(draftKey, all, failed)
  const besideWriter = createAutosave(
    besideKey,
    () => (state === 'answered' ? undefined : mergeDrafts(earlier, state === 'dropped' ? undefined : fresh())),
    failed,
  )
  /** Writes only after the earlier draft was read. */
  const writer = () => (state === 'answered' ? mainWriter : state === 'unread' ? undefined : besideWriter)

  return {
    async last(): Promise<RangeDraft | undefined> {
      // Read this only once: later it also holds the shapes of this visit.
      if (state === 'unread') {
        earlier = await kept.get<RangeDraft>(besideKey)
        state = 'asking'
      }
      return mergeDrafts(await kept.get<RangeDraft>(draftKey), earlier)
    },
    async answered() {
      state = 'answered'
      await mainWriter.now()
      await besideWriter.now()
    },
    keep: () => writer()?.changed(),
    keepNow: async () => writer()?.now(),
    /** Discards the shapes of this visit. */
    async drop() {
      if (state === 'answered') return void (await mainWriter.drop())
      if (state === 'unread') return
      state = 'dropped'
      await besideWriter.now()
    },
  }
}
