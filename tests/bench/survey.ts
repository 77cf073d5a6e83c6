/*
 * Opens two survey forms on the test page and reports how long it takes to open them, to unfold
 * their sections and to type one key. The test signs in through the backend client and puts the
 * session into localStorage before the page loads, so no sign-in form is involved. For each form,
 * one function then runs inside the browser and uses the browser's clock, so that the traffic
 * between test and page is not measured. The first run is reported alone, and five later runs
 * supply the medians. Each run ends by going back, so that the next one can open the form anew.
 */
import type { Row } from '../../src/platform/types'
import { openSession } from '../../backend/client'
import { demoPassword } from '../../backend/seed/accounts'
import { settings } from '../../backend/settings'
import type { GroundPages } from '../fixture'
import { measureMedian, type Measure } from './bench'

/**
 * This line only tells the compiler the type. The global itself must exist in the browser when the
 * function inside `page.evaluate` runs.
 */
declare const t: { pages: GroundPages }

/** The landslide form and the longest form: name, folder, table, and a text field to type into. */
const forms = [
  ['landslide', 'landSlipForm', 'LANDSLIP', 'LITHOLOGY'],
  ['collapse', 'collapseFrom', 'COLLAPSE', 'KARSTCOLITH'],
] as const

/** Measures how fast survey forms open and respond to a key press. */
const survey: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  const session = await openSession(server.origin, 'diaocha', demoPassword, settings.XYD)
  await page.addInitScript((session) => {
    for (const [name, value] of Object.entries(session)) localStorage.setItem(`app:${name}`, JSON.stringify(value))
  }, session)
  await page.goto(`${server.origin}/tests/harness/survey.html`)
  await page.getByText('列表').waitFor()

  for (const [name, directory, table, field] of forms) {
    // The table must have at least one row in the store, because its first record is the one that
    // the form shows.
    const record = server.store.rows(`DCXM_${table}`)[0]!
    const query: Row = { sjly: '3', sjlyid: record.F_DCXMID, UNIFIEDCODE: record.UNIFIEDCODE }
    const run = () =>
      page.evaluate(
        async ([route, query, field]) => {
          /** Waits until the browser has drawn the next frame. The message to `port1` arrives only after that. */
          const drawn = () =>
            new Promise<void>((done) =>
              requestAnimationFrame(() => {
                const after = new MessageChannel()
                after.port1.onmessage = () => done()
                after.port2.postMessage(0)
              }),
            )
          const start = performance.now()
          t.pages.push(route, query)
          while (!document.querySelector('.record-form .form-row')) await drawn()
          await drawn()
          const opened = performance.now()
          let slowest = 0
          // `querySelectorAll` returns a fixed list, so the loop visits the sections that were
          // closed at the start, even while each click changes `aria-expanded`.
          for (const head of document.querySelectorAll<HTMLElement>('.record-form .panel-head[aria-expanded=false]')) {
            const clickedAt = performance.now()
            head.click()
            await drawn()
            slowest = Math.max(slowest, performance.now() - clickedAt)
          }
          const unfolded = performance.now()

          // Duration of one key press, without the wait for the next frame.
          const input = document.querySelector<HTMLInputElement>(`[data-field=${field}] input`)!
          const keys: number[] = []
          for (let n = 0; n < 15; n++) {
            const typedAt = performance.now()
            input.value += 'a'
            input.dispatchEvent(new Event('input', { bubbles: true }))
            // These two turns let work run that the input event has queued as promises. Reading
            // `offsetHeight` afterwards forces the layout, so that both costs fall within the
            // measured time.
            await Promise.resolve()
            await Promise.resolve()
            void document.body.offsetHeight
            keys.push(performance.now() - typedAt)
            await drawn()
          }
          const rows = document.querySelectorAll('.record-form .form-row').length
          t.pages.back()
          await drawn()
          // The sort changes `keys` itself. Of 15 ascending values, index 7 is the median, and
          // index 14, read in the next line, is the slowest key press.
          const key = keys.sort((a, b) => a - b)[7]
          return { open: opened - start, slowest, all: unfolded - start, key, worst: keys[14], rows }
        },
        [`pages/application/dataCollection/common/${directory}/${directory}`, query, field] as const,
      )
    const first = await run()
    const runs: Awaited<ReturnType<typeof run>>[] = []
    for (let n = 0; n < 5; n++) runs.push(await run())
    const medianOf = (of: keyof typeof first) => {
      // The values are already measured. `measureMedian` only receives them one by one, so it must
      // not ask for more than `values.length` of them.
      const values = runs.map((r) => r[of])
      return measureMedian(values.length, async () => values.pop()!)
    }
    report(`${name} form, ${first.rows} rows: first opening`, first.open, 'ms')
    report(`${name} form opened again`, await medianOf('open'), 'ms')
    report('largest section of this form opened', await medianOf('slowest'), 'ms')
    report('this form opened with all its sections', await medianOf('all'), 'ms', 400)
    report('one key typed into this form', await medianOf('key'), 'ms', 16)
  }
}

export default survey
