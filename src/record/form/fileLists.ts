/* The lists of files in a form, such as the photos and videos of a survey. A component shows and manages each list. */
import type { PendingAttachment } from '@/components/m-video/attachments'
import type { Row } from '@/platform/types'

/** A list of files, as its component registers it. Its waiting files belong to no record until the form is saved. */
export interface FormFileList {
  waitingCount(): number
  /** Returns the waiting files that are sent to the server, not stored on the phone with the record. */
  waitingUploads(): PendingAttachment[]
  /** Adds files that were waiting in a draft, or in the list of another store. */
  resume(files: PendingAttachment[]): void
  /**
   * Assigns the waiting files to the saved records with these keys, and removes them from the waiting files. `accepts`:
   * only these files. The upload continues in the background. A returned promise resolves when the phone has stored
   * which files wait for it.
   */
  assign(recordKeys: string[], accepts?: (file: PendingAttachment) => boolean): unknown
}
/**
 * A waiting file as drafts store it, so the names of the fields can't change. `of`: in a form with several records, the
 * field that holds the key of the file's record.
 */
export type WaitingFile = PendingAttachment & { of?: string }

const namesOf = ({ kept, fileKey }: PendingAttachment) => [kept, fileKey].filter((name) => name !== undefined)

export function createFileLists() {
  /** The lists by the field that holds the key of their record. '': the form has only one record. */
  const lists = new Map<string, FormFileList>()
  const waitingUploads = (): WaitingFile[] =>
    [...lists].flatMap(([keyField, list]) =>
      list.waitingUploads().map((file) => (keyField ? { ...file, of: keyField } : file)),
    )

  return {
    register: (keyField: string, list: FormFileList) => void lists.set(keyField, list),
    waitingCount: () => [...lists.values()].reduce((sum, list) => sum + list.waitingCount(), 0),
    waitingUploads,
    /** Returns the names of the waiting uploads. A later save recognises the files by these names. */
    uploadNames: () => waitingUploads().flatMap(namesOf),
    resume(files: WaitingFile[]): void {
      for (const [keyField, list] of lists)
        list.resume(files.flatMap(({ of = '', ...file }) => (of === keyField ? [file] : [])))
    },
    /**
     * Assigns the files to the saved records. `saved`: the fields of the form after the save. Does not wait for the
     * upload.
     */
    assign: (recordKeys: string[], saved: Row) =>
      Promise.all(
        [...lists].map(([keyField, list]) => {
          const keys = (keyField ? [String(saved[keyField] ?? '')] : recordKeys).filter(Boolean)
          return keys.length ? list.assign(keys) : undefined
        }),
      ),
    /** Assigns the files with these names to a record that an earlier save has created. */
    assignEarlierFiles(recordKey: string, names: string[]): void {
      const isEarlier = (file: PendingAttachment) => namesOf(file).some((name) => names.includes(name))
      for (const list of lists.values()) list.assign([recordKey], isEarlier)
    },
  }
}
export type FileLists = ReturnType<typeof createFileLists>
