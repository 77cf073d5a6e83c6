/* Text and pictures of a chat that the service has not received yet. They are not lost when the page or the app is
   closed. */
import { effectScope, reactive, ref, watch, type Ref } from 'vue'
import type { ImMessage } from '@/common/script/Im'
import type { StoredFile } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept, createAutosave } from '@/platform/kept'

/** A message with its own key: the service stores it once, however often it is sent. */
interface KeyedMessage {
  key: string
  /**
   * Time of the first attempt to send the message, by the clock of the service. If the service has received the
   * message, it lists the message with this time or a later one.
   */
  at?: number
}
export interface PendingPicture extends StoredFile, KeyedMessage {
  state: 'sending' | 'failed'
}
interface SentText extends KeyedMessage {
  text: string
  /** Whether the last attempt to send this text got no response. */
  lost?: boolean
  /**
   * Whether the user has changed the input since the app tried to send this text. If the input has the same text now,
   * the user has typed it again.
   */
  anew?: boolean
}
/** What the phone stores of a chat. So the names of the fields can't change. */
export interface StoredInput {
  text: string
  tried?: SentText
  pictures: (StoredFile & KeyedMessage)[]
}

export interface UnsentInput {
  text: Ref<string>
  pictures: PendingPicture[]
  /**
   * Returns the key for a text that is sent now. A retry of the same text gets the same key, so that the service stores
   * the message only once.
   */
  messageKeyFor(text: string, at: number): string
  /** Notes that the last attempt to send the text got no response. */
  noteNoResponse(): void
  /** Removes text and pictures that have arrived. `messages`: the user's own messages that the service has. */
  noteArrived(messages: ImMessage[]): void
  /**
   * Notes whether the keyboard is composing a Chinese word. Until the word is complete, the code must not change the
   * input.
   */
  setComposing(isComposing: boolean): void
  /**
   * Time of the oldest message that may have reached the service, although it got no response. `undefined`: there is
   * none.
   */
  oldestUncertain(): Promise<number | undefined>
  dropPicture(picture: PendingPicture): void
  /** Stores the text and the pictures at once. Resolves when they are written. */
  storeNow(): Promise<void>
}

function createUnsentInput(storageKey: string): UnsentInput {
  const text = ref('')
  const pictures = reactive<PendingPicture[]>([])
  let tried: SentText | undefined
  const currentInput = (): StoredInput | undefined =>
    text.value || pictures.length
      ? { text: text.value, tried, pictures: pictures.map(({ state: _, ...picture }) => picture) }
      : undefined
  // If a picture has filled the phone's storage, `setSpare` still has room for the text.
  const writer = createAutosave(storageKey, currentInput, () => kept.setSpare(storageKey, currentInput()))
  /** Whether the stored input was read. Until then nothing is written, because it would overwrite the stored input. */
  let isRead = false
  const reading = kept.get<StoredInput>(storageKey).then((found) => {
    if (found) {
      // If the user has already started to type, keep their new text after the stored text.
      text.value = found.text + text.value
      tried ??= found.tried && { ...found.tried, lost: true }
      pictures.unshift(...found.pictures.map((picture) => ({ ...picture, state: 'failed' as const })))
    }
    isRead = true
    removeArrived()
    writer.scheduleWrite()
  })
  async function storeNow() {
    await reading
    await writer.writeNow()
  }
  // Run the watchers in a separate scope: they must continue after the page that first opened the chat was closed.
  effectScope(true).run(() => {
    watch([text, pictures], () => isRead && writer.scheduleWrite())
    // `sync`: the user may clear the input and type the same text again before an ordinary watcher runs.
    watch(text, noteChange, { flush: 'sync' })
  })
  function noteChange(newText: string) {
    if (!tried || newText.startsWith(tried.text)) return
    // Forget the attempt only if its message has arrived. Otherwise the user may send the same text again, as a retry.
    tried = arrivedKeys.has(tried.key) ? undefined : { ...tried, anew: true }
  }

  function dropPicture(picture: PendingPicture) {
    const at = pictures.findIndex(({ key }) => key === picture.key)
    if (at >= 0) pictures.splice(at, 1)
    void storeNow().then(() => files.remove(picture.path))
  }
  /**
   * Keys of the user's own messages that the service has. The service may report them before the stored input was read.
   */
  const arrivedKeys = new Set<string>()
  let composing = false
  function removeArrived() {
    for (const picture of pictures.filter(({ key }) => arrivedKeys.has(key))) dropPicture(picture)
    if (!tried || !arrivedKeys.has(tried.key)) return
    const { text: sent, lost, anew } = tried
    if (anew ? text.value === sent : composing) return
    tried = undefined
    // Remove the sent text from the input, but keep what the user has typed behind it meanwhile. After a lost response,
    // a longer text may be a correction of the sent text: then keep the whole input.
    if (!anew && (text.value === sent || (!lost && text.value.startsWith(sent))))
      text.value = text.value.slice(sent.length)
  }
  return {
    text,
    pictures,
    messageKeyFor(text, at) {
      tried = tried?.text === text ? { ...tried, lost: false, anew: false } : { text, key: NewGuid(), at }
      return tried.key
    },
    noteNoResponse: () => void (tried &&= { ...tried, lost: true }),
    async oldestUncertain() {
      await reading
      const waiting = [...pictures, ...(tried?.text === text.value && !arrivedKeys.has(tried.key) ? [tried] : [])]
      const times = waiting.flatMap(({ at }) => at ?? [])
      return times.length ? Math.min(...times) : undefined
    },
    noteArrived(messages) {
      for (const { key } of messages) if (key) arrivedKeys.add(key)
      removeArrived()
    },
    setComposing(isComposing) {
      composing = isComposing
      removeArrived()
    },
    dropPicture,
    storeNow,
  }
}

/**
 * The unsent input of each chat, by storage key. All pages of a chat share one object, because a closed page may still
 * be sending a picture.
 */
const inputsByKey = new Map<string, UnsentInput>()
export function unsentInputOf(group: string): UnsentInput {
  const storageKey = `chat:${session.userId()}:${group}`
  if (!inputsByKey.has(storageKey)) inputsByKey.set(storageKey, createUnsentInput(storageKey))
  return inputsByKey.get(storageKey)!
}
