/* How messages are read: no page, no connection. */
import type { ImMessage } from '@/common/script/Im'
import { util } from '@/common/script/util'

export type Kind = 'picture' | 'file' | 'text'

/** Nothing: it stays in the list and is not drawn. */
export function messageKindOf({ payload }: ImMessage): Kind | undefined {
  if (payload?.imageInfoArray?.length) return 'picture'
  if (payload?.fileUrl) return 'file'
  return payload?.text ? 'text' : undefined
}

/** Where a picture or file of others may be fetched from; '' for anything that is no web address. */
export function addressOf(given: unknown): string {
  const address = util.GetminiOUrl(String(given ?? ''))
  return /^https?:\/\//i.test(address) ? address : ''
}

const SAME_MOMENT = 180

/** The line above a message; nothing when the one before it, drawn or not, is from the same moment. */
export function timeLine({ time }: ImMessage, before?: ImMessage): string | undefined {
  if (before && !(time - before.time > SAME_MOMENT)) return undefined
  if (!time) return ''
  const at = new Date(time * 1000)
  const two = (n: number) => String(n).padStart(2, '0')
  return `${at.getFullYear()}-${at.getMonth() + 1}-${at.getDate()} ${two(at.getHours())}:${two(at.getMinutes())}`
}

/** Whether a notice of the group silences this person or lets him speak again; nothing when it is about neither. */
export function silences({ payload }: ImMessage, me: string): boolean | undefined {
  const text = payload?.text ?? ''
  const off = text.includes('被禁言')
  if (!off && !text.includes('解除禁言')) return undefined
  return /\(([^)]*)\)/.exec(text)?.[1] === me ? off : undefined
}

/**
 * The newest page laid over what is known. `gap`: more came meanwhile than a page holds, so older messages are asked
 * for from this page on.
 */
export function withNewest(known: ImMessage[], page: ImMessage[]): { list: ImMessage[]; gap: boolean } {
  const there = new Set(page.map(({ ID }) => ID))
  const meets = known.findIndex(({ ID }) => there.has(ID))
  const last = page.at(-1)?.time ?? 0
  // Heard while the page was on its way.
  const later = known.slice(Math.max(0, meets)).filter(({ ID, time }) => !there.has(ID) && time >= last)
  return { list: [...known.slice(0, Math.max(0, meets)), ...page, ...later], gap: meets < 0 }
}

/** An older page laid over what is known: what was missing within comes to its place. */
export function withOlder(known: ImMessage[], page: ImMessage[]): ImMessage[] {
  const there = new Set(page.map(({ ID }) => ID))
  const last = page.at(-1)?.time ?? 0
  const at = known.findIndex(({ ID, time }) => there.has(ID) || time > last)
  const before = at < 0 ? known : known.slice(0, at)
  return [...before, ...page, ...known.slice(before.length).filter(({ ID }) => !there.has(ID))]
}

/** Those of `more` that are not known yet. */
export function news(known: ImMessage[], more: ImMessage[]): ImMessage[] {
  const ids = new Set(known.map(({ ID }) => ID))
  return more.filter(({ ID }) => !ids.has(ID))
}
