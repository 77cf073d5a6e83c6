/* Record stores. A store reads the record that a form or a view shows. */
import type { Row } from '@/platform/types'

export interface OpenedRecord {
  /** `undefined`: the record does not exist. */
  record?: Row
  /** Record key. The files of the record are stored under the same key. */
  key?: string
  /** Whether the files of the record are on the phone. */
  onPhone?: boolean
  /** Why the server refused to return the record. */
  refused?: string
}
export interface RecordStore {
  /**
   * Reads the record. `undefined`: no response. `show` is called for each part that has loaded, while other parts are
   * still loading.
   */
  open(show?: (part: OpenedRecord) => void): Promise<OpenedRecord | undefined>
}
/** One store, or a function that returns the store for online or offline work. */
export type StoreOrSelector<S> = S | ((online: boolean) => S)
export const selectStore = <S extends object>(stores: StoreOrSelector<S>, online: boolean): S =>
  typeof stores === 'function' ? stores(online) : stores

/** Returns a store for a record that is passed as JSON text in the query of a page. */
export const createStoreForJsonRecord = (json: string | undefined): RecordStore => ({
  open: async () => {
    try {
      return { record: JSON.parse(json ?? '') ?? undefined }
    } catch {
      return {}
    }
  },
})

/**
 * Returns a store that reads several records and combines them into one, each under its name. Records that have loaded
 * are shown even if another record fails to load, and they stay visible while the missing record is requested again.
 */
export function combineStores(stores: Record<string, RecordStore>): RecordStore {
  const loaded: Row = {}
  return {
    async open(show) {
      const results = await Promise.all(
        Object.entries(stores).map(async ([name, store]) => {
          const opened = await store.open()
          if (opened && !opened.refused) {
            loaded[name] = opened.record ?? {}
            if (opened.record) show?.({ record: { ...loaded } })
          }
          return opened
        }),
      )
      if (!results.every(Boolean)) return undefined
      const refused = results.find((result) => result!.refused)?.refused
      const found = refused || Object.values(loaded).some((one) => Object.keys(one).length)
      return { record: found ? { ...loaded } : undefined, refused }
    },
  }
}
