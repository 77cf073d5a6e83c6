/* Tests of users who tap everything twice: the second tap must not press what the first tap has put under the finger. */
import type { Locator, Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import type { FrameWithBridge } from '../src/platform/types'
import { expect, fingerOn, hears, hearsSameTick, tapLate, test, type App } from './fixture'
import { formOn, localRows } from './forms'

/**
 * The declaration creates nothing at run time. It only lets the functions that `page.evaluate`
 * runs in the browser use `t.log` with type checking; outside these functions, there is no `t`.
 */
declare const t: { log: string[] }

const APP = 'pages/application'
/**
 * Pages marked as inert are left out, so that a control with the same name on such a page can
 * neither make the locator ambiguous nor receive the tap.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
/** The local web page in the top page. */
const frame = (page: Page) => page.locator('.webview iframe').contentFrame()

/**
 * Taps a control twice. The taps state their times, because a busy machine may send the second one too late. `shown`: a
 * busy phone handles the second tap only after this element is visible and accepts taps.
 */
async function doubleTap(page: Page, control: Locator, shown?: Locator) {
  // A trial runs the checks before a tap (visible, stable, enabled, not covered) and scrolls the
  // control into view, but doesn't tap. Without it, the box could be measured while the control is
  // still moving.
  await control.tap({ trial: true })
  // The box is relative to the main page even if the control is inside an iframe. So the same
  // coordinates work for controls of local web pages.
  const { x, y, width, height } = (await control.boundingBox())!
  // This point is computed once and used for both taps. The second tap must land on the same spot
  // even if the first tap has moved, replaced or covered the control.
  const place = { x: x + width / 2, y: y + height / 2 }
  const firstTap = Date.now()
  await tapLate(page, place, firstTap)
  if (shown) {
    await expect(shown).toBeVisible()
    await hears(page)
    await hearsSameTick(page)
  }
  // The stated time stays 150 ms after the first tap, however long the wait above took. If `shown`
  // appears after 900 ms, the app still receives a tap that claims to be 150 ms younger than the
  // first one.
  await tapLate(page, place, firstTap + 150)
  // A second tap that wrongly counts needs time to take effect. Without this pause, the caller's
  // expectation could pass on the state between the two taps.
  await page.waitForTimeout(400)
}

/**
 * Each entry uses a control that switches between two states. If the second tap counted, the
 * control would be back in its first state, so an expectation about the state after one tap is
 * enough. The title completes the sentence "a double tap on …".
 */
const PAGES: [title: string, open: (page: Page, app: App, server: StandIn) => Promise<unknown>][] = [
  [
    'the button 编辑 of the downloads shows the list with boxes, and does not hide the boxes again',
    async (page, app) => {
      await app.signIn('field')
      await app.open(`${APP}/downLoad/downLoad`)
      await expect(top(page).getByRole('listitem').first()).toBeVisible()
      await doubleTap(page, button(page, '编辑'))
      await expect(top(page).locator('.action-bar').getByRole('button', { name: '下载', exact: true })).toBeVisible()
    },
  ],
  [
    'a row of the downloads selects the row, and does not clear the selection again',
    async (page, app) => {
      await app.signIn('field')
      await app.open(`${APP}/downLoad/downLoad`)
      // The tap goes to a label inside the row, not to its box, so it tests that the row itself
      // reacts to taps.
      await doubleTap(page, top(page).getByRole('listitem').first().getByText('地理位置：'))
      await expect(top(page).locator('.action-bar')).toContainText('已选 1 /')
      await expect(top(page).getByRole('listitem').first().getByRole('checkbox')).toBeChecked()
    },
  ],
  [
    'the button 继续上传 continues the upload, and does not stop it again',
    async (page, app, server) => {
      await app.signIn('field')
      await app.open('pages/user/offlineData/offlineData')
      // Only the two identifiers are bound as parameters. The other two values are the same for
      // each inserted patrol, so they are part of the statement.
      const patrol = `insert into tbl_xc_record (GUID, TASKGUID, XCINFO, ISUPLOAD) values (?, ?, '无变化', '1')`
      for (const { GUID } of server.store.rows('TASK_ASSIGNMENT').slice(0, 3))
        await localRows(page, patrol, [`patrol of ${GUID}`, GUID])
      // The failure interrupts the first upload, which turns the button into 继续上传. It is lifted
      // again before the double tap, so that the continued upload can reach its end.
      server.fail('XC_RECORD', { status: 503 })
      await button(page, '上传').click()
      await expect(button(page, '继续上传')).toBeVisible()
      server.fail('XC_RECORD', {})
      await doubleTap(page, button(page, '继续上传'))
      // If the second tap had stopped the upload again, this text would not appear.
      await expect(top(page).getByText('全部上传完成')).toBeVisible()
    },
  ],
  [
    'the track button of a map opens the panel that records a track, and does not close it again',
    async (page, app) => {
      await app.signIn('field')
      await app.open(`${APP}/hazardMap/hazardMap`)
      await doubleTap(page, frame(page).getByRole('button', { name: '轨迹', exact: true }))
      await expect(frame(page).getByRole('button', { name: '开始', exact: true })).toBeVisible()
    },
  ],
  [
    'the eye in a password field shows the password, and does not hide it again',
    async (page, app) => {
      // This is the one entry that doesn't sign in, because the login page is meant for users who
      // aren't signed in yet.
      await app.open('pages/login/login')
      await doubleTap(page, button(page, '显示密码'))
      await hears(page)
      await expect(button(page, '隐藏密码')).toBeVisible()
    },
  ],
  [
    'the button 更多 in a filter shows all options, and does not hide them again',
    async (page, app) => {
      await app.signIn('trainee')
      await app.open('pages/main/maindetail/testRegistration/testRegistration')
      await page.getByText('筛选', { exact: true }).last().click()
      const more = page.getByRole('button', { name: '更多', exact: true })
      // Waiting for all three buttons makes sure that the filter is complete before a button is
      // measured. Opening one group leaves two buttons with this name; a second tap that counted
      // would bring back the third.
      await expect(more).toHaveCount(3)
      await doubleTap(page, more.first())
      await expect(more).toHaveCount(2)
    },
  ],
  [
    'the card of a person selects this person, and does not deselect them again',
    async (page, app) => {
      await app.signIn('field')
      await app.open(`${APP}/dutylog/dutylogAdd`)
      await formOn(page, `${APP}/dutylog/dutylogAdd`).row('DUTYNAME').click()
      await doubleTap(page, top(page).getByRole('article').first().getByText('部门名称'))
      await expect(top(page).getByRole('checkbox').first()).toBeChecked()
    },
  ],
  [
    'the text of a marking item ticks its box, and does not clear it again',
    async (page, app) => {
      await app.signIn('examiner')
      await app.open('pages/appraisal/detail/Operat', { id: 'sheet-3-6' })
      await doubleTap(page, top(page).getByText('工具选择错误'))
      await expect(top(page).getByRole('checkbox', { name: '工具选择错误' })).toBeChecked()
      await expect(top(page).getByText('85', { exact: true })).toBeVisible()
    },
  ],
]
// Playwright reads the names in the destructured parameter to decide which fixtures to set up. So
// `server` must be named here although only one entry uses it.
for (const [title, open] of PAGES) test(`a double tap on ${title}`, ({ page, app, server }) => open(page, app, server))

test('quick taps on two ticks that are close together tick both', async ({ page, app }) => {
  const form = `${APP}/dataCollection/common/avalancheForm/avalancheForm`
  await app.signIn('field')
  await app.open(form)
  await formOn(page, form).row('SLOPETYPE').click()
  const options = page.getByRole('option')
  await hears(page)
  // `y` is the top edge of the second option, which is the border between the first two options.
  const { x, y } = (await options.nth(1).boundingBox())!
  // The two taps are only 16 pixels apart but on different options. With the border at 300, they
  // land at 292 and 308. A rule that looked only at time and distance would take them for a double
  // tap and drop the second one.
  await page.touchscreen.tap(x + 100, y - 8)
  await page.touchscreen.tap(x + 100, y + 8)
  await expect(options.nth(0)).toHaveAttribute('aria-selected', 'true')
  await expect(options.nth(1)).toHaveAttribute('aria-selected', 'true')
})

test('in a local web page, a quick tap beside the last one is not ignored', async ({ page, app }) => {
  await app.signIn('field')
  await app.open(`${APP}/hazardMap/hazardMap`)
  const fold = frame(page).getByRole('button', { name: '收起图层' })
  await hears(page)
  const { x, y, width, height } = (await fold.boundingBox())!
  // Both boxes are measured before the first tap. Measuring between the taps would cost time, and
  // the second tap would no longer be quick.
  const track = (await frame(page).getByRole('button', { name: '轨迹', exact: true }).boundingBox())!
  await page.touchscreen.tap(x + width / 2, y + height / 2)
  await page.touchscreen.tap(track.x + 20, track.y + 20)
  // The first tap goes to another button, so this panel can only have been opened by the second
  // tap.
  await expect(frame(page).getByRole('button', { name: '开始', exact: true })).toBeVisible()
})

test('in a local web page, the second tap is ignored even if both taps were waiting for a busy phone', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(`${APP}/hazardMap/hazardMap`)
  const track = frame(page).getByRole('button', { name: '轨迹', exact: true })
  await track.waitFor()
  await hears(page)
  const { x, y } = (await track.boundingBox())!
  const place = { x: x + 20, y: y + 20 }
  const touch = await fingerOn(page)
  // The timer lets `evaluate` return before the loop starts. If the loop ran directly in the
  // function, the test would wait for its end, and the taps would reach a page that is no longer
  // busy.
  await page.evaluate(() =>
    setTimeout(() => {
      const end = performance.now() + 600
      // The empty loop blocks the thread of the page for 600 ms, so no touch is handled in this
      // time.
      while (performance.now() < end);
    }),
  )
  // The four events are sent without waiting for each other, so both taps queue up behind the busy
  // loop and are then handled directly one after the other. A `touchEnd` has no place because no
  // finger is left on the screen.
  await Promise.all([touch('touchStart', place), touch('touchEnd'), touch('touchStart', place), touch('touchEnd')])
  await hears(page)
  await expect(frame(page).getByRole('button', { name: '开始', exact: true })).toBeVisible()
})

test('a second tap that has waited for a busy phone neither selects a person in a list that has just opened, nor clears a tick', async ({
  page,
  app,
}) => {
  await app.signIn('field')
  await app.open(`${APP}/dutylog/dutylogAdd`)
  const people = top(page).getByRole('checkbox')
  // The second tap is sent only when the first person of the new list is visible, but states that
  // it came 150 ms after the first. It thus falls on a list that the user could not have seen when
  // tapping.
  await doubleTap(page, formOn(page, `${APP}/dutylog/dutylogAdd`).row('PERSONJB'), people.first())
  await expect(top(page).getByRole('checkbox', { checked: true })).toHaveCount(0)
  // A second tap on a person does not clear the tick, either.
  await doubleTap(page, people.first(), top(page).getByRole('checkbox', { checked: true }))
  await expect(people.first()).toBeChecked()
  // A later, single tap must still clear the tick. This shows that only the second tap of a pair
  // is ignored, and that the person doesn't stay locked.
  await people.first().tap()
  await expect(people.first()).not.toBeChecked()
})

test('a second tap that has waited for a busy phone does not pick a place on the map that the first tap has opened', async ({
  page,
  app,
}) => {
  const form = `${APP}/dataCollection/common/avalancheForm/avalancheForm`
  await app.signIn('field')
  await app.open(form)
  const pick = formOn(page, form).row('LATITUDE').getByRole('button', { name: '在地图上选点' })
  const map = frame(page).locator('.ol-viewport canvas').first()
  await doubleTap(page, pick, map)
  // The function runs inside the iframe and reaches its own element through `window.frameElement`.
  // The option `lonlat` is undefined until a place is picked, so it tells whether a tap has
  // reached the map.
  const picked = () =>
    map.evaluate(() => (window.frameElement as FrameWithBridge).bridge!.self.options.lonlat as unknown)
  expect(await picked()).toBeUndefined()
  // An intended tap must still pick a place. Without this check, the test would also pass if the
  // map ignored all taps.
  await page.touchscreen.tap(180, 400)
  await expect.poll(picked).toBeDefined()
})

test.describe('a button that changes when it is tapped', () => {
  // The point is inside the button that is added below. This button starts 100 pixels from the
  // left and 350 pixels from the top.
  const place = { x: 180, y: 400 }
  const log = (page: Page) => page.evaluate(() => t.log)

  // The test uses nothing of `app`, but naming it makes Playwright set up this fixture. The
  // underscore marks the value as unused.
  test.beforeEach(async ({ page, app: _ }) => {
    await page.goto('/tests/harness/pages.html')
    await page.getByLabel('a 输入').waitFor()
    await page.evaluate(() => {
      // The array is emptied in place, not replaced, so code of the page that already holds it
      // keeps writing to the same log.
      t.log.splice(0)
      document
        .querySelector('.page-body')!
        .insertAdjacentHTML('beforeend', '<button style="position: fixed; inset: 350px 100px 300px">开始</button>')
      const changing = document.querySelector<HTMLElement>('.page-body > button')!
      // The label is logged before it changes, so the log shows which state each click has met.
      // Two clicks that count give 开始, then 停止.
      changing.addEventListener('click', () => {
        t.log.push(changing.innerText)
        // Without `data-busy`, the duration is 0 and the loop ends at once. A test sets the
        // attribute to imitate a phone that is slow to handle a click.
        const end = performance.now() + Number(changing.dataset.busy ?? 0)
        while (performance.now() < end);
        changing.innerText = changing.innerText === '开始' ? '停止' : '开始'
      })
    })
    await hears(page)
  })

  // The handler is busy for 600 ms longer than the pause: 600 ms for a pause of 0, and 2300 ms for
  // a pause of 1700. So the second tap is sent while the first is still being handled, even after
  // a long pause.
  for (const pause of [0, 1700])
    test(`ignores a second tap after ${pause} ms if a slow phone still handles the first`, async ({ page }) => {
      await page.evaluate(
        (busy) => (document.querySelector<HTMLElement>('.page-body > button')!.dataset.busy = busy),
        String(pause + 600),
      )
      const touch = await fingerOn(page)
      const tap = () => Promise.all([touch('touchStart', place), touch('touchEnd')])
      // The first tap is not awaited before the pause, because the second one must be sent while
      // the first is in progress. Both are awaited together afterwards.
      const firstTap = tap()
      await page.waitForTimeout(pause)
      await Promise.all([firstTap, tap()])
      await hears(page)
      expect(await log(page)).toEqual(['开始'])
    })

  test('accepts an intended tap of a slow finger, which has touched the button too early', async ({ page }) => {
    const session = await page.context().newCDPSession(page)
    // The protocol expects seconds, not milliseconds. The time is taken before the first tap, so
    // the second touch claims to have begun about 150 ms after it, although it is sent later.
    const touchedAt = Date.now() / 1000 + 0.15
    await page.touchscreen.tap(place.x, place.y)
    await hears(page)
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [place], timestamp: touchedAt })
    // This event states no time, so it counts as sent now. The finger seems to have rested on the
    // button since the early touch, and such a slow press must count as intended.
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await expect.poll(() => log(page)).toEqual(['开始', '停止'])
  })

  test('accepts each press of a screen reader, which sends no touches', async ({ page }) => {
    await page.touchscreen.tap(place.x, place.y)
    await hearsSameTick(page)
    for (let press = 0; press < 3; press++) {
      await page.evaluate(({ x, y }) => {
        // The events have the same place and click count as those of a real tap. What
        // distinguishes them is that no touch came before them, and this must be enough for the
        // app to accept them.
        const init = { bubbles: true, cancelable: true, detail: 1, clientX: x, clientY: y }
        const button = document.querySelector('.page-body > button')!
        for (const name of ['mousedown', 'mouseup', 'click']) button.dispatchEvent(new MouseEvent(name, init))
      }, place)
      await hears(page)
    }
    // One tap and three presses make four clicks, so none was dropped.
    expect(await log(page)).toEqual(['开始', '停止', '开始', '停止'])
  })

  test('accepts a quick tap if the user has tapped elsewhere before', async ({ page }) => {
    const { x, y } = place
    // The taps land at x = 180, 180, 330 and 180. The second repeats the first and is ignored, the
    // third goes elsewhere, and the fourth counts because the tap before it was at another place.
    // This leaves two entries in the log.
    for (const at of [x, x, x + 150, x]) await page.touchscreen.tap(at, y)
    expect(await log(page)).toEqual(['开始', '停止'])
  })
})

test('a double tap on the lowest person of a list selects this person, and does not close the list', async ({
  page,
  app,
}) => {
  const form = `${APP}/dutylog/dutylogAdd`
  // At this height, the button that confirms the selection appears over the last line of the fifth person.
  await page.setViewportSize({ width: 360, height: 735 })
  await app.signIn('field')
  await app.open(form)
  await formOn(page, form).row('DUTYNAME').click()
  await hears(page)
  // Index 4 is the fifth person. The tap goes to the start of this text because the confirming
  // button will appear there.
  const { x, y } = (await top(page).getByRole('article').nth(4).getByText('移动电话').boundingBox())!
  const place = { x: x + 5, y: y + 5 }
  const firstTap = Date.now()
  await tapLate(page, place, firstTap)
  // The number in the label is the count of selected people. So finding this button also proves
  // that exactly one person is selected.
  const confirm = button(page, '确定（1）')
  // The second tap proves something only if the button is already under the finger, so the test
  // waits for it.
  await expect(confirm).toBeVisible()
  await tapLate(page, place, firstTap + 150)
  // Wait, because the list would close after the second tap.
  await page.waitForTimeout(700)
  await expect(confirm).toBeVisible()
})
