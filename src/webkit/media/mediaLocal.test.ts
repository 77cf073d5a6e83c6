import { expect, test, vi } from 'vitest'
import { recordItems } from './mediaLocal'
import { $mediaUpload } from './mediaUpload'

test("a control character can't hide the real extension of a file name", async () => {
  const list = vi.spyOn($mediaUpload, 'getMultimediaList')
  list.mockImplementation(async (_module, _key, done) => done([{ id: '1', name: '报告\u202Efdp.exe' }]))
  expect(await recordItems('', '1')).toEqual([{ id: '1', name: '报告fdp.exe' }])
})
