import type { WaitingFile } from '@/components/m-video/attachments'
import { session } from '@/common/script/session'
import { storage } from '@/platform/storage'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'

/** What was typed into a form that ended without a save, as when the phone threw the page away. */
export interface Draft {
  /** Key of a new record: photos are kept under it. */
  GUID?: string
  /** Only what differs from the record that was opened. */
  fields: Row
  /** On the server, but not bound to a record. */
  files?: WaitingFile[]
  /** Code under which a new record went to the server without an answer. */
  sent?: string
}

/** The draft of one person's form on one record. */
export function draftOf(kind: HazardKind, record: string) {
  const key = ['draft', session.userId(), kind.tableCode, record].join(':')
  return {
    read: () => storage.get<Draft>(key) || undefined,
    drop: () => storage.remove(key),
    keep(draft: Draft) {
      try {
        storage.set(key, draft)
      } catch {
        // The store is full: the form itself still holds everything.
      }
    },
  }
}

const same = (a: unknown, b: unknown) => String(a ?? '') === String(b ?? '')
/** What a form changed; a field that was emptied again and one that never was there are the same. */
export const changes = (record: Row, opened: Row): Row =>
  Object.fromEntries(Object.entries(record).filter(([field, value]) => !same(value, opened[field])))
