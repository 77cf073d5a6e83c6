/* Hands the device's storage to the browser tests. */
import '@/theme.css'
import { database, setUpDatabase } from '@/platform/db'

const report = document.querySelector('#report')!

setUpDatabase({
  name: 'test.db',
  shipped: './shipped.db',
  complete: 'select 1 from whole',
  prepare: (db) => db.run({ sql: 'create table if not exists made (id integer primary key, text)' }),
  report: (text) => (report.textContent = text),
})

Object.assign(window, { database })
