import { session } from '@/common/script/session'
import { usePage } from '@/platform/pages'

/** What both ways to a new password say and do. */
export function useReset() {
  const page = usePage()
  return {
    say: (text: string) => page.toast(text, { at: 'centre', ms: 2000 }),
    /** Names the account and leads back to the sign-in page, where nothing of the old password is left. */
    async passwordChanged(account: string): Promise<void> {
      // Whoever went back is at work by now, or it is somebody else.
      if (!page.ref.alive) return
      await session.forget()
      await page.dialog({ title: '修改成功', text: `账户名为：${account}`, cancel: false })
      page.relaunch('pages/login/login')
    },
  }
}
