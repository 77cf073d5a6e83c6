/* Builds the client when its sources have changed since the last build: `node tools/build.js` or `... test`. */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './install.js'

const sources = ['src', 'hybrid', 'public', 'index.html', 'vite.config.ts', 'package.json', 'package-lock.json']

function* files(path) {
  if (!existsSync(path)) return
  if (statSync(path).isFile()) yield path
  else for (const name of readdirSync(path).sort()) yield* files(join(path, name))
}

function fingerprint(list) {
  const hash = createHash('sha1')
  for (const source of list)
    for (const path of files(join(root, source))) hash.update(`${path.slice(root.length)}\0`).update(readFileSync(path))
  return hash.digest('hex')
}

/** The test build holds the test pages too and runs the framework's own checks. */
export function build(test = false) {
  const dist = test ? 'dist-test' : 'dist'
  const mark = join(root, dist, '.sources')
  const now = fingerprint(test ? [...sources, 'tests/harness'] : sources)
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return true
  const { status } = spawnSync(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: {
      ...process.env,
      QELVORA_DIST: dist,
      ...(test ? { NODE_ENV: 'development', QELVORA_HARNESS: '1' } : { NODE_ENV: 'production' }),
    },
  })
  if (status === 0) writeFileSync(mark, now)
  return status === 0
}

if (process.argv[1] === import.meta.filename && !build(process.argv[2] === 'test')) process.exit(1)
