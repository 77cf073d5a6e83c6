/*
 * Builds the client for the stand-in if its sources have changed since the last build: `node tools/build.js [test |
 * bench]`. `npm run build` makes the build of a deployment.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { root } from './install.js'

const sources = [
  'src',
  'hybrid',
  'public',
  'backend/seed',
  'tools/shippedDatabase.ts',
  'index.html',
  'vite.config.ts',
  'package.json',
  'node_modules/.package-lock.json',
]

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

/**
 * Builds the app, unless the last build is up to date. Returns false if the build failed, otherwise true.
 * @param {string} [purpose] 'test' and 'bench' add the test pages. 'test' also enables Vue's development checks.
 */
export function build(purpose) {
  // Never build into dist/, which contains the build of a deployment.
  const dist = `dist-${purpose || 'demo'}`
  const mark = join(root, dist, '.sources')
  const now = fingerprint(purpose ? [...sources, 'tests/harness'] : sources)
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return true
  // Hide hints of the bundler, which would distract users who only want to start the app. `npm run build` shows them.
  const { status, stdout, stderr } = spawnSync(
    process.execPath,
    ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn'],
    {
      cwd: root,
      encoding: 'utf8',
      env: {
        ...process.env,
        QELVORA_DIST: dist,
        QELVORA_DEMO: '1',
        NODE_ENV: purpose === 'test' ? 'development' : 'production',
        QELVORA_HARNESS: purpose ? '1' : '',
      },
    },
  )
  if (status === 0) writeFileSync(mark, now)
  else console.error(stdout + stderr)
  return status === 0
}

if (process.argv[1] === fileURLToPath(import.meta.url) && !build(process.argv[2])) process.exit(1)
