/* Where a record is read from, for forms and views. */
import type { Row } from '@/platform/types'

export interface OpenedRecord {
  /** `undefined`: the record does not exist. */
  record?: Row
  /** Record key, under which its files are stored as well. */
  key?: string
  /** Whether the files are on the phone. */
  onPhone?: boolean
  /** The server's reason for refusing the record. */
  refused?: string
}
export interface RecordStore {
  /** `undefined`: no response. `show` receives the parts that have loaded, while others are still loading. */
  open(show?: (part: OpenedRecord) => void): Promise<OpenedRecord | undefined>
}
/** One store, or a function that returns the store for online or offline work. */
export type StoreOrSelector<S> = S | ((online: boolean) => S)
export const selectStore = <S extends object>(places: StoreOrSelector<S>, online: boolean): S =>
  typeof places === 'function' ? places(online) : places

/** Reads a record from JSON text in the query of a page. */
export const jsonRecordStore = (json: string | undefined): RecordStore => ({
  open: async () => {
    try {
      return { record: JSON.parse(json ?? '') ?? undefined }
    } catch {
      return {}
    }
  },
})

/**
 * Combines several records into one, each under its name. If one of them does not load, the others are shown all the
 * same, and stay while it is requested again.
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
