/* The downloads of the page, and the questions that the user has to answer about them. */
import { computed } from 'vue'
import { hazardToken } from '@/common/script/hazardToken'
import { keepInput } from '@/common/script/keepInput'
import { user } from '@/common/script/user'
import type { DownloadedRow } from '@/hazard/offline/downloadedRows'
import { createDownloadQueue, createDownloadItem, type DownloadItem } from '@/hazard/offline/downloads'
import { findPendingUploadsByRecord } from '@/hazard/offline/pendingUploads'
import { createDownloadedRowWriter } from '@/hazard/offline/writeDownloadedRow'
import { usePage } from '@/platform/pages'

function readRecords({ category, id }: DownloadItem) {
  if (category === '巡排查') return user.getTaskDataSet(hazardToken(), id)
  if (category === '核查') return user.getHCDataSet(hazardToken(), id)
  return user.getZXDataSet(hazardToken(), id)
}

/** `onRestored`: called if the page starts with downloads that were not finished when the phone closed the app. */
export function useDownloads(onRestored: () => void) {
  const page = usePage()
  const downloads = createDownloadQueue(readRecords, createDownloadedRowWriter(confirmOverwriting), explainTakenCode)
  page.onUnload(downloads.close)

  async function confirmOverwriting(downloaded: DownloadedRow, losesChanges: boolean): Promise<boolean> {
    const warning = losesChanges ? await lostChangesWarning(downloaded) : ''
    const text = `本地已存在"${downloaded.name}"${downloaded.set}数据,是否覆盖?${warning}`
    const question = { title: '提示', text, ok: '覆盖', cancel: '不覆盖' }
    return downloads.ask(async () => (await page.dialog(question)) === 'ok')
  }
  async function lostChangesWarning({ row }: DownloadedRow): Promise<string> {
    const pending = await findPendingUploadsByRecord()
    const key = [row.TASKGUID, row.GUID, row.SUBCODE, row.UNIFIEDCODE].find((key) => pending?.has(key))
    // On a shared phone, changes of this point can be those of a colleague. Then name the colleague, but don't say that
    // the user has made none of the changes.
    const author = pending?.get(key)?.author
    return `手机上还没有上传的修改将会丢失${author ? `，包括${author}的修改` : ''}。`
  }
  function explainTakenCode({ title }: DownloadItem): Promise<boolean> {
    const text = `手机上有统一编号相同的灾害点还没有上传。请先在“离线数据”中上传，再下载“${title}”。`
    return downloads.ask(async () => !!(await page.dialog({ title: '提示', text, ok: '知道了', cancel: false })))
  }

  // ---- leaving the page ends the downloads, so the user is asked first
  const findUnfinished = () => downloads.list.filter(({ state }) => state !== 'complete')
  async function askBeforeLeaving(count: number) {
    const text = `还有 ${count} 项没有下载到手机上，离开后不再下载。`
    const answer = await page.dialog({ title: '提示', text, ok: '离开', cancel: '继续下载' })
    if (answer === 'ok') page.back()
    else if (answer === 'cancel') downloads.start(findUnfinished())
  }
  /**
   * Returns whether the page has to stay open for now, because downloads are not finished. Then also asks the user
   * whether to leave.
   */
  function staysOpen(): boolean {
    const { length } = findUnfinished()
    if (length) void askBeforeLeaving(length)
    return length > 0
  }
  page.onBack(staysOpen)

  // ---- if the phone closes the app, the unfinished downloads continue when the page is restored
  const rest = computed({
    get: () =>
      findUnfinished()
        .reverse()
        .map(({ id, title, DISASTRETYPE, category }) => ({ id, title, DISASTRETYPE, category })),
    set(stored) {
      if (!stored.length || downloads.list.length) return
      downloads.add(stored.map(createDownloadItem))
      onRestored()
    },
  })
  keepInput({ rest }, { isNote: true })

  return {
    downloads,
    leave() {
      if (!staysOpen()) page.back()
    },
  }
}
