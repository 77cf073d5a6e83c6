import { LOAD_FAILED } from '@/common/script/request'
import { session } from '@/common/script/session'

/** What stands on the button that asks again. `why`: the server's words. */
export const failedText = (why = '') =>
  !why && session.mode === 'offline'
    ? '没有网络，恢复在线后可以查看'
    : `${(why || LOAD_FAILED).replace(/[，。！,.!\s]+$/, '')}，点击重试`
