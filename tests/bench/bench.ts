/*
 * `npm run bench` measures how fast the app is on a slow phone. Every other file in this folder measures one part of
 * the app. The results are printed beside their targets, but a bad result is not an error. `npm run bench sign` runs
 * the files whose name contains "sign".
 */
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type BrowserContext, type CDPSession, type Locator, type Page } from '@playwright/test'
import config from '../../playwright.config'
import { createServer, type StandIn } from '../../backend/server'

export interface Bench {
  server: StandIn
  /** Opens a fresh browser profile, with the processor slowed down four times. */
  open(): Promise<{ page: Page; cdp: CDPSession; context: BrowserContext }>
  /** Prints a measured value beside its target. */
  report(what: string, value: number, unit: string, aim?: number): void
}
export type Measure = (bench: Bench) => Promise<void>

/** Returns the median of several runs, because a single run may be unusually fast or slow. */
export async function measureMedian(times: number, run: () => Promise<number>): Promise<number> {
  const all: number[] = []
  for (let i = 0; i < times; i++) all.push(await run())
  return all.sort((a, b) => a - b)[Math.floor(times / 2)]
}

/** Returns the time of the shortest run, because other work on the machine can only make a run longer. */
export async function measureShortestRun(times: number, run: () => Promise<number>): Promise<number> {
  let shortest = Infinity
  for (let i = 0; i < times; i++) shortest = Math.min(shortest, await run())
  return shortest
}

/** Milliseconds from a tap until an element is painted, measured inside the page. */
export const measureTapUntil = (tap: Locator, shown: string) =>
  tap.evaluate(
    (el: HTMLElement, shown) =>
      new Promise<number>((done) => {
        const checkVisible = () => {
          const visible = [...document.querySelectorAll(shown)].some((found) => found.checkVisibility())
          if (!visible) return requestAnimationFrame(checkVisible)
          // The message arrives only after the browser has drawn the frame that contains the element.
          const drawn = new MessageChannel()
          drawn.port1.onmessage = () => done(performance.now() - start)
          requestAnimationFrame(() => drawn.port2.postMessage(0))
        }
        const start = performance.now()
        if (el === document.documentElement) history.back()
        else el.click()
        checkVisible()
      }),
    shown,
  )
/** Milliseconds from a press of the back key until an element is painted. */
export const measureBackUntil = (page: Page, shown: string) => measureTapUntil(page.locator('html'), shown)

const failAfter = (seconds: number) =>
  new Promise<never>((_, failed) => {
    setTimeout(() => failed(new Error(`No end after ${seconds} seconds.`)), seconds * 1000).unref()
  })

async function main() {
  const root = join(import.meta.dirname, '../..')
  execFileSync(process.execPath, [join(root, 'tools/build.js'), 'bench'], { stdio: ['ignore', 'ignore', 'inherit'] })
  const server = await createServer({ dist: join(root, 'dist-bench') })
  const browser = await chromium.launch(config.use!.launchOptions)
  const { viewport, deviceScaleFactor, isMobile, hasTouch, locale, timezoneId } = config.use!

  const nameFilter = process.argv[2] ?? ''
  for (const name of readdirSync(import.meta.dirname).sort()) {
    if (name === 'bench.ts' || !name.endsWith('.ts') || !name.includes(nameFilter)) continue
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
          // The script runner adds calls of `__name` to the functions that run inside the page, so the page needs this
          // function.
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
      await Promise.race([done, failAfter(300)])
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
