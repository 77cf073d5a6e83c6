/* The messaging service as pages see it. A deployment puts its own service behind `ImClient`. */
import type { LocalFile } from '@/platform/types'

/** A refusal carries the service's reason; pages may show it. `lost`: no answer, so nobody knows whether it was done. */
export type Done<T = unknown> = { ok: true; data: T } | { ok: false; message: string; lost?: true }

export interface ImMessage {
  ID: string
  from: string
  /** Group id for group messages. */
  to: string
  nick: string
  /** Whole seconds since 1970. */
  time: number
  /** The sender's own name for it: what is sent twice under one name is one message. */
  key?: string
  payload: {
    text?: string
    imageInfoArray?: { url: string }[]
    fileUrl?: string
    fileName?: string
  }
}
export interface MessagePage {
  /** Oldest first. */
  list: ImMessage[]
  /** The mark of the page before. */
  next: string
  complete: boolean
}
/** What `onMessageReceived` carries on the app's bus. */
export interface MessagesReceived {
  name: 'onMessageReceived'
  data: ImMessage[]
}
export interface ImProfile {
  nick: string
  avatar: string
  gender: 'male' | 'female'
  motto: string
  /** Friend requests: 'any' = everybody may add this user. */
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
  /** Proof for the signed-in user's own identity; other identities are refused. */
  genTestUserSig(userID: string): Promise<Signature | undefined>
  login(userID: string, userSig: string): Promise<Done>
  /** Ends the session and the delivery of messages. */
  logout(): void
  introduce(profile: ImProfile): Promise<Done>
  /** Has the server make the account of a person who never signed in. */
  importAccount(person: ImMember): Promise<Done>
  /** A work group; the result is its id. Asked for again under the same key it is the same group, with these members. */
  createGroup(group: { name: string; owner: string; members: string[]; key?: string }): Promise<Done<string>>
  groupProfile(groupID: string): Promise<Done<{ ownerID: string; name: string }>>
  members(groupID: string, count?: number, offset?: number): Promise<Done<ImMember[]>>
  addMembers(groupID: string, userIDs: string[]): Promise<Done>
  removeMembers(groupID: string, userIDs: string[], reason: string): Promise<Done>
  /** A page of a group's messages. `mark`: '' for the newest page, then `next` of the page before. */
  messages(groupID: string, mark?: string, count?: number): Promise<Done<MessagePage>>
  /** Resolve with the message as sent. */
  sendText(groupID: string, text: string, key?: string): Promise<Done<ImMessage>>
  sendPicture(groupID: string, picture: LocalFile, key?: string): Promise<Done<ImMessage>>
  onMessage(f: (received: MessagesReceived) => void): void
  /** The connection was lost, or is there again; it comes back by itself. */
  onConnection(f: (there: boolean) => void): void
  /** The service ended this session because the identity signed in elsewhere. */
  onKickedOut(f: () => void): void
}
