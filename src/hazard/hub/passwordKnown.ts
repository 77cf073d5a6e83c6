/*
 * Finds users who can't sign in offline: they have always signed in by SMS code, so the phone doesn't know their
 * password.
 */
import { hasStoredPassword } from '@/common/script/localUser'
import { session } from '@/common/script/session'
import { withTimeout } from '@/core/withTimeout'
import { storage } from '@/platform/storage'

export const NO_OFFLINE_SIGN_IN_MESSAGE = '这部手机还不知道您的密码，没有网络时无法登录。请先用密码登录一次。'

/**
 * Whether the phone doesn't know the user's password. Also returns `false` offline, and if the phone's storage doesn't
 * respond within `timeoutMs`.
 */
export async function isPasswordUnknown(timeoutMs: number): Promise<boolean> {
  // The phone knows the password of a user who signed in without an SMS code, because they typed it.
  if (session.mode !== 'online' || !storage.get('byCode')) return false
  return (await withTimeout(timeoutMs, hasStoredPassword(storage.get('user_id')))) === false
}
