/*
 * Uploads the files that a record has on the phone. A file reaches its record in two steps: the media server stores the
 * file, then the file is assigned to the record. Both steps are noted in the local table `mediaTable`.
 */
import { constructionentry } from '@/common/script/constructionentry'
import { isFileMissing } from '@/common/script/missingFiles'
import { fileKindOf } from '@/components/m-video/fileKinds'
import {
  credentials,
  findMediaGroup,
  mediaGroupsQuery,
  toMediaBindingDto,
  uploadFile,
} from '@/components/m-video/mediaServer'
import { files } from '@/platform/files'
import type { Row } from '@/platform/types'
import { runStatementsOrThrow, readRowsOrThrow } from './rowMetadata'
import { shrinkUploadedPhotos } from './shrinkPhotos'
import { noResponseError } from './uploadTable'

/**
 * The media server keeps files in groups. Returns a function that finds the key of the group for a category of local
 * files.
 */
async function readMediaGroups(): Promise<(category: string) => string> {
  const groups = (await constructionentry.getMediaNodelist(credentials(), mediaGroupsQuery('')))?.fileNodeDTOs
  if (!groups?.length) throw noResponseError()
  return (category) => findMediaGroup(category, groups)!.nodeID
}

/** Why a file was not uploaded. `canRetry`: the next upload tries again. Otherwise the file can never be uploaded. */
export interface FileFailure {
  reason: string
  canRetry: boolean
}

/**
 * Stores a file on the media server, unless an earlier upload has done so. Returns the server's key of the file, or why
 * the file was not stored.
 */
async function storeOnMediaServer(mediaRow: Row, mediaGroupKey: string): Promise<string | FileFailure> {
  const { id, path, fileName, ext, fileKey } = mediaRow
  if (fileKey) return fileKey
  if (!(await files.read(path)))
    return { reason: `文件已不在手机上：${fileName}`, canRetry: !(await isFileMissing(path)) }
  const result = await uploadFile({ path, name: fileName, ext, type: '', size: 0 }, mediaGroupKey)
  if (result.tooLarge) return { reason: `文件超过服务器允许的大小：${fileName}`, canRetry: false }
  if (result.refused) return { reason: `服务器没有接收文件：${fileName}`, canRetry: true }
  if (!result.key) throw noResponseError()
  await runStatementsOrThrow({ sql: 'update mediaTable set fileKey = ? where id = ?', values: [result.key, id] })
  return result.key
}

/**
 * Uploads the pending files of a row and assigns them to the records of the row on the server. `localKey`: key of the
 * files on the phone. `recordKeys`: keys of the records on the server. Returns the failures: if a file is missing or
 * refused, the other files are still uploaded. If a request gets no response, or the server doesn't assign a file to
 * the records, the function throws an error immediately.
 */
export async function uploadPendingFiles(localKey: string, recordKeys: string[]): Promise<FileFailure[]> {
  const pending = await readRowsOrThrow('select * from mediaTable where unifiedcode = ? and sent is null order by id', [
    localKey,
  ])
  if (!pending.length) return []
  const mediaGroupKeyOf = await readMediaGroups()
  const failures: FileFailure[] = []
  const neverUploadable: number[] = []
  // Photos first: on a slow connection they arrive before a large video.
  const isPhoto = ({ ext }: Row) => fileKindOf(ext) === 'picture'
  pending.sort((one, other) => Number(isPhoto(other)) - Number(isPhoto(one)))
  for (const mediaRow of pending) {
    const { id, name: category } = mediaRow
    const mediaGroupKey = mediaGroupKeyOf(category)
    const stored = await storeOnMediaServer(mediaRow, mediaGroupKey)
    // The user may have deleted the file since the upload began.
    if (!(await readRowsOrThrow('select id from mediaTable where id = ?', [id])).length) continue
    if (typeof stored !== 'string') {
      failures.push(stored)
      if (!stored.canRetry) neverUploadable.push(id)
      continue
    }
    const assignments = recordKeys.map((key) => toMediaBindingDto(stored, mediaGroupKey, key))
    if (!(await constructionentry.getAddBusinessInfoAll(credentials(), assignments)).success) throw noResponseError()
    await runStatementsOrThrow({ sql: `update mediaTable set sent = '1' where id = ?`, values: [id] })
    void shrinkUploadedPhotos()
  }
  // Mark the files that can never be uploaded, so that they are no longer pending: a patrol with pending files can't be
  // submitted. Mark them only now: if a request above throws, the user has not been told about them.
  await runStatementsOrThrow(
    ...neverUploadable.map((id) => ({ sql: `update mediaTable set sent = 'refused' where id = ?`, values: [id] })),
  )
  return failures
}
