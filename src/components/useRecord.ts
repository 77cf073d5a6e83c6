import { ref, shallowRef, type Ref } from 'vue'
import { LOAD_FAILED_MESSAGE, refusalReasonOrDefault } from '@/common/script/request'
import type { ApiResult, HazardResult, ListResult } from '@/common/types'

/** A response without a record: the server refused, or the record does not exist. */
export class NoRecordResult {
  /** `reason`: the server's reason for refusing; '' if the record does not exist. */
  constructor(readonly reason: string) {}
}
type Found<T> = NonNullable<T> | NoRecordResult | undefined

/** Reads the record from a training-side response. `undefined`: no response. */
export function recordFromTrainingReply<T>(reply: ApiResult<T> | undefined): Found<T> {
  if (!reply) return undefined
  if (!reply.success) return new NoRecordResult(reply.msg || LOAD_FAILED_MESSAGE)
  return reply.data || new NoRecordResult('')
}
/**
 * Reads the record from a hazard-side response. Some servers leave out `Success` when the call succeeded. `null` means
 * the same.
 */
export function recordFromHazardReply<T>(reply: Partial<HazardResult<T>> | undefined): Found<T> {
  if (!reply) return undefined
  const isSuccess = reply.Success ?? true
  if (isSuccess && reply.Result) return reply.Result
  return new NoRecordResult(reply.Success ? '' : refusalReasonOrDefault(reply))
}
/**
 * Lets `useRecord` load one page of a list like a record: if the server refused the list, returns a `NoRecordResult`.
 */
export async function listAsRecord<T>(page: Promise<ListResult<T> | undefined>) {
  const result = await page
  return result?.refused === undefined ? result : new NoRecordResult(result.refused || LOAD_FAILED_MESSAGE)
}

export interface LoadedRecord<T> {
  record: Ref<T | undefined>
  /** 'ready': the record is loaded, or there is nothing to load. 'none': the record does not exist. */
  state: Ref<'loading' | 'ready' | 'failed' | 'none'>
  /** The server's reason if it refused the last load, otherwise ''. */
  refusal: Ref<string>
  load(): Promise<void>
}

/**
 * Loads one record for a page. During a reload, and if the reload fails, the page keeps showing the old record. A late
 * response to an earlier load is ignored.
 */
export function useRecord<T>(read: () => Promise<T | NoRecordResult | undefined> | undefined): LoadedRecord<T> {
  const record = shallowRef<T>()
  const state: LoadedRecord<T>['state'] = ref('ready')
  const refusal = ref('')
  let latestLoad = 0
  return {
    record,
    state,
    refusal,
    async load() {
      const thisLoad = ++latestLoad
      const response = read()
      if (!response) return
      if (!record.value) state.value = 'loading'
      const result = await response
      if (thisLoad !== latestLoad) return
      const isMissing = result instanceof NoRecordResult
      refusal.value = isMissing ? result.reason : ''
      if (result && !isMissing) record.value = result
      const doesNotExist = isMissing && !result.reason
      if (record.value) state.value = 'ready'
      else state.value = doesNotExist ? 'none' : 'failed'
    },
  }
}
