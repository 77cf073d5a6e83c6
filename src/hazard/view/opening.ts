import type { Query } from '@/platform/types'
import type { RecordSource } from '../records'

/** Where a record is read; nothing: an empty view. */
export type Reading = { from: 'server'; source: RecordSource } | { from: 'phone'; UNIFIEDCODE: string } | undefined

const onPhone = (UNIFIEDCODE = ''): Reading => ({ from: 'phone', UNIFIEDCODE })

/** `loginStatus` given: the record lies on the phone, whatever the session. */
export function readByPage({ sjly, sjlyid, UNIFIEDCODE, loginStatus }: Query, online: boolean): Reading {
  if (!online) return onPhone(UNIFIEDCODE)
  if (!sjly) return undefined
  return loginStatus ? onPhone(UNIFIEDCODE) : { from: 'server', source: { sjly, sjlyid, UNIFIEDCODE } }
}

export function readByHost(source: RecordSource, online: boolean): Reading {
  if (!online) return onPhone(source.UNIFIEDCODE)
  return source.UNIFIEDCODE ? { from: 'server', source } : undefined
}
