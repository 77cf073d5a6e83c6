/* Where a record lives, for the engines that show it. */
import type { Row } from '@/platform/types'

export interface Opened {
  /** Nothing: there is no such record. */
  record?: Row
  /** Names the record; its files are kept under it. */
  key?: string
  /** The files lie on the phone, as those of this kind of record. */
  onPhone?: string
  /** The server's reason for giving no record. */
  refused?: string
}
export interface RecordStore {
  /** Nothing: no answer. `show` takes what is there already while the rest is on its way. */
  open(show?: (part: Opened) => void): Promise<Opened | undefined>
}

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

/** Several records as one: the fields of each stand under its name. One that does not come leaves the others. */
export const together = (stores: Record<string, RecordStore>): RecordStore => ({
  async open(show) {
    let all: Opened = { record: {} }
    const answers = await Promise.all(
      Object.entries(stores).map(async ([name, store]) => {
        const opened = await store.open()
        if (opened) {
          all = {
            ...all,
            record: { ...all.record, [name]: opened.record ?? {} },
            refused: all.refused ?? opened.refused,
          }
          show?.(all)
        }
        return opened
      }),
    )
    return answers.every(Boolean) ? all : undefined
  },
})
