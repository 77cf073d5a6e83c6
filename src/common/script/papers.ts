import { files } from '@/platform/files'
import { forgetServed } from '@/platform/files/served'

/* What pages have put on the phone only to open it: files from chats, admission cards, payment codes, small
   copies of photos that lie on the server. */

const FOLDERS = ['_doc/chat', '_doc/download/准考证']
const PAYMENT_CODE = /^\d+\.png$/

/** Nothing else there is theirs: photos that wait for sending, the database and the maps lie beside them. */
export async function forgetPapers(): Promise<void> {
  const codes = (await files.list('_doc')).filter((name) => PAYMENT_CODE.test(name)).map((name) => `_doc/${name}`)
  await Promise.all([forgetServed(), ...[...FOLDERS, ...codes].map((path) => files.remove(path))])
}
