import { constructionentry } from '@/common/script/constructionentry'
import { isLost } from '@/common/script/lostFiles'
import { fileKindOf } from '@/components/m-video/kinds'
import { bindingOf, credentials, groupFor, uploadFile } from '@/components/m-video/mediaServer'
import { files } from '@/platform/files'
import type { Row, Statement } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { note, readRows } from './beside'
import { shrinkSent } from './smallCopies'
import { Incomplete, noAnswer } from './uploadTable'

/** Finds the server's group for a category of the phone. */
async function readNodes(): Promise<(category: string) => string> {
  const of = { nodeMark: systemConfig.nisjbrhc, belongID: '' }
  const nodes = (await constructionentry.getMediaNodelist(credentials(), of))?.fileNodeDTOs
  if (!nodes?.length) throw noAnswer()
  return (category) => groupFor(category, nodes)!.nodeID
}

/**
 * Sends what a row has of files and binds them to each of its records on the server. What can't go holds up no other one,
 * and is named in the end.
 */
export async function sendFiles(guid: string, owners: string[]): Promise<void> {
  const waiting = await readRows('select * from mediaTable where unifiedcode = ? and sent is null order by id', [guid])
  if (!waiting.length) return
  const nodeOf = await readNodes()
  const stays: string[] = []
  const refused: Statement[] = []
  const markRefused = (id: number) =>
    refused.push({ sql: `update mediaTable set sent = 'refused' where id = ?`, values: [id] })
  let triesAgain = false
  // On a bad line the photos get through before a film.
  const isPhoto = ({ ext }: Row) => fileKindOf(ext) === 'picture'
  waiting.sort((one, other) => Number(isPhoto(other)) - Number(isPhoto(one)))
  for (const { id, path, fileName, ext, name, fileKey } of waiting) {
    const node = nodeOf(name)
    let key: string | undefined = fileKey
    if (!key) {
      if (!(await files.read(path))) {
        if (await isLost(path)) markRefused(id)
        else triesAgain = true
        stays.push(`文件已不在手机上：${fileName}`)
        continue
      }
      const sent = await uploadFile({ path, name: fileName, ext, type: '', size: 0 }, node)
      if (sent.tooLarge) {
        markRefused(id)
        stays.push(`文件超过服务器允许的大小：${fileName}`)
        continue
      }
      if (sent.refused) {
        triesAgain = true
        stays.push(`服务器没有接收文件：${fileName}`)
        continue
      }
      if (!sent.key) throw noAnswer()
      key = sent.key
      await note({ sql: 'update mediaTable set fileKey = ? where id = ?', values: [key, id] })
    }
    const bindings = owners.map((owner) => bindingOf(key, node, owner))
    if (!(await constructionentry.getAddBusinessInfoAll(credentials(), bindings)).success) throw noAnswer()
    await note({ sql: `update mediaTable set sent = '1' where id = ?`, values: [id] })
    void shrinkSent()
  }
  // They wait no more, or their patrol could never be handed in.
  await note(...refused)
  if (stays.length) throw new Incomplete(stays.join('；'), triesAgain)
}
