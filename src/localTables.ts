import type { App } from 'vue'
import { db } from './common/script/db/db'
import { localCommon } from './common/script/db/localCommon'
import { tableDefinitions } from './common/script/db/tableDefinitions'

const members = { $db: db, $table: tableDefinitions }

/** Sets up the phone database. Called after the first page has opened, because that page doesn't use the database. */
export function setUpLocalTables(app: App): void {
  Object.assign(app.config.globalProperties, members)
  localCommon.initDataBase()
}

declare module 'vue' {
  interface ComponentCustomProperties {
    $db: typeof db
    $table: typeof tableDefinitions
  }
}
