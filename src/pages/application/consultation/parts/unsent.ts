/* What was written into a chat and has not arrived: it outlives the page, the network and the app. */
import { effectScope, reactive, ref, watch, type Ref } from 'vue'
import type { ImMessage } from '@/common/script/Im'
import type { KeptFile } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept, keepWriting } from '@/platform/kept'

/** What was tried under a name of its own arrives once, however often it is sent. */
interface Named {
  key: string
  /** When it was tried first, by the clock of the service: it stands among the messages from then on. */
  at?: number
}
export interface WaitingPicture extends KeptFile, Named {
  state: 'sending' | 'failed'
}
interface Try extends Named {
  text: string
  /** Nobody knows whether it has arrived. */
  lost?: boolean
  /** The field has said something else since: what stands there now was written anew. */
  anew?: boolean
}
interface Kept {
  text: string
  tried?: Try
  pictures: (KeptFile & Named)[]
}

export interface Unsent {
  text: Ref<string>
  pictures: WaitingPicture[]
  /** The name for this text, which is sent now: the same again as long as it is the same text. */
  keyOf(text: string, at: number): string
  /** The text that was sent got no answer. */
  lost(): void
  /** Own messages that the service has. */
  arrived(messages: ImMessage[]): void
  /** An input method is at work in the field: until it is done, nobody else writes there. */
  composes(now: boolean): void
  /** Since when something waits that may have arrived; nothing: all of it is known. */
  since(): Promise<number | undefined>
  drop(picture: WaitingPicture): void
  /** Resolves when it is on the disk. */
  keepNow(): Promise<void>
}

function open(place: string): Unsent {
  const text = ref('')
  const pictures = reactive<WaitingPicture[]>([])
  let tried: Try | undefined
  const now = (): Kept | undefined =>
    text.value || pictures.length
      ? { text: text.value, tried, pictures: pictures.map(({ state: _, ...picture }) => picture) }
      : undefined
  // A picture may have taken the last room.
  const writer = keepWriting(place, now, () => kept.setSpare(place, now()))
  /** Before it was read, what lies there is not written over. */
  let read = false
  const reading = kept.get<Kept>(place).then((found) => {
    if (found) {
      // Quick fingers have begun already.
      text.value = found.text + text.value
      tried ??= found.tried && { ...found.tried, lost: true }
      pictures.unshift(...found.pictures.map((picture) => ({ ...picture, state: 'failed' as const })))
    }
    read = true
    settle()
    writer.changed()
  })
  async function keepNow() {
    await reading
    await writer.now()
  }
  // Longer than the page that asked first.
  effectScope(true).run(() => {
    watch([text, pictures], () => read && writer.changed())
    // Whoever clears the field and goes on writing does both before anybody else looks.
    watch(text, notice, { flush: 'sync' })
  })
  function notice(now: string) {
    if (!tried || now.startsWith(tried.text)) return
    // The same text sent again is the same message, until it is known to be there and the field has gone on.
    tried = there.has(tried.key) ? undefined : { ...tried, anew: true }
  }

  function drop(picture: WaitingPicture) {
    const at = pictures.findIndex(({ key }) => key === picture.key)
    if (at >= 0) pictures.splice(at, 1)
    void keepNow().then(() => files.remove(picture.path))
  }
  /** Keys of own messages that the service has: they may be known before what is kept was read. */
  const there = new Set<string>()
  let composing = false
  function settle() {
    for (const picture of pictures.filter(({ key }) => there.has(key))) drop(picture)
    if (!tried || !there.has(tried.key)) return
    const { text: sent, lost, anew } = tried
    if (anew ? text.value === sent : composing) return
    tried = undefined
    // What was typed on while it was on its way stays; later it may be a correction, which stays whole.
    if (!anew && (text.value === sent || (!lost && text.value.startsWith(sent))))
      text.value = text.value.slice(sent.length)
  }
  return {
    text,
    pictures,
    keyOf(text, at) {
      tried = tried?.text === text ? { ...tried, lost: false, anew: false } : { text, key: NewGuid(), at }
      return tried.key
    },
    lost: () => void (tried &&= { ...tried, lost: true }),
    async since() {
      await reading
      const waiting = [...pictures, ...(tried?.text === text.value && !there.has(tried.key) ? [tried] : [])]
      const times = waiting.flatMap(({ at }) => at ?? [])
      return times.length ? Math.min(...times) : undefined
    },
    arrived(messages) {
      for (const { key } of messages) if (key) there.add(key)
      settle()
    },
    composes(now) {
      composing = now
      settle()
    },
    drop,
    keepNow,
  }
}

/** A page that is closed while its picture is on the way, and the next one of the same chat, look at the same. */
const all = new Map<string, Unsent>()
export function unsentOf(group: string): Unsent {
  const place = `chat:${session.userId()}:${group}`
  if (!all.has(place)) all.set(place, open(place))
  return all.get(place)!
}
