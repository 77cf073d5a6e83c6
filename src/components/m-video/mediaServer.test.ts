import { expect, test, vi } from 'vitest'
import type { LocalFile } from '@/platform/types'
import { uploadFile } from './mediaServer'

const upload = vi.hoisted(() => vi.fn())
vi.mock('@/platform/files', () => ({ files: { upload } }))
vi.mock('@/platform/storage', () => ({ storage: { get: () => undefined } }))

test.each([
  ['a key', 200, ['1'], { key: '1' }],
  ['a refusal', 200, { Success: false }, { tooLarge: false, refused: true }],
  ['a refusal in the format of the training side', 200, { code: 500 }, { tooLarge: false, refused: true }],
  ['that the file is too large', 413, { code: 500 }, { tooLarge: true, refused: true }],
  ['that the session has ended', 401, '', { unauthorized: true }],
  ['with status 200 that the session has ended', 200, { code: 401 }, { unauthorized: true }],
])('the media server answers %s', async (_, statusCode, data, result) => {
  upload.mockResolvedValue({ statusCode, data })
  expect(await uploadFile({ name: 'a.jpg' } as LocalFile, 'n')).toEqual(result)
})
