/*
 * `npm test`: installs missing packages, checks formatting, types and lint, runs the unit and browser tests, and prints
 * the total.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from './browser.js'
import { install, root } from './install.js'

const reports = join(root, 'test-results')
let passed = 0
let failed = 0

const run = (command, args, env = {}) =>
  spawnSync(command, args, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'], env: { ...process.env, ...env } })
    .status === 0
const output = (command, args) => spawnSync(command, args, { encoding: 'utf8' }).stdout?.trim() ?? ''

/**
 * Installs Chromium and a Chinese font if they are missing. If no browser can be installed, prints the command for
 * that. Returns whether a browser is installed.
 */
function browser() {
  const font = output('sh', ['-c', 'fc-list :lang=zh family'])
  const missing = [
    ...(findBrowser() ? [] : ['chromium-headless-shell']),
    ...(font ? [] : ['fonts-wqy-microhei', 'fontconfig']),
  ]
  if (!missing.length) return true
  const sudo =
    process.getuid?.() === 0 ? [] : output('sh', ['-c', 'sudo -n true 2>/dev/null && echo yes']) ? ['sudo'] : undefined
  if (sudo && output('sh', ['-c', 'command -v apt-get'])) {
    console.log(`Installing ${missing.join(' and ')} ...`)
    const apt = (...args) => {
      const [command, ...rest] = [...sudo, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq', ...args]
      return run(command, rest)
    }
    apt('update')
    apt('install', '-y', '--no-install-recommends', ...missing)
    // Older Debian versions have no package chromium-headless-shell.
    if (!findBrowser()) apt('install', '-y', '--no-install-recommends', 'chromium', ...missing.slice(1))
  }
  if (findBrowser()) return true
  console.log(
    'Browser tests need Chrome, Chromium or Edge. Install one of them, or set the variable CHROMIUM to its program.\n' +
      'On Debian: sudo apt-get install chromium-headless-shell fonts-wqy-microhei',
  )
  return false
}

/** Runs one step. A failed step counts as at least one failure. */
function step(name, work, count) {
  const start = Date.now()
  console.log(`\n== ${name}`)
  const ok = work()
  const counted = count?.() ?? { passed: 0, failed: 0 }
  passed += counted.passed
  failed += ok ? 0 : Math.max(1, counted.failed)
  const words = count ? `, ${counted.passed} passed, ${counted.failed} failed` : ''
  console.log(`== ${name}: ${ok ? 'ok' : 'FAILED'}${words} (${Math.round((Date.now() - start) / 1000)} s)`)
}

const read = (name, pick) => () => {
  const file = join(reports, name)
  return existsSync(file) ? pick(JSON.parse(readFileSync(file, 'utf8'))) : { passed: 0, failed: 0 }
}
const node = (...args) => run(process.execPath, args)

/** Browser tests that failed at first and passed when they were repeated. */
const passedAtSecondTry = []
function findFlakyTests({ suites = [], specs = [] }) {
  suites.forEach(findFlakyTests)
  for (const { file, line, title, tests } of specs)
    if (tests.some(({ status }) => status === 'flaky')) passedAtSecondTry.push(`${file}:${line} ${title}`)
}

install()
rmSync(reports, { recursive: true, force: true })
mkdirSync(reports, { recursive: true })

step('formatting', () =>
  node('node_modules/prettier/bin/prettier.cjs', '--check', '--cache', '--log-level', 'warn', '.'),
)
step('types', () => node('node_modules/vue-tsc/bin/vue-tsc.js', '--noEmit'))
step('lint', () => node('node_modules/eslint/bin/eslint.js', '.', '--max-warnings', '0', '--concurrency', 'auto'))
step(
  'unit tests',
  () =>
    node(
      'node_modules/vitest/vitest.mjs',
      'run',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${join(reports, 'unit.json')}`,
    ),
  read('unit.json', (r) => {
    // A test file that fails before its first test counts as one failure.
    const broken = r.testResults.filter(
      (f) => f.status === 'failed' && !f.assertionResults.some((t) => t.status === 'failed'),
    )
    return { passed: r.numPassedTests, failed: r.numFailedTests + broken.length }
  }),
)
step(
  'browser tests',
  () =>
    browser() &&
    run(process.execPath, ['node_modules/@playwright/test/cli.js', 'test', '--retries=1', '--reporter=list,json'], {
      PLAYWRIGHT_JSON_OUTPUT_NAME: join(reports, 'browser.json'),
    }),
  read('browser.json', (report) => {
    findFlakyTests(report)
    const { expected, flaky, unexpected } = report.stats
    return { passed: expected + flaky, failed: unexpected }
  }),
)

if (passedAtSecondTry.length) console.log(`\nPassed only at the second try:\n  ${passedAtSecondTry.join('\n  ')}`)
console.log(`\n${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
