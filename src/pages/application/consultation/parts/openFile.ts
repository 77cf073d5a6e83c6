import type { ImMessage } from '@/common/script/Im'
import { safeDisplayName } from '@/components/m-video/fileKinds'
import { files } from '@/platform/files'
import type { Page } from '@/platform/types'
import { webAddressOrEmpty } from './messages'

/** Returns the file name that the sender gave, without folders. */
export const fileNameOf = ({ payload }: ImMessage): string =>
  safeDisplayName(payload.fileName?.split(/[\\/]/).at(-1)) || '文件'

/**
 * Opens the file of a message. Each file is downloaded only once. The phone stores it under the id of the message,
 * because two files may have the same name.
 */
export async function openFileOfMessage(page: Page, message: ImMessage): Promise<void> {
  const name = fileNameOf(message)
  const ext = /\.(\w{1,8})$/.exec(name)?.[1] ?? ''
  const path = `_doc/chat/m-${encodeURIComponent(message.ID)}${ext && `.${ext}`}`
  if (!(await files.read(path))) {
    const address = webAddressOrEmpty(message.payload.fileUrl)
    let release = page.loading('正在加载')
    const fetched =
      address &&
      (await files.download(address, path, (percent) => {
        const whole = Math.floor(percent)
        if (!whole || whole % 10) return
        const before = release
        release = page.loading(`已加载${whole}%`)
        before()
      }))
    release()
    if (!fetched) return page.toast('文件打开失败，请检查网络后重试')
  }
  page.openFile({ path, name, ext, type: '', size: 0 })
}
