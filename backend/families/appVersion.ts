/* Which version of the app is current. */
import { readFileSync } from 'node:fs'
import { apiResult } from '../reply'
import type { Family } from '../types'

const { version } = JSON.parse(readFileSync(new URL('../../package.json', import.meta.url), 'utf8')) as {
  version: string
}

const appVersion: Family = (server) => {
  server.seed((store) => store.put('appVersion', 'id', { id: 1, VersionCode: version, url: '', wgturl: '' }))
  server.on('GET', '/api/ydxy/home/getAppBaseConfig', () => apiResult(server.store.find('appVersion', 'id', 1)))
}

export default appVersion
