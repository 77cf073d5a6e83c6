import type { Row } from '@/platform/types'
import type { ImMessage } from './types'

const textOf = (given: unknown) => (typeof given === 'string' || typeof given === 'number' ? String(given) : undefined)
const listOf = (given: unknown): Row[] => (Array.isArray(given) ? given.map((one: unknown) => one ?? {}) : []) as Row[]

/**
 * Other people's apps write the messages, so any field may be anything. Pages get them in their form; one without an
 * ID is none.
 */
export function messagesOf(given: unknown): ImMessage[] {
  return listOf(given).flatMap(({ ID, from, to, nick, time, key, payload }) => {
    const id = textOf(ID)
    if (!id) return []
    const { text, imageInfoArray, fileUrl, fileName } = (payload ?? {}) as Row
    return {
      ID: id,
      from: textOf(from) ?? '',
      to: textOf(to) ?? '',
      nick: textOf(nick) ?? '',
      time: Number(textOf(time)) || 0,
      key: textOf(key),
      payload: {
        text: textOf(text),
        imageInfoArray: listOf(imageInfoArray).map(({ url }) => ({ url: textOf(url) ?? '' })),
        fileUrl: textOf(fileUrl),
        fileName: textOf(fileName),
      },
    }
  })
}
