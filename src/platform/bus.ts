import type { Bus } from './types'

/** The page that sends an event or listens to it. Services send and listen without a page. */
export interface BusClient {
  readonly alive: boolean
  readonly opener?: BusClient
}
interface Listener {
  f: (payload: unknown) => void
  client?: BusClient
  once?: boolean
  exclusive?: boolean
  isReply?: boolean
}

export interface EventHub {
  emit(event: string, payload?: unknown, sender?: BusClient): void
  /** Returns a function that removes the listener. */
  listen(event: string, l: Listener): () => void
}

export function createEventHub(): EventHub {
  const listenersByEvent = new Map<string, Listener[]>()
  const removeListener = (event: string, l: Listener) => {
    const rest = (listenersByEvent.get(event) ?? []).filter((other) => other !== l)
    if (rest.length) listenersByEvent.set(event, rest)
    else listenersByEvent.delete(event)
  }
  return {
    emit(event, payload, sender) {
      const active = (listenersByEvent.get(event) ?? []).filter((l) => l.client?.alive ?? true)
      const newest = active.findLast((l) => l.exclusive)
      for (const l of active) {
        if (l.exclusive && l !== newest) continue
        if (l.isReply && sender && l.client && sender.opener !== l.client) continue
        // Ignore a reply from a closed page, because the user has left that page without choosing anything.
        if (l.isReply && sender && !sender.alive) continue
        if (l.once) removeListener(event, l)
        try {
          l.f(payload)
        } catch (error) {
          reportError(error) // one failing listener must not stop the others
        }
      }
    },
    listen(event, l) {
      const others = listenersByEvent.get(event) ?? []
      const remaining = l.isReply ? others.filter((other) => !other.isReply || other.client !== l.client) : others
      listenersByEvent.set(event, [...remaining, l])
      return () => removeListener(event, l)
    },
  }
}

/**
 * Returns a bus for a page, or for services if `client` is missing. `registerCleanup` gets the function that removes a
 * listener, and must call this function when the component is unmounted.
 */
export function createBus(
  hub: EventHub,
  client?: BusClient,
  registerCleanup: (off: () => void) => void = () => {},
): Bus {
  const listen = (event: string, l: Listener) => {
    const off = hub.listen(event, { ...l, client })
    registerCleanup(off)
    return off
  }
  return {
    emit: (event, payload) => hub.emit(event, payload, client),
    on: (event, f, o) => listen(event, { ...o, f }),
    onReply: (event, f) => void listen(event, { f, isReply: true }),
  }
}

export const appEventHub = createEventHub()
/**
 * The bus for services. Pages and their components use `usePage().bus`, whose listeners are removed together with the
 * component.
 */
export const bus: Bus = createBus(appEventHub)
