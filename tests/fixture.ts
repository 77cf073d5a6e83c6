/*
 * What browser tests start from. Each test worker has a stand-in server of its own, back at its seed before each test.
 * A test fails when the app throws or the framework warns, unless the test says which message it expects.
 */
import { expect, test as base, type Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import { createServer, type StandIn } from '../backend/server'
import { shared } from '../backend/settings'
import type { PageRef } from '../src/platform/types'
import { dist } from './setup'

const people = {
  trainee: ['xueyuan', shared.XYD],
  examiner: ['kaoping', shared.KPYD],
  field: ['diaocha', shared.XYD],
  county: ['xianji', shared.XYD],
} as const

export interface App {
  /** Puts a session into the browser as a sign-in would leave it; open a page afterwards. */
  signIn(who: keyof typeof people): Promise<void>
  /** Loads the app afresh on a page, as a link does: a test of what is handed over comes through the page before. */
  open(route: string, query?: Record<string, string | number>): Promise<void>
  /** An error message that this test provokes on purpose. */
  expectError(message: RegExp): void
}

/** Messages of the browser itself about answers that a test has made fail are no fault of the app. */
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
      const server = await createServer({ dist, record: true })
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
      // The oldest browser that people have lacks them, which the type checker cannot know.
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
          // A change behind the '#' alone would not load the app again.
          if (page.url().startsWith(server.origin)) await page.goto('about:blank')
          await page.goto(`${server.origin}/#/${route.replace(/^\//, '')}${pairs.length ? '?' : ''}${pairs.join('&')}`)
        },
        expectError: (message) => void expected.push(message),
      })
      const left = faults.filter((fault) => !expected.some((message) => message.test(fault)))
      if (left.length) throw new Error(`The app reported:\n${left.join('\n')}`)
    },
    { auto: true },
  ],
})

export { expect }

/** What has just come hears nothing for a moment: whoever drags or taps at a place waits for it, as a hand does. */
export const hears = (page: Page) => expect(page.locator('.just-come')).toBeHidden()

/** An input method in the field that has the focus: what stands there while it is at work, and what is chosen then. */
export async function inputMethod(page: Page) {
  const session = await page.context().newCDPSession(page)
  return {
    compose: (text: string) =>
      session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
    choose: (text: string) => session.send('Input.insertText', { text }),
  }
}

export type Place = { x: number; y: number }

/** A real finger on the glass. Events that a test makes itself show nothing of what the browser does with a touch. */
export async function fingerOn(page: Page) {
  const session = await page.context().newCDPSession(page)
  return (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Place[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
}

/** It goes down at the first place and past the others. After a `rest` (ms) it throws nothing when it leaves. */
export async function drag(page: Page, [from, ...past]: Place[], rest = 0) {
  const touch = await fingerOn(page)
  await touch('touchStart', from!)
  for (const place of past) await touch('touchMove', place)
  if (rest) await page.waitForTimeout(rest)
  await touch('touchEnd')
}

/** A straight way by so much. */
export const way = ({ x, y }: Place, right: number, down: number, steps = 10): Place[] =>
  Array.from({ length: steps + 1 }, (_, n) => ({ x: x + (right * n) / steps, y: y + (down * n) / steps }))

/** All that moves takes its time: also on a busy machine a finger meets it on its way. */
export async function slowDown(page: Page) {
  await page.addStyleTag({ content: '* { animation-duration: 2s !important; transition-duration: 2s !important }' })
  await hears(page)
}

/** The page stack of a test ground, whose routes are its own. */
export interface GroundPages {
  readonly stack: readonly PageRef[]
  push(route: string, query?: object): PageRef | undefined
  replace(route: string, query?: object): PageRef | undefined
  relaunch(route: string, query?: object): PageRef | undefined
  back(n?: number): void
}
