import { files } from '@/platform/files'

/**
 * Lets the person choose a document and hands its path over; nothing happens when none is chosen.
 * No page of this app uses it.
 */
export function PickFile(done: (path: string) => void, mime?: string): void {
  void files.any(mime).then(([file]) => file && done(file.path))
}
