/*
 * Decides which modules the build combines into one file. Modules that are needed together are in one file, because on
 * a slow connection every additional file takes time. Code that only one folder of src/pages/ needs has its own file,
 * so that after an update phones download only the files that have changed.
 */
import type { Rolldown } from 'vite'

type Info = (id: string) => Rolldown.ModuleInfo | null

/** These files change whenever a page is added, so they are not combined with other modules. */
const ENTRY_FILES = /\/src\/(main|tabs|pages)\.ts$|\/index\.html$/
const PAGE_FAMILY = /\/src\/pages\/(?:application\/)?([^/.]+)/
const FOLDER = /\/src\/(?:hazard\/(?=forms|views))?(\w+)\//
/** Code that only local web pages load. */
const WEB_PAGE_CODE = /\/src\/(map|webkit)\//

/**
 * Returns the modules that a module imports. Vant's index imports all components of the library, so its imports are
 * ignored. The imported style of a component shows which component is really used.
 */
function importsOf(id: string, info: Info): readonly string[] {
  if (id.endsWith('/vant/es/index.mjs')) return []
  const component = /^(.*\/vant\/es\/[\w-]+\/)style\/index\.mjs$/.exec(id)?.[1]
  const ownImports = info(id)?.importedIds ?? []
  return component ? [...ownImports, `${component}index.mjs`] : ownImports
}

/** Returns the given modules, and all modules that they import statically, directly or through other modules. */
function withImports(from: Iterable<string>, info: Info): Set<string> {
  const found = new Set(from)
  for (const id of found) for (const imported of importsOf(id, info)) found.add(imported)
  return found
}

/** Assigns each module to a file of the build. '' leaves a module in the file that uses it. */
function assignFiles(at: (path: string) => string, frames: string[], info: Info): Map<string, string> {
  const view = (name: string) => at(`hybrid/html/views/${name}/page.html`)
  const start = withImports([at('index.html')], info)
  const home = withImports(
    ['index', 'main/main', 'mainkpy/mainKpy'].map((page) => at(`src/pages/${page}.vue`)),
    info,
  )
  const frame = withImports([view('upload')], info)
  const map = withImports([view('mapSelect'), view('mapDraw')], info)

  /**
   * Modules that are loaded separately: local web pages and dynamic imports. The value names the file for all modules
   * that only this module needs. '' leaves these modules in the file that uses them.
   */
  const roots = new Map(frames.map((page) => [page, '']))
  const all = withImports([at('index.html'), ...frames], info)
  for (const id of all)
    for (const root of info(id)?.dynamicallyImportedIds ?? []) {
      roots.set(root, `${PAGE_FAMILY.exec(root)?.[1] ?? root.split('/').at(-2)}-own`)
      withImports([root], info).forEach((needed) => all.add(needed))
    }
  const users = new Map<string, Set<string>>()
  for (const [root, file] of roots)
    for (const id of withImports([root], info)) users.set(id, (users.get(id) ?? new Set()).add(file || root))
  const usedByFrames = withImports([...frames, ...[...roots.keys()].filter((id) => WEB_PAGE_CODE.test(id))], info)
  const usedByPages = withImports(
    [...roots.keys()].filter((id) => !frames.includes(id) && !WEB_PAGE_CODE.test(id)),
    info,
  )

  const fileOf = (id: string): string => {
    const shared = usedByFrames.has(id)
    if (start.has(id)) return shared ? 'base' : 'start'
    if (home.has(id)) return shared ? 'kit' : 'home'
    if (map.has(id) && usedByPages.has(id)) return 'kit'
    const [onlyUser, ...others] = users.get(id) ?? []
    if (onlyUser && !others.length) return roots.get(onlyUser) === '' ? '' : onlyUser
    if (frame.has(id)) return 'frame'
    if (map.has(id)) return 'map'
    if (!usedByPages.has(id)) return 'maps'
    if (shared || id.includes('/node_modules/')) return 'widgets'
    const folder = FOLDER.exec(id)?.[1] ?? 'common'
    return { core: 'common', platform: 'common', components: 'record' }[folder] ?? folder
  }
  return new Map([...all].filter((id) => !ENTRY_FILES.test(id) && !frames.includes(id)).map((id) => [id, fileOf(id)]))
}

/** The code-splitting rule for the build. `at` resolves a path of the project; `frames` are the local web pages. */
export function createChunkGroups(at: (path: string) => string, frames: string[]): Rolldown.CodeSplittingGroup[] {
  let files: Map<string, string> | undefined
  return [
    {
      name: (id, build) => (files ??= assignFiles(at, frames, (id) => build.getModuleInfo(id))).get(id) || null,
      includeDependenciesRecursively: false,
    },
  ]
}
