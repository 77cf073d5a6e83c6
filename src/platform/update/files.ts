/** A file of the build, its address relative to the app; `revision` is absent when the name changes with the content. */
export interface BuildFile {
  url: string
  revision: string | null
  /** The sum of a file without a revision. */
  integrity?: string
}

/** Under which address a file is kept: each content has its own. Earlier versions kept whatever came, under "revision". */
export function keyOf({ url, revision, integrity }: BuildFile, root: string): string {
  const key = new URL(url, root)
  key.searchParams.set('sum', revision ?? integrity ?? '')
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

/**
 * Whether a page is of this build: it names files in assets/, and no other build's. Pages have no sum, since firewalls
 * write into them.
 */
export function isOwnPage(text: string, { url }: BuildFile, root: string, files: BuildFile[]): boolean {
  const named = [...text.matchAll(/(?:src|href)=["']?([^"'\s>]*\bassets\/[^"'\s>?]+)/g)]
    .map(([, name]) => new URL(name!, new URL(url, root)).href)
    .filter((name) => name.startsWith(`${root}assets/`))
  return named.length > 0 && named.every((name) => files.some((file) => root + file.url === name))
}
