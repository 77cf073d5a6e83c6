/* Uploads a file to the media server, and describes the request that assigns the file to a record. */
import type { MediaBindingDto } from '@/common/script/constructionentry'
import { headersFor, isRefusal, parseRecord, sessionEndReason } from '@/common/script/request'
import type { Credentials, UserInfo } from '@/common/types'
import { files } from '@/platform/files'
import { storage } from '@/platform/storage'
import type { LocalFile } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'

const user = () => storage.get<UserInfo>('userInfo') || {}
export const credentials = (quiet = false): Credentials => ({
  quiet,
  token: user().token,
  BladeAuth: `${storage.get('token_type')} ${storage.get('access_token')}`,
})

/**
 * Uploads a file. `key`: the server's key of the file; `undefined` if the upload failed. `tooLarge`, `refused`: the
 * server responded and doesn't accept the file. `unauthorized`: the sign-in has expired, or the user lacks a permission.
 */
export async function uploadFile(
  file: LocalFile,
  node: string,
  progress?: (percent: number) => void,
): Promise<{ key?: string; tooLarge?: boolean; refused?: boolean; unauthorized?: boolean }> {
  const reply = await files.upload(
    `${systemConfig.mediaUrl}/api/Fileimageinfo/UplodaFile`,
    file,
    { Nodeid: node, CreateUser: String(user().account ?? ''), FileName: file.name },
    headersFor.POST(credentials()),
    progress,
  )
  const keys = reply?.statusCode === 200 ? parseRecord<unknown[]>(reply.data) : undefined
  if (Array.isArray(keys) && keys[0]) return { key: String(keys[0]) }
  const status = sessionEndReason(reply?.data) ? 401 : (reply?.statusCode ?? 0)
  return status === 401 ? { unauthorized: true } : { tooLarge: status === 413, refused: isRefusal(status) }
}

/** Returns the query for the groups of the media server, with the files that a record has in them. */
export const mediaGroupsQuery = (recordKey: string) => ({ nodeMark: systemConfig.nisjbrhc, belongID: recordKey })
/** Returns the group with this name, otherwise the first group whose name contains it, otherwise the last group. */
export const findMediaGroup = <G extends { nodeName: string }>(name: string, groups: G[]): G | undefined =>
  groups.find(({ nodeName }) => nodeName === name) ??
  groups.find(({ nodeName }) => nodeName.includes(name)) ??
  groups.at(-1)

/** Returns what the media server expects in a request that assigns a file to a record. */
export const toMediaBindingDto = (fileinfoguid: string, nodeid: string, belongobjectid: string): MediaBindingDto => ({
  guid: null,
  nodeid,
  moduleid: systemConfig.nisjbrhc,
  belongobjectid,
  fileinfoguid,
})
