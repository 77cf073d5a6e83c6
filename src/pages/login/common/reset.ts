import { session } from '@/common/script/session'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'

export const say = (text: string) => messages.toast(text, { at: 'centre', ms: 2000 })

/** Names the account and leads back to the sign-in page, where nothing of the old password is left. */
export async function passwordChanged(account: string): Promise<void> {
  await session.forget()
  await messages.dialog({ title: '修改成功', text: `账户名为：${account}`, cancel: false })
  pages.relaunch('/pages/login/login')
}
