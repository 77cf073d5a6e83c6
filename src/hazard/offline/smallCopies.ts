/* The server has the photos as they were taken. The phone goes on with copies as small as those of photos that are taken
   with a network: a season of originals would fill it. */
import { fileKindOf } from '@/components/m-video/kinds'
import { files } from '@/platform/files'
import { makeQueue } from '@/platform/queue'
import type { Row } from '@/platform/types'
import { note, readRows } from './beside'

async function shrink({ id, path, ext }: Row): Promise<void> {
  const original = { path, name: path, ext, type: '', size: 0 }
  const small = await files.compress(original, 0.8)
  const data = small !== original && (await files.read(small.path))
  if (!data) return
  await files.remove(small.path)
  await files.write(path, data)
  // Its person has deleted it meanwhile.
  if (!(await readRows('select id from mediaTable where id = ?', [id])).length) await files.remove(path)
}

/** A phone has not the memory for two at once. */
const inTurn = makeQueue()
/**
 * For each photo that has been sent. It takes an older one along, which an earlier build, a full phone or the end of the
 * app has left: a whole season at once would be felt. Nobody waits for it.
 */
export const shrinkSent = () =>
  inTurn(async () => {
    const sent = await readRows(`select id, path, ext from mediaTable where sent = '1' order by id desc limit 2`)
    for (const row of sent) {
      if (fileKindOf(row.ext) === 'picture') await shrink(row)
      await note({ sql: `update mediaTable set sent = 'small' where id = ?`, values: [row.id] })
    }
  }).catch(() => undefined)
