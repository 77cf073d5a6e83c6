import { constructionentry } from '@/common/script/constructionentry'
import { isFileMissing } from '@/common/script/missingFiles'
import { fileKindOf } from '@/components/m-video/fileKinds'
import { toMediaBindingDto, credentials, findGroup, uploadFile } from '@/components/m-video/mediaServer'
import { files } from '@/platform/files'
import type { Row, Statement } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { runStatementsOrThrow, readRowsOrThrow } from './rowMetadata'
import { shrinkUploadedPhotos } from './shrinkPhotos'
import { FilesNotUploadedError, noResponseError } from './uploadTable'

/**
 * The media server keeps files in groups. Returns a function that finds the key of the group for a category of local
 * files.
 */
async function readMediaGroups(): Promise<(category: string) => string> {
  const query = { nodeMark: systemConfig.nisjbrhc, belongID: '' }
  const nodes = (await constructionentry.getMediaNodelist(credentials(), query))?.fileNodeDTOs
  if (!nodes?.length) throw noResponseError()
  return (category) => findGroup(category, nodes)!.nodeID
}

/**
 * Uploads the pending files of a row and assigns them to the records of the row on the server. `localKey`: key of the
 * files on the phone. `recordKeys`: keys of the records on the server. If a file is missing or refused, the other files
 * are still uploaded, and an error at the end lists the failed files. If a request gets no response, or the server
 * doesn't assign a file to the records, the function throws an error immediately.
 */
export async function uploadPendingFiles(localKey: string, recordKeys: string[]): Promise<void> {
  const pending = await readRowsOrThrow('select * from mediaTable where unifiedcode = ? and sent is null order by id', [
    localKey,
  ])
  if (!pending.length) return
  const groupKeyOf = await readMediaGroups()
  const failures: string[] = []
  const markings: Statement[] = []
  const markNeverUploadable = (id: number) =>
    markings.push({ sql: `update mediaTable set sent = 'refused' where id = ?`, values: [id] })
  let canRetry = false
  // Photos first: on a slow connection they arrive before a large video.
  const isPhoto = ({ ext }: Row) => fileKindOf(ext) === 'picture'
  pending.sort((one, other) => Number(isPhoto(other)) - Number(isPhoto(one)))
  for (const { id, path, fileName, ext, name, fileKey } of pending) {
    const groupKey = groupKeyOf(name)
    let mediaKey: string | undefined = fileKey
    if (!mediaKey) {
      if (!(await files.read(path))) {
        if (await isFileMissing(path)) markNeverUploadable(id)
        else canRetry = true
        failures.push(`文件已不在手机上：${fileName}`)
        continue
      }
      const result = await uploadFile({ path, name: fileName, ext, type: '', size: 0 }, groupKey)
      if (result.tooLarge) {
        markNeverUploadable(id)
        failures.push(`文件超过服务器允许的大小：${fileName}`)
        continue
      }
      if (result.refused) {
        canRetry = true
        failures.push(`服务器没有接收文件：${fileName}`)
        continue
      }
      if (!result.key) throw noResponseError()
      mediaKey = result.key
      await runStatementsOrThrow({ sql: 'update mediaTable set fileKey = ? where id = ?', values: [mediaKey, id] })
    }
    const assignments = recordKeys.map((key) => toMediaBindingDto(mediaKey, groupKey, key))
    if (!(await constructionentry.getAddBusinessInfoAll(credentials(), assignments)).success) throw noResponseError()
    await runStatementsOrThrow({ sql: `update mediaTable set sent = '1' where id = ?`, values: [id] })
    void shrinkUploadedPhotos()
  }
  // Mark the files that can never be uploaded, so that they are no longer pending. A patrol with pending files can't be
  // submitted.
  await runStatementsOrThrow(...markings)
  if (failures.length) throw new FilesNotUploadedError(failures.join('；'), canRetry)
}
