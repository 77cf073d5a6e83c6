/* Serves the built client and the stand-in back-end on one address. `dev` serves the sources. PORT chooses another port;
 * QELVORA_HOST, as 0.0.0.0, lets other machines in. */
import { fileURLToPath } from 'node:url'
import { demoPassword, people } from './seed/accounts'
import { createServer, type Options } from './server'
import { smsCode } from './families/signIn'

const root = fileURLToPath(new URL('..', import.meta.url))
const wanted = Number(process.env.PORT || 8080)
// Not HOST, which some shells set by themselves.
const host = process.env.QELVORA_HOST || undefined

async function client(): Promise<Options> {
  if (process.argv[2] !== 'dev') return { dist: `${root}/dist` }
  const vite = await import('vite')
  // Its own line for changes would be open to everybody.
  const server = { middlewareMode: true as const, ws: host ? {} : { host: '127.0.0.1' } }
  const { middlewares } = await vite.createServer({ root, server, appType: 'spa' })
  return { client: middlewares }
}

/** What stands against a port, by the code of the failure. */
const TROUBLE: Record<string, string> = {
  EADDRINUSE: 'is taken by another program',
  EACCES: 'is kept for the administrator',
  ERR_SOCKET_BAD_PORT: 'does not exist',
}

async function open(options: Options) {
  // Another program may hold the port; the next ones are as good unless one was asked for.
  for (let port = wanted; ; port++)
    try {
      return await createServer({ ...options, port, host })
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (!(code in TROUBLE)) throw error
      if (!process.env.PORT && port < wanted + 20) continue
      console.error(`Port ${port} ${TROUBLE[code]}. PORT=... chooses another one.`)
      process.exit(1)
    }
}

const server = await open(await client())
const accounts = people.filter((p) => p.about).map((p) => `  ${p.account.padEnd(10)} ${p.about}`)
console.log(`
Qelvora runs at ${server.origin}

Demo accounts, all with the password ${demoPassword} (picture code 1234, SMS code ${smsCode}):
${accounts.join('\n')}

Pay orders, review sign-ups and move the class site: ${server.origin}/stand-in
Ctrl+C ends it; its data starts afresh each time.`)

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.on(signal, () => void server.close().then(() => process.exit(0)))
