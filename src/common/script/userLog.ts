import { defineStore } from 'pinia'
import type { UserInfo } from '@/common/types'

/** In memory only. Pages read the session from `session`, not from here. */
export const useUserLog = defineStore('userLog', {
  state: () => ({
    /** The installed version. */
    version: '',
    userInfo: { userId: '', userName: '', RealName: '', token: '', role: '', xzqhcode: '' } as UserInfo,
  }),
  actions: {
    setUserInfo(record?: UserInfo) {
      this.userInfo = record ?? {}
    },
    setAppVersion(version: string) {
      this.version = version
    },
  },
})
