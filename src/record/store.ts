/* Where a record lives, for the engines that show it. */
import type { Row } from '@/platform/types'

export interface Opened {
  /** Nothing: there is no such record. */
  record?: Row
  /** Names the record; its files are kept under it. */
  key?: string
  /** The files lie on the phone. */
  onPhone?: boolean
  /** The server's reason for giving no record. */
  refused?: string
}
export interface RecordStore {
  /** Nothing: no answer. `show` takes what is there already while the rest is on its way. */
  open(show?: (part: Opened) => void): Promise<Opened | undefined>
}
/** One store, or for a record that may lie on the phone as well, the one to ask with or without a network. */
export type Places<S> = S | ((online: boolean) => S)
export const placeAt = <S extends object>(places: Places<S>, online: boolean): S =>
  typeof places === 'function' ? places(online) : places

/** JSON text out of a page's query. */
export const written = (json: string | undefined): RecordStore => ({
  open: async () => {
    try {
      return { record: JSON.parse(json ?? '') ?? undefined }
    } catch {
      return {}
    }
  },
})

/**
 * Several records as one: the fields of each stand under its name. One that does not come leaves the others, and what
 * has come once stays while the rest is asked for again.
 */
export function together(stores: Record<string, RecordStore>): RecordStore {
  const come: Row = {}
  return {
    async open(show) {
      const answers = await Promise.all(
        Object.entries(stores).map(async ([name, store]) => {
          const opened = await store.open()
          if (opened && !opened.refused) {
            come[name] = opened.record ?? {}
            if (opened.record) show?.({ record: { ...come } })
          }
          return opened
        }),
      )
      if (!answers.every(Boolean)) return undefined
      const refused = answers.find((answer) => answer!.refused)?.refused
      const found = refused || Object.values(come).some((one) => Object.keys(one).length)
      return { record: found ? { ...come } : undefined, refused }
    },
  }
}
