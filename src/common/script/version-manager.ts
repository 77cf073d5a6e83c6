/* Finds, downloads and installs new versions of the app. */
import { shallowRef } from 'vue'
import { messages } from '@/platform/messages'
import type { Reply, Row } from '@/platform/types'
import { update } from '@/platform/update'
import { apiRequest } from './request'
import { userLog } from './userLog'

export interface UpdateDecision {
  update: boolean
  /** 'apk': the full package; 'wgt': an update package. */
  type: '' | 'apk' | 'wgt'
  url: string
  info: string
  version: string
}
export interface UpdateOutcome<T> {
  success: boolean
  data?: T
  message?: string
}
export interface UpdateCallbacks {
  beginUpdate?(): void
  reportProgress?(percent: number): void
  /** Called when the check has ended without an update, and when an update was installed. */
  complete?(): void
  fail?(outcome: UpdateOutcome<unknown>): void
}

const NONE: UpdateDecision = { update: false, type: '', url: '', info: '', version: '' }
const NOT_INSTALLED = { success: false, message: '安装更新包失败！' }

/**
 * Decides which update to install. A lower major version does not prevent an update, so the server can replace a faulty
 * release 2.2.0 by 1.3.0.
 */
export function decideUpdate(installedVersion: string, record: Row | undefined | null): UpdateDecision {
  const serverVersion = record?.VersionCode
  if (!serverVersion || serverVersion === installedVersion) return NONE
  const [major, minor, patch] = installedVersion.split('.').map(Number)
  const [toMajor, toMinor, toPatch] = String(serverVersion).split('.').map(Number)
  const found = { ...NONE, update: true, version: String(serverVersion) }
  if (major < toMajor) return { ...found, type: 'apk', url: record.url }
  if (minor < toMinor || (!(minor > toMinor) && patch < toPatch)) return { ...found, type: 'wgt', url: record.wgturl }
  return NONE
}

/** Key in `sessionStorage` for the version that the app last tried to install. */
const INSTALLING_KEY = 'app-updating'

/**
 * Progress of the running download in percent, for the update window. It is stored here, because the page that started
 * the download may close.
 */
export const downloadProgress = shallowRef<number>()

let pendingUpdate: Promise<void> | undefined

export class versionManager {
  static initVersion(): void {
    userLog.setAppVersion(versionManager.getAppVersion())
  }

  static getAppVersion(): string {
    return update.version
  }

  /**
   * Checks for an update, asks the user, then downloads and installs the update and restarts the app. Simultaneous
   * calls share one update.
   */
  static updateVersion(callbacks: UpdateCallbacks = {}): Promise<void> {
    return (pendingUpdate ??= versionManager.check(callbacks).finally(() => (pendingUpdate = undefined)))
  }

  private static async check(pageCallbacks: UpdateCallbacks): Promise<void> {
    const found = await versionManager.checkVersionUpdate()
    const decision = found.data?.data
    if (!decision) return pageCallbacks.fail?.(found)
    const callbacks: UpdateCallbacks = {
      ...pageCallbacks,
      fail(outcome) {
        // Show the message on any page, because the page that started the update may be closed.
        messages.toast(outcome.message ?? '', { at: 'bottom' })
        pageCallbacks.fail?.(outcome)
      },
    }
    if (!decision.update) return callbacks.complete?.()
    // Stop if the app has already tried to install this version and the old version still runs. Otherwise the app would
    // ask again after every restart.
    if (sessionStorage.getItem(INSTALLING_KEY) === decision.version) return callbacks.fail?.(NOT_INSTALLED)
    const choice = await messages.dialog({
      title: 'Qelvora\n版本更新',
      text: '检测到有新版本更新，是否更新?',
      cancel: false,
    })
    if (choice === 'ok') await versionManager.installUpdate(decision, callbacks)
    else callbacks.complete?.()
  }

  /** Asks the server for the newest version, and decides whether to update. The decision is in `data.data`. */
  static async checkVersionUpdate(): Promise<UpdateOutcome<Reply<UpdateDecision>>> {
    const { success, message, data } = await versionManager.getServerVersion()
    if (!data) return { success, message }
    return { success, data: { ...data, data: decideUpdate(versionManager.getAppVersion(), data.data?.data) } }
  }

  static async getServerVersion(): Promise<UpdateOutcome<Reply>> {
    const data = await apiRequest.get('/api/ydxy/home/getAppBaseConfig')
    return data ? { success: true, data } : { success: false, message: '检测版本更新失败！' }
  }

  static async installUpdate(decision: UpdateDecision, callbacks: UpdateCallbacks = {}): Promise<void> {
    callbacks.beginUpdate?.()
    downloadProgress.value = 0
    const file = await versionManager.downloadFile(decision.url, callbacks)
    const installed = file.success && (await update.install())
    downloadProgress.value = undefined
    if (!file.success) return
    sessionStorage.setItem(INSTALLING_KEY, decision.version)
    if (!installed) return callbacks.fail?.(NOT_INSTALLED)
    callbacks.complete?.()
    update.restart()
  }

  /**
   * Downloads the app from the server that it was loaded from. `address` is only needed by installations that download
   * a package.
   */
  static async downloadFile(address: string, callbacks: UpdateCallbacks = {}): Promise<UpdateOutcome<string>> {
    const isDownloaded = await update.download((percent) => {
      downloadProgress.value = percent
      callbacks.reportProgress?.(percent)
    })
    if (isDownloaded) return { success: true, data: address }
    const outcome = { success: false, message: '下载失败，请检查网络连接！' }
    callbacks.fail?.(outcome)
    return outcome
  }
}
