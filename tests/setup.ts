/* Makes the test build once before the browser tests: the app with its test pages, checks of the framework switched on. */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export const dist = join(import.meta.dirname, '..', 'dist-test')
const sources = [
  'src',
  'hybrid',
  'public',
  'tests/harness',
  'index.html',
  'vite.config.ts',
  'package.json',
  'package-lock.json',
]

function fingerprint(root: string): string {
  const list = execFileSync('git', ['ls-files', '-z', '--cached', '--others', '--exclude-standard', ...sources], {
    cwd: root,
  })
  const hash = createHash('sha1')
  for (const name of new Set(list.toString().split('\0').filter(Boolean).sort())) {
    const path = join(root, name)
    if (existsSync(path)) hash.update(name).update('\0').update(readFileSync(path))
  }
  return hash.digest('hex')
}

export default function setup(): void {
  const root = join(import.meta.dirname, '..')
  const mark = join(dist, '.sources')
  const now = fingerprint(root)
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return
  try {
    execFileSync(process.execPath, [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'warn'], {
      cwd: root,
      env: { ...process.env, NODE_ENV: 'development', QELVORA_HARNESS: '1', QELVORA_DIST: 'dist-test' },
      stdio: ['ignore', 'inherit', 'inherit'],
    })
  } catch {
    throw new Error('The test build failed; see above.')
  }
  writeFileSync(mark, now)
}
