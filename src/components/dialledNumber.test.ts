import { expect, test } from 'vitest'
import { dialledNumber } from './dialledNumber'

test.each([
  ['13800000004', '13800000004'],
  ['（028）8711-1111', '02887111111'],
  ['+86 138 0000 0004', '+8613800000004'],
  ['13800000004 13800000005', undefined],
  ['2345678 2345679', undefined],
  ['13800000004、02887111111', undefined],
  ['138****0004', undefined],
  ['无', undefined],
  [null, undefined],
])('the number to dial in %j is %j', (text, number) => expect(dialledNumber(text)).toBe(number))
