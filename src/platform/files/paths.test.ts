import { expect, test } from 'vitest'
import { extensionOfMimeType, toViewableMimeType } from './paths'

test.each([
  ['text/plain; charset=gbk', 'text/plain; charset=gbk', 'txt'],
  ['text/plain, text/html; charset=gbk', 'text/plain', 'txt'],
  ['Application/PDF;q=1, text/html', 'application/pdf', 'pdf'],
  ['video/mp4', 'video/mp4', 'mp4'],
  ['text/html, text/plain', '', ''],
  ['text/plainer', '', ''],
  ['application/pdf+xml', '', ''],
])('a file of type "%s" opens in the browser as "%s"', (type, shown, ext) => {
  expect([toViewableMimeType(type), extensionOfMimeType(type)]).toEqual([shown, ext])
})
