import type { Bus } from './types'

/** Who listens or sends: a page, or nobody in particular. */
export interface Party {
  readonly alive: boolean
  readonly opener?: Party
}
interface Listener {
  f: (payload: unknown) => void
  party?: Party
  once?: boolean
  exclusive?: boolean
  answer?: boolean
}

export interface Exchange {
  emit(event: string, payload?: unknown, sender?: Party): void
  /** Returns what ends the listening. */
  listen(event: string, l: Listener): () => void
}

export function exchange(): Exchange {
  const all = new Map<string, Listener[]>()
  const drop = (event: string, l: Listener) => {
    const rest = (all.get(event) ?? []).filter((other) => other !== l)
    if (rest.length) all.set(event, rest)
    else all.delete(event)
  }
  return {
    emit(event, payload, sender) {
      const living = (all.get(event) ?? []).filter((l) => l.party?.alive ?? true)
      const newest = living.findLast((l) => l.exclusive)
      for (const l of living) {
        if (l.exclusive && l !== newest) continue
        if (l.answer && sender && l.party && sender.opener !== l.party) continue
        // The picker was left: an answer that it finds only now is no longer wanted.
        if (l.answer && sender && !sender.alive) continue
        if (l.once) drop(event, l)
        try {
          l.f(payload)
        } catch (error) {
          reportError(error) // the others still hear
        }
      }
    },
    listen(event, l) {
      const others = all.get(event) ?? []
      const kept = l.answer ? others.filter((other) => !other.answer || other.party !== l.party) : others
      all.set(event, [...kept, l])
      return () => drop(event, l)
    },
  }
}

/** The exchange as one party sees it; `ended` gets what must be called when the party's component goes. */
export function busFor(on: Exchange, party?: Party, ended: (off: () => void) => void = () => {}): Bus {
  const listen = (event: string, l: Listener) => {
    const off = on.listen(event, { ...l, party })
    ended(off)
    return off
  }
  return {
    emit: (event, payload) => on.emit(event, payload, party),
    on: (event, f, o) => listen(event, { ...o, f }),
    answer: (event, f) => void listen(event, { f, answer: true }),
  }
}

export const appExchange = exchange()
/** For services. Pages and their components use `usePage().bus`, whose listeners end with them. */
export const bus: Bus = busFor(appExchange)
