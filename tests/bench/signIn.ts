import { demoPassword } from '../../backend/seed/accounts'
import { median, tapUntil, type Measure } from './bench'

const account = 'input[placeholder="请输入用户名或手机号"]'

const signIn: Measure = async ({ server, open, report }) => {
  let bytes = 0
  const ready = await median(5, async () => {
    const { page, cdp, context } = await open()
    const scripts = new Set<string>()
    bytes = 0
    await cdp.send('Network.enable')
    cdp.on('Network.responseReceived', (e) => e.type === 'Script' && scripts.add(e.requestId))
    cdp.on('Network.loadingFinished', (e) => {
      if (scripts.has(e.requestId)) bytes += e.encodedDataLength
    })
    await page.addInitScript((account) => {
      const look = () => {
        const input = document.querySelector<HTMLInputElement>(account)
        if (input?.checkVisibility() && !input.disabled)
          requestAnimationFrame(() => Object.assign(window, { inputAt: performance.now() }))
        else requestAnimationFrame(look)
      }
      look()
    }, account)
    await page.goto(server.origin)
    const time = await page.waitForFunction(() => (window as { inputAt?: number }).inputAt)
    const result = Number(await time.jsonValue())
    await context.close()
    return result
  })
  report('sign-in page: compressed script', bytes / 1024, 'KB', 150)
  report('sign-in page: start until it takes input', ready, 'ms', 1000)

  const shown = await median(3, async () => {
    const { page, context } = await open()
    await page.goto(server.origin)
    await page.locator(account).fill('xueyuan')
    await page.getByPlaceholder('请输入密码').fill(demoPassword)
    await page.getByPlaceholder('请输入验证码').fill('1234')
    await page.locator('img[src^="data:image/svg"]').waitFor()
    const time = await tapUntil(page.getByRole('button', { name: '登录', exact: true }), 'nav')
    await context.close()
    return time
  })
  report('tap on sign-in until the tabs show', shown, 'ms')
}

export default signIn
