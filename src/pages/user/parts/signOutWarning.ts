/* Finds out what the user may lose when they sign out now. */
import { countPendingFiles } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { countPendingAttachments } from '@/components/m-video/pendingLists'
import { withTimeout } from '@/core/withTimeout'
import type { Page } from '@/platform/types'

const SAVE_RUNNING = '还有内容正在保存，现在退出可能保存不成功。'
/** Time limit for each check before the sign-out: the phone database may still be opening. */
const CHECK_TIMEOUT_MS = 3000

/** Message about saves that are still running. '': there are none. */
async function runningText(): Promise<string> {
  // Don't load this module earlier: it is large, and the page of a running save has already loaded it.
  const { hasRunningSave } = await import('@/record/form/runningSaves')
  return hasRunningSave() ? SAVE_RUNNING : ''
}

/**
 * Returns a function that reads the warning for the sign-out. '': nothing can be lost. Call this when the page opens: it
 * starts to load the modules that the warning needs.
 */
export function prepareSignOutWarning(page: Page, isExaminer: boolean): () => Promise<string> {
  // Only users with a hazard account have offline data on the phone.
  const hazardWork =
    session.user().token || session.mode === 'offline'
      ? Promise.all([import('@/hazard/offline/pendingUploads'), import('@/common/hazard/submitPatrol')])
      : undefined
  hazardWork?.catch(() => undefined)
  const sheets = isExaminer ? import('@/training/unconfirmedSheets') : undefined
  sheets?.catch(() => undefined)

  /**
   * Message about what only this phone has. Its files and declarations are sent only when the same user signs in on this
   * phone again. '': there is nothing.
   */
  async function pendingText(): Promise<string> {
    const [records, declarations, files] = await Promise.all([
      hazardWork?.then(([{ countUploadItems }]) => countUploadItems()),
      hazardWork?.then(([, { countPendingSubmissions }]) => countPendingSubmissions()),
      Promise.all([countPendingFiles(), countPendingAttachments()]).then(([photos, others]) => photos + others),
    ])
    const parts = [
      records && `${records} 项数据`,
      declarations && `${declarations} 份申请表`,
      files && `${files} 个文件`,
    ].filter(Boolean)
    return parts.length ? `手机上还有 ${parts.join('、')}没有上传，退出后会保留，请再用这部手机登录后上传。` : ''
  }
  const unconfirmedSheetsText = () =>
    sheets?.then(({ readUnconfirmedSheetsWarning }) => readUnconfirmedSheetsWarning(page)).catch(() => '')

  return async () => {
    const [pending = '', running = '', unconfirmed = ''] = await Promise.all([
      withTimeout(CHECK_TIMEOUT_MS, pendingText()).catch(() => ''),
      withTimeout(CHECK_TIMEOUT_MS, runningText()).catch(() => ''),
      unconfirmedSheetsText(),
    ])
    return running + unconfirmed + pending
  }
}
