/*
 * Which code shares a file of the build. On a slow line each file costs a round trip, so what is needed together comes
 * together. A new build should change few files, so each family of pages stands apart from what many of them import.
 */
import type { Rolldown } from 'vite'

type Info = (id: string) => Rolldown.ModuleInfo | null

/** The table of all pages changes with each of them: nothing else may lie beside it. */
const TABLE = /\/src\/(main|tabs|pages)\.ts$|\/index\.html$/
const FAMILY = /\/src\/pages\/(?:application\/)?([^/.]+)/
const ROOM = /\/src\/(?:hazard\/(?=forms|views))?(\w+)\//
/** What only web pages fetch. */
const FRAMED = /\/src\/(map|webkit)\//

/** The index of the UI library names all its components: the style beside it tells which one is meant. */
function imports(id: string, info: Info): readonly string[] {
  if (id.endsWith('/vant/es/index.mjs')) return []
  const component = /^(.*\/vant\/es\/[\w-]+\/)style\/index\.mjs$/.exec(id)?.[1]
  const own = info(id)?.importedIds ?? []
  return component ? [...own, `${component}index.mjs`] : own
}

/** The modules with all that they need at once. */
function reach(from: Iterable<string>, info: Info): Set<string> {
  const found = new Set(from)
  for (const id of found) for (const next of imports(id, info)) found.add(next)
  return found
}

/** The name of the file for each module; the others go where they are used. */
function plan(at: (path: string) => string, frames: string[], info: Info): Map<string, string> {
  const view = (name: string) => at(`hybrid/html/views/${name}/page.html`)
  const start = reach([at('index.html')], info)
  const home = reach(
    ['index', 'main/main', 'mainkpy/mainKpy'].map((page) => at(`src/pages/${page}.vue`)),
    info,
  )
  const frame = reach([view('upload')], info)
  const map = reach([view('mapSelect'), view('mapDraw')], info)

  /** All that is fetched by itself, with the file for what nobody else needs. */
  const roots = new Map(frames.map((page) => [page, '']))
  const all = reach([at('index.html'), ...frames], info)
  for (const id of all)
    for (const root of info(id)?.dynamicallyImportedIds ?? []) {
      roots.set(root, `${FAMILY.exec(root)?.[1] ?? root.split('/').at(-2)}-own`)
      reach([root], info).forEach((more) => all.add(more))
    }
  const users = new Map<string, Set<string>>()
  for (const [root, file] of roots)
    for (const id of reach([root], info)) users.set(id, (users.get(id) ?? new Set()).add(file || root))
  const framed = reach([...frames, ...[...roots.keys()].filter((id) => FRAMED.test(id))], info)
  const paged = reach(
    [...roots.keys()].filter((id) => !frames.includes(id) && !FRAMED.test(id)),
    info,
  )

  const fileOf = (id: string): string => {
    const shared = framed.has(id)
    if (start.has(id)) return shared ? 'base' : 'start'
    if (home.has(id)) return shared ? 'kit' : 'home'
    if (map.has(id) && paged.has(id)) return 'kit'
    const [own, ...others] = users.get(id) ?? []
    if (own && !others.length) return roots.get(own) === '' ? '' : own
    if (frame.has(id)) return 'frame'
    if (map.has(id)) return 'map'
    if (!paged.has(id)) return 'maps'
    if (shared || id.includes('/node_modules/')) return 'widgets'
    const room = ROOM.exec(id)?.[1] ?? 'common'
    return { core: 'common', platform: 'common', components: 'record' }[room] ?? room
  }
  return new Map([...all].filter((id) => !TABLE.test(id) && !frames.includes(id)).map((id) => [id, fileOf(id)]))
}

/** `at` finds a file of the project; `frames` are the web pages that the app opens. */
export function chunks(at: (path: string) => string, frames: string[]): Rolldown.CodeSplittingGroup[] {
  let files: Map<string, string> | undefined
  return [
    {
      name: (id, build) => (files ??= plan(at, frames, (id) => build.getModuleInfo(id))).get(id) || null,
      includeDependenciesRecursively: false,
    },
  ]
}
