import { h, type FunctionalComponent } from 'vue'

const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter('zh', { granularity: 'word' }) : undefined

/** What may stand in a line of its own: words, a single character with its neighbour, a unit in its brackets. */
export function wordsOf(text: string): string[] {
  if (!segmenter) return [text]
  const words: string[] = []
  for (const { segment } of segmenter.segment(text)) {
    const last = words.at(-1) ?? ''
    const opens = /^[(（]/.test(segment)
    const isWithin = /^[(（][^)）]*$/.test(last)
    if (last.length > 1 && !isWithin && (opens || segment.length > 1)) words.push(segment)
    else words.splice(-1, 1, last + segment)
  }
  return words
}

/** Labels are few, and lists draw them again and again. */
const known = new Map<string, string[]>()
function knownWords(text: string) {
  let words = known.get(text)
  if (!words) known.set(text, (words = wordsOf(text)))
  return words
}

/** A label that breaks between its words only. Chinese has no blanks that would tell the browser. */
export const Words: FunctionalComponent<{ text: string }> = ({ text }) =>
  h(
    'span',
    { style: 'word-break: keep-all' },
    knownWords(text).flatMap((word, at) => (at ? [h('wbr'), word] : [word])),
  )
Words.props = ['text']
