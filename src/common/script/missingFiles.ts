/* Finds pending uploads whose file is no longer on the phone. */
import { files } from '@/platform/files'
import type { Messages } from '@/platform/types'

/**
 * Whether the file is no longer on the phone. `false` if the phone lists no files at all: this is a temporary fault,
 * and the file may still exist.
 */
export async function isFileMissing(path: string): Promise<boolean> {
  const end = path.lastIndexOf('/')
  const isListed = (await files.list(path.slice(0, end))).includes(path.slice(end + 1))
  return !isListed && (await files.list('_doc')).length > 0
}

export function showMissingFilesMessage(messages: Messages, lost: { name: string }[]): void {
  const text = `附件没有上传，文件已不在手机上：${lost.map(({ name }) => name).join('、')}。需要时请重新添加。`
  if (lost.length) void messages.dialog({ title: '提示', text, cancel: false })
}
