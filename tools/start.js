/* `npm start`: installs what is missing, builds the client, and serves it with the stand-in back-end. */
import { spawn } from 'node:child_process'
import { build } from './build.js'
import { install, root } from './install.js'

// In the Windows command line, `set PORT=9000 && npm start` adds a blank to the value.
const PORT = (process.env.PORT ?? '').trim()
if (PORT && !(/^\d+$/.test(PORT) && Number(PORT) < 65_536)) {
  console.error(`PORT=${PORT} is no port: choose a number up to 65535.`)
  process.exit(1)
}
install()
console.log('Building the client ...')
if (!build()) process.exit(1)

const server = spawn(process.execPath, ['--import', 'tsx', 'backend/main.ts'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PORT },
})
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => server.kill(signal))
server.on('exit', (code) => process.exit(code ?? 0))
