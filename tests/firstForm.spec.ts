import { expect, test } from './fixture'

test('a form opens without waiting for the first copy of the phone database', async ({ page, app, context }) => {
  await app.signIn('field')
  await context.route('**/uni_name.db', () => {})
  await app.open('pages/application/disasterreport/adddisaster')
  await expect(page.locator('[data-field~="DANGECASETITLE"] input')).toBeVisible()
})
