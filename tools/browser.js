/* Which browser tests and pictures take. The first has no window, and needs half the processor time of the others. */
import { spawnSync } from 'node:child_process'

const NAMES = ['chromium-headless-shell', 'chromium', 'google-chrome']

/** Its path; '' where there is none. `whole`: one that also shows a PDF. */
export function findBrowser(whole = false) {
  const look = NAMES.slice(whole ? 1 : 0).map((name) => `command -v ${name}`)
  return process.env.CHROMIUM || spawnSync('sh', ['-c', look.join(' || ')], { encoding: 'utf8' }).stdout?.trim()
}
