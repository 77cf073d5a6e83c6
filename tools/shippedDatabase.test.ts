import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** As it is made in that zone, so many days from now. */
function madeAt(file: string, TZ: string, days: number): Buffer {
  const clock = `const { now } = Date
    globalThis.Date = class extends Date {
      constructor(...of) { super(...(of.length ? of : [Date.now()])) }
      static now = () => now() + ${days * 86_400_000}
    }`
  const imports = [`data:text/javascript,${encodeURIComponent(clock)}`, 'tsx'].flatMap((one) => ['--import', one])
  execFileSync(process.execPath, [...imports, 'tools/shippedDatabase.ts', file], { env: { ...process.env, TZ } })
  return readFileSync(file)
}

test('the same sources make the same file, wherever and whenever', () => {
  const folder = mkdtempSync(join(tmpdir(), 'shipped-'))
  try {
    const here = madeAt(join(folder, 'here.db'), 'Asia/Shanghai', 0)
    expect(here.length).toBeGreaterThan(1_000_000)
    expect(madeAt(join(folder, 'there.db'), 'America/New_York', 400).equals(here)).toBe(true)
  } finally {
    rmSync(folder, { recursive: true })
  }
}, 120_000)
