import { ref } from 'vue'
import { bus } from '@/platform/bus'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { createSocketClient } from './im/socketClient'
import type { ImClient } from './im/types'
import { session } from './session'

export type { ImResult as Done, ImClient, ImMember, ImMessage, MessagePage, MessagesReceived } from './im/types'

/** A user's session with the messaging service. */
interface MessagingSession {
  userId: string
  client: ImClient
  /** The same client, as soon as the user is signed in. `undefined`: the sign-in has failed. */
  signedInClient: Promise<ImClient | undefined>
}
/** The session that is open, or whose sign-in is in progress. */
let currentSession: MessagingSession | undefined
/** The call of `startMessaging` that is in progress. It begins before there is a session. */
let pendingStart: Promise<ImClient | undefined> | undefined

/**
 * Connection to the messaging service. 'lost': the client reconnects by itself. 'ended': the service has closed the
 * session, for example because the user signed in on another phone.
 */
export const connectionState = ref<'there' | 'lost' | 'ended'>('there')

/**
 * Resolves with the messaging client of the signed-in user. Starts a session if there is none. `undefined`: the user is
 * offline, has no hazard account, or could not sign in to the messaging service.
 */
export async function imClient(): Promise<ImClient | undefined> {
  if (currentSession?.userId === String(session.user().userId)) return currentSession.signedInClient
  return startMessaging()
}

/** Starts a new session for the signed-in user, even if there is one. Called when the user's own session starts. */
export default function startMessaging(): Promise<ImClient | undefined> {
  if (pendingStart) return pendingStart
  const attempt = replaceSession().finally(() => {
    if (pendingStart === attempt) pendingStart = undefined
  })
  return (pendingStart = attempt)
}

/** Ends the session. Called when the user's own session ends, and before a new messaging session starts. */
export function endMessaging(): void {
  currentSession?.client.logout()
  currentSession = undefined
  // Don't reuse a start that is still in progress: the next user needs their own session.
  pendingStart = undefined
}

async function replaceSession(): Promise<ImClient | undefined> {
  endMessaging()
  const userId = await findMessagingId()
  if (!userId) return undefined
  const client = createSocketClient({
    messagingUrl: systemConfig.messagingUrl,
    signatureUrl: systemConfig.signatureUrl,
    uploadUrl: `${systemConfig.baseUrl}api/file/upload`,
    credentials: session.hazardCredentials,
    uploadCredentials: session.trainingCredentials,
  })
  const isCurrent = () => currentSession?.client === client
  client.onMessage((received) => bus.emit('onMessageReceived', received))
  client.onConnection((isConnected) => {
    if (isCurrent()) connectionState.value = isConnected ? 'there' : 'lost'
  })
  client.onKickedOut(() => {
    if (!isCurrent()) return
    currentSession = undefined
    connectionState.value = 'ended'
  })
  currentSession = { userId, client, signedInClient: signIn(client, userId) }
  const signedInClient = await currentSession.signedInClient
  if (!signedInClient && isCurrent()) currentSession = undefined
  return signedInClient
}

/** Returns the user's id on the messaging service. `undefined`: the user can't use this service, or is offline. */
async function findMessagingId(): Promise<string | undefined> {
  if (session.mode !== 'online' || !(await settingsReady())) return undefined
  // The id is part of the user's hazard record. Users without a hazard record can't use messaging.
  if (!session.user().token) await session.ensureHazardData()
  const { userId, token } = session.user()
  return userId && token && session.mode === 'online' ? String(userId) : undefined
}

/** Signs the user in, and returns the client. Logs the client out if the sign-in fails. */
async function signIn(client: ImClient, userId: string): Promise<ImClient | undefined> {
  const signature = await client.genTestUserSig(userId)
  const signedIn = signature && (await client.login(userId, signature.userSig))
  if (!signedIn?.ok) {
    console.warn('Messaging: not signed in', signedIn?.message ?? 'no signature')
    client.logout()
    return undefined
  }
  const profile = await client.setProfile({
    nick: session.user().RealName ?? '',
    avatar: '',
    gender: 'male',
    motto: '我的个性签名',
    friendRequests: 'any',
  })
  if (!profile.ok) console.warn('Messaging: profile not updated', profile.message)
  return client
}
