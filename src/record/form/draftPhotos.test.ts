import { expect, test, vi } from 'vitest'
import type { PendingAttachment } from '@/components/m-video/attachments'
import type { Row } from '@/platform/types'
import { createDraftPhotos } from './draftPhotos'
import type { FileLists } from './fileLists'

/** The table of photos on the phone. `undefined`: it can't be read. */
const phone = vi.hoisted(() => ({ rows: undefined as Row[] | undefined }))
vi.mock('@/components/m-video/localMedia', () => ({
  fileLocation: ({ path }: Row) => path,
  findUnsentFiles: async () => phone.rows,
  deleteMediaRows: async () => (phone.rows = []),
  toPendingAttachment: ({ path }: Row) => ({ kept: path }),
}))

test("if the phone database can't be read when a form goes online, the draft keeps its photos until the form shows them", async () => {
  const shown: PendingAttachment[] = []
  const fileLists = { waitingUploads: () => shown, resume: (added: PendingAttachment[]) => shown.push(...added) }
  const photos = createDraftPhotos({
    fileLists: fileLists as unknown as FileLists,
    onPhone: () => false,
    recordKey: () => 'x',
  })
  photos.setLocal(['a'])
  await photos.move()
  expect(await photos.showUnread()).toBe(false)
  phone.rows = [{ path: 'a' }]
  await photos.deleteRows()
  expect(photos.current()).toEqual({ files: [], here: ['a'] })
  expect(await photos.showUnread()).toBe(true)
  await photos.deleteRows()
  expect(photos.current()).toEqual({ files: [{ kept: 'a' }], here: [] })
})
