import { h, type FunctionalComponent } from 'vue'

const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter('zh', { granularity: 'word' }) : undefined

/**
 * Splits a text into parts that a line break must not split. Such a part is a word, or a text in brackets, such as a
 * unit. A single character joins the part before it; at the start of the text, it joins the part after it.
 */
export function splitIntoUnbreakableParts(text: string): string[] {
  if (!segmenter) return [text]
  const words: string[] = []
  for (const { segment } of segmenter.segment(text)) {
    const last = words.at(-1) ?? ''
    const startsBracket = /^[(（]/.test(segment)
    const isInBracket = /^[(（][^)）]*$/.test(last)
    if (last.length > 1 && !isInBracket && (startsBracket || segment.length > 1)) words.push(segment)
    else words.splice(-1, 1, last + segment)
  }
  return words
}

/** Cache of split labels. There are only few different labels, but lists draw them again and again. */
const cache = new Map<string, string[]>()
function cachedWords(text: string) {
  let words = cache.get(text)
  if (!words) cache.set(text, (words = splitIntoUnbreakableParts(text)))
  return words
}

/** A label that breaks only between words. Chinese has no blanks that would show the browser where words end. */
export const WrappingLabel: FunctionalComponent<{ text: string }> = ({ text }) =>
  h(
    'span',
    { style: 'word-break: keep-all' },
    cachedWords(text).flatMap((word, at) => (at ? [h('wbr'), word] : [word])),
  )
WrappingLabel.props = ['text']
