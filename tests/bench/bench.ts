/*
 * `npm run bench`: how fast the app is on a slow phone. Each file beside this one is a measure with its aims; figures are
 * printed, never tested. `npm run bench sign` runs the measures whose file name contains the word.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type BrowserContext, type CDPSession, type Locator, type Page } from '@playwright/test'
import config from '../../playwright.config'
import { createServer, type StandIn } from '../../backend/server'

export interface Bench {
  server: StandIn
  /** A fresh browser profile with the processor slowed four times. */
  open(): Promise<{ page: Page; cdp: CDPSession; context: BrowserContext }>
  /** Prints a figure beside what we aim for. */
  report(what: string, value: number, unit: string, aim?: number): void
}
export type Measure = (bench: Bench) => Promise<void>

/** Middle one of several runs: a single one says little. */
export async function median(times: number, run: () => Promise<number>): Promise<number> {
  const all: number[] = []
  for (let i = 0; i < times; i++) all.push(await run())
  return all.sort((a, b) => a - b)[Math.floor(times / 2)]
}

/** Best one of several runs: what others do on the machine only ever adds. */
export async function best(times: number, run: () => Promise<number>): Promise<number> {
  let least = Infinity
  for (let i = 0; i < times; i++) least = Math.min(least, await run())
  return least
}

/** Milliseconds from a tap until an element is painted, measured inside the page. */
export const tapUntil = (tap: Locator, shown: string) =>
  tap.evaluate(
    (el: HTMLElement, shown) =>
      new Promise<number>((done) => {
        const look = () => {
          const visible = [...document.querySelectorAll(shown)].some((found) => found.checkVisibility())
          if (!visible) return requestAnimationFrame(look)
          // The frame that holds it has been drawn when a task after it runs.
          const drawn = new MessageChannel()
          drawn.port1.onmessage = () => done(performance.now() - start)
          requestAnimationFrame(() => drawn.port2.postMessage(0))
        }
        const start = performance.now()
        if (el === document.documentElement) history.back()
        else el.click()
        look()
      }),
    shown,
  )
/** The same from the back key. */
export const backUntil = (page: Page, shown: string) => tapUntil(page.locator('html'), shown)

const late = (seconds: number) =>
  new Promise<never>((_, failed) => {
    setTimeout(() => failed(new Error(`No end after ${seconds} seconds.`)), seconds * 1000).unref()
  })

async function main() {
  const root = join(import.meta.dirname, '../..')
  execFileSync(process.execPath, [join(root, 'tools/build.js'), 'bench'], { stdio: ['ignore', 'ignore', 'inherit'] })
  const server = await createServer({ dist: join(root, 'dist-bench') })
  const browser = await chromium.launch(config.use!.launchOptions)
  const { viewport, deviceScaleFactor, isMobile, hasTouch, locale, timezoneId } = config.use!

  const word = process.argv[2] ?? ''
  for (const name of readdirSync(import.meta.dirname).sort()) {
    if (name === 'bench.ts' || !name.endsWith('.ts') || !name.includes(word)) continue
    const contexts: BrowserContext[] = []
    const { default: measure } = (await import(`./${name}`)) as { default: Measure }
    server.reset()
    try {
      const done = measure({
        server,
        async open() {
          const context = await browser.newContext({
            viewport,
            deviceScaleFactor,
            isMobile,
            hasTouch,
            locale,
            timezoneId,
            serviceWorkers: 'block',
          })
          contexts.push(context)
          // The script runner names the functions that it hands to the page.
          await context.addInitScript('globalThis.__name = (f) => f')
          const page = await context.newPage()
          const cdp = await context.newCDPSession(page)
          await cdp.send('Emulation.setCPUThrottlingRate', { rate: 4 })
          return { page, cdp, context }
        },
        report(what, value, unit, aim) {
          const figure = `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
          console.log(`${what.padEnd(58)} ${figure.padStart(10)}${aim ? `   aim ${aim} ${unit}` : ''}`)
        },
      })
      await Promise.race([done, late(300)])
    } catch (error) {
      console.log(`${name}: could not be measured. ${error instanceof Error ? error.message.split('\n')[0] : error}`)
      process.exitCode = 1
    }
    for (const context of contexts) await context.close()
  }
  await browser.close()
  await server.close()
}

if (process.argv[1] === import.meta.filename) void main()
