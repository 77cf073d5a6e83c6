import { backUntil, median, tapUntil, type Measure } from './bench'

const lowerPage = 'input[placeholder="请输入用户名或手机号"]'
const upperPage = 'input[placeholder="请输入手机号"]'

const pages: Measure = async ({ server, open, report }) => {
  const { page } = await open()
  await page.goto(server.origin)
  const link = page.getByRole('button', { name: '手机登录' })
  await link.waitFor()

  const push = async () => {
    const time = await tapUntil(link, upperPage)
    // The app ignores a second tap within half a second.
    await page.waitForTimeout(600)
    return time
  }
  report('page pushed for the first time', await push(), 'ms')
  const pops: number[] = []
  const again = await median(5, async () => {
    pops.push(await backUntil(page, lowerPage))
    await page.waitForTimeout(300)
    return push()
  })
  report('page pushed', again, 'ms', 100)
  report('page popped', await median(5, async () => pops.pop()!), 'ms', 100)
}

export default pages
