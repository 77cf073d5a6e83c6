/*
 * Makes the initial phone database, which phones download for offline work, and writes it to the standard output. It
 * contains the administrative divisions down to the towns, the code lists of the hazard side, and the known hazard
 * points. With a folder as its argument, the script reads the lists and points of a deployment from that folder.
 * Without an argument, it takes those of the stand-in.
 */
import { existsSync } from 'node:fs'
import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { hazardDictionaries } from '../backend/seed/dictionaries'
import { findDivisionsBelow, type Division } from '../backend/families/regions'
import { seedHazards } from '../backend/seed/hazards'
import { Store } from '../backend/store'
import {
  createTableStatement,
  indexStatements,
  tableDefinitions,
  tablesExceptUser,
} from '../src/common/script/db/tableDefinitions'
import { readDeploymentData } from './deploymentData'

type CodeLists = Record<string, Record<string, string | null>>
function readData(folder: string | undefined): { codeLists: CodeLists; points: object[] } {
  if (folder && existsSync(folder)) return readDeploymentData(folder)
  if (folder) return { codeLists: hazardDictionaries, points: [] }
  const store = new Store()
  seedHazards(store)
  return { codeLists: hazardDictionaries, points: store.rows('HAZARDBASICINFO') }
}
let data
try {
  data = readData(process.argv[2])
} catch (error) {
  console.error((error as Error).message)
  process.exit(1)
}
const { codeLists, points } = data

const sqlite3 = await sqlite3InitModule()
const db = new sqlite3.oo1.DB(':memory:')

function insertRows(table: string, rows: (string | null)[][]): void {
  if (!rows.length) return
  const insert = db.prepare(`insert into ${table} values (${rows[0].map(() => '?').join()})`)
  for (const row of rows) insert.bind(row).stepReset()
  insert.finalize()
}

// Database pages of 8 kB are faster on phones: storing thousands of records needs fewer write operations.
db.exec('pragma page_size = 8192; begin')

// The primary key begins with the parent, because the app mostly reads all divisions of a parent. The index finds
// provinces, cities and counties by their own code.
db.exec(`create table lr_base_area (
    F_AREAID varchar(255), F_AREACODE varchar(255), F_AREANAME varchar(255), F_PARENTID varchar(255),
    primary key (F_PARENTID, F_AREAID)) without rowid;
  create index lr_base_area_code on lr_base_area (F_AREACODE) where length(F_AREACODE) = 6`)
const below = (code: string): Division[] => findDivisionsBelow(code).flatMap((area) => [area, ...below(area.code)])
const areas = below('0').sort((a, b) => (a.parent + a.code < b.parent + b.code ? -1 : 1))
insertRows(
  'lr_base_area',
  areas.map(({ code, name, parent }) => [code, code, name, parent]),
)

db.exec(`create table BASE_DATAITEM (F_ITEMID varchar(255) primary key, F_ITEMCODE varchar(255));
  create table BASE_DATAITEMDETAIL (F_ITEMID varchar(255), F_ITEMVALUE varchar(255), F_ITEMNAME varchar(255));
  create index BASE_DATAITEMDETAIL_ITEM on BASE_DATAITEMDETAIL (F_ITEMID)`)
const listNames = Object.keys(codeLists)
insertRows(
  'BASE_DATAITEM',
  listNames.map((code, i) => [String(i + 1), code]),
)
insertRows(
  'BASE_DATAITEMDETAIL',
  listNames.flatMap((code, i) => Object.entries(codeLists[code]).map(([value, name]) => [String(i + 1), value, name])),
)

// Add the empty tables for the user's records, so that the app doesn't have to create them at its first start.
for (const { name, DTO } of tablesExceptUser)
  db.exec([createTableStatement(name, DTO, true), ...indexStatements(name, DTO)].join(';'))

const columns = Object.keys(tableDefinitions.tbl_hazardbasicinfo_history.DTO)
db.exec(`${createTableStatement('tbl_hazardbasicinfo', tableDefinitions.tbl_hazardbasicinfo_history.DTO, false)};
  create index tbl_hazardbasicinfo_code on tbl_hazardbasicinfo (UNIFIEDCODE)`)
insertRows(
  'tbl_hazardbasicinfo',
  points.map((point) => {
    const row = { ...point, ISUPLOAD: '2', DATASTATUS: '4' }
    return columns.map((column) => String(row[column as keyof typeof row] ?? ''))
  }),
)

// Create this table last. The app reads its row to find out whether the file is complete.
db.exec(`create table shipped_complete (whole); insert into shipped_complete values (1); commit`)

process.stdout.write(sqlite3.capi.sqlite3_js_db_export(db.pointer!))
