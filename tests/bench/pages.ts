import { measureBackUntil, measureMedian, measureTapUntil, type Measure } from './bench'

const lowerPage = 'input[placeholder="请输入用户名或手机号"]'
const upperPage = 'input[placeholder="请输入手机号"]'

/** Measures how fast a page opens and closes. */
const pages: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  await page.goto(server.origin)
  const link = page.getByRole('button', { name: '手机登录' })
  await link.waitFor()

  const openPage = async () => {
    const time = await measureTapUntil(link, upperPage)
    // Wait, because the app doesn't open the same page twice within half a second.
    await page.waitForTimeout(600)
    return time
  }
  report('page opened for the first time', await openPage(), 'ms')
  const closingTimes: number[] = []
  const openingTime = await measureMedian(5, async () => {
    closingTimes.push(await measureBackUntil(page, lowerPage))
    await page.waitForTimeout(300)
    return openPage()
  })
  report('page opened again', openingTime, 'ms', 100)
  report('page closed', await measureMedian(5, async () => closingTimes.pop()!), 'ms', 100)
}

export default pages
