/* Interface of the messaging service. A deployment connects its own service by implementing `ImClient`. */
import type { LocalFile } from '@/platform/types'

/**
 * Result of an operation. After a refusal, `message` is the service's reason, which pages may show. `noResponse`: the
 * service did not respond, so the operation may have been done.
 */
export type ImResult<T = unknown> = { ok: true; data: T } | { ok: false; message: string; noResponse?: true }

export interface ImMessage {
  ID: string
  from: string
  /** Id of the receiver, or of the group for a group message. */
  to: string
  nick: string
  /** Whole seconds since 1970. */
  time: number
  /**
   * Key that the sender's app gives to a message. If the app sends the message again with the same key, the service
   * doesn't store it twice.
   */
  key?: string
  payload: {
    text?: string
    imageInfoArray?: { url: string }[]
    fileUrl?: string
    fileName?: string
  }
}
export interface MessagePage {
  /** Messages of this page, oldest first. */
  list: ImMessage[]
  /** Pass this value as `mark` to request the next older page. */
  next: string
  complete: boolean
}
/** Payload of the event `onMessageReceived` on the app's bus. */
export interface MessagesReceived {
  name: 'onMessageReceived'
  data: ImMessage[]
}
export interface ImProfile {
  nick: string
  avatar: string
  gender: 'male' | 'female'
  motto: string
  /** Users who may add this user as a friend. 'any': all users, without a confirmation. */
  friendRequests: 'any' | 'confirm' | 'none'
}
export interface ImMember {
  userID: string
  nick: string
}
export interface Signature {
  SDKAppID: number
  userSig: string
}

export interface ImClient {
  /** Requests the signature that proves the signed-in user's identity. The server refuses to sign for another user. */
  genTestUserSig(userID: string): Promise<Signature | undefined>
  login(userID: string, userSig: string): Promise<ImResult>
  /** Ends the session. No more messages are delivered. */
  logout(): void
  setProfile(profile: ImProfile): Promise<ImResult>
  /** Asks the server to create the account of a user who has never signed in. */
  importAccount(person: ImMember): Promise<ImResult>
  /**
   * Creates a group chat and returns its id. A second call with the same `key` returns the same group, with these
   * members.
   */
  createGroup(group: { name: string; owner: string; members: string[]; key?: string }): Promise<ImResult<string>>
  groupProfile(groupID: string): Promise<ImResult<{ ownerID: string; name: string }>>
  members(groupID: string, count?: number, offset?: number): Promise<ImResult<ImMember[]>>
  addMembers(groupID: string, userIDs: string[]): Promise<ImResult>
  removeMembers(groupID: string, userIDs: string[], reason: string): Promise<ImResult>
  /**
   * Returns one page of a group's messages. `mark`: '' for the newest page. For each older page, pass the `next` of the
   * page that was loaded before.
   */
  messages(groupID: string, mark?: string, count?: number): Promise<ImResult<MessagePage>>
  /** Sends a message, and resolves with the message as the service has stored it. */
  sendText(groupID: string, text: string, key?: string): Promise<ImResult<ImMessage>>
  sendPicture(groupID: string, picture: LocalFile, key?: string): Promise<ImResult<ImMessage>>
  onMessage(f: (received: MessagesReceived) => void): void
  /**
   * Calls `f` after each sign-in to the service (`true`), and when the connection is lost (`false`). The client
   * reconnects by itself.
   */
  onConnection(f: (isConnected: boolean) => void): void
  /**
   * Calls `f` when the service has ended this session: the user has signed in on another phone, or the signature has
   * expired.
   */
  onKickedOut(f: () => void): void
}
