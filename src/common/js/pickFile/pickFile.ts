import { files } from '@/platform/files'

/** Lets the user choose a document, and calls `done` with its path if they choose one. No page of this app uses it. */
export function PickFile(done: (path: string) => void, mime?: string): void {
  void files.any(mime).then(([file]) => file && done(file.path))
}
