import { reactive } from 'vue'
import type { UserInfo } from '@/common/types'

/** User and version for templates, in memory only. Pages read the session from `session`, not from here. */
export const userLog = reactive({
  /** The installed version. */
  version: '',
  userInfo: { userId: '', userName: '', RealName: '', token: '', role: '', xzqhcode: '' } as UserInfo,
  setUserInfo(record?: UserInfo): void {
    userLog.userInfo = record ?? {}
  },
  setAppVersion(version: string): void {
    userLog.version = version
  },
})
