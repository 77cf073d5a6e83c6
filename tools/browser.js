/*
 * Finds the browser for the browser tests and the pictures. Prefers the headless shell, which needs only half the
 * processor time of the other browsers.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const NAMES = ['chromium-headless-shell', 'chromium', 'google-chrome']
/** Browsers that are not in `PATH`: Chrome on a Mac, and Edge, which is a part of Windows. */
const PROGRAMS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]

/**
 * Returns the path of the browser; '' if none is installed. The environment variable `CHROMIUM` replaces the search.
 * `whole`: the browser must be able to show PDFs, which the headless shell can't.
 */
export function findBrowser(whole = false) {
  const look = NAMES.slice(whole ? 1 : 0).map((name) => `command -v ${name}`)
  return (
    process.env.CHROMIUM?.trim() ||
    spawnSync('sh', ['-c', look.join(' || ')], { encoding: 'utf8' }).stdout?.trim() ||
    (PROGRAMS.find((program) => existsSync(program)) ?? '')
  )
}
