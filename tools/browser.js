/*
 * Finds the browser for the browser tests and the pictures. The headless shell comes first: it needs half the processor
 * time of the others.
 */
import { spawnSync } from 'node:child_process'

const NAMES = ['chromium-headless-shell', 'chromium', 'google-chrome']

/** Path of the browser; '' if there is none. `whole` excludes the headless shell, which can't show PDFs. */
export function findBrowser(whole = false) {
  const look = NAMES.slice(whole ? 1 : 0).map((name) => `command -v ${name}`)
  return process.env.CHROMIUM || spawnSync('sh', ['-c', look.join(' || ')], { encoding: 'utf8' }).stdout?.trim()
}
