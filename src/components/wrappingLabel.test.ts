/*
 * Joins the parts with "|" to show each possible break. The expected splits need `Intl.Segmenter`,
 * without which a label stays whole.
 */
import { expect, it } from 'vitest'
import { splitIntoUnbreakableParts } from './wrappingLabel'

it.each([
  ['地裂缝特征', '地裂缝|特征'],
  ['直接损失(万元)', '直接|损失|(万元)'],
  ['承灾体调查', '承灾体|调查'],
  ['通讯(小时)', '通讯|(小时)'],
  ['', ''],
])('the label "%s" breaks only between words', (text, words) =>
  expect(splitIntoUnbreakableParts(text).join('|')).toBe(words),
)
