/* What was drawn and not saved outlives the app. */
import { keepWriting, kept } from '@/platform/kept'
import type { DrawFeature } from '../editor/shapes'
import type { LoadedRange } from './ranges'

export interface Draft {
  LAYERID: string
  /** Read from the server, not from the phone. */
  online: boolean
  /** What the layer held when it was loaded; nothing: it did not load. */
  records?: LoadedRange[]
  /** `of`: place of its record; -1: newly drawn. */
  shapes: { of: number; shape: DrawFeature }[]
  /** Texts that were sent, of which nobody knows whether they have arrived. */
  sent: string[]
}

/** The one with the shapes of the other; a sudden end may have left a shape in both. */
export function joined(draft: Draft | undefined, beside: Draft | undefined): Draft | undefined {
  if (!draft || !beside) return draft ?? beside
  const known = new Set(draft.shapes.map(({ shape }) => JSON.stringify(shape)))
  const others = beside.shapes.filter(({ shape }) => !known.has(JSON.stringify(shape)))
  return { ...draft, shapes: [...draft.shapes, ...others] }
}

/**
 * Until its person has answered about what an earlier visit has left, that lies untouched, and `fresh`, what was drawn
 * since, is kept beside it. `failed`: it could not be written.
 */
export function rangeDraft(
  place: string,
  all: () => Draft | undefined,
  fresh: () => Draft | undefined,
  failed: () => void,
) {
  const beside = `${place}:beside`
  let earlier: Draft | undefined
  let state: 'unread' | 'asking' | 'answered' | 'dropped' = 'unread'
  const whole = keepWriting(place, all, failed)
  const apart = keepWriting(
    beside,
    () => (state === 'answered' ? undefined : joined(earlier, state === 'dropped' ? undefined : fresh())),
    failed,
  )
  /** None may be written before that place was read. */
  const writer = () => (state === 'answered' ? whole : state === 'unread' ? undefined : apart)

  return {
    async last(): Promise<Draft | undefined> {
      // Once: later on this visit's own shapes lie there too.
      if (state === 'unread') {
        earlier = await kept.get<Draft>(beside)
        state = 'asking'
      }
      return joined(await kept.get<Draft>(place), earlier)
    },
    async answered() {
      state = 'answered'
      await whole.now()
      await apart.now()
    },
    keep: () => writer()?.changed(),
    keepNow: async () => writer()?.now(),
    /** What was drawn in this visit is given up. */
    async drop() {
      if (state === 'answered') return void (await whole.drop())
      if (state === 'unread') return
      state = 'dropped'
      await apart.now()
    },
  }
}
