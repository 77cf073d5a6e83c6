/* `npm start`: installs what is missing, builds the client, and serves it with the stand-in back-end. */
import { spawn } from 'node:child_process'
import { build } from './build.js'
import { install, root } from './install.js'

install()
console.log('Building the client ...')
if (!build()) process.exit(1)

const server = spawn(process.execPath, ['--import', 'tsx', 'backend/main.ts'], { cwd: root, stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => server.kill(signal))
server.on('exit', (code) => process.exit(code ?? 0))
