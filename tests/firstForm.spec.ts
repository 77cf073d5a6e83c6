/*
 * Checks what pages show while the request for uni_name.db stays pending: a form still opens, and
 * the patrol pages show a loading text.
 */
import { expect, test } from './fixture'

test('a form opens even if the initial phone database is not downloaded yet', async ({ page, app, context }) => {
  await app.signIn('field')
  // The empty handler never answers the request, so the download neither finishes nor fails. It
  // must be registered before the page opens.
  await context.route('**/uni_name.db', () => {})
  await app.open('pages/application/disasterreport/adddisaster')
  await expect(page.locator('[data-field~="DANGECASETITLE"] input')).toBeVisible()
})

for (const route of ['pages/application/Screen/tabForm/tabForm', 'pages/user/Screening/Screening'])
  test(`while the initial phone database is downloaded, a patrol shows that it is loading (${route})`, async ({
    page,
    app,
    server,
    context,
  }) => {
    await app.signIn('field')
    await context.route('**/uni_name.db', () => {})
    // Needs a seeded task with this status; without one, the destructuring throws.
    const { GUID } = server.store.rows('TASK_ASSIGNMENT').find(({ STATUS }) => STATUS === '待巡查')!
    await app.open(route, { type: 'xpc', GUID: String(GUID), data: JSON.stringify({ GUID }) })
    await expect(page.getByText('加载中...')).toBeVisible()
  })
