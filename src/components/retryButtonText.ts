import { LOAD_FAILED_MESSAGE } from '@/common/script/request'
import { session } from '@/common/script/session'

/**
 * Returns the text of a button that repeats a failed load. `reason`: the server's message about the failure. Offline
 * and without a reason, the text says that the network is missing.
 */
export const retryButtonText = (reason = '') =>
  !reason && session.mode === 'offline'
    ? '没有网络，恢复在线后可以查看'
    : `${(reason || LOAD_FAILED_MESSAGE).replace(/[，。！,.!\s]+$/, '')}，点击重试`
