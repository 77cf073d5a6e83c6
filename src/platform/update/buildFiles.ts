/**
 * A file of the build. `url` is relative to the app; `revision` is null when the file's name changes with its content.
 */
export interface BuildFile {
  url: string
  revision: string | null
  /** Checksum of a file without a revision. */
  integrity?: string
}

/**
 * The cache key of a file. It holds the checksum, so each content has its own key. Earlier versions stored unchecked
 * files under "revision".
 */
export function cacheKeyOf({ url, revision, integrity }: BuildFile, root: string): string {
  const key = new URL(url, root)
  key.searchParams.set('sum', revision ?? integrity ?? '')
  return key.href
}

/**
 * The file of the build at this address; `undefined` if there is none. The app's root address stands for `index.html`.
 */
export function findBuildFile(address: string, root: string, files: BuildFile[]): BuildFile | undefined {
  const url = new URL(address)
  const { origin, pathname } = new URL(root)
  if (url.origin !== origin || !url.pathname.startsWith(pathname)) return undefined
  const path = decodeURI(url.pathname.slice(pathname.length)) || 'index.html'
  return files.find((file) => file.url === path)
}

/**
 * Whether a page belongs to this build: it names files in `assets/`, all of them from this build. A page can't be
 * checked by checksum, since firewalls insert scripts into it.
 */
export function isPageOfBuild(text: string, { url }: BuildFile, root: string, files: BuildFile[]): boolean {
  const named = [...text.matchAll(/(?:src|href)=["']?([^"'\s>]*\bassets\/[^"'\s>?]+)/g)]
    .map(([, name]) => new URL(name!, new URL(url, root)).href)
    .filter((name) => name.startsWith(`${root}assets/`))
  return named.length > 0 && named.every((name) => files.some((file) => root + file.url === name))
}
