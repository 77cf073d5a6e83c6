/*
 * Base of all browser tests. Each test worker has its own stand-in server, which returns to its seed data before each
 * test. A test fails if the app throws an error or the framework warns, unless the test expects that message.
 */
import { expect, test as base, type Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import { createServer, type StandIn } from '../backend/server'
import { settings } from '../backend/settings'
import type { PageRef } from '../src/platform/types'
import { testBuildFolder } from './setup'

const people = {
  trainee: ['xueyuan', settings.XYD],
  examiner: ['kaoping', settings.KPYD],
  field: ['diaocha', settings.XYD],
  county: ['xianji', settings.XYD],
} as const

export interface App {
  /** Stores a session in the browser, like a sign-in. The next page that the test opens uses this session. */
  signIn(who: keyof typeof people): Promise<void>
  /**
   * Reloads the app and opens a page, as a link does. Some data can be passed only by the previous page in the app. To
   * test a page with such data, open the previous page and tap through.
   */
  open(route: string, query?: Record<string, string | number>): Promise<void>
  /** Accepts an error message that the test causes on purpose. */
  expectError(message: RegExp): void
}

/**
 * Whether a console message reports a fault of the app. Messages of the browser about failed requests are not faults,
 * because tests make requests fail on purpose.
 */
const isFault = (type: string, text: string) =>
  text.startsWith('[Vue warn]') || (type === 'error' && /^(Uncaught|\w*Error\b)[\s\S]*\n\s+at /.test(text))

async function seed(page: Page, origin: string, session: Record<string, unknown>) {
  const entries = Object.entries(session).map(([name, value]) => ({
    name: `app:${name}`,
    value: JSON.stringify(value),
  }))
  if (page.url().startsWith(origin))
    await page.evaluate((all) => all.forEach(({ name, value }) => localStorage.setItem(name, value)), entries)
  else await page.context().setStorageState({ cookies: [], origins: [{ origin, localStorage: entries }] })
}

export const test = base.extend<{ server: StandIn; app: App }, { standIn: StandIn }>({
  standIn: [
    async ({}, use) => {
      const server = await createServer({ dist: testBuildFolder, record: true })
      await use(server)
      await server.close()
    },
    { scope: 'worker' },
  ],

  server: async ({ standIn }, use) => {
    standIn.reset()
    await use(standIn)
  },

  baseURL: async ({ standIn }, use) => use(standIn.origin),

  app: [
    async ({ page, server }, use) => {
      // Delete array methods that the oldest supported browser lacks, so that a test fails if the app uses them.
      await page.context().addInitScript(() => {
        for (const name of ['toReversed', 'toSorted', 'toSpliced', 'with'])
          Reflect.deleteProperty(Array.prototype, name)
      })
      const faults: string[] = []
      const expected: RegExp[] = []
      page.context().on('weberror', (e) => faults.push(String(e.error().stack ?? e.error())))
      page.context().on('console', (m) => {
        if (isFault(m.type(), m.text())) faults.push(m.text())
      })
      await use({
        async signIn(who) {
          const [account, roleId] = people[who]
          await seed(page, server.origin, await openSession(server.origin, account, demoPassword, roleId))
        },
        async open(route, query = {}) {
          const pairs = Object.entries(query).map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
          // Leave the app first: the browser doesn't reload a page if only the part after '#' changes.
          if (page.url().startsWith(server.origin)) await page.goto('about:blank')
          await page.goto(`${server.origin}/#/${route.replace(/^\//, '')}${pairs.length ? '?' : ''}${pairs.join('&')}`)
        },
        expectError: (message) => void expected.push(message),
      })
      // A route handler of the test may still be reading a response, which fails when the page closes.
      await page.unrouteAll({ behavior: 'ignoreErrors' })
      const unexpected = faults.filter((fault) => !expected.some((message) => message.test(fault)))
      if (unexpected.length) throw new Error(`The app reported:\n${unexpected.join('\n')}`)
    },
    { auto: true },
  ],
})

export { expect }

/**
 * Waits until new content accepts taps. The app ignores taps for a moment after something appears, so call this before
 * a drag or a tap at a position.
 */
export const hears = (page: Page) => expect(page.locator('.tap-block')).toBeHidden()

/** Waits until the app accepts another tap on the same tick. It ignores an earlier one as a part of a double tap. */
export const hearsSameTick = (page: Page) =>
  page.evaluate(() => new Promise((end) => requestAnimationFrame(() => setTimeout(end, 350))))

/**
 * Simulates a Chinese input method in the focused field: `compose` shows unfinished text, and `choose` replaces it with
 * the final text.
 */
export async function inputMethod(page: Page) {
  const session = await page.context().newCDPSession(page)
  return {
    compose: (text: string) =>
      session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
    choose: (text: string) => session.send('Input.insertText', { text }),
  }
}

export type Place = { x: number; y: number }

/**
 * Returns a function that sends real touch events. Events created in the page would not show how the browser itself
 * reacts to a touch.
 */
export async function fingerOn(page: Page) {
  const session = await page.context().newCDPSession(page)
  return (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Place[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
}

/** Taps as on a busy phone, which handles the tap late. `time`: when the user has tapped, as in `Date.now()`. */
export async function tapLate(page: Page, place: Place, time: number) {
  const session = await page.context().newCDPSession(page)
  const timestamp = time / 1000
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [place], timestamp })
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [], timestamp })
}

/**
 * Puts a finger down at the first position, moves it along the other positions and lifts it. `rest`: milliseconds for
 * which the finger stops before it is lifted. After a stop the content doesn't keep scrolling.
 */
export async function drag(page: Page, [from, ...past]: Place[], rest = 0) {
  const touch = await fingerOn(page)
  await touch('touchStart', from!)
  for (const place of past) await touch('touchMove', place)
  if (rest) await page.waitForTimeout(rest)
  await touch('touchEnd')
}

/** Positions on a straight line from the given position. The line ends `right` pixels to the right and `down` below. */
export const way = ({ x, y }: Place, right: number, down: number, steps = 10): Place[] =>
  Array.from({ length: steps + 1 }, (_, n) => ({ x: x + (right * n) / steps, y: y + (down * n) / steps }))

/** Slows all animations down, so that a test can tap an element while it moves, even on a busy machine. */
export async function slowDown(page: Page) {
  await page.addStyleTag({ content: '* { animation-duration: 2s !important; transition-duration: 2s !important }' })
  await hears(page)
}

/** The page stack of a test page in `tests/harness/`. Each test page defines its own routes. */
export interface GroundPages {
  readonly stack: readonly PageRef[]
  push(route: string, query?: object): PageRef | undefined
  replace(route: string, query?: object): PageRef | undefined
  relaunch(route: string, query?: object): PageRef | undefined
  back(n?: number): void
}
