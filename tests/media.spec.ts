/*
 * Tests how files are added, uploaded, stored, shown and deleted. Except in the first test, forms
 * and lists come from the harness page, and the part after `#` selects one. `pick` adds files
 * through the file chooser, and `hold` performs the long press for recording and deleting. The
 * tests then compare the page with the `mediaFile` and `mediaBinding` rows of the test server,
 * where a binding links a file to its record. `server.fail` and `server.hold` must be called
 * before the request that they affect.
 */
import { writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import type { Locator, Page } from '@playwright/test'
import { openSession } from '../backend/client'
import { demoPassword } from '../backend/seed/accounts'
import { expect, hears, test } from './fixture'

const harness = '/tests/harness/media.html'
type Picked = { name: string; mimeType: string; buffer: Buffer }

/**
 * Pages below the current one stay in the document but are inert, so this finds only the page that
 * the user can operate.
 */
const top = (page: Page) => page.locator('.page:not([inert])')
/**
 * Finds the section of a form by its exact heading, so that buttons with equal names in other
 * sections aren't matched.
 */
const group = (page: Page, name: string) =>
  top(page)
    .locator('section')
    .filter({ has: page.getByRole('heading', { name, exact: true }) })
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const expectText = (page: Page, text: string) => expect(page.getByText(text)).toBeVisible()
/**
 * The content isn't a real video. Uploading must work all the same, but playing must end with a
 * message.
 */
const video: Picked = { name: '滑坡.mp4', mimeType: 'video/mp4', buffer: Buffer.from('not really a video') }

async function photo(page: Page, name: string, width = 400, height = 300): Promise<Picked> {
  const text = await page.evaluate(
    ([width, height, name]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const pen = canvas.getContext('2d')!
      for (let i = 0; i < 40; i++) {
        // The length of the name shifts the colours: “一.jpg” has 5 characters and starts at the
        // hue 90, “全景.jpg” has 6 and starts at 180. The random places also make two photos with
        // the same name differ in content.
        pen.fillStyle = `hsl(${(i * 47 + name.length * 90) % 360} 60% 55%)`
        pen.fillRect(Math.random() * width, Math.random() * height, width / 5, height / 5)
      }
      return canvas.toDataURL('image/jpeg', 1)
    },
    [width, height, name] as const,
  )
  // A data URL has a prefix, a comma and then the content in base64, so only the second part is
  // decoded.
  return { name, mimeType: 'image/jpeg', buffer: Buffer.from(text.split(',')[1]!, 'base64') }
}

/** Taps the button for adding files, selects these options (`answers`) in its menus, and selects the files. */
async function pick(page: Page, from: Locator, answers: string[], files: Picked[]) {
  // Start waiting before the tap, because the event could otherwise be missed. It is awaited only
  // after the menus have been answered.
  const chooser = page.waitForEvent('filechooser')
  await from.getByRole('button', { name: '添加文件' }).click()
  for (const answer of answers) await page.getByText(answer, { exact: true }).click()
  await (await chooser).setFiles(files)
}
const album = ['从相册选择']

/**
 * Presses an element until another element is visible, or for a number of milliseconds. Then keeps pressing for
 * `andThen` milliseconds.
 */
async function hold(page: Page, on: Locator, until: Locator | number, andThen = 0) {
  // The mouse works with positions on the screen, so the element must be scrolled into view before
  // it is measured.
  await on.scrollIntoViewIfNeeded()
  await hears(page)
  const { x, y, width, height } = (await on.boundingBox())!
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.mouse.down()
  if (typeof until === 'number') await page.waitForTimeout(until)
  else await expect(until).toBeVisible()
  await page.waitForTimeout(andThen)
  await page.mouse.up()
}
const badge = (page: Page) => page.getByRole('button', { name: '删除' })
/**
 * Counts the time from the moment when the recorder shows “松开结束”, so `ms` is about the length of
 * the recording. With 0, the recording is too short.
 */
const speak = (page: Page, ms: number) =>
  hold(page, page.getByRole('button', { name: '长按录音' }), page.getByText('松开结束'), ms)

test.beforeEach(({ app }) => app.signIn('field'))

test('a script in an attached file never runs in the app', async ({ page, app, server }) => {
  const article = '6b6e6f77-0000-4000-8000-000000000000'
  // The script leaves a trace in `localStorage`, which pages of the same origin share. `hasRun`
  // must find nothing there.
  const script = "localStorage.setItem('stranger', 'was here')"
  const hasRun = () => page.evaluate(() => localStorage.getItem('stranger'))
  const { userInfo } = (await openSession(server.origin, 'shiji', demoPassword)) as { userInfo: { token: string } }
  /**
   * Uploads a text file and stores it with the content type `type`, even if this type is wrong. An attacker could do
   * the same, because the media server accepts any type.
   */
  async function attach(type: string, text: string) {
    const file = { name: '说明.txt', mimeType: 'text/plain', buffer: Buffer.from(text) }
    await page.request.post(`${server.origin}/api/MultimediaApi/ReportMultimedia`, {
      headers: { authorization: userInfo.token },
      multipart: { Guid: article, _fileName: file.name, file },
    })
    // The uploaded file is the last row. Its type is replaced afterwards, so that the server
    // delivers exactly the text given in `type`.
    const stored = server.store.rows('mediaFile').at(-1)!
    stored.type = type
    return `${server.origin}/mediadown/${stored.path}`
  }
  const document = `<!doctype html>说明<script>${script}</script>`
  const behindPdf = await attach('application/pdf, text/html', document)
  // This file is attached last, so it is the last tile, which is tapped below.
  await attach('text/plain; charset=utf-8, text/html', document)
  await app.open('pages/application/fzknowledge/fzknowledgedetail', { guid: article })
  const opened = page.waitForEvent('popup')
  await top(page).locator('.tile .thumb').last().click()
  // The file has two types, plain text and HTML. The browser must show it as plain text, so that its script doesn't
  // run.
  await expect((await opened).getByText('<!doctype html>说明')).toBeVisible()
  const other = await page.context().newPage()
  // `goto` fails if the browser downloads the file instead of showing it.
  await other.goto(behindPdf).catch(() => undefined)
  // The second page belongs to the same browser context, so a trace from it would be visible here.
  expect(await hasRun()).toBeNull()

  // A script that was inserted into the app itself doesn't run either, whether as text or from an attached file.
  const src = await attach('text/javascript', script)
  await page.evaluate(
    ([src, text]) =>
      new Promise((done) => {
        // `window.document` is needed, because the name `document` refers to the text constant
        // above.
        const make = (given: object) => Object.assign(window.document.createElement('script'), given)
        window.document.body.append(make({ text }), make({ src, onload: done, onerror: done }))
      }),
    [src, script],
  )
  // The promise is resolved when the attached script has either loaded or failed, so this check
  // doesn't come too early.
  expect(await hasRun()).toBeNull()
})

test('files that the user adds to a form are linked to the saved record, and are shown when the record is opened', async ({
  page,
  server,
}) => {
  await page.goto(`${harness}#/m/list`)
  await press(page, '新增')
  const photos = group(page, '现场照片')
  // One photo is much larger than the other. Both must later be shown with a width of 400: 2600 ×
  // 1950 becomes 400 × 300, and the small one keeps its size.
  await pick(page, photos, album, [await photo(page, '全景.jpg', 2600, 1950), await photo(page, '近景.jpg')])
  // The veil covers a photo until its upload is complete, so no veil means that both are on the
  // server.
  await expect(photos.locator('.veil')).toHaveCount(0)

  await group(page, '录音').getByRole('button', { name: '添加文件' }).click()
  await speak(page, 0)
  await expectText(page, '录音时间太短，请按住按钮说话')
  await speak(page, 1300)
  await press(page, '确定')
  // The format depends on what the browser can record, so both endings are accepted.
  await expect(group(page, '录音').locator('.name')).toHaveText(/^录音.*\.(m4a|webm)$/)
  await group(page, '录音').getByRole('button', { name: '添加文件' }).click()
  await expectText(page, '长按录音')
  // Nothing has been recorded yet, so there is nothing to confirm.
  await expect(page.getByRole('button', { name: '确定' })).toBeHidden()
  await page.goBack()

  // The page closes while the video is still being uploaded.
  server.fail('UplodaFile', { delay: 1500 })
  await pick(page, group(page, '视频'), [], [video])
  await press(page, '保存')
  await expect(page.getByText('新增')).toBeVisible()
  const bound = () => server.store.rows('mediaBinding').filter((b) => b.owner === 'rec-1')
  // Two photos, one recording and one video make four links. The video is linked last, because its
  // upload continues after the form has closed.
  await expect.poll(() => bound().length).toBe(4)

  // A change after `#` alone doesn't load the document again. Going through an empty page makes
  // the form start without anything left in memory.
  await page.goto('about:blank')
  await page.goto(`${harness}#/m/form?id=rec-1&type=detail`)
  const shown = group(page, '现场照片').locator('img[draggable]')
  await expect(shown).toHaveCount(2)
  const sides = () => shown.evaluateAll((all) => all.map((img) => (img as HTMLImageElement).naturalWidth))
  await expect.poll(sides).toEqual([400, 400])
  await expect(group(page, '视频').getByText('滑坡.mp4')).toBeVisible()

  // In a read-only form the user can neither add nor delete files.
  await expect(photos.getByRole('button', { name: '添加文件' })).toBeDisabled()
  await hold(page, shown.first(), 1300)
  // The same long press shows the delete button in a form that can be edited. Here it must act
  // like a tap and open the preview.
  await expect(badge(page)).toHaveCount(0)
  await expect(page.locator('.van-image-preview')).toContainText('1 / 2')
  await page.goBack()
  await expect(page.locator('.van-image-preview')).toBeHidden()
  await group(page, '录音').getByRole('button', { name: /^录音/ }).click()
  const sound = page.getByRole('dialog', { name: '播放' }).locator('video')
  // The time only advances if the browser can really decode the stored recording.
  await expect.poll(() => sound.evaluate((el: HTMLVideoElement) => el.currentTime)).toBeGreaterThan(0)
  await page.goBack()
  await expect(sound).toHaveCount(0)
  await group(page, '视频').getByRole('button', { name: '滑坡.mp4' }).click()
  await expectText(page, '无法播放此文件')
})

test('if one save stores several records, the files of the form are linked to each of these records', async ({
  page,
  server,
}) => {
  await page.goto(`${harness}#/m/list`)
  await press(page, '新增')
  await page.goto('about:blank')
  await page.goto(`${harness}#/m/form?keys=a,b`)
  await pick(page, group(page, '现场照片'), album, [await photo(page, '一.jpg')])
  await press(page, '保存')
  const owners = () => server.store.rows('mediaBinding').map((b) => b.owner)
  // One uploaded file gets two links, one for each key in the address.
  await expect.poll(owners).toEqual(['a', 'b'])
})

test('the user can retry a failed file upload both before and after the record is saved', async ({ page, server }) => {
  await page.goto(`${harness}#/m/list`)
  await press(page, '新增')
  const photos = group(page, '现场照片')
  server.fail('UplodaFile', { silent: true, times: 1 })
  await pick(page, photos, album, [await photo(page, '一.jpg')])
  await expectText(page, '上传失败！')
  await photos.getByText('重新上传').click()
  await expect(photos.locator('.veil')).toHaveCount(0)

  // The app must not mistake an error page with status 200 for the key of the uploaded file.
  server.fail('UplodaFile', { text: '<html>502</html>' })
  await pick(page, photos, album, [await photo(page, '二.jpg')])
  await expect(photos.getByText('重新上传')).toBeVisible()
  await press(page, '保存')
  await expectText(page, '有附件还没有保存到服务器，请检查网络后重试。')
  // Only the first photo is linked, and the save must not hide that the second one is missing.
  expect(server.store.rows('mediaBinding')).toHaveLength(1)
  // Replaces the error page set above, which had no limit, so that the next upload succeeds.
  server.fail('UplodaFile', {})
  await press(page, '重试')
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(2)
})

test("if some of the selected files can't be added, a message appears, and the other files are added", async ({
  page,
  server,
}) => {
  server.maxUpload = 200_000
  await page.goto(`${harness}#/m/form`)
  const photos = group(page, '现场照片')
  const good = await photo(page, '一.JPG')
  // The upper-case ending must be accepted, the GIF must be refused, and the photo that was
  // selected twice must appear once.
  await pick(page, photos, album, [good, { name: 'x.gif', mimeType: 'image/gif', buffer: Buffer.from('GIF') }, good])
  await expectText(page, '请选择图片')
  await expect(photos.locator('img[draggable]')).toHaveCount(1)
  const names = [1, 2, 3, 4].map((n) => `IMG_20270102_08301234${n}.jpg`)
  const empty = names.map((name) => ({ name, mimeType: 'image/jpeg', buffer: Buffer.alloc(0) }))
  await pick(page, photos, album, empty)
  const message = page.getByText(`文件是空的，请重新选择：${names.join('、')}`)
  await expect(message).toBeVisible()
  // The message covers the photos, so it must not stay long.
  await expect(message).toBeHidden({ timeout: 10_000 })
  // 300,000 bytes exceed the limit of 200,000 set above.
  await pick(page, group(page, '视频'), [], [{ ...video, buffer: Buffer.alloc(300_000, 1) }])
  await expectText(page, '文件超过服务器允许的大小：滑坡.mp4')
  await expect(group(page, '视频').getByText('文件太大')).toBeVisible()
})

test("if the browser can't read one of the selected photos, a message names it, and the other photo is added", async ({
  page,
}, info) => {
  await page.goto(`${harness}#/m/form`)
  const photos = group(page, '现场照片')
  // Real files are needed here, because a file given as a buffer can't change on the disk after it
  // has been selected.
  const paths = ['一.jpg', '二.jpg'].map((name) => info.outputPath(name))
  for (const path of paths) writeFileSync(path, (await photo(page, basename(path))).buffer)
  // A browser refuses to read a file that has changed since the browser first looked at it. So delay the event that
  // tells the app about the selection.
  const selection = page.evaluateHandle(
    () =>
      new Promise<{ announce(): void }>((done) =>
        addEventListener(
          'change',
          (event) => {
            // The listener is attached to the window in the capture phase, so it runs before
            // listeners on the input. Because of `once`, the event that `announce` sends later
            // reaches the app.
            event.stopImmediatePropagation()
            const input = event.target as HTMLInputElement
            // The browser looks at a file when a script asks for the size.
            if ([...input.files!].every(({ size }) => size > 0))
              done({ announce: () => input.dispatchEvent(new Event('change')) })
          },
          { capture: true, once: true },
        ),
      ),
  )
  const chooser = page.waitForEvent('filechooser')
  await photos.getByRole('button', { name: '添加文件' }).click()
  await page.getByText('从相册选择', { exact: true }).click()
  await (await chooser).setFiles(paths)
  const selected = await selection
  // The sizes have been read by now, so the browser notices that the first file is different. The
  // second file stays unchanged and must be added.
  writeFileSync(paths[0]!, 'changed')
  await selected.evaluate(({ announce }) => announce())
  await expectText(page, '文件无法读取，请重新选择：一.jpg')
  await expect(photos.locator('.name')).toHaveText(['二.jpg'])
})

test('if a video is too large for the server, the user gets a message even after leaving the form', async ({
  page,
  server,
}) => {
  const release = server.hold('UplodaFile', { status: 413 })
  await page.goto(`${harness}#/m/list`)
  await press(page, '新增')
  await pick(page, group(page, '视频'), [], [video])
  // The upload must have reached the server before the form is saved. The response 413 is then
  // released after the form has closed.
  await expect.poll(() => server.calls('UplodaFile').length).toBe(1)
  await press(page, '保存')
  await expect(top(page).getByText('新增')).toBeVisible()
  release()
  await expectText(page, '文件超过服务器允许的大小：滑坡.mp4')
  await press(page, '知道了')
})

test('the user can delete a file in a form after a long press on the file', async ({ page, server }) => {
  await page.goto(`${harness}#/m/form`)
  const photos = group(page, '现场照片')
  await pick(page, photos, album, [await photo(page, '一.jpg'), await photo(page, '二.jpg')])
  await expect(photos.locator('.veil')).toHaveCount(0)
  await press(page, '换记录')
  // The second call shows that the form has switched to another record. The photos that haven't
  // been saved must survive this.
  await expect.poll(() => server.calls('GetNodeANDFilebyMark').length).toBe(2)
  await expect(photos.locator('img[draggable]')).toHaveCount(2)

  await hold(page, photos.locator('img[draggable]').first(), badge(page))
  server.fail('removeFileimginfo', { status: 500, times: 1 })
  await press(page, '删除')
  await expectText(page, '确定要删除吗？')
  await press(page, '确定')
  await expectText(page, '删除失败！')
  // After the failure the delete button is still there, so no second long press is needed.
  await press(page, '删除')
  await press(page, '确定')
  await expectText(page, '删除成功！')
  await expect(photos.getByText('一.jpg')).toHaveCount(0)
  await press(page, '保存')
  await expect.poll(() => server.store.rows('mediaBinding').length).toBe(1)
  // Deleting must remove the file itself as well as its link.
  expect(server.store.rows('mediaFile').map((f) => f.name)).toEqual(['二.jpg'])
})

test('offline, files are stored on the phone together with their record, and the user can delete them again', async ({
  page,
}) => {
  // Simulate iOS before version 26: only a worker can write files, and an image with an empty address reports an error.
  await page.addInitScript(() => {
    // Outside a secure context, `FileSystemFileHandle` doesn't exist, and using it would throw.
    if (isSecureContext) Reflect.deleteProperty(FileSystemFileHandle.prototype, 'createWritable')
    const src = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src')!
    const set = function (this: HTMLImageElement, address: string) {
      // Calls the original setter first, so that normal addresses still work. For an empty
      // address, the error event follows later, as it would in a browser.
      src.set!.call(this, address)
      if (!address) setTimeout(() => this.dispatchEvent(new Event('error')))
    }
    Object.defineProperty(HTMLImageElement.prototype, 'src', { ...src, set })
  })
  const open = async (id: string) => {
    await page.goto('about:blank')
    await page.goto(`${harness}#/m/offline?id=${id}`)
  }
  await open('haz-1')
  // Both photos have the same name and must be kept as two separate files.
  await pick(page, group(page, '照片'), album, [await photo(page, '裂缝.jpg'), await photo(page, '裂缝.jpg')])
  await expect(group(page, '照片').getByText('裂缝.jpg')).toHaveCount(2)
  await pick(page, group(page, '多媒体'), ['视频'], [video])
  await expect(group(page, '多媒体').getByText('滑坡.mp4')).toBeVisible()

  await open('haz-2')
  await expect(group(page, '照片')).toBeVisible()
  // Files of the other record could appear a little later, so the test waits before it checks that
  // there are none.
  await page.waitForTimeout(300)
  await expect(page.getByText('裂缝.jpg')).toHaveCount(0)

  await open('haz-1')
  const shown = group(page, '照片').locator('img[draggable]')
  await expect(shown).toHaveCount(2)
  await expect(shown.first()).toHaveJSProperty('naturalWidth', 400)
  await hold(page, shown.first(), badge(page))
  await press(page, '删除')
  await expectText(page, '确定要删除此项吗？仅删除本地数据，不影响服务器中的数据！')
  await press(page, '确定')
  await expect(shown).toHaveCount(1)
  const stored = await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const folder = await (await root.getDirectoryHandle('_doc')).getDirectoryHandle('media')
    const names: string[] = []
    // The cast adds `keys`, which the type of the folder doesn't declare here.
    for await (const name of (folder as unknown as { keys(): AsyncIterable<string> }).keys()) names.push(name)
    return names.length
  })
  // Two photos and one video were stored, and one photo was deleted. The count shows that its file
  // has gone too, not only its entry in the form.
  expect(stored).toBe(2)

  // A photo that the phone has lost must not look as if it were still loading.
  await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    // Removes only the files. The entries that refer to them remain, so the form still tries to
    // show the photos.
    await (await root.getDirectoryHandle('_doc')).removeEntry('media', { recursive: true })
  })
  await open('haz-1')
  await expect(group(page, '照片').locator('.van-icon-photo-fail')).toBeVisible()
})

test('selected files are uploaded when the user taps the upload button, but a sound recording is uploaded immediately', async ({
  page,
  server,
}) => {
  await page.goto(`${harness}#/m/pickers`)
  const all = top(page)
  await pick(page, all, ['图片', ...album], [await photo(page, '一.jpg'), await photo(page, '二.jpg')])
  await expectText(page, '2 个文件')
  await hold(page, all.locator('img[draggable]').first(), badge(page))
  await press(page, '删除')
  await press(page, '确定')
  await expectText(page, '1 个文件')

  server.fail('ReportMultimedia', { silent: true, times: 1 })
  await press(page, '上传')
  await press(page, '重试')
  const sent = () => server.store.rows('mediaBinding').map((b) => [b.owner, b.module, b.node])
  // Exactly one link may exist: the deleted photo isn't sent, and the retry must not store the
  // other one twice.
  await expect.poll(sent).toEqual([['case-1', 'module-1', 'type-1']])

  await all.getByRole('button', { name: '添加文件' }).click()
  await page.getByText('录音', { exact: true }).click()
  await speak(page, 1300)
  server.fail('ReportMultimedia', { status: 500, times: 1 })
  await press(page, '确定')
  await expectText(page, '上传失败！')
  // The same recording is sent again. The user doesn't have to speak a second time.
  await press(page, '确定')
  await expectText(page, '上传成功！')
  await expectText(page, '1 段录音')
  expect(sent().at(-1)).toEqual(['point-1', 'module-1', 'E0A8A83B-3714-4D04-901F-4D20A6605343'])
})

test('a file that the user deletes from a record stays visible until the server has deleted it', async ({
  page,
  server,
}) => {
  const { rows } = server.store
  const store = (guid: string, name: string) => {
    // `rows` was taken out of the store, so `call` must supply the store as `this`.
    rows.call(server.store, 'mediaFile').push({ guid, name, node: '', path: name, type: 'image/png', data: '', at: 0 })
    rows.call(server.store, 'mediaBinding').push({ guid: `link-${guid}`, file: guid, owner: 'point-1', node: '' })
  }
  await page.goto(`${harness}#/m/stored?guid=point-1&op=1`)
  const files = page.locator('.tile')
  await expect(page.getByText('有新的')).toBeVisible()
  // The files are added after this check, so the page must fetch them when “有新的” is tapped.
  await expect(files).toHaveCount(0)
  store('a', '裂缝.JPG')
  store('b', '录音.mp3')
  await press(page, '有新的')
  await expect(files).toHaveCount(2)

  await hold(page, files.nth(1).locator('.thumb'), badge(page))
  // The request itself succeeds, but the content of the response, 1, must be treated as a failure.
  server.fail('RemoveFileInfo', { json: 1, times: 1 })
  // The first round meets the failure and must leave both files in place. The second round reaches
  // the server and removes one.
  for (const [message, count] of [
    ['删除失败！', 2],
    ['删除成功！', 1],
  ] as const) {
    await press(page, '删除')
    await page.getByText('确定要删除此文件吗？').waitFor()
    await press(page, '确定')
    await expect(page.getByText(message)).toBeVisible()
    await expect(files).toHaveCount(count)
  }
  expect(server.store.rows('mediaBinding')).toMatchObject([{ guid: 'link-a' }])
})

test('photos from the server are loaded one at a time, and only when they are visible', async ({ page, server }) => {
  await page.goto(`${harness}#/m/list`)
  const { buffer } = await photo(page, '全景.jpg', 2000, 1500)
  for (let n = 0; n < 60; n++) {
    const file = { guid: `${n}`, name: `${n}.jpg`, node: '', path: `${n}.jpg`, type: 'image/jpeg', data: buffer, at: 0 }
    server.store.rows('mediaFile').push(file)
    server.store.rows('mediaBinding').push({ guid: `link-${n}`, file: `${n}`, owner: 'point-1', node: '' })
  }
  // `underway` counts the open requests, and `most` keeps the highest value. It stays at 1 if each
  // photo waits for the one before it.
  let [underway, most] = [0, 0]
  await page.route('**/mediadown/**', async (route) => {
    most = Math.max(most, ++underway)
    const response = await route.fetch().catch(() => undefined)
    // The counter also goes down after a failed request. Otherwise `most` could grow without any
    // overlap.
    underway--
    // The page may have cancelled the request meanwhile.
    if (response) await route.fulfill({ response }).catch(() => undefined)
  })
  const open = async () => {
    await page.goto('about:blank')
    await page.goto(`${harness}#/m/stored?guid=point-1`)
  }
  const pictures = page.locator('.tile img')
  const last = pictures.last()

  const release = server.hold('mediadown')
  await open()
  // A photo that is still loading must not look broken.
  await expect(pictures.first()).toHaveCSS('visibility', 'hidden')
  release()
  await expect(pictures.first()).toHaveJSProperty('naturalWidth', 400)
  await expect(pictures.first()).toBeVisible()
  await last.scrollIntoViewIfNeeded()
  await expect(last).toHaveJSProperty('naturalWidth', 400)
  expect(most).toBe(1)
  const requests = server.calls('mediadown').map(({ path }) => path)
  // The set drops duplicates, so equal sizes mean that no photo was requested twice.
  expect(new Set(requests).size).toBe(requests.length)
  // Photos that the user scrolled past were not requested.
  expect(requests.length).toBeLessThan(60)

  server.fail('mediadown', { status: 500 })
  // The server now answers every photo request with an error, so photos that still appear come
  // from what the browser kept after the first visit.
  await open()
  await expect(pictures.first()).toHaveJSProperty('naturalWidth', 400)
  await last.scrollIntoViewIfNeeded()
  await expect(last).toHaveJSProperty('naturalWidth', 400)
})

test('if a photo never loads, the next photos are loaded after at most ten seconds', async ({ page, server }) => {
  // The clock must be replaced before the page loads, so that the timers of the app follow it.
  await page.clock.install()
  await page.goto(`${harness}#/m/list`)
  const { buffer } = await photo(page, '全景.jpg', 2000, 1500)
  for (const guid of ['0', '1']) {
    const file = { guid, name: `${guid}.jpg`, node: '', path: `${guid}.jpg`, type: 'image/jpeg', data: buffer, at: 0 }
    server.store.rows('mediaFile').push(file)
    server.store.rows('mediaBinding').push({ guid: `link-${guid}`, file: guid, owner: 'point-1', node: '' })
  }
  let requests = 0
  // `requests++` gives the old value. For the first request this is 0, so the route gets no answer
  // and the photo stays open. The later requests have 1 or more and continue.
  await page.route('**/mediadown/**', (route) => (requests++ ? route.continue() : undefined))
  await page.evaluate(() => (location.hash = '#/m/stored?guid=point-1'))
  await expect.poll(() => requests).toBe(1)
  await page.clock.fastForward(10_000)
  // The photo that was requested second must be visible now. This can be either photo, because their order is not
  // fixed.
  const widths = () =>
    page.locator('.tile img').evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth))
  // The photo without an answer keeps the width 0, and the other one reaches 400.
  await expect.poll(widths).toContain(400)
})
