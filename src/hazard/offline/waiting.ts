/* What lies on the phone and has not gone to the server, in the order in which it goes. */
import { textOf } from '@/common/script/db/db'
import { AUTHOR, REASON } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { mediaTable } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import { notInStep, readRows } from './beside'
import { isUntouched, watchChanges } from './downloaded'
import type { Person, UploadTable } from './uploadTable'

const found = import.meta.glob<UploadTable | UploadTable[]>('./tables/*.ts', { eager: true, import: 'default' })

/** In the order in which they are sent. */
const tables: UploadTable[] = []
for (let rest = Object.values(found).flat(); rest.length;) {
  const isFree = ({ after = [] }: UploadTable) => !rest.some(({ table }) => after.includes(table))
  const next = rest.filter(isFree)
  if (!next.length) throw new Error(`These wait for each other: ${rest.map(({ table }) => table)}`)
  tables.push(...next)
  rest = rest.filter((table) => !next.includes(table))
}

/** Those with a list of their own. */
export const shownTables = tables.flatMap(({ table, shown }) => (shown ? [{ table, ...shown }] : []))

/** All photos of a season are gone through once, not once a record. */
const hasFiles = 't.GUID in (select unifiedcode from mediaTable where sent is null)'
/** What was only downloaded does not count. */
const waits = ({ table, filesOf }: UploadTable) =>
  `((${notInStep} and not ${isUntouched(table)}) ${filesOf ? `or ${hasFiles}` : ''})`
const watched = () => tables.flatMap(({ table }) => watchChanges(table))
const beside = (what: string) => `(select json from local_extra where tbl = '${what}' and guid = t.GUID)`
const writer = ({ writtenBy }: UploadTable) => (writtenBy ? `t.${writtenBy}` : 'null')

/** Tells who wrote a row, when it was somebody else than who is signed in. */
async function othersOnPhone() {
  // The table comes with the first person who may work without a network.
  const ran = await database.run({ sql: 'select userID as id, username as name from user' })
  const known = ran.ok ? (ran.rows as Person[]) : []
  return (author: string | null, writer: string | null): Person | undefined => {
    const person: Person | undefined = author ? JSON.parse(author) : known.find(({ id }) => id === writer)
    return person && person.id !== session.userId() ? person : undefined
  }
}

export interface Item {
  from: UploadTable
  guid: string
  title: string
  /** Names what it belongs to. */
  of: string
  /** The row itself, not only its files. */
  changed: boolean
  /** Written by somebody else than who is signed in. */
  author?: Person
}
export async function findItems(): Promise<Item[]> {
  await mediaTable()
  const other = await othersOnPhone()
  const items: Item[] = []
  for (const from of tables) {
    const rows = await readRows(
      `select t.*, ${notInStep} as changed, ${beside(AUTHOR)} as author, ${writer(from)} as writer
      from ${from.table} t where ${waits(from)} order by t.id`,
    )
    for (const row of rows)
      items.push({
        from,
        guid: row.GUID,
        title: await from.title(row),
        of: textOf(row[from.of]),
        changed: Boolean(row.changed),
        author: other(row.author, row.writer),
      })
  }
  return items
}

/** How many they are. */
export async function countWaiting(): Promise<number> {
  await mediaTable()
  const count = (from: UploadTable) => `(select count(*) from ${from.table} t where ${waits(from)})`
  const ran = await database.batch([...watched(), { sql: `select ${tables.map(count).join(' + ')} as number` }])
  return ran.ok ? ran.rows[0]!.number : 0
}

/**
 * Whether what this person has saved for it without a network has still to go up. It goes on on the phone until then, with
 * a network as well: written anew on the server, it would stand against the first.
 */
export async function isUnsent(table: string, of = ''): Promise<boolean> {
  if (!of) return false
  await database.batch(watchChanges(table))
  const found = await database.run({
    sql: `select ${beside(AUTHOR)} as author from ${table} t
      where t.${tables.find((one) => one.table === table)!.of} = ? and ${notInStep} and not ${isUntouched(table)}`,
    values: [of],
  })
  return found.ok && found.rows.some(({ author }) => !author || JSON.parse(author).id === session.userId())
}

/** The same, asked with a network: without one everything goes on there. */
export const goesOnHere = async (...work: Parameters<typeof isUnsent>): Promise<boolean> =>
  session.mode === 'online' && isUnsent(...work)

export interface Waiting {
  /** Name of somebody else who wrote it. */
  author?: string
  reason?: string
}
/** For lists, by what it belongs to: the code of a point, the key of a task. */
export async function findWaiting(): Promise<Map<string, Waiting>> {
  await mediaTable()
  await database.batch(watched())
  const other = await othersOnPhone()
  const waiting = new Map<string, Waiting>()
  for (const from of tables) {
    const ran = await database.run({
      sql: `select t.${from.of} as of, ${beside(AUTHOR)} as author, ${writer(from)} as writer, ${beside(REASON)} as reason
        from ${from.table} t where ${waits(from)}`,
    })
    for (const { of, author, writer, reason } of ran.ok ? ran.rows : []) {
      const before = waiting.get(of)
      waiting.set(of, {
        author: before?.author ?? other(author, writer)?.name,
        reason: before?.reason ?? (reason ? JSON.parse(reason) : undefined),
      })
    }
  }
  return waiting
}
