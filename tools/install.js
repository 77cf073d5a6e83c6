/* Installs the packages of package-lock.json if one is missing or has another version. This file must not import any
   package itself. */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

// Don't use `import.meta.dirname`. It is missing in old versions of Node, so this file would fail before `install` can
// report that the version is too old.
export const root = fileURLToPath(new URL('..', import.meta.url))

const packages = (file) => {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages
  } catch {
    return {}
  }
}

/** Whether a package is for this system. If two systems share the folder, the other one may have installed its own. */
const isForThisSystem = ({ os, cpu }) => (!os || os.includes(process.platform)) && (!cpu || cpu.includes(process.arch))

function complete() {
  const installed = packages('node_modules/.package-lock.json')
  if (!Object.values(installed).every(isForThisSystem)) return false
  return Object.entries(packages('package-lock.json')).every(
    ([path, { version, optional, devOptional, peer }]) =>
      !path ||
      optional ||
      devOptional ||
      peer ||
      (installed[path]?.version === version && existsSync(join(root, path))),
  )
}

export function install() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (!(major > 22 || (major === 22 && minor >= 13) || (major === 20 && minor >= 19))) {
    console.error(`Node 20.19, or 22.13 and newer, is needed; this is ${process.version}.`)
    process.exit(1)
  }
  if (complete()) return
  console.log('Installing packages ...')
  // With `NODE_ENV=production`, npm would leave out the build tools.
  const { status } = spawnSync('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (status !== 0) {
    console.error('The packages could not be installed; see above.')
    process.exit(1)
  }
}
