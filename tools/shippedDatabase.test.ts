/*
 * Runs the database script in child processes and checks the bytes they print, so that each run
 * can have its own time zone and clock.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

/**
 * Makes the database in the given time zone, with the clock `days` ahead. `folder`: the data of a deployment, instead
 * of the data of the stand-in.
 */
function makeDatabase(TZ: string, days: number, ...folder: string[]): Buffer {
  // `new Date()` must shift as well as `Date.now()`; dates built from arguments stay as given.
  const clock = `const { now } = Date
    globalThis.Date = class extends Date {
      constructor(...of) { super(...(of.length ? of : [Date.now()])) }
      static now = () => now() + ${days * 86_400_000}
    }`
  // The clock comes first, so that it is in place before the script's modules load.
  const imports = [`data:text/javascript,${encodeURIComponent(clock)}`, 'tsx'].flatMap((module) => ['--import', module])
  return execFileSync(process.execPath, [...imports, 'tools/shippedDatabase.ts', ...folder], {
    env: { ...process.env, TZ },
    maxBuffer: Infinity,
    stdio: 'pipe',
  })
}

const DEMO_POINT = '510181010001'

test('the phone database of the demo has the same content whenever and wherever it is built', () => {
  const reference = makeDatabase('Asia/Shanghai', 0)
  // Without this, two databases that both lack the points could pass the comparison below.
  expect(reference.includes(DEMO_POINT)).toBe(true)
  expect(makeDatabase('America/New_York', 400).equals(reference)).toBe(true)
}, 120_000)

test('a deployment without data gets the code lists of the demo, but not its hazard points', () => {
  // This folder must not exist: an existing one would be read as deployment data.
  const database = makeDatabase('Asia/Shanghai', 0, 'no-such-folder')
  expect(database.includes('特大型')).toBe(true)
  expect(database.includes(DEMO_POINT)).toBe(false)
}, 120_000)
