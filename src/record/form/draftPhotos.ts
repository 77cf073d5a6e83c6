/* The photos of a form's draft. Offline they have rows in the phone's media table, and the draft contains their paths.
   Online the draft itself lists them as pending uploads. */
import {
  assignFilesToRecord,
  deleteMediaRows,
  fileLocation,
  findUnsentFiles,
  toPendingAttachment,
} from '@/components/m-video/localMedia'
import type { FileLists, WaitingFile } from './fileLists'

interface Context {
  fileLists: FileLists
  /** Whether the files of the open record are stored in the phone's media table. */
  onPhone(): boolean
  recordKey(): string
}
export function createDraftPhotos({ fileLists, onPhone, recordKey }: Context) {
  /** Paths of the draft's photos that are in the phone's media table. */
  let localPaths: string[] = []
  /** Whether the form does not show the photos of the draft, because the phone database could not be read. */
  let areUnread = false
  return {
    /** Returns the photos as the draft stores them. */
    current: () => ({ files: fileLists.waitingUploads(), here: localPaths }),
    setLocal: (paths: string[]) => void (localPaths = paths),
    noteChange(paths: string[], isAdded: boolean) {
      localPaths = [...localPaths.filter((path) => !paths.includes(path)), ...(isAdded ? paths : [])]
    },
    /**
     * Moves the photos to where the form needs them now. `waiting`: files that were waiting for an upload until now.
     */
    async move(waiting: WaitingFile[] = []): Promise<void> {
      // Remove duplicates: on a full phone, a photo can be both in the media table and in the list of pending uploads.
      if (onPhone()) localPaths = [...new Set([...localPaths, ...waiting.map(fileLocation)])]
      const found = await findUnsentFiles(localPaths)
      areUnread = !found
      const rows = found ?? []
      if (onPhone()) await assignFilesToRecord(rows, waiting, recordKey())
      else fileLists.resume([...waiting, ...rows.map(toPendingAttachment)])
    },
    /**
     * Online, deletes the rows of the media table after the draft was written: the draft now lists the photos itself.
     */
    async deleteRows(): Promise<void> {
      if (onPhone() || !localPaths.length || areUnread) return
      const rows = await findUnsentFiles(localPaths)
      if (!rows) return
      await deleteMediaRows(rows)
      localPaths = []
    },
    /** Online, tries again to show photos that could not be read. `false`: they still can't be read. */
    async showUnread(): Promise<boolean> {
      if (onPhone() || !areUnread) return true
      await this.move()
      return !areUnread
    },
  }
}
