import { ref, shallowRef, type Ref } from 'vue'
import { LOAD_FAILED, refusalText } from '@/common/script/request'
import type { ApiResult, HazardResult, Listed } from '@/common/types'

/** An answer without a record. */
export class NoRecord {
  /** `why`: the server's reason; '' when there simply is none. */
  constructor(readonly why: string) {}
}
type Found<T> = NonNullable<T> | NoRecord | undefined

/** What an answer of the training side or of the hazard side brings. Nothing: no answer. */
export function recordIn<T>(reply: ApiResult<T> | undefined): Found<T> {
  return reply && ((reply.success && reply.data) || new NoRecord(reply.success ? '' : reply.msg || LOAD_FAILED))
}
/** Some servers do not say that it went well. */
export function resultIn<T>(reply: Partial<HazardResult<T>> | undefined): Found<T> {
  return reply && (((reply.Success ?? true) && reply.Result) || new NoRecord(reply.Success ? '' : refusalText(reply)))
}
/** The first page of a list, where it is shown as a record. */
export async function firstOf<T>(page: Promise<Listed<T> | undefined>) {
  const found = await page
  return found?.refused === undefined ? found : new NoRecord(found.refused || LOAD_FAILED)
}

export interface Loaded<T> {
  record: Ref<T | undefined>
  /** 'ready' also while nothing was asked for; 'none': there is no such record. */
  state: Ref<'loading' | 'ready' | 'failed' | 'none'>
  /** Why the server did not give it. */
  refusal: Ref<string>
  load(): Promise<void>
}

/** One record of a page. A reload keeps the old one on screen; a late reply to an earlier load is dropped. */
export function useRecord<T>(read: () => Promise<T | NoRecord | undefined> | undefined): Loaded<T> {
  const record = shallowRef<T>()
  const state: Loaded<T>['state'] = ref('ready')
  const refusal = ref('')
  let turn = 0
  return {
    record,
    state,
    refusal,
    async load() {
      const mine = ++turn
      const reply = read()
      if (!reply) return
      if (!record.value) state.value = 'loading'
      const got = await reply
      if (mine !== turn) return
      const missing = got instanceof NoRecord
      refusal.value = missing ? got.why : ''
      if (got && !missing) record.value = got
      state.value = record.value ? 'ready' : missing && !got.why ? 'none' : 'failed'
    },
  }
}
