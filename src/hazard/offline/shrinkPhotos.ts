/*
 * Replaces photos on the phone with smaller copies after their upload. The original photos of a whole season would fill
 * the phone, and the server has them.
 */
import { fileKindOf } from '@/components/m-video/fileKinds'
import { files } from '@/platform/files'
import { makeQueue } from '@/platform/queue'
import type { Row } from '@/platform/types'
import { runStatementsOrThrow, readRowsOrThrow } from './rowMetadata'

async function shrink({ id, path, ext }: Row): Promise<void> {
  const original = { path, name: path, ext, type: '', size: 0 }
  const small = await files.compress(original, 0.8)
  const data = small !== original && (await files.read(small.path))
  if (!data) return
  await files.remove(small.path)
  await files.write(path, data)
  // Delete the copy, too, if the user has deleted the photo meanwhile.
  if (!(await readRowsOrThrow('select id from mediaTable where id = ?', [id])).length) await files.remove(path)
}

/** One photo at a time: a phone has too little memory for two. */
const inTurn = makeQueue()
/**
 * Runs in the background after each uploaded file. Each run also shrinks one older photo that was not shrunk before,
 * for example because the phone was full. To shrink all older photos at once would slow down the phone.
 */
export const shrinkUploadedPhotos = () =>
  inTurn(async () => {
    const sent = await readRowsOrThrow(`select id, path, ext from mediaTable where sent = '1' order by id desc limit 2`)
    for (const row of sent) {
      if (fileKindOf(row.ext) === 'picture') await shrink(row)
      await runStatementsOrThrow({ sql: `update mediaTable set sent = 'small' where id = ?`, values: [row.id] })
    }
  }).catch(() => undefined)
