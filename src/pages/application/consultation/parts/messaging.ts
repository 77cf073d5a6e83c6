import { imClient, type Done, type ImClient } from '@/common/script/Im'
import { session } from '@/common/script/session'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import type { Person } from '@/common/hazard/consultationApi'

export const NOT_A_MEMBER_MESSAGE = '您不是该群组成员，无法参与会商！'
export const noResponseResult = { ok: false, message: NETWORK_ERROR_MESSAGE, noResponse: true } satisfies Done

/** Runs one call of the messaging service. Signs in to the service first if necessary. */
export async function callMessagingService<T>(ask: (client: ImClient) => Promise<Done<T>>): Promise<Done<T>> {
  const client = await imClient()
  return client ? ask(client) : noResponseResult
}

/** Runs a call that changes a group. Before it, signs in to the messaging service again and sends the user's name. */
export const signInAndChangeGroup = <T>(change: (client: ImClient) => Promise<Done<T>>): Promise<Done<T>> =>
  callMessagingService(async (client) => {
    const { userId, userName = '', RealName } = session.user()
    const signature = await client.genTestUserSig(String(userId))
    if (!signature) return noResponseResult
    const signedIn = await client.login(String(userId), signature.userSig)
    if (!signedIn.ok) return signedIn
    const named = await client.setProfile({
      nick: RealName || userName,
      avatar: '',
      gender: 'male',
      motto: '我的个性签名',
      friendRequests: 'any',
    })
    return named.ok ? change(client) : named
  })

const imported = new Set<string>()
/**
 * Creates accounts of the messaging service for these persons, unless the app has already done so. Only persons with an
 * account can be invited.
 */
export async function createMessagingAccounts(people: Person[]): Promise<void> {
  const missing = people.filter(({ F_UserId }) => !imported.has(F_UserId))
  await Promise.all(
    missing.map(async ({ F_UserId, F_RealName }) => {
      const result = await callMessagingService((client) =>
        client.importAccount({ userID: F_UserId, nick: F_RealName }),
      )
      if (result.ok) imported.add(F_UserId)
      else console.warn('Messaging: no account for', F_UserId, result.message)
    }),
  )
}
