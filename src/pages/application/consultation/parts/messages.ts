/* Pure functions for the messages of a chat: their type, the time shown above them, mutes, and the merging of pages. */
import type { ImMessage } from '@/common/script/Im'
import { util } from '@/common/script/util'

export type MessageKind = 'picture' | 'file' | 'text'

/** Type of the content of a message. `undefined`: no picture, file or text, so the message is not drawn. */
export function messageKindOf({ payload }: ImMessage): MessageKind | undefined {
  if (payload?.imageInfoArray?.length) return 'picture'
  if (payload?.fileUrl) return 'file'
  return payload?.text ? 'text' : undefined
}

/** Returns the address of a picture or file in a message. '': it is not a web address, and must not be opened. */
export function webAddressOrEmpty(given: unknown): string {
  const address = util.GetminiOUrl(String(given ?? ''))
  return /^https?:\/\//i.test(address) ? address : ''
}

const SAME_MOMENT = 180

/**
 * The time to show above a message. `undefined`: show no time, because the previous message is at most 3 minutes older,
 * whether it is drawn or not.
 */
export function timeAboveMessage({ time }: ImMessage, before?: ImMessage): string | undefined {
  if (before && !(time - before.time > SAME_MOMENT)) return undefined
  if (!time) return ''
  const at = new Date(time * 1000)
  const two = (n: number) => String(n).padStart(2, '0')
  return `${at.getFullYear()}-${at.getMonth() + 1}-${at.getDate()} ${two(at.getHours())}:${two(at.getMinutes())}`
}

/** Whether a group notice mutes this user (`true`) or unmutes them (`false`). `undefined`: the notice does neither. */
export function muteStateFromNotice({ payload }: ImMessage, me: string): boolean | undefined {
  const text = payload?.text ?? ''
  const off = text.includes('被禁言')
  if (!off && !text.includes('解除禁言')) return undefined
  return /\(([^)]*)\)/.exec(text)?.[1] === me ? off : undefined
}

/**
 * Merges the newest page into the known messages. `gap`: whether there may be unknown messages between the known ones
 * and this page. The list then restarts with this page, and older messages are loaded again.
 */
export function mergeNewestPage(known: ImMessage[], page: ImMessage[]): { list: ImMessage[]; gap: boolean } {
  const inPage = new Set(page.map(({ ID }) => ID))
  const overlap = known.findIndex(({ ID }) => inPage.has(ID))
  const last = page.at(-1)?.time ?? 0
  // Keep the messages that were received while the page was being loaded.
  const later = known.slice(Math.max(0, overlap)).filter(({ ID, time }) => !inPage.has(ID) && time >= last)
  return { list: [...known.slice(0, Math.max(0, overlap)), ...page, ...later], gap: overlap < 0 }
}

/** Merges an older page into the known messages, in order of time. */
export function mergeOlderPage(known: ImMessage[], page: ImMessage[]): ImMessage[] {
  const inPage = new Set(page.map(({ ID }) => ID))
  const last = page.at(-1)?.time ?? 0
  const at = known.findIndex(({ ID, time }) => inPage.has(ID) || time > last)
  const before = at < 0 ? known : known.slice(0, at)
  return [...before, ...page, ...known.slice(before.length).filter(({ ID }) => !inPage.has(ID))]
}

/** Returns the messages of `more` that are not known yet. */
export function findNewMessages(known: ImMessage[], more: ImMessage[]): ImMessage[] {
  const ids = new Set(known.map(({ ID }) => ID))
  return more.filter(({ ID }) => !ids.has(ID))
}
