/* Serves the built client and the stand-in back-end on one address. With the argument `dev` it serves the client's
   sources. PORT chooses another port; QELVORA_HOST, such as 0.0.0.0, lets other machines connect. */
import { fileURLToPath } from 'node:url'
import { demoPassword, demoUsers } from './seed/accounts'
import { createServer, type Options } from './server'
import { acceptedSmsCode } from './families/signIn'

const root = fileURLToPath(new URL('..', import.meta.url))
const firstPort = Number(process.env.PORT || 8080)
// The variable is not called HOST, because some shells set HOST themselves.
const host = process.env.QELVORA_HOST?.trim() || undefined

async function client(): Promise<Options> {
  if (process.argv[2] !== 'dev') return { dist: `${root}/dist-demo` }
  const vite = await import('vite')
  // Vite reports source changes to the browser over a connection of its own, which other machines can use by default.
  // Allow that only if QELVORA_HOST is set.
  const server = { middlewareMode: true as const, ws: host ? {} : { host: '127.0.0.1' } }
  const { middlewares } = await vite.createServer({ root, server, appType: 'spa' })
  return { client: middlewares }
}

/** Why a port can't be used, by error code. */
const PORT_ERRORS: Record<string, string> = {
  EADDRINUSE: 'is taken by another program',
  EACCES: 'is kept for the administrator',
  ERR_SOCKET_BAD_PORT: 'does not exist',
}

async function open(options: Options) {
  // If the port can't be used, try the next 20 ports. But if PORT is set, report the error at once.
  for (let port = firstPort; ; port++)
    try {
      return await createServer({ ...options, port, host })
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (!(code in PORT_ERRORS)) throw error
      if (!process.env.PORT && port < firstPort + 20) continue
      console.error(`Port ${port} ${PORT_ERRORS[code]}. PORT=... chooses another one.`)
      process.exit(1)
    }
}

const server = await open(await client())
const accounts = demoUsers.filter((p) => p.about).map((p) => `  ${p.account.padEnd(10)} ${p.about}`)
console.log(`
Qelvora runs at ${server.origin}

Demo accounts, all with the password ${demoPassword} (picture code 1234, SMS code ${acceptedSmsCode}):
${accounts.join('\n')}

Pay orders, review sign-ups and move the class site: ${server.origin}/stand-in
Ctrl+C ends it; its data starts afresh each time.`)

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.on(signal, () => void server.close().then(() => process.exit(0)))
