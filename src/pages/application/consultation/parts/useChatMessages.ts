/* The messages of a chat: loads them page by page, and receives new ones. useChat.ts sends those of the user. */
import { ref, shallowRef, watch } from 'vue'
import { connectionState, type ImMessage, type MessagePage, type MessagesReceived } from '@/common/script/Im'
import { usePage } from '@/platform/pages'
import { messageKindOf, findNewMessages, muteStateFromNotice, mergeNewestPage, mergeOlderPage } from './messages'
import { callMessagingService } from './messaging'
import type { UnsentInput } from './unsentInput'

/** `me`: id of the user. `toEnd`: scrolls to the newest message. */
export function useChatMessages(group: string, me: string, unsent: UnsentInput, toEnd: () => void) {
  const page = usePage()
  const list = shallowRef<ImMessage[]>([])
  /** State of loading the newest page. After a failure, messages that were loaded before stay visible. */
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  /** Whether the chat has earlier messages than those in `list`, and the state of loading them. */
  const earlier = ref<'more' | 'loading' | 'failed' | 'end'>('more')
  /** Where the page before `list` begins. */
  let earlierPage = ''
  let isMuted = false

  const readPage = (start?: string) => callMessagingService((client) => client.messages(group, start))

  /** Adds messages behind those in the list. */
  function add(messages: ImMessage[]) {
    const newMessages = findNewMessages(list.value, messages)
    if (!newMessages.length) return
    list.value = [...list.value, ...newMessages]
    toEnd()
  }

  /** Loads the newest page, and adds it to the list. */
  async function load() {
    if (state.value === 'failed') state.value = 'loading'
    const newest = await readPage()
    if (!newest.ok) {
      if (state.value === 'loading') state.value = 'failed'
      return
    }
    const { list: messages, next, complete } = newest.data
    const merged = mergeNewestPage(list.value, messages)
    const hasNewMessages = merged.gap || findNewMessages(list.value, messages).length
    if (merged.gap) {
      // The list restarts with this page.
      earlierPage = next
      earlier.value = complete ? 'end' : 'more'
    }
    list.value = merged.list
    state.value = 'ready'
    if (hasNewMessages) toEnd()
    void findArrived(newest.data)
  }

  /** Loads the page before the list. */
  async function loadEarlier() {
    if (state.value !== 'ready' || earlier.value === 'loading' || earlier.value === 'end') return
    earlier.value = 'loading'
    const start = earlierPage
    const older = await readPage(start)
    // Ignore the response if the list has restarted meanwhile.
    if (start !== earlierPage) return
    if (!older.ok) {
      earlier.value = 'failed'
      return
    }
    const { list: messages, next, complete } = older.data
    list.value = [...findNewMessages(list.value, messages).filter(messageKindOf), ...list.value]
    earlierPage = next
    earlier.value = complete ? 'end' : 'more'
    void findArrived(older.data)
  }

  /**
   * Looks for the user's messages that reached the service but got no response, first in the page that was just loaded.
   * Then reads older pages, back to the time at which these messages were first sent.
   */
  async function findArrived({ list: messages, next, complete }: MessagePage): Promise<void> {
    unsent.noteArrived(messages.filter(({ from }) => from === me))
    const since = await unsent.oldestUncertain()
    if (since === undefined || complete || (messages[0]?.time ?? 0) < since) return
    if (next === earlierPage) return loadEarlier()
    // The list already has older messages than this page. But the user's own messages may be missing among them,
    // because the service pushes only those of other members. So read the next page and merge it into the list.
    const older = await readPage(next)
    if (!older.ok) return
    list.value = mergeOlderPage(list.value, older.data.list)
    return findArrived(older.data)
  }

  // `exclusive`: only the chat that was opened last gets the event.
  page.bus.on(
    'onMessageReceived',
    ({ data }: MessagesReceived) => {
      const ofGroup = data.filter(({ to }) => to === group)
      for (const message of ofGroup) isMuted = muteStateFromNotice(message, me) ?? isMuted
      add(ofGroup)
    },
    { exclusive: true },
  )
  // After a reconnect, load the messages again. The service pushes only the messages of other members, so the user's
  // own may be missing.
  watch(connectionState, (now) => now === 'there' && void load())
  void load()

  return { list, state, earlier, load, loadEarlier, add, isMuted: () => isMuted }
}
