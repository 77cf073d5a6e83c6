/* Files that pages have stored on the phone only to show them: chat attachments, admission cards, QR codes for
   payments, and small copies of server photos. */
import { files } from '@/platform/files'
import { clearServerThumbnails } from '@/platform/files/serverThumbnails'

const FOLDERS = ['_doc/chat', '_doc/download/准考证']
const PAYMENT_CODE = /^\d+\.png$/

/** Deletes only the temporary files: the same folder contains pending photos, the phone database and the maps. */
export async function clearTemporaryFiles(): Promise<void> {
  const codes = (await files.list('_doc')).filter((name) => PAYMENT_CODE.test(name)).map((name) => `_doc/${name}`)
  await Promise.all([clearServerThumbnails(), ...[...FOLDERS, ...codes].map((path) => files.remove(path))])
}
