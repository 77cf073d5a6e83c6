/*
 * Text and pictures of a chat that the service has not received yet. They are not lost when the page or the app is
 * closed.
 *
 * A sent text stays in the input until the service has it. `sentText` remembers this text, its key and its state:
 *
 * | event                                                        | `sentText` after it                                  |
 * | ------------------------------------------------------------ | ---------------------------------------------------- |
 * | `messageKeyFor`: the user sends the input                    | 'sending'; a retry of the same text has the same key |
 * | `noteNoResponse`, or a restart of the app                    | 'noResponse', unless it was 'replaced'               |
 * | `onInputChanged`: the input doesn't begin with the sent text | 'replaced'; `undefined` if the text has arrived      |
 * | `noteArrived`: the service has the text                      | `undefined`, unless `decideAfterArrival` says 'wait' |
 */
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
  /**
   * 'sending': The input still begins with this text. The user may have typed more behind it.
   * 'noResponse': The same, but the last attempt to send the text got no response.
   * 'replaced': The user has changed the text in the input. If the input has the same text now, they have typed it
   * again.
   */
  state: 'sending' | 'noResponse' | 'replaced'
}
/** A `SentText` as the phone stores it. `lost`: the state is 'noResponse'. `anew`: the state is 'replaced'. */
interface StoredText extends KeyedMessage {
  text: string
  lost?: boolean
  anew?: boolean
}
/** What the phone stores of a chat. So the names of the fields can't change. */
export interface StoredInput {
  text: string
  tried?: StoredText
  pictures: (StoredFile & KeyedMessage)[]
}

export interface UnsentInput {
  /** The text in the input, sent or not. */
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

const toStoredText = ({ state, ...sent }: SentText): StoredText => ({
  ...sent,
  lost: state === 'noResponse',
  anew: state === 'replaced',
})
/** After a restart, nobody knows whether a text that was being sent has arrived. */
const fromStoredText = ({ lost: _, anew, ...sent }: StoredText): SentText => ({
  ...sent,
  state: anew ? 'replaced' : 'noResponse',
})

type Decision = 'removeText' | 'keepInput' | 'wait'
/**
 * Decides what happens to the input when the service has received the sent text. 'wait': decide again when the keyboard
 * has completed a word, or when the user has sent the same text again.
 */
function decideAfterArrival({ text, state }: SentText, input: string, isComposing: boolean): Decision {
  // If the user has typed the same text again, they may send it as a retry. So its key is still needed.
  if (state === 'replaced') return input === text ? 'wait' : 'keepInput'
  if (isComposing) return 'wait'
  if (input === text) return 'removeText'
  // Keep what the user has typed behind the text meanwhile. After a lost response, a longer input may be a correction of
  // the text: then keep the whole input.
  return state === 'sending' && input.startsWith(text) ? 'removeText' : 'keepInput'
}

function createUnsentInput(storageKey: string): UnsentInput {
  const inputText = ref('')
  const pictures = reactive<PendingPicture[]>([])
  /** The text that was sent last. `undefined`: there is none, or it has arrived and is forgotten. */
  let sentText: SentText | undefined
  function inputToStore(): StoredInput | undefined {
    if (!inputText.value && !pictures.length) return undefined
    return {
      text: inputText.value,
      tried: sentText && toStoredText(sentText),
      pictures: pictures.map(({ state: _, ...picture }) => picture),
    }
  }
  // If a picture has filled the phone's storage, `setSpare` still has room for the text.
  const writer = createAutosave(storageKey, inputToStore, () => kept.setSpare(storageKey, inputToStore()))
  /** Whether the stored input was read. Until then nothing is written, because it would overwrite the stored input. */
  let isStoredInputRead = false
  const readingStoredInput = kept.get<StoredInput>(storageKey).then((found) => {
    if (found) {
      // If the user has already started to type, keep their new text after the stored text.
      inputText.value = found.text + inputText.value
      sentText ??= found.tried && fromStoredText(found.tried)
      pictures.unshift(...found.pictures.map((picture) => ({ ...picture, state: 'failed' as const })))
    }
    isStoredInputRead = true
    removeArrived()
    writer.scheduleWrite()
  })
  async function storeNow() {
    await readingStoredInput
    await writer.writeNow()
  }
  // Run the watchers in a separate scope: they must continue after the page that first opened the chat was closed.
  effectScope(true).run(() => {
    watch([inputText, pictures], () => isStoredInputRead && writer.scheduleWrite())
    // `sync`: the user may clear the input and type the same text again before an ordinary watcher runs.
    watch(inputText, onInputChanged, { flush: 'sync' })
  })
  function onInputChanged(newInput: string) {
    if (!sentText || newInput.startsWith(sentText.text)) return
    // Forget the sent text only if it has arrived. Otherwise the user may send the same text again, as a retry.
    if (arrivedKeys.has(sentText.key)) sentText = undefined
    else sentText.state = 'replaced'
  }

  function dropPicture(picture: PendingPicture) {
    const index = pictures.findIndex(({ key }) => key === picture.key)
    if (index >= 0) pictures.splice(index, 1)
    void storeNow().then(() => files.remove(picture.path))
  }
  /**
   * Keys of the user's own messages that the service has. The service may report them before the stored input was read.
   */
  const arrivedKeys = new Set<string>()
  let isComposing = false
  /** Removes pictures that have arrived, and the sent text, if this can be decided now. */
  function removeArrived() {
    for (const picture of pictures.filter(({ key }) => arrivedKeys.has(key))) dropPicture(picture)
    if (!sentText || !arrivedKeys.has(sentText.key)) return
    const arrivedText = sentText.text
    const decision = decideAfterArrival(sentText, inputText.value, isComposing)
    if (decision === 'wait') return
    sentText = undefined
    if (decision === 'removeText') inputText.value = inputText.value.slice(arrivedText.length)
  }
  return {
    text: inputText,
    pictures,
    messageKeyFor(text, at) {
      if (sentText?.text === text) sentText.state = 'sending'
      else sentText = { text, key: NewGuid(), at, state: 'sending' }
      return sentText.key
    },
    noteNoResponse() {
      if (sentText?.state === 'sending') sentText.state = 'noResponse'
    },
    async oldestUncertain() {
      await readingStoredInput
      const waiting: KeyedMessage[] = [...pictures]
      if (sentText?.text === inputText.value && !arrivedKeys.has(sentText.key)) waiting.push(sentText)
      const times = waiting.flatMap(({ at }) => at ?? [])
      return times.length ? Math.min(...times) : undefined
    },
    noteArrived(messages) {
      for (const { key } of messages) if (key) arrivedKeys.add(key)
      removeArrived()
    },
    setComposing(value) {
      isComposing = value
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
