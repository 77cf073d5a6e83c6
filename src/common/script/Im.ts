import { ref } from 'vue'
import { bus } from '@/platform/bus'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { createSocketClient } from './im/socketClient'
import type { ImClient } from './im/types'
import { session } from './session'

export type { ImResult as Done, ImClient, ImMember, ImMessage, MessagePage, MessagesReceived } from './im/types'

let currentSession: { userID: string; client: ImClient; ready: Promise<boolean> } | undefined

/**
 * Connection to the messaging service. 'lost': the client reconnects by itself. 'ended': the service has closed the
 * session, for example because the user signed in on another phone.
 */
export const connectionState = ref<'there' | 'lost' | 'ended'>('there')

/**
 * Ends the session with the messaging service. Called when the user's own session ends, and before a new messaging
 * session starts.
 */
export function endMessaging(): void {
  currentSession?.client.logout()
  currentSession = undefined
  // Don't reuse a start that is still in progress: the next user needs their own session.
  pendingStart = undefined
}

let pendingStart: Promise<ImClient | undefined> | undefined

/** Starts a session with the messaging service for the signed-in user, and ends an earlier session. */
export default function Im(): Promise<ImClient | undefined> {
  if (pendingStart) return pendingStart
  const attempt = start().finally(() => {
    if (pendingStart === attempt) pendingStart = undefined
  })
  return (pendingStart = attempt)
}

async function start(): Promise<ImClient | undefined> {
  endMessaging()
  if (session.mode !== 'online' || !(await settingsReady())) return undefined
  // The user's messaging id is part of their hazard record. Users without a hazard record can't use messaging.
  if (!session.user().token) await session.ensureHazardData()
  const { userId, token } = session.user()
  if (!userId || !token || session.mode !== 'online') return undefined

  const userID = String(userId)
  const client = createSocketClient({
    messagingUrl: systemConfig.messagingUrl,
    signatureUrl: systemConfig.signatureUrl,
    uploadUrl: `${systemConfig.baseUrl}api/file/upload`,
    credentials: session.hazardCredentials,
    uploadCredentials: session.trainingCredentials,
  })
  const newSession = { userID, client, ready: signIn(userID, client) }
  currentSession = newSession
  client.onMessage((received) => bus.emit('onMessageReceived', received))
  client.onConnection((isConnected) => {
    if (currentSession === newSession) connectionState.value = isConnected ? 'there' : 'lost'
  })
  client.onKickedOut(() => {
    if (currentSession !== newSession) return
    currentSession = undefined
    connectionState.value = 'ended'
  })
  return (await newSession.ready) ? client : undefined
}

async function signIn(userID: string, client: ImClient): Promise<boolean> {
  const signature = await client.genTestUserSig(userID)
  const signedIn = signature && (await client.login(userID, signature.userSig))
  if (!signedIn?.ok) {
    console.warn('Messaging: not signed in', signedIn?.message ?? 'no signature')
    client.logout()
    if (currentSession?.client === client) currentSession = undefined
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
 * Resolves with the messaging client of the signed-in user. Starts a session if there is none. `undefined`: the user is
 * offline, has no hazard account, or could not sign in to the messaging service.
 */
export async function imClient(): Promise<ImClient | undefined> {
  if (currentSession && currentSession.userID === String(session.user().userId))
    return (await currentSession.ready) ? currentSession.client : undefined
  return Im()
}
