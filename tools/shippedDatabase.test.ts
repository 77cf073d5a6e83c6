import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'

/** Builds the database file in the given time zone, with the clock `days` ahead. */
function buildDatabase(file: string, TZ: string, days: number): Buffer {
  const clock = `const { now } = Date
    globalThis.Date = class extends Date {
      constructor(...of) { super(...(of.length ? of : [Date.now()])) }
      static now = () => now() + ${days * 86_400_000}
    }`
  const imports = [`data:text/javascript,${encodeURIComponent(clock)}`, 'tsx'].flatMap((module) => ['--import', module])
  const target = pathToFileURL(file).href
  execFileSync(process.execPath, [...imports, 'tools/shippedDatabase.ts', target], { env: { ...process.env, TZ } })
  return readFileSync(file)
}

test('the initial phone database has the same content whenever and wherever it is built', () => {
  const folder = mkdtempSync(join(tmpdir(), 'shipped-'))
  try {
    const reference = buildDatabase(join(folder, 'here.db'), 'Asia/Shanghai', 0)
    expect(reference.length).toBeGreaterThan(1_000_000)
    expect(buildDatabase(join(folder, 'there.db'), 'America/New_York', 400).equals(reference)).toBe(true)
  } finally {
    rmSync(folder, { recursive: true })
  }
}, 120_000)
