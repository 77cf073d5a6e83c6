/*
 * Checks the names that `readMediaItems` returns, with a mocked server list.
 */
import { expect, test, vi } from 'vitest'
import { readMediaItems } from './mediaLocal'
import { $mediaUpload } from './mediaUpload'

test('a file name is shown without control characters, which could hide its real extension', async () => {
  const list = vi.spyOn($mediaUpload, 'getMultimediaList')
  // U+202E reverses the display of the text after it, so this name would look like "报告exe.pdf".
  list.mockImplementation(async (_module, _key, done) => done([{ id: '1', name: '报告\u202Efdp.exe' }]))
  expect(await readMediaItems('', '1')).toEqual([{ id: '1', name: '报告fdp.exe' }])
})
