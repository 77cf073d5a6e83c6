/* Tests whether users can read all texts and reach all buttons, even on small screens and with enlarged text. */
import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { Locator, Page } from '@playwright/test'
import type { StandIn } from '../backend/server'
import { drag, expect, hears, test, way, type App } from './fixture'
import { sign } from './forms'

/**
 * Leaves out pages marked `inert`, so the same text or button on such a page is not matched. The
 * helpers below search through this locator, and so do most of the checks.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * With a string, `exact` demands the whole name, so 提交 does not match a longer label. A regular
 * expression ignores `exact` and may match a part, as /筛选/ does in `filterOf`.
 */
const button = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name, exact: true })
const cards = (page: Page) => top(page).getByRole('article')
const VIEWS = 'pages/application/AuditList/common'

/** Whether a text is visible on the screen and not covered by another element. */
const isVisible = (page: Page, text: string) =>
  page.evaluate(
    (text) =>
      [...document.querySelectorAll('body *')].some((one) => {
        // Looks only at text nodes that are direct children (`nodeType` 3), so an ancestor does
        // not count as holding the text. A text that is split over several elements is not found.
        const textNode = [...one.childNodes].find((node) => node.nodeType === 3 && node.textContent!.includes(text))
        if (!textNode) return false
        // The range measures the text itself. The box of the element can be much wider, and its
        // centre might then lie beside the text.
        const range = document.createRange()
        range.selectNodeContents(textNode)
        const { left, top, width, height } = range.getBoundingClientRect()
        // Takes coordinates of the viewport and returns null outside it, so a text that is
        // scrolled away counts as not visible. Only the centre of the text is tested.
        const topElement = document.elementFromPoint(left + width / 2, top + height / 2)
        return Boolean(topElement && (one.contains(topElement) || topElement.contains(one)))
      }),
    text,
  )
/** Returns the font size of a text, or the largest size if the text appears several times. */
const sizeOf = async (page: Page, text: string) =>
  Math.max(
    ...(await top(page)
      .getByText(text)
      .evaluateAll((all) => all.map((one) => parseFloat(getComputedStyle(one).fontSize)))),
  )
/** Returns how many lines on the screen the text `part` of an element takes. */
const linesOf = (element: Locator, part: string) =>
  element.evaluate((one, part) => {
    // Searches node by node, so `part` has to lie within one text node. The first node that
    // contains it decides the result.
    const walker = document.createTreeWalker(one, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const at = walker.currentNode.textContent!.indexOf(part)
      if (at < 0) continue
      const range = document.createRange()
      range.setStart(walker.currentNode, at)
      range.setEnd(walker.currentNode, at + part.length)
      // The range yields a rectangle for each line it touches. Rounding the upper edges merges
      // fractions of a pixel: tops of 100.2, 100.4 and 124.3 become 100 and 124, which makes two
      // lines.
      return new Set([...range.getClientRects()].map(({ top }) => Math.round(top))).size
    }
    // Zero means that the text was not found, so a check for exactly one line also fails if the
    // text is missing.
    return 0
  }, part)

test('the button of an on-site check is at the bottom of the page, although the form is short', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('field')
  const { SJLYID: sjlyid, GUID } = server.store.rows('HC').at(-1)!
  await app.open('pages/application/onCheck/checked/checked', { sjlyid, type: '3', GUID })
  const { y, height } = (await button(page, '提交').boundingBox())!
  // The lower edge must be below 760 px. A button at y 720 with a height of 44 ends at 764 and
  // passes; one that directly follows a short form, ending at 400, fails.
  expect(y + height).toBeGreaterThan(780 - 20)
})

// ---- marking sheets

test.describe(() => {
  // The sheets are reached through a check that uses the camera, and without this permission the
  // `video` element would get no picture.
  test.use({ permissions: ['camera'] })
  test.beforeEach(({ app }) => app.signIn('examiner'))

  test("a marking sheet shows the examinee's name in large text, even after scrolling down", async ({
    page,
    app,
    server,
  }) => {
    const examiner = server.accounts.find((a) => a.account === 'kaoping')!
    const { id, idCard, subjectName } = server.store.rows('examinee').find((e) => e.name === '何静')!
    // Stores a face check for this examiner and examinee before the sheet is opened directly. The
    // test that submits a sheet goes through 开始验证 instead.
    server.store.rows('faceCheck').push({ by: examiner.userId, idCard })
    await page.setViewportSize({ width: 320, height: 533 })
    await app.open('pages/appraisal/detail/Operat', { id })
    // `sizeOf` reads whatever is on the page at that moment and does not wait, so the sheet has to
    // be loaded first.
    await expect(top(page).getByText('工具选择错误')).toBeVisible()
    // Both calls return the largest occurrence, so the biggest rendering of the name is compared
    // with the biggest one of the subject.
    expect(await sizeOf(page, '何静')).toBeGreaterThan(await sizeOf(page, subjectName))
    // This button is used to scroll down the sheet; the name must then still be on the screen.
    await button(page, '考生签字').scrollIntoViewIfNeeded()
    // `isVisible` takes a single snapshot, so it is repeated until the page has settled after
    // scrolling.
    await expect.poll(() => isVisible(page, '何静')).toBe(true)
    // The cards have the margins of all pages, so that they have room for their texts.
    expect(await top(page).locator('.card.signatures').boundingBox()).toMatchObject({ x: 12, width: 320 - 2 * 12 })
  })

  const darkenPages = async (page: Page) => {
    // The override is a command of the Chrome DevTools Protocol, so these tests need a Chromium
    // browser. It is sent before the page under test is opened.
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setAutoDarkModeOverride', { enabled: true })
  }
  /** Returns how much brighter the paper of a signature is than its line. The positions are in pixels of the phone. */
  async function contrast(signature: Locator, line: [number, number], paper: [number, number]) {
    // Takes the pixels from a screenshot, because the darkening affects what the browser paints
    // and not the data stored in a canvas or picture.
    const screenshot = await loadImage(await signature.screenshot())
    const pixels = createCanvas(screenshot.width, screenshot.height).getContext('2d')
    pixels.drawImage(screenshot, 0, 0)
    // Reads only the red byte (0 to 255), which is enough to tell a dark line from light paper.
    const brightness = ([x, y]: [number, number]) => pixels.getImageData(x, y, 1, 1).data[0]!
    // The order matters: white paper (255) and a line with red 27 give 228. If darkening swaps
    // light and dark, the result is negative and the check fails.
    return brightness(paper) - brightness(line)
  }
  test('in a browser that darkens all pages, examiners can see their signature while they draw it', async ({
    page,
    app,
    server,
  }) => {
    await darkenPages(page)
    const examiner = server.accounts.find((a) => a.account === 'kaoping')!
    const { id, idCard } = server.store.rows('examinee').find((e) => e.name === '何静')!
    server.store.rows('faceCheck').push({ by: examiner.userId, idCard })
    await app.open('pages/appraisal/detail/Operat', { id })
    await button(page, '考评员签字').click()
    const pad = page.locator('.van-signature canvas')
    await expect(pad).toBeVisible()
    await hears(page)
    const { x, y } = (await pad.boundingBox())!
    // The stroke starts 40 px to the right of the pad's corner and 60 px below it. Mouse positions
    // count from the viewport, so the position of the pad is added.
    await drag(page, way({ x: x + 40, y: y + 60 }, 160, 0))
    // The screenshot has two pixels for each CSS pixel here, so [240, 120] is the point (120, 60)
    // on the stroke and [240, 180] is 30 CSS pixels below it.
    expect(await contrast(pad, [240, 120], [240, 180])).toBeGreaterThan(100)
  })

  test('in a browser that darkens all pages, the signatures of a saved marking sheet are visible', async ({
    page,
    app,
    server,
  }) => {
    await darkenPages(page)
    const signature = createCanvas(200, 100)
    const drawing = signature.getContext('2d')
    drawing.fillStyle = '#1b2431'
    // Paints only a band from y 40 to y 60. The rest stays transparent, so the colour of the paper
    // comes from what the page shows behind the picture.
    drawing.fillRect(0, 40, 200, 20)
    const { id } = server.store.rows('examinee').find((e) => e.name === '何静')!
    // The sheet has the same id as the examinee, and the page is opened with this id.
    server.store.rows('markingSheet').push({ id, examinerSignature: signature.toDataURL() })
    await app.open('pages/appraisal/detail/detailYPF', { id })
    expect(await contrast(top(page).getByAltText('考评员签字'), [100, 56], [100, 10])).toBeGreaterThan(100)
  })

  test('after the examiner submits a marking sheet, the list of examinees keeps its scroll position', async ({
    page,
    app,
  }) => {
    await app.open('pages/appraisal/appraisalDPF', { id: 'arrange-3' })
    // Both cards belong to the same examinee and differ only in the subject, so a card has to
    // match both filters.
    const [one, next] = ['安全用具使用', '作业现场应急处置'].map((hasText) =>
      cards(page).filter({ hasText: '何静' }).filter({ hasText }),
    ) as [Locator, Locator]
    // Moves the list down before the sheet is opened. Without this, a list that jumps back to its
    // start could go unnoticed.
    await next.scrollIntoViewIfNeeded()
    await one.getByRole('button').click()
    // A `readyState` of 4 means that the video has enough data to play, so the camera delivers a
    // picture before the verification starts.
    await expect(page.locator('video')).toHaveJSProperty('readyState', 4)
    await button(page, '开始验证').click()
    await expect(top(page).getByText('工具选择错误')).toBeVisible()
    // Both signatures are given before the sheet is submitted.
    for (const who of ['考评员签字', '考生签字']) await sign(page, who)
    await button(page, '提交').click()
    await page.getByRole('button', { name: '确定', exact: true }).click()
    // Locators search anew each time, so this waits until the list no longer has the marked
    // examination. Only then does the position of the next card tell whether the list kept its
    // place.
    await expect(one).toHaveCount(0)
    await expect(next).toBeInViewport()
    // The total leaves out two examinations that can't be marked yet.
    await expect(top(page)).toContainText('已考评 1 项，共 8 项')
  })
})

// ---- cards and buttons

test.describe(() => {
  test.beforeEach(({ app }) => app.signIn('trainee'))

  test('the card of an examination takes at most half of the screen', async ({ page, app }) => {
    await app.open('pages/index')
    await page.getByRole('button', { name: '考试', exact: true }).click()
    // `evaluateAll` does not wait for elements. Without a first card, the list of heights could be
    // empty and its maximum would be -Infinity, which passes the check.
    await expect(cards(page).first()).toBeVisible()
    const heights = await cards(page).evaluateAll((all) => all.map((one) => one.getBoundingClientRect().height))
    // Half of the 780 px that the test of the on-site check also uses as the height of the screen.
    expect(Math.max(...heights)).toBeLessThanOrEqual(390)
  })

  test('the price of an examination is shown with a currency sign', async ({ page, app }) => {
    await app.open('pages/practical/PayCost/PayCost', { id: '1', payFee: 56, xyId: '1', ksname: '考试', kstype: 1 })
    await expect(top(page).getByText('缴费金额')).toBeVisible()
    // Accepts the full-width and the normal form of the sign, with or without a space before the
    // amount.
    await expect(top(page)).toContainText(/[￥¥]\s*56/)
  })
})

test('a long word without blanks is not cut off in the title of a notice or training', async ({
  page,
  app,
  server,
}) => {
  await app.signIn('trainee')
  // The address has 20 characters, so 70 letters follow in which a browser finds no place for a
  // normal line break.
  const longWord = 'https://example.com/'.padEnd(90, 'a')
  for (const [table, field, route, key] of [
    ['notice', 'title', 'pages/main/maindetail/noticeDetail', 'ID'],
    ['theoryClass', 'name', 'pages/training/detail/trainingdetail', 'id'],
  ] as const) {
    const record = server.store.rows(table)[0]!
    // Changes the record in the store of the server, so this has to happen before the page loads
    // it.
    record[field] = longWord
    await app.open(route, { [key]: String(record.id) })
    const title = top(page).getByRole('heading', { name: longWord })
    await expect(title).toBeVisible()
    // The content of an element is wider than its visible area if the word sticks out. A
    // difference of 0 means that the word wraps within the title.
    expect(await title.evaluate((one) => one.scrollWidth - one.clientWidth)).toBe(0)
  }
})

test('the last line of a text is never a single character', async ({ page, app }) => {
  await app.signIn('field')
  // `lastWord` is the final two characters of each text. If both are on one line, the last line
  // has at least two characters; a break between 街 and 道 would give two lines and fail.
  for (const [route, text, lastWord] of [
    ['pages/application/qcqf/qcqfList', '四川省成都市都江堰市灌口街道', '街道'],
    ['pages/main/maindetail/notice/notice', '关于做好汛期安全生产培训工作的通知', '通知'],
  ] as const) {
    await app.open(route)
    const shown = top(page).getByText(text).first()
    await expect(shown).toBeVisible()
    expect(await linesOf(shown, lastWord)).toBe(1)
  }
})

test('on a phone in landscape format, the picture of the home page leaves room for the tiles', async ({
  page,
  app,
}) => {
  await page.setViewportSize({ width: 780, height: 360 })
  await app.signIn('trainee')
  await app.open('pages/index')
  // Does not scroll first, so the name of the tile has to be on the screen as soon as the page is
  // open.
  await expect.poll(() => isVisible(page, '我的考试'), { timeout: 5000 }).toBe(true)
})

test('the options of a menu use its whole width', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/dataCollection/selectXM')
  await button(page, '10万调查').click()
  const name = '1:1万地质灾害调查与风险区划'
  const option = page.getByRole('menuitem', { name })
  await expect(option).toBeVisible()
  // Measures the whole name, so a menu that wraps it because of a narrow column fails.
  expect(await linesOf(option, name)).toBe(1)
})

test('the button for approving a declaration has another colour than the other buttons', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/AuditList/AuditList')
  // Reads the colour that the browser computed, whichever style rule set it. Each card can have
  // its own buttons, hence `first`.
  const backgroundOf = (name: string) =>
    button(page, name)
      .first()
      .evaluate((one) => getComputedStyle(one).backgroundColor)
  expect(await backgroundOf('审批')).not.toBe(await backgroundOf('详情'))
})

test('the button that deletes unsaved input is red and not bold, unlike 确定', async ({ page, app }) => {
  await app.signIn('field')
  await app.open('pages/application/messageBoard/messageBoardAdd')
  // The input has to be unsaved when the user goes back, because the question with the button 离开
  // depends on it.
  await page.getByRole('textbox', { name: '标题' }).fill('手机没有信号')
  await page.goBack()
  const leave = page.getByRole('button', { name: '离开', exact: true })
  // `toHaveCSS` compares computed values, so the colour has to be written as `rgb(...)` and the
  // weight as a number, with 400 for normal text.
  await expect(leave).toHaveCSS('color', 'rgb(198, 47, 47)')
  await expect(leave).toHaveCSS('font-weight', '400')
})

// ---- pages that show a survey

test.describe(() => {
  test.beforeEach(({ app }) => app.signIn('field'))

  test('on a small screen, words and codes in a survey are not broken across lines', async ({ page, app, server }) => {
    await page.setViewportSize({ width: 320, height: 533 })
    // The view finds its survey through these three values, so they are taken from the same row.
    const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDCRACK')[0]!
    await app.open(`${VIEWS}/landCrackForm/landCrackForm`, { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    await expect(top(page).getByText(UNIFIEDCODE).first()).toBeVisible()
    // Measures only 地裂缝, not the whole label. The tab may wrap before 特征, but not inside the word.
    expect(await linesOf(top(page).getByRole('tab', { name: '地裂缝特征' }), '地裂缝')).toBe(1)
    expect(await linesOf(top(page).getByText(UNIFIEDCODE).first(), UNIFIEDCODE)).toBe(1)
  })

  test('if a survey fails to load, its page shows no tabs', async ({ page, app, server }) => {
    const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDSLIP')[0]!
    // Has to be set before the page is opened, because the page requests the survey while it
    // loads.
    server.fail('LANDSLIPApi/GetFormJson', { status: 500 })
    await app.open(`${VIEWS}/landSlipForm/landSlipForm`, { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    // Waits for the button that offers another try. Before that, a page that is still loading
    // would have no tabs either, and the next check would prove nothing.
    await expect(top(page).getByRole('button', { name: /重试/ })).toBeVisible()
    await expect(top(page).getByRole('tab')).toHaveCount(0)
  })

  test('if the record of a tab does not exist, the tab shows a message', async ({ page }) => {
    await page.goto('/tests/harness/views.html')
    // The script of the harness page defines `show`; calling it earlier would throw an error.
    await page.waitForFunction(() => 'show' in window)
    for (const name of ['BQBR', 'ZLGC']) {
      await page.evaluate((name) => {
        const { show } = window as unknown as { show(name: string, props: object): void }
        show(name, { GUID: 'unknown', UNIFIEDCODE: '' })
      }, name)
      await expect(page.getByText('没有查到记录')).toBeVisible()
    }
  })

  test('if a numbered group of fields has no values, the page of the survey hides this group', async ({
    page,
    app,
    server,
  }) => {
    const record = server.store.rows('DCXM_AVALANCHE')[0]!
    // Removes each field whose name starts with CTRLSURF and ends in 4 from the stored record
    // itself, so the server delivers the survey without values for the fourth group.
    for (const field of Object.keys(record)) if (/^CTRLSURF\w+4$/.test(field)) delete record[field]
    const { SJLY, SJLYID, UNIFIEDCODE } = record
    await app.open(`${VIEWS}/avalancheForm/avalancheForm`, { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    // Shows that the first group is rendered, so that the missing fourth group is not just a page
    // that is still loading. `toBeAttached` is enough, because the group need not be visible.
    await expect(top(page).getByText('类型1', { exact: true })).toBeAttached()
    // Matches whole labels such as 类型4 or 长度(m)4; texts that merely contain a 4 do not count.
    await expect(top(page).getByText(/^(类型|产状|长度\(m\)|间距\(m\))4$/)).toHaveCount(0)
  })
})

// ---- enlarged text

test('the names in the menu bar are not cut off if the user has doubled the text size', async ({ page, app }) => {
  await app.signIn('trainee')
  await app.open('pages/index')
  const tabs = page.locator('.menu-bar button')
  await expect(tabs).toHaveCount(4)
  await page.evaluate(() => {
    // Reads all sizes before changing one. Otherwise a child that inherits its size would grow
    // twice: the parent goes from 16 to 32 px, the child then reads 32 and becomes 64.
    const sizes = [...document.querySelectorAll<HTMLElement>('body *')].map(
      (one) => [one, parseFloat(getComputedStyle(one).fontSize)] as const,
    )
    for (const [one, size] of sizes) one.style.fontSize = `${size * 2}px`
  })
  // Counts the buttons whose content is higher than their visible area. The extra pixel allows for
  // rounding.
  const cut = () => tabs.evaluateAll((all) => all.filter((one) => one.scrollHeight > one.clientHeight + 1).length)
  await expect.poll(cut).toBe(0)
})

/** Enlarges text as the phone does: icons and line heights grow too, but widths and heights in pixels stay. */
const enlarge = (page: Page) => page.addStyleTag({ content: 'body * { -webkit-text-size-adjust: 200% !important }' })
/**
 * Finds texts that are cut off, outside the screen, covered by another text, or so narrow that a line has only one
 * character.
 */
const unreadable = (page: Page) =>
  page.evaluate(() => {
    const found: string[] = []
    // Boxes of the texts visited so far. Each new text is compared with the earlier ones, so each
    // pair is checked once.
    const seen: { text: string; one: Element; box: DOMRect }[] = []
    const walker = document.createTreeWalker(document.querySelector('.page:not([inert])')!, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const text = walker.currentNode.textContent!.trim()
      const one = walker.currentNode.parentElement!
      // Skip rows far down the page, because the browser has not laid them out yet.
      if (!one.checkVisibility({ contentVisibilityAuto: true })) continue
      // Measures the lines of this text node alone, without the padding or other children of its
      // element.
      const range = document.createRange()
      range.selectNodeContents(walker.currentNode)
      // The range also contains lines that a line limit hides, so ignore everything below the end of the element.
      const end = getComputedStyle(one).webkitLineClamp === 'none' ? Infinity : one.getBoundingClientRect().bottom
      const boxes = [...range.getClientRects()].filter(({ width, top }) => width > 1 && top < end - 2)
      if (!text || !boxes.length) continue
      // Reports texts on three or more lines with fewer than 1.5 characters per line on average.
      // Four characters on three lines are reported (4 < 4.5), five are not. Two lines are always
      // accepted.
      if (boxes.length > 2 && text.length < boxes.length * 1.5) found.push(`on end: ${text}`)
      // These elements cut off or scroll their content, so a text that sticks out sideways by more
      // than 2 px is not fully shown. Elsewhere `frame` is undefined and this check is skipped.
      const frame = one.closest('.van-ellipsis, [role=tablist], .title-bar')?.getBoundingClientRect()
      if (frame && boxes.some(({ left, right }) => left < frame.left - 2 || right > frame.right + 2))
        found.push(`cut: ${text}`)
      // Texts in these elements may be outside the screen, because the elements scroll sideways.
      if (!one.closest('.cards, [role=tablist]') && boxes.some(({ right }) => right > innerWidth))
        found.push(`out of the screen: ${text}`)
      // Bars at an edge of the screen cover other content on purpose.
      if (one.closest('.action-bar, .menu-bar')) continue
      // Neighbouring lines may touch, so an overlap counts only above 3 px in width and half of
      // the line's height. A line from 100 to 120 and another from 95 to 115 share 15 px, more
      // than 10, and are reported. Texts of bars never get into `seen`, so they aren't reported as
      // covered either.
      for (const box of boxes) {
        const under = seen.find(
          (other) =>
            other.one !== one &&
            Math.min(box.right, other.box.right) - Math.max(box.left, other.box.left) > 3 &&
            Math.min(box.bottom, other.box.bottom) - Math.max(box.top, other.box.top) > box.height / 2,
        )
        if (under) found.push(`${text} over ${under.text}`)
      }
      // Added only after the comparison, so that the text is not compared with its own lines.
      for (const box of boxes) seen.push({ text, one, box })
    }
    // Returns the texts instead of a number, so that a failed test names them.
    return found
  })

const CODE = 'pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex'
/**
 * Confirms the dialog without choosing anything, so the preselected area is taken. The test then
 * waits for the code that matches `ready`.
 */
async function takeCounty(page: Page) {
  await top(page).getByText('行政区划', { exact: true }).click()
  await top(page).getByRole('dialog').getByRole('button', { name: '确定', exact: true }).click()
}
// Creates one test per entry. `ready` is a text that shows that the page is loaded, and `first` is
// an optional step that runs before the wait for it.
for (const [where, who, route, ready, query, first] of [
  ['the start page of a trainee', 'trainee', 'pages/index', 'GO>>', {}],
  [
    'the page for the code of a new hazard point',
    'field',
    CODE,
    /^51018101\d{4}$/,
    { type: 'LandSlipForm' },
    takeCounty,
  ],
  ["the user's own page", 'trainee', 'pages/user/user', '点击查看证件', {}],
  [
    'the page of a training organisation',
    'trainee',
    'pages/main/maindetail/InstitutionsDetail',
    '人培训',
    { id: 'organ-1' },
  ],
  ['a finished marking sheet', 'examiner', 'pages/appraisal/detail/detailYPF', '用时', { id: 'sheet-1-6' }],
  ['a list with menus', 'field', 'pages/application/AuditList/AuditList', '地理位置：', {}],
  ['a survey with tabs at the side', 'field', `${VIEWS}/landCrackForm/landCrackForm`, '图幅名称', {}],
  [
    'a form with marked rows',
    'field',
    'pages/application/dataCollection/common/landSlipForm/landSlipForm',
    '6项待填',
    { PROJECTID: 'p1' },
    (page) => button(page, '保存').click(),
  ],
] as [
  where: string,
  who: 'trainee' | 'examiner' | 'field',
  route: string,
  ready: string | RegExp,
  query: Record<string, string>,
  first?: (page: Page) => Promise<void>,
][])
  test(`if the user has doubled the text size, ${where} can still be read`, async ({ page, app, server }) => {
    await page.setViewportSize({ width: 320, height: 533 })
    await app.signIn(who)
    const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDCRACK')[0]!
    // An empty query stands for the parameters of the first land crack survey. The entry for that
    // survey relies on this; the other entries with `{}` get the same parameters.
    await app.open(route, Object.keys(query).length ? query : { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
    await first?.(page)
    await expect(top(page).getByText(ready).first()).toBeVisible()
    // The style belongs to the current document, so it is added after the page is open and its
    // text is shown.
    await enlarge(page)
    // The layout needs a moment after the enlargement, so the search is repeated until it finds
    // nothing.
    await expect.poll(() => unreadable(page)).toEqual([])
  })

test('on a small screen, users see all fields for the position of a new point, even with larger text', async ({
  page,
  app,
}) => {
  await page.setViewportSize({ width: 320, height: 533 })
  await app.signIn('field')
  await app.open('pages/application/Screen/tabForm/tabForm', { type: 'add' })
  await top(page).getByRole('tab', { name: '申请表' }).click()
  const row = top(page).locator('[data-field=orzLongitude]')
  const fields = row.getByPlaceholder('请输入')
  await expect(fields).toHaveCount(3)
  const lineOf = async (unit: string) => (await row.getByText(unit, { exact: true }).boundingBox())!.y
  // Equal upper edges mean that degrees and seconds are on the same line at normal text size. This
  // is checked before the text is enlarged.
  expect(await lineOf('秒')).toBe(await lineOf('度'))
  await enlarge(page)
  // Fills in degrees, minutes and seconds in the order of the fields, with long values that need
  // much room.
  for (const [at, part] of ['103', '59', '45.25'].entries()) await fields.nth(at).fill(part)
  const units = await row.locator('.unit').evaluateAll((all) => all.map((one) => one.getBoundingClientRect().right))
  // The rightmost unit has to end to the left of the button in the row, so that the button covers
  // none of them.
  expect(Math.max(...units)).toBeLessThan((await row.getByRole('button').boundingBox())!.x)
})

test('the hub page shows three entries in each row, even if the user has doubled the text size', async ({
  page,
  app,
}) => {
  await page.setViewportSize({ width: 320, height: 533 })
  await app.signIn('field')
  await app.open('pages/application/application')
  const names = page.getByRole('navigation', { name: '应用' }).getByRole('button').locator('span')
  await expect(names.first()).toBeVisible()
  await enlarge(page)
  // Six names are two full rows of three, enough to compare the rows.
  const ends = () =>
    names.evaluateAll((all) => all.slice(0, 6).map((one) => Math.round(one.getBoundingClientRect().right)))
  await expect.poll(async () => Math.max(...(await ends()))).toBeLessThan(320)
  // Skips the second name. With two entries per row, the third would be below the first and not
  // further right; with four, the fourth would not be back at the right edge of the first.
  const [first, , third, fourth] = await ends()
  expect(first).toBeLessThan(third!)
  expect(fourth).toBe(first)
})

// ---- touch areas

/**
 * Finds buttons and fields with a touch area of less than 44 px in width or height (tolerance: 1 px), even if they look
 * larger.
 */
const tooSmall = (area: Locator) =>
  area.evaluate((ground) => {
    const found: string[] = []
    const targets = 'button, select, input, textarea, [role=button], [role=radio], [role=tab], [role=menuitem]'
    for (const one of ground.querySelectorAll(targets)) {
      // A label also receives the taps for its input, and a card receives the taps for its title.
      const target = one.closest(one.matches('.title') ? '.taps' : 'label') ?? one
      // `elementFromPoint` sees only what is on the screen, so each target is moved to the middle
      // first. This also leaves room to measure in all directions.
      target.scrollIntoView({ block: 'center', inline: 'center' })
      const { left, top, width, height } = target.getBoundingClientRect()
      // Tells whether a tap at this distance from the centre reaches the target or something
      // inside it. Outside the screen the point has no element, which counts as a miss.
      const hits = (dx: number, dy: number) =>
        target.contains(document.elementFromPoint(left + width / 2 + dx, top + height / 2 + dy))
      // Skips targets without a width and targets whose centre is covered, because no touch area
      // can be measured from there.
      if (!width || !hits(0, 0)) continue
      // Walks from the centre pixel by pixel until a tap misses, and stops at 44, because more
      // makes no difference.
      const reach = (dx: number, dy: number) => {
        let far = 0
        while (far < 44 && hits(dx * (far + 1), dy * (far + 1))) far++
        return far
      }
      // The 1 is the pixel at the centre. A reach of 14 to the left and 15 to the right gives a
      // width of 30, which is reported; 21 on both sides gives 43 and passes.
      const [wide, high] = [1 + reach(-1, 0) + reach(1, 0), 1 + reach(0, -1) + reach(0, 1)]
      // Buttons with only an icon have no text, so the label or the class names identify them in
      // the message.
      const name = target.textContent!.trim() || one.getAttribute('aria-label') || one.className
      if (Math.min(wide, high) < 43) found.push(`${name}: ${wide} x ${high}`)
    }
    return found
  })

/**
 * Code evaluated on this locator runs in the document of the frame, so `tooSmall` measures with
 * the coordinates of the frame and not those of the page around it.
 */
const frame = (page: Page) => page.frameLocator('.webview iframe').locator('body')
interface Fixtures {
  page: Page
  app: App
  server: StandIn
}
const POINTS = 'pages/application/hazardMap/hazardMap'
const TO_DO = 'pages/user/myTodo/myTodo'
const search = '请输入您的查询内容'
const onMap = async ({ page, app }: Fixtures) => {
  await app.open('pages/mapview/mapview')
  return top(page)
}
/**
 * Returns a function that fits the `open` column of `areas`. The texts in `taps` are tapped in the
 * given order, for example first the search field and then 筛选.
 */
const inFrame =
  (route: string, ...taps: string[]) =>
  async ({ page, app }: Fixtures) => {
    await app.open(route)
    for (const text of taps) await frame(page).getByText(text).first().click()
    return frame(page)
  }
const filterOf =
  (route: string) =>
  async ({ page, app }: Fixtures) => {
    await app.open(route)
    await button(page, /筛选/).click()
    // Several popups can exist at the same time; the last one in the document is taken.
    return page.locator('.van-popup').last()
  }

/**
 * Areas whose buttons and fields are measured. `ready`: selector of an element that has to be visible first. `open`:
 * opens the area and returns it.
 */
const areas: [where: string, who: 'trainee' | 'field', ready: string, open: (ways: Fixtures) => Promise<Locator>][] = [
  [
    'a photo in full screen',
    'trainee',
    '.van-image-preview__close-icon',
    async ({ page, app }) => {
      await app.open('pages/user/certificate/cardList')
      await cards(page).first().getByRole('button').first().click()
      await top(page).getByAltText('证件图片').click()
      return page.locator('.van-image-preview')
    },
  ],
  [
    'photos that failed to load',
    'field',
    'text=重新加载',
    async ({ page, app, server }) => {
      // The failure is set before the survey is opened, so that the request for its photos already
      // fails.
      server.fail('GetNodeANDFilebyMark', { status: 500 })
      const { SJLY, SJLYID, UNIFIEDCODE } = server.store.rows('DCXM_LANDSLIP')[0]!
      await app.open(`${VIEWS}/landSlipForm/landSlipForm`, { sjly: SJLY, sjlyid: SJLYID, UNIFIEDCODE, origin: 'st' })
      // Measures only the part with the photos, not the whole survey.
      return top(page).locator('.media')
    },
  ],
  ['the monitoring map', 'field', '[aria-label=收起图层]', onMap],
  [
    'the list on the monitoring map',
    'field',
    'text=记录轨迹',
    async (ways) => {
      const map = await onMap(ways)
      await map.getByRole('radio', { name: '监测预警' }).click()
      await map.getByText(search).click()
      return map
    },
  ],
  ['the hazard map', 'field', '[aria-label=收起图层]', inFrame(POINTS)],
  ['the list on the hazard map', 'field', 'text=导航', inFrame(POINTS, search)],
  ['the filters of the hazard map', 'field', 'text=确定', inFrame(POINTS, search, '筛选')],
  ['the map of open tasks', 'field', 'text=详情', inFrame(TO_DO)],
  ['the filters of open tasks', 'field', 'text=确定', inFrame(TO_DO, '筛选')],
  ['the filters of a list', 'field', 'text=确定', filterOf('pages/application/AuditList/AuditList')],
  [
    'the filters of examinations',
    'trainee',
    'text=确认',
    filterOf('pages/main/maindetail/testRegistration/testRegistration'),
  ],
]
for (const [where, who, ready, open] of areas)
  test(`all buttons and fields are large enough for a finger (tested with ${where})`, async ({ page, app, server }) => {
    await page.setViewportSize({ width: 320, height: 533 })
    await app.signIn(who)
    // `open` leaves the page in the state to be measured and returns the area, which limits both
    // the wait and the measurement.
    const ground = await open({ page, app, server })
    // Wait until nothing moves any more.
    await ground.locator(ready).first().click({ trial: true })
    expect(await tooSmall(ground)).toEqual([])
  })

// ---- times, dates and positions

test('a weather warning with a long text still shows its time', async ({ page, app, server }) => {
  await app.signIn('field')
  await app.open('pages/application/application')
  const warning = top(page)
    .getByRole('button')
    .filter({ hasText: /预计\d+日20时/ })
  await warning.scrollIntoViewIfNeeded()
  // Takes month and day from a time like 2023-07-05 16:00. `Number` drops the leading zeros, so
  // the warning has to show 7/5 16:00.
  const [, month, day] = /-(\d+)-(\d+) 16:00/.exec(server.store.rows('WARNINGRESULT')[0]!.ALARMTIME)!
  // A ratio of 1 demands that the whole time is on the screen, so a time that a long text pushes
  // partly out fails.
  await expect(warning.getByText(`${Number(month)}/${Number(day)} 16:00`)).toBeInViewport({ ratio: 1 })
})

test('a disaster report without coordinates shows no position', async ({ page, app, server }) => {
  const report = server.store.rows('YJZH_DANGECASEINFO')[0]!
  // Zero in both fields stands for missing coordinates, and the page must not show it as a
  // position.
  Object.assign(report, { LONGITUDE: 0, LATITUDE: 0 })
  await app.signIn('field')
  await app.open('pages/application/disasterreport/disasterdetail', { UNIFIEDCODE: report.GUID })
  const position = top(page).locator('dl > div', { hasText: /^(经度|纬度)/ })
  // Waits for the report, because an empty page would also have no rows with a position.
  await expect(top(page).getByText(report.DANGECASETITLE).first()).toBeVisible()
  // Matches rows that consist of the label and a bare 0, such as 经度 0. Rows with another value, or
  // without one, are accepted.
  await expect(position.filter({ hasText: /度\s*0$/ })).toHaveCount(0)
})

test('the survey date of a slope is shown without a time', async ({ page, app, server }) => {
  const record = server.store.rows('DCXM_SLOPE')[0]!
  // Gives the stored date a time before the form loads it, so the form has to remove the time
  // itself.
  record.FILLTABLEDATE = '2023-06-18 10:11:12'
  await app.signIn('field')
  await app.open('pages/application/dataCollection/common/slopeForm/slopeForm', {
    sjly: 3,
    sjlyid: record.F_DCXMID,
    UNIFIEDCODE: record.UNIFIEDCODE,
    origin: 'st',
  })
  await expect(top(page).locator('[data-field="FILLTABLEDATE"] input')).toHaveValue('2023-06-18')
})
