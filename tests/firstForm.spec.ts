import { expect, test } from './fixture'

test('a form opens even if the initial phone database is not downloaded yet', async ({ page, app, context }) => {
  await app.signIn('field')
  await context.route('**/uni_name.db', () => {})
  await app.open('pages/application/disasterreport/adddisaster')
  await expect(page.locator('[data-field~="DANGECASETITLE"] input')).toBeVisible()
})
