import { reactive } from 'vue'
import type { UserInfo } from '@/common/types'

/** The signed-in user and the version of the app, for templates. Other code reads the user from `session`. */
export const userLog = reactive({
  version: '',
  userInfo: { userId: '', userName: '', RealName: '', token: '', role: '', xzqhcode: '' } as UserInfo,
  setUserInfo(record?: UserInfo): void {
    userLog.userInfo = record ?? {}
  },
  setAppVersion(version: string): void {
    userLog.version = version
  },
})
