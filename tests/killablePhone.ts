/* A browser whose process a test can kill, to simulate a phone whose battery is empty. */
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type LaunchOptions, type Page } from '@playwright/test'

// Playwright connects to this browser over HTTP. A company's proxy must not get these requests.
process.env.NO_PROXY = process.env.no_proxy = '127.0.0.1'

export interface KillablePhone {
  /** Starts the browser with the profile of the previous start, so that its stored data are still there. */
  start(): Promise<Page>
  /** Kills all processes of the browser together. */
  kill(): Promise<void>
  /** Kills the browser and deletes its profile. */
  end(): Promise<void>
}

export function createKillablePhone({ executablePath, args = [] }: LaunchOptions): KillablePhone {
  const profile = mkdtempSync(join(tmpdir(), 'phone-'))
  const portFile = join(profile, 'DevToolsActivePort')
  let running: { pid: number; gone: Promise<unknown> } | undefined

  async function address(): Promise<string> {
    for (let tries = 0; tries <= 300; tries++) {
      // The browser creates this file first and writes the port number later, so the file may still be empty.
      const port = existsSync(portFile) && Number(readFileSync(portFile, 'utf8').split('\n')[0])
      if (port) return `http://127.0.0.1:${port}`
      await new Promise((done) => setTimeout(done, 100))
    }
    throw new Error('The browser did not start')
  }
  async function kill() {
    if (!running) return
    const { pid, gone } = running
    running = undefined
    // Windows has no process groups. There the other processes of the browser end with the first one.
    process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL')
    await gone
  }
  return {
    async start() {
      rmSync(portFile, { force: true })
      const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--remote-debugging-port=0']
      const child = spawn(executablePath!, [...flags, `--user-data-dir=${profile}`, ...args, 'about:blank'], {
        detached: true,
        stdio: 'ignore',
      })
      running = { pid: child.pid!, gone: new Promise((done) => child.once('exit', done)) }
      const browser = await chromium.connectOverCDP(await address())
      const page = browser.contexts()[0]!.pages()[0] ?? (await browser.contexts()[0]!.newPage())
      await page.setViewportSize({ width: 360, height: 780 })
      return page
    },
    kill,
    async end() {
      await kill()
      rmSync(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
    },
  }
}
