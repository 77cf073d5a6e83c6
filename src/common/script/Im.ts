import { ref } from 'vue'
import { bus } from '@/platform/bus'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { socketClient } from './im/socketClient'
import type { ImClient } from './im/types'
import { session } from './session'

export type { Done, ImClient, ImMember, ImMessage, MessagePage, MessagesReceived } from './im/types'

let current: { userID: string; client: ImClient; ready: Promise<boolean> } | undefined

/** 'lost' comes back by itself; 'ended' is what the service did, as when the person signed in on another phone. */
export const connection = ref<'there' | 'lost' | 'ended'>('there')

/** The session with the messaging service ends with the user's. */
export function end(): void {
  current?.client.logout()
  current = undefined
  // A start still under way was that user's.
  starting = undefined
}

let starting: Promise<ImClient | undefined> | undefined

/** Starts the signed-in user's session with the messaging service, in place of an earlier one. */
export default function Im(): Promise<ImClient | undefined> {
  if (starting) return starting
  const mine = start().finally(() => {
    if (starting === mine) starting = undefined
  })
  return (starting = mine)
}

async function start(): Promise<ImClient | undefined> {
  end()
  if (session.mode !== 'online' || !(await settingsReady())) return undefined
  // The identity comes with the hazard record; people without one take no part.
  if (!session.user().token) await session.hazardReady()
  const { userId, token } = session.user()
  if (!userId || !token || session.mode !== 'online') return undefined

  const userID = String(userId)
  const client = socketClient({
    messagingUrl: systemConfig.messagingUrl,
    signatureUrl: systemConfig.signatureUrl,
    uploadUrl: `${systemConfig.baseUrl}api/file/upload`,
    as: session.hazard,
    uploadAs: session.training,
  })
  const mine = { userID, client, ready: signIn(userID, client) }
  current = mine
  client.onMessage((received) => bus.emit('onMessageReceived', received))
  client.onConnection((there) => {
    if (current === mine) connection.value = there ? 'there' : 'lost'
  })
  client.onKickedOut(() => {
    if (current !== mine) return
    current = undefined
    connection.value = 'ended'
  })
  return (await mine.ready) ? client : undefined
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
  const profile = await client.introduce({
    nick: session.user().RealName ?? '',
    avatar: '',
    gender: 'male',
    motto: '我的个性签名',
    friendRequests: 'any',
  })
  if (!profile.ok) console.warn('Messaging: profile not updated', profile.message)
  return true
}

/** The client of the signed-in user, started now when there is none; nothing offline and for people without a hazard account. */
export async function imClient(): Promise<ImClient | undefined> {
  if (current && current.userID === String(session.user().userId))
    return (await current.ready) ? current.client : undefined
  return Im()
}
