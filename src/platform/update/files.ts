/** A file of the build, its address relative to the app; `revision` is absent when the name changes with the content. */
export interface BuildFile {
  url: string
  revision: string | null
}

/** Under which address a file is kept: each revision has its own. */
export function keyOf({ url, revision }: BuildFile, root: string): string {
  const key = new URL(url, root)
  if (revision) key.searchParams.set('revision', revision)
  return key.href
}

/** The file that an address means; none when the build has no such file. The app itself answers at its root. */
export function ownFile(address: string, root: string, files: BuildFile[]): BuildFile | undefined {
  const url = new URL(address)
  const { origin, pathname } = new URL(root)
  if (url.origin !== origin || !url.pathname.startsWith(pathname)) return undefined
  const path = decodeURI(url.pathname.slice(pathname.length)) || 'index.html'
  return files.find((file) => file.url === path)
}
