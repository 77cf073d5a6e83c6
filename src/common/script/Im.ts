import { ref } from 'vue'
import { bus } from '@/platform/bus'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { socketClient } from './im/socketClient'
import type { ImClient } from './im/types'
import { session } from './session'

export type { ImResult as Done, ImClient, ImMember, ImMessage, MessagePage, MessagesReceived } from './im/types'

let current: { userID: string; client: ImClient; ready: Promise<boolean> } | undefined

/**
 * Connection to the messaging service. 'lost': the client reconnects by itself. 'ended': the service has closed the
 * session, for example because the user signed in on another phone.
 */
export const connection = ref<'there' | 'lost' | 'ended'>('there')

/** Ends the session with the messaging service, when the user's own session ends. */
export function end(): void {
  current?.client.logout()
  current = undefined
  // Drop a start that is still in progress, too: it belongs to the same user.
  starting = undefined
}

let starting: Promise<ImClient | undefined> | undefined

/** Starts a session with the messaging service for the signed-in user, and ends an earlier one. */
export default function Im(): Promise<ImClient | undefined> {
  if (starting) return starting
  const attempt = start().finally(() => {
    if (starting === attempt) starting = undefined
  })
  return (starting = attempt)
}

async function start(): Promise<ImClient | undefined> {
  end()
  if (session.mode !== 'online' || !(await settingsReady())) return undefined
  // The user's messaging id is part of their hazard record. Users without a hazard record can't use messaging.
  if (!session.user().token) await session.hazardReady()
  const { userId, token } = session.user()
  if (!userId || !token || session.mode !== 'online') return undefined

  const userID = String(userId)
  const client = socketClient({
    messagingUrl: systemConfig.messagingUrl,
    signatureUrl: systemConfig.signatureUrl,
    uploadUrl: `${systemConfig.baseUrl}api/file/upload`,
    as: session.hazardCredentials,
    uploadAs: session.trainingCredentials,
  })
  const started = { userID, client, ready: signIn(userID, client) }
  current = started
  client.onMessage((received) => bus.emit('onMessageReceived', received))
  client.onConnection((isConnected) => {
    if (current === started) connection.value = isConnected ? 'there' : 'lost'
  })
  client.onKickedOut(() => {
    if (current !== started) return
    current = undefined
    connection.value = 'ended'
  })
  return (await started.ready) ? client : undefined
}

async function signIn(userID: string, client: ImClient): Promise<boolean> {
  const signature = await client.genTestUserSig(userID)
  const signedIn = signature && (await client.login(userID, signature.userSig))
  if (!signedIn?.ok) {
    console.warn('Messaging: not signed in', signedIn?.message ?? 'no signature')
    client.logout()
    if (current?.client === client) current = undefined
    return false
  }
  const profile = await client.setProfile({
    nick: session.user().RealName ?? '',
    avatar: '',
    gender: 'male',
    motto: '我的个性签名',
    friendRequests: 'any',
  })
  if (!profile.ok) console.warn('Messaging: profile not updated', profile.message)
  return true
}

/**
 * Resolves with the messaging client of the signed-in user, which it starts if necessary. `undefined`: the user is
 * offline or has no hazard account.
 */
export async function imClient(): Promise<ImClient | undefined> {
  if (current && current.userID === String(session.user().userId))
    return (await current.ready) ? current.client : undefined
  return Im()
}
