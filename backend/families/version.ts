/* The version that the server offers. The app requests it to find out whether there is an update. To try an update, put
   another version into the store. */
import { readFileSync } from 'node:fs'
import { apiResult } from '../reply'
import type { Family } from '../types'

const { version } = JSON.parse(readFileSync(new URL('../../package.json', import.meta.url), 'utf8')) as {
  version: string
}

const versions: Family = (server) => {
  server.seed((store) => store.put('version', 'id', { id: 1, VersionCode: version }))
  server.on('GET', '/api/ydxy/home/getAppBaseConfig', () =>
    apiResult({ url: '/', wgturl: '/', VersionCode: server.store.find('version', 'id', 1)?.VersionCode }),
  )
}

export default versions
