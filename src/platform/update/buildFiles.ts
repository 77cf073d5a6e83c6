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
 * Returns the cache key of a file. The key contains the revision or the checksum, so each content has its own key.
 * Don't rename `sum` to `revision`: earlier versions of the app stored unchecked files under that name.
 */
export function cacheKeyOf({ url, revision, integrity }: BuildFile, root: string): string {
  const key = new URL(url, root)
  key.searchParams.set('sum', revision ?? integrity ?? '')
  return key.href
}

/**
 * Returns the file of the build at this address; `undefined` if there is none. The app's root address means
 * `index.html`.
 */
export function findBuildFile(address: string, root: string, files: BuildFile[]): BuildFile | undefined {
  const url = new URL(address)
  const { origin, pathname } = new URL(root)
  if (url.origin !== origin || !url.pathname.startsWith(pathname)) return undefined
  const path = decodeURI(url.pathname.slice(pathname.length)) || 'index.html'
  return files.find((file) => file.url === path)
}

/**
 * Whether an HTML page belongs to this build: it refers to files in `assets/`, and this build has all of them. The
 * page's checksum can't be used, because firewalls insert scripts into pages.
 */
export function isPageOfBuild(text: string, { url }: BuildFile, root: string, files: BuildFile[]): boolean {
  const named = [...text.matchAll(/(?:src|href)=["']?([^"'\s>]*\bassets\/[^"'\s>?]+)/g)]
    .map(([, name]) => new URL(name!, new URL(url, root)).href)
    .filter((name) => name.startsWith(`${root}assets/`))
  return named.length > 0 && named.every((name) => files.some((file) => root + file.url === name))
}
