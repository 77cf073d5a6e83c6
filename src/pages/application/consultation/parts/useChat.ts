/* The chat of one group: sends the texts and pictures of the user. useChatMessages.ts loads and receives messages. */
import { onBeforeUnmount, ref } from 'vue'
import { onAppHidden } from '@/common/script/keepInput'
import { session } from '@/common/script/session'
import { pickImages } from '@/components/m-video/pickFiles'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { usePage } from '@/platform/pages'
import { callMessagingService, NOT_A_MEMBER_MESSAGE } from './messaging'
import { unsentInputOf, type PendingPicture } from './unsentInput'
import { useChatMessages } from './useChatMessages'

/** `toEnd`: scrolls to the newest message. */
export function useChat(group: string, ended: boolean, toEnd: () => void) {
  const page = usePage()
  const me = String(session.user().userId)
  const unsent = unsentInputOf(group)
  const { text, pictures } = unsent
  const { list, state, earlier, load, loadEarlier, add, isMuted } = useChatMessages(group, me, unsent, toEnd)

  async function leaveUnlessMember() {
    const profile = await callMessagingService((client) => client.groupProfile(group))
    const members = profile.ok ? await callMessagingService((client) => client.members(group)) : profile
    // Stay if there was no response: the user may be a member.
    if (members.ok || members.noResponse) return
    page.toast(profile.ok ? members.message : NOT_A_MEMBER_MESSAGE)
    page.back()
  }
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
    if (!isMuted() && !ended) return true
    page.toast(isMuted() ? '禁言中!' : '会商已结束，不能再发送')
    return false
  }
  /** Returns the time of the latest message, in place of the current time: the phone's own clock may be wrong. */
  const latestTime = () => list.value.at(-1)?.time ?? Date.now() / 1000

  const sending = ref(false)
  async function sendTypedText() {
    if (sending.value) return
    unsent.setComposing(false)
    const sentText = text.value
    if (!maySend() || !sentText) return
    sending.value = true
    const key = unsent.messageKeyFor(sentText, latestTime())
    void unsent.storeNow()
    const sent = await callMessagingService((client) => client.sendText(group, sentText, key)).finally(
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
  function retryPicture(picture: PendingPicture) {
    if (picture.state === 'failed' && maySend()) void sendPending(picture)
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
    retryPicture,
    dropPicture: unsent.dropPicture,
  }
}
