/* What was written into a chat and has not arrived: it outlives the page, the network and the app. */
import { effectScope, reactive, ref, watch, type Ref } from 'vue'
import type { ImMessage } from '@/common/script/Im'
import type { KeptFile } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept, keepWriting } from '@/platform/kept'

export interface WaitingPicture extends KeptFile {
  /** Under this name it is sent once, however often it is tried. */
  key: string
  state: 'sending' | 'failed'
}
interface Try {
  text: string
  key: string
}
interface Kept {
  text: string
  tried?: Try
  pictures: (KeptFile & { key: string })[]
}

export interface Unsent {
  text: Ref<string>
  pictures: WaitingPicture[]
  /** The name for this text: the same again as long as it is the same text. */
  keyOf(text: string): string
  /** Own messages that the service has. */
  arrived(messages: ImMessage[]): void
  drop(picture: WaitingPicture): void
  /** Resolves when it is on the disk. */
  keepNow(): Promise<void>
}

function open(place: string): Unsent {
  const text = ref('')
  const pictures = reactive<WaitingPicture[]>([])
  let tried: Try | undefined
  const writer = keepWriting(place, (): Kept | undefined =>
    text.value || pictures.length
      ? { text: text.value, tried, pictures: pictures.map(({ state: _, ...picture }) => picture) }
      : undefined,
  )
  /** Before it was read, what lies there is not written over. */
  let read = false
  const reading = kept.get<Kept>(place).then((found) => {
    if (found) {
      // Quick fingers have begun already.
      text.value = found.text + text.value
      tried ??= found.tried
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
  effectScope(true).run(() => watch([text, pictures], () => read && writer.changed()))

  function drop(picture: WaitingPicture) {
    const at = pictures.findIndex(({ key }) => key === picture.key)
    if (at >= 0) pictures.splice(at, 1)
    void keepNow().then(() => files.remove(picture.path))
  }
  /** Keys of own messages that the service has: they may be known before what is kept was read. */
  const there = new Set<string>()
  function settle() {
    for (const picture of pictures.filter(({ key }) => there.has(key))) drop(picture)
    if (!tried || !there.has(tried.key)) return
    // What was typed on meanwhile stays.
    if (text.value.startsWith(tried.text)) text.value = text.value.slice(tried.text.length)
    tried = undefined
  }
  return {
    text,
    pictures,
    keyOf(text) {
      if (tried?.text !== text) tried = { text, key: NewGuid() }
      return tried.key
    },
    arrived(messages) {
      for (const { key } of messages) if (key) there.add(key)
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
