import type { Bus } from './types'

/** The page that sends an event or listens to it. Services send and listen without a page. */
export interface BusClient {
  readonly alive: boolean
  readonly opener?: BusClient
}
interface Listener {
  f: (payload: unknown) => void
  party?: BusClient
  once?: boolean
  exclusive?: boolean
  answer?: boolean
}

export interface EventHub {
  emit(event: string, payload?: unknown, sender?: BusClient): void
  /** Returns a function that removes the listener. */
  listen(event: string, l: Listener): () => void
}

export function createEventHub(): EventHub {
  const listenersByEvent = new Map<string, Listener[]>()
  const drop = (event: string, l: Listener) => {
    const rest = (listenersByEvent.get(event) ?? []).filter((other) => other !== l)
    if (rest.length) listenersByEvent.set(event, rest)
    else listenersByEvent.delete(event)
  }
  return {
    emit(event, payload, sender) {
      const active = (listenersByEvent.get(event) ?? []).filter((l) => l.party?.alive ?? true)
      const newest = active.findLast((l) => l.exclusive)
      for (const l of active) {
        if (l.exclusive && l !== newest) continue
        if (l.answer && sender && l.party && sender.opener !== l.party) continue
        // Ignore a reply from a closed page, because the user has left that page without choosing anything.
        if (l.answer && sender && !sender.alive) continue
        if (l.once) drop(event, l)
        try {
          l.f(payload)
        } catch (error) {
          reportError(error) // one failing listener must not stop the others
        }
      }
    },
    listen(event, l) {
      const others = listenersByEvent.get(event) ?? []
      const remaining = l.answer ? others.filter((other) => !other.answer || other.party !== l.party) : others
      listenersByEvent.set(event, [...remaining, l])
      return () => drop(event, l)
    },
  }
}

/**
 * Returns a bus for a page, or for services if `party` is missing. `registerCleanup` gets the function that removes a
 * listener, and must call this function when the component is unmounted.
 */
export function createBus(
  hub: EventHub,
  party?: BusClient,
  registerCleanup: (off: () => void) => void = () => {},
): Bus {
  const listen = (event: string, l: Listener) => {
    const off = hub.listen(event, { ...l, party })
    registerCleanup(off)
    return off
  }
  return {
    emit: (event, payload) => hub.emit(event, payload, party),
    on: (event, f, o) => listen(event, { ...o, f }),
    onReply: (event, f) => void listen(event, { f, answer: true }),
  }
}

export const appEventHub = createEventHub()
/**
 * The bus for services. Pages and their components use `usePage().bus`, whose listeners are removed together with the
 * component.
 */
export const bus: Bus = createBus(appEventHub)
