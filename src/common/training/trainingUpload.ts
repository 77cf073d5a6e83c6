import { files } from '@/platform/files'
import type { LocalFile } from '@/platform/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { session } from '@/common/script/session'

/** Uploads a file to the training back-end. Returns its path on the server; `undefined`: the upload failed. */
export async function uploadToTraining(file: LocalFile): Promise<string | undefined> {
  await settingsReady()
  const { token = '', BladeAuth = '', tenantId = '' } = session.trainingCredentials()
  const reply = await files.upload(
    `${systemConfig.baseUrl}api/file/upload`,
    file,
    {},
    { Authorization: token, 'Blade-Auth': BladeAuth, 'tenant-Id': tenantId },
  )
  return (reply?.statusCode === 200 && reply.data?.success && reply.data.data?.link) || undefined
}
