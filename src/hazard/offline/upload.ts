/*
 * Brings the work that was done without a network onto the server, row by row. How the rows of a table go there is told
 * in tables/, one file each; a new file there is all that a further table needs. Every step is noted on the phone as
 * soon as the server has taken it, and nothing is sent anew before the server was asked whether it has it. So a run may
 * end anywhere, and the next one goes on from there.
 */
import { reactive } from 'vue'
import { textOf } from '@/common/script/db/db'
import { AUTHOR, localRecords, planTaken, REASON } from '@/common/script/db/localRecords'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { ask, CAME, dropBeside, keepBeside, note, notInStep, readBeside, TRIED } from './beside'
import { isUntouched, markDownloaded, watchChanges } from './downloaded'
import { choicesOf, type Choice, type Chosen, type Stays } from '@/record/choices'
import { changesIn, merge, withUnits } from '@/record/merge'
import { drawnFollow } from './drawnRanges'
import { sendFiles } from './sendFiles'
import { Trouble, UNCHOSEN, type Sending, type UploadTable } from './uploadTable'
import { findItems, type Item } from './waiting'

/** All records that the last save of a row made: its files belong to each. */
const SENT = 'sent'
/** The record is there and its files are on their way; by now the server may have closed it for an approval. */
const HALF = 'half'
/** What was chosen of values that both sides changed, while some are still open. */
const CHOSEN = 'chosen'

/** Rows that came from the server and were left alone are in step with it, whatever their status says. */
async function settle(): Promise<void> {
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    if (!('ISUPLOAD' in DTO)) continue
    const untouched = `update ${name} as t set ISUPLOAD = '2' where ${notInStep} and ${isUntouched(name)}`
    await note(...watchChanges(name), { sql: untouched })
  }
}

// ---- questions
export type Question =
  | { text: string; yes: string; answer(yes: boolean): void }
  /** One answer a choice. Nothing: later. */
  | {
      title: string
      choices: Choice[]
      /** Of an earlier time. */
      chosen: Chosen
      keep(chosen: Chosen): void
      answer(stays: Stays[] | undefined): void
    }

const isKnown = async (table: string, guid: string) =>
  (await ask('select 1 from local_downloads where tbl = ? and guid = ?', [table, guid])).length > 0

// ---- a run
/** A server that fails over one point may well take the next. */
const isServerThere = async () => Boolean(await user.WorkProgressCount(hazardToken()))

export interface Upload {
  state: 'idle' | 'running' | 'stopping' | 'done' | 'stopped' | 'lost'
  total: number
  sent: number
  /** What is being sent. */
  title: string
  troubles: { title: string; reason: string }[]
  question?: Question
}

export function createUpload() {
  const now = reactive<Upload>({ state: 'idle', total: 0, sent: 0, title: '', troubles: [] })

  const put = <T>(make: (answer: (given: T) => void) => Question, later: T): Promise<T> =>
    new Promise((resolve) => {
      if (now.state !== 'running') return resolve(later)
      now.question = make((given) => {
        now.question = undefined
        resolve(given)
      })
    })
  const askYes = (text: string, yes: string) => put<boolean>((answer) => ({ text, yes, answer }), false)

  /** Lays what was changed here over the server's record; nothing: there is no change to send. */
  async function combine(
    from: UploadTable,
    row: Sending,
    theirs: Row,
    refusal: string | undefined,
  ): Promise<Row | undefined> {
    const { own, came = {} } = row
    const words = (await from.words?.()) ?? {
      name: () => undefined,
      show: (_: string, value: unknown) => textOf(value),
    }
    const tried = (await readBeside<Row[]>(TRIED, own.GUID)) ?? []
    const { record, base, clashes } = merge(own, came, theirs, words, tried)
    // An earlier upload may have got there without an answer, and the server may have closed the record for it.
    if (refusal && (clashes.length || changesIn(record, theirs).length)) throw new Trouble(refusal)
    if (clashes.length) {
      const choices = choicesOf(clashes, own, theirs, came, words)
      const chosen = (await readBeside<Chosen>(CHOSEN, own.GUID)) ?? {}
      const keep = (now: Chosen) => void database.batch([keepBeside(CHOSEN, own.GUID, now)])
      const question = { title: now.title, choices, chosen, keep }
      const stays = await put<Stays[] | undefined>((answer) => ({ ...question, answer }), undefined)
      if (!stays) throw new Trouble(UNCHOSEN)
      choices.forEach(({ fields, both = own }, at) => {
        const from = { mine: own, theirs, both }[stays[at]!]
        for (const field of fields) record[field] = from[field]
      })
    }
    // Answered once, whatever becomes of the save.
    const guid = own.GUID
    await note(
      ...planTaken(from.table, { ...record, GUID: guid }, own),
      ...drawnFollow(own, record),
      keepBeside(CAME, guid, base),
      keepBeside(TRIED, guid, [...tried, withUnits(changesIn(record, theirs), record, theirs, words)]),
      dropBeside(guid, CHOSEN),
    )
    // Sent once more although the server has it: only the answer names the records that the files belong to.
    return !refusal && (changesIn(record, base).length || !row.known) ? record : undefined
  }

  async function sendRow({ from, guid, changed, author }: Item): Promise<void> {
    const { table } = from
    const own = await localRecords.find(table, 'GUID', guid)
    if (!own) throw new Trouble('本地数据读取失败')
    const came = await readBeside<Row>(CAME, guid)
    const row: Sending = { own, came, known: await isKnown(table, guid), author, ask: askYes }
    const refusal = (await readBeside(HALF, guid)) ? undefined : await from.refuses?.(row)
    if (refusal && !changed) throw new Trouble(refusal)

    let key = guid
    let keys = await readBeside<string[]>(SENT, guid)
    if (changed) {
      const there = await from.find(row)
      const whole = recordOf(own)
      if (!there.record) await note(keepBeside(CAME, guid, whole))
      const record = there.record ? await combine(from, row, there.record, refusal) : whole
      const sent = record && (await from.sends(there.key, record, row, there.record))
      if (sent) keys = sent.keys
      const before = (await localRecords.find(table, 'GUID', guid))!
      const now = sent?.row ?? before
      key = now.GUID
      await note(
        ...planTaken(table, now, before),
        { sql: 'update mediaTable set unifiedcode = ? where unifiedcode = ?', values: [key, guid] },
        ...inStep(from, now),
        dropBeside(guid, CAME, TRIED, SENT, AUTHOR, REASON),
        keepBeside(CAME, key, recordOf(now)),
        ...(keys ? [keepBeside(SENT, key, keys)] : []),
        ...(from.filesOf ? [keepBeside(HALF, key, true)] : []),
        markDownloaded(table, key),
      )
    }
    if (from.filesOf) await sendFiles(key, keys ?? [from.filesOf(own)].filter(Boolean))
    await note(dropBeside(key, AUTHOR, REASON, HALF))
  }

  /** What somebody else has written goes only when that is wanted. These are to stay. */
  async function leftToOthers(items: Item[]): Promise<Item[]> {
    const authors = new Map(items.flatMap(({ author }) => (author ? [[author.id, author.name] as const] : [])))
    const left: Item[] = []
    for (const [id, name] of authors) {
      const theirs = items.filter(({ author }) => author?.id === id)
      const text = `${name}在这部手机上还有 ${theirs.length} 项数据没有上传。现在替他上传吗？上传后仍记在他的名下。`
      if (await askYes(text, '替他上传')) continue
      left.push(...theirs)
      now.troubles.push({ title: name, reason: `${theirs.length} 项数据留在手机上，等他自己上传` })
    }
    return left
  }

  async function sendAll(all: Item[]): Promise<Upload['state']> {
    const left = await leftToOthers(all)
    const items = all.filter((item) => !left.includes(item))
    now.total = items.length
    const placeOf = ({ from, of }: Item) => `${from.table} ${of}`
    const stuck = new Set(left.map(placeOf))
    for (const item of items) {
      if (now.state === 'stopping') return 'stopped'
      const { from, guid, of, title } = item
      now.title = title
      try {
        if (from.after?.some((table) => stuck.has(`${table} ${of}`))) throw new Trouble('等它的调查表上传后才能上传')
        await sendRow(item)
        now.sent++
      } catch (error) {
        if (!(error instanceof Trouble)) throw error
        const { reason, lost } = error
        stuck.add(placeOf(item))
        now.troubles.push({ title, reason })
        if (!lost) await note(keepBeside(REASON, guid, reason))
        else if (!(await isServerThere())) return 'lost'
      }
    }
    return 'done'
  }

  return {
    now,
    async run(): Promise<void> {
      if (now.state === 'running' || now.state === 'stopping') return
      Object.assign(now, { state: 'running', total: 0, sent: 0, title: '', troubles: [] })
      try {
        await settle()
        now.state = await sendAll(await findItems())
      } catch (error) {
        // A fault in one point must not keep the person from seeing how it ended.
        if (!(error instanceof Trouble)) reportError(error)
        now.troubles.push({
          title: now.title || '本地数据',
          reason: error instanceof Trouble ? error.reason : '数据处理出错',
        })
        now.state = 'stopped'
      }
    },
    /** After what is on its way. */
    stop() {
      if (now.state === 'running') now.state = 'stopping'
      const { question } = now
      if (question && 'yes' in question) question.answer(false)
      else question?.answer(undefined)
    },
  }
}

/** The record without what only the phone knows about its row. */
function recordOf(row: Row): Row {
  const record = { ...row }
  for (const own of ['id', 'ISUPLOAD', 'DATASTATUS']) delete record[own]
  return record
}

/** The row, and the listed one that tells of it. */
const inStep = ({ table, listed, of }: UploadTable, row: Row): Statement[] => [
  { sql: `update ${table} set ISUPLOAD = '2' where GUID = ?`, values: [row.GUID] },
  ...(listed && row[of] ? [{ sql: `update ${listed} set ISUPLOAD = '2' where ${of} = ?`, values: [row[of]] }] : []),
]
