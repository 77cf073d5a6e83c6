/* Tests the error messages of `npm start`. */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'

/**
 * Returns an option for Node that simulates another version: it changes the version number and removes
 * `import.meta.dirname`, which old versions lack.
 */
function asNode(version: string): string {
  const hooks = `export async function load(url, context, next) {
    const file = await next(url, context)
    if (!url.startsWith('file:') || !file.source) return file
    return { ...file, source: String(file.source).replace(/import\\.meta\\.(dirname|filename)/g, 'undefined') }
  }`
  const before = `import { register } from 'node:module'
    Object.defineProperty(process, 'version', { value: 'v${version}' })
    Object.defineProperty(process, 'versions', { value: { ...process.versions, node: '${version}' } })
    register('data:text/javascript,${encodeURIComponent(hooks).replaceAll("'", '%27')}')`
  return `--import=data:text/javascript,${encodeURIComponent(before)}`
}

test.each([
  ['18.20.8', '', /^Node 20\.19, or 22\.13 and newer, is needed; this is v18\.20\.8\.\n$/],
  ['20.9.0', '', /^Node .* is needed/],
  ['22.12.0', '', /^Node .* is needed/],
  ['24.0.0', '99999', /^PORT=99999 is no port/],
  ['24.0.0', 'abc', /^PORT=abc is no port/],
  // The blank is not a part of the value: see start.js.
  ['24.0.0', '99999 ', /^PORT=99999 is no port/],
])(
  'if the version of Node is %s and PORT is "%s", `npm start` stops and explains the problem',
  (version, PORT, message) => {
    const env = { ...process.env, PORT }
    const { stdout, stderr, status } = spawnSync(process.execPath, [asNode(version), 'tools/start.js'], {
      env,
      encoding: 'utf8',
    })
    expect({ stdout, status }).toEqual({ stdout: '', status: 1 })
    expect(stderr).toMatch(message)
  },
)
