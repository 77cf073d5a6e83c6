/* Whoever signs in by SMS code alone could not sign in without a network: the phone does not know his password. */
import { knowsPassword } from '@/common/script/localUser'
import { session } from '@/common/script/session'
import { within } from '@/core/within'
import { storage } from '@/platform/storage'

export const NO_PASSWORD = '这部手机还不知道您的密码，没有网络时无法登录。请先用密码登录一次。'

/** As far as it can be told within so many milliseconds. */
export async function lacksPassword(patience: number): Promise<boolean> {
  // Everybody else has typed his on this phone.
  if (session.mode !== 'online' || !storage.get('byCode')) return false
  return (await within(patience, knowsPassword(storage.get('user_id')))) === false
}
