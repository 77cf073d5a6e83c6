/* The chat of one group: loads and receives its messages, and sends those of the user. */
import { onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import { connectionState, type ImMessage, type MessagePage, type MessagesReceived } from '@/common/script/Im'
import { onAppHidden } from '@/common/script/keepInput'
import { session } from '@/common/script/session'
import { pickImages } from '@/components/m-video/pickFiles'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { usePage } from '@/platform/pages'
import { messageKindOf, findNewMessages, muteStateFromNotice, mergeNewestPage, mergeOlderPage } from './messages'
import { callMessagingService, NOT_A_MEMBER_MESSAGE } from './messaging'
import { unsentInputOf, type PendingPicture } from './unsentInput'

/** `toEnd`: scrolls to the newest message. */
export function useChat(group: string, ended: boolean, toEnd: () => void) {
  const page = usePage()
  const me = String(session.user().userId)
  const unsent = unsentInputOf(group)
  const { text, pictures } = unsent

  const list = shallowRef<ImMessage[]>([])
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  /** Whether the chat has earlier messages than those in `list`, and the state of loading them. */
  const earlier = ref<'more' | 'loading' | 'failed' | 'end'>('more')
  let nextPage = ''
  let muted = false

  function add(messages: ImMessage[]) {
    const newMessages = findNewMessages(list.value, messages)
    if (!newMessages.length) return
    list.value = [...list.value, ...newMessages]
    toEnd()
  }

  async function load() {
    if (state.value === 'failed') state.value = 'loading'
    const newest = await callMessagingService((client) => client.messages(group))
    if (!newest.ok) {
      if (state.value === 'loading') state.value = 'failed'
      return
    }
    const { list: messages, next, complete } = newest.data
    const merged = mergeNewestPage(list.value, messages)
    if (merged.gap) {
      nextPage = next
      earlier.value = complete ? 'end' : 'more'
    }
    const hasNewMessages = merged.gap || findNewMessages(list.value, messages).length
    list.value = merged.list
    state.value = 'ready'
    if (hasNewMessages) toEnd()
    void findArrived(newest.data)
  }
  /**
   * Looks for the user's messages that reached the service but got no response. Reads older pages back to the time at
   * which they were first sent.
   */
  async function findArrived({ list: messages, next, complete }: MessagePage): Promise<void> {
    unsent.noteArrived(messages.filter(({ from }) => from === me))
    const since = await unsent.oldestUncertain()
    if (since === undefined || complete || (messages[0]?.time ?? 0) < since) return
    if (next === nextPage) return loadEarlier()
    // The list already has older messages than this page. But the user's own messages may be missing among them,
    // because the service pushes only those of other members. So read the next page and merge it into the list.
    const older = await callMessagingService((client) => client.messages(group, next))
    if (!older.ok) return
    list.value = mergeOlderPage(list.value, older.data.list)
    return findArrived(older.data)
  }

  async function loadEarlier() {
    if (state.value !== 'ready' || earlier.value === 'loading' || earlier.value === 'end') return
    earlier.value = 'loading'
    const from = nextPage
    const older = await callMessagingService((client) => client.messages(group, from))
    // Ignore the response if the list has restarted meanwhile.
    if (from !== nextPage) return
    if (!older.ok) return void (earlier.value = 'failed')
    const { list: messages, next, complete } = older.data
    nextPage = next
    list.value = [...findNewMessages(list.value, messages).filter(messageKindOf), ...list.value]
    earlier.value = complete ? 'end' : 'more'
    void findArrived(older.data)
  }

  async function leaveUnlessMember() {
    const profile = await callMessagingService((client) => client.groupProfile(group))
    const members = profile.ok ? await callMessagingService((client) => client.members(group)) : profile
    // Stay if there was no response: the user may be a member.
    if (members.ok || members.noResponse) return
    page.toast(profile.ok ? members.message : NOT_A_MEMBER_MESSAGE)
    page.back()
  }

  // `exclusive`: only the chat that was opened last gets the event.
  page.bus.on(
    'onMessageReceived',
    ({ data }: MessagesReceived) => {
      const ofGroup = data.filter(({ to }) => to === group)
      for (const message of ofGroup) muted = muteStateFromNotice(message, me) ?? muted
      add(ofGroup)
    },
    { exclusive: true },
  )
  // After a reconnect, load the messages again. The service pushes only the messages of other members, so the user's
  // own may be missing.
  watch(connectionState, (now) => now === 'there' && void load())
  void load()
  void leaveUnlessMember()
  /**
   * Called when the user leaves the chat or the app. Treats a Chinese word in the input as complete, because not every
   * keyboard reports when it is complete.
   */
  function leave() {
    unsent.setComposing(false)
    void unsent.storeNow()
  }
  onAppHidden(leave)
  onBeforeUnmount(leave)

  function maySend(): boolean {
    if (muted || ended) page.toast(muted ? '禁言中!' : '会商已结束，不能再发送')
    return !muted && !ended
  }
  /** Returns the time of the latest message, in place of the current time: the phone's own clock may be wrong. */
  const latestTime = () => list.value.at(-1)?.time ?? Date.now() / 1000

  const sending = ref(false)
  async function sendTypedText() {
    if (sending.value) return
    unsent.setComposing(false)
    const message = text.value
    if (!maySend() || !message) return
    sending.value = true
    const key = unsent.messageKeyFor(message, latestTime())
    void unsent.storeNow()
    const sent = await callMessagingService((client) => client.sendText(group, message, key)).finally(
      () => (sending.value = false),
    )
    if (!sent.ok) {
      unsent.noteNoResponse()
      return page.toast(`发送失败！${sent.message}`)
    }
    add([sent.data])
    unsent.noteArrived([{ ...sent.data, key }])
  }

  async function sendPending(picture: PendingPicture) {
    picture.state = 'sending'
    const file = { ...picture, type: '', size: 0 }
    const sent = await callMessagingService((client) => client.sendPicture(group, file, picture.key))
    if (!sent.ok) {
      picture.state = 'failed'
      return page.toast(`图片发送失败！${sent.message}`)
    }
    add([sent.data])
    unsent.noteArrived([{ ...sent.data, key: picture.key }])
  }
  async function sendPicture(from: 'album' | 'camera') {
    if (!maySend()) return
    const [chosen] = await pickImages(page, 1, true, from)
    if (!chosen) return
    try {
      const { path, name, ext } = await files.keep(chosen, 'waiting')
      pictures.push({ key: NewGuid(), at: latestTime(), path, name, ext, state: 'sending' })
    } catch {
      return page.toast('图片没有保存，请检查手机的存储空间')
    }
    toEnd()
    const picture = pictures.at(-1)!
    await unsent.storeNow()
    await sendPending(picture)
  }

  return {
    me,
    list,
    state,
    earlier,
    load,
    loadEarlier,
    text,
    setComposing: unsent.setComposing,
    pictures,
    sending,
    sendTypedText,
    sendPicture,
    retryPicture: (picture: PendingPicture) => void (picture.state === 'failed' && maySend() && sendPending(picture)),
    dropPicture: unsent.dropPicture,
  }
}
