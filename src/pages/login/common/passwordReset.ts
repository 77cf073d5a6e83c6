import { session } from '@/common/script/session'
import { usePage } from '@/platform/pages'

/** Functions that both ways to reset a password use. */
export function usePasswordReset() {
  const page = usePage()
  return {
    showToast: (text: string) => page.toast(text, { at: 'centre', ms: 2000 }),
    /**
     * Signs the user out, deletes the remembered account and password, shows the account's name, and opens the sign-in
     * page.
     */
    async signOutAfterReset(account: string): Promise<void> {
      // If the page was closed meanwhile, a user may have signed in: don't sign them out.
      if (!page.ref.alive) return
      await session.closeAfterPasswordChange(account)
      await page.dialog({ title: '修改成功', text: `账户名为：${account}`, cancel: false })
      page.relaunch('pages/login/login', { account })
    },
  }
}
