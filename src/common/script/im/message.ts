import type { Row } from '@/platform/types'
import type { ImMessage } from './types'

const plainText = (given: unknown) =>
  typeof given === 'string' || typeof given === 'number' ? String(given) : undefined
const listOf = (given: unknown): Row[] =>
  (Array.isArray(given) ? given.map((entry: unknown) => entry ?? {}) : []) as Row[]

/**
 * Converts messages to the form that pages use. Other apps send messages, too, so any field may have any type. A
 * message without an id is left out.
 */
export function readMessages(given: unknown): ImMessage[] {
  return listOf(given).flatMap(({ ID, from, to, nick, time, key, payload }) => {
    const id = plainText(ID)
    if (!id) return []
    const { text, imageInfoArray, fileUrl, fileName } = (payload ?? {}) as Row
    return {
      ID: id,
      from: plainText(from) ?? '',
      to: plainText(to) ?? '',
      nick: plainText(nick) ?? '',
      time: Number(plainText(time)) || 0,
      key: plainText(key),
      payload: {
        text: plainText(text),
        imageInfoArray: listOf(imageInfoArray).map(({ url }) => ({ url: plainText(url) ?? '' })),
        fileUrl: plainText(fileUrl),
        fileName: plainText(fileName),
      },
    }
  })
}
