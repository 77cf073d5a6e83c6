/*
 * Brings the work that was done without a network onto the server, row by row. How the rows of a table go there is told
 * in tables/, one file each; a new file there is all that a further table needs. Every step is noted on the phone as
 * soon as the server has taken it, and nothing is sent anew before the server was asked whether it has it. So a run may
 * end anywhere, and the next one goes on from there.
 */
import { reactive } from 'vue'
import { textOf } from '@/common/script/db/db'
import { AUTHOR, authored, inTurn, localRecords, planTaken, readable, REASON } from '@/common/script/db/localRecords'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { localMedia, mediaTable } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { CAME, dropBeside, isKnown, keepBeside, note, notInStep, readBeside, TRIED } from './beside'
import { isUntouched, markDownloaded, markRow, watchChanges } from './downloaded'
import { choicesOf, type Choice, type Chosen, type FieldWords, type Stays } from '@/record/choices'
import { changesIn, merge, overTheirs, withUnits, type Together } from '@/record/merge'
import { rangesMoved } from './drawnRanges'
import { sendFiles } from './sendFiles'
import { Incomplete, Trouble, UNCHOSEN, type Ask, type Sending, type UploadTable } from './uploadTable'
import { findItems, type Item } from './waiting'

/** All records that the last save of a row made: its files belong to each. */
const SENT = 'sent'
/** The record is there and its files are on their way; by now the server may have closed it for an approval. */
const HALF = 'half'
/** What was chosen of values that both sides changed, while some are still open. */
const CHOSEN = 'chosen'

/** The key that the server has given a record, beside the one that it had here: a form may still be open under that. */
const MOVED = 'moved'
const filesFollow: Statement = {
  sql: `update mediaTable as m set unifiedcode = k.json ->> '$' from local_extra k
    where k.tbl = '${MOVED}' and k.guid = m.unifiedcode`,
}

/** Rows that came from the server and were left alone are in step with it, whatever their status says. */
async function settle(): Promise<void> {
  await mediaTable()
  await note(filesFollow)
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    if (!('ISUPLOAD' in DTO)) continue
    const untouched = `update ${name} as t set ISUPLOAD = '2' where ${notInStep} and ${isUntouched(name)}`
    await note(...watchChanges(name), { sql: untouched })
  }
}

// ---- questions
export type Question =
  /** `all`: the answer to all questions of that kind, if there are others. */
  | { text: string; yes: string; all?: string; answer(yes: boolean | 'all'): void }
  /** One answer a choice. Nothing: later. */
  | {
      title: string
      choices: Choice[]
      /** Of an earlier time. */
      chosen: Chosen
      keep(chosen: Chosen): void
      answer(stays: Stays[] | undefined): void
    }

const WORDLESS: FieldWords = { name: () => undefined, show: (_, value) => textOf(value) }

async function readRow(table: string, guid: string): Promise<Row> {
  const row = await localRecords.find(table, 'GUID', guid)
  if (row === null) throw new Trouble('本地数据读取失败')
  if (!row) throw new Trouble('已从手机上删除')
  return row
}
/**
 * Puts a record over its row. What was changed here since that was `read` stays on top of it, and goes up next time.
 * `more`: what is noted with it.
 */
const putOver = (
  table: string,
  record: Row,
  read: Row,
  together: Together,
  more: (isChanged: boolean) => Statement[],
) =>
  inTurn(async () => {
    const now = await readRow(table, read.GUID)
    const isChanged = changesIn(now, readable(read)).length > 0
    const whole = isChanged ? { ...overTheirs(now, read, record, together), GUID: record.GUID } : record
    await note(...planTaken(table, whole, now), ...more(isChanged))
  })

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
  /** What else is to be known in the end. */
  news: { title: string; text: string }[]
  question?: Question
}

/**
 * The one that was begun last. It waits for the row that the one before has on its way, and asks what that has to ask: its
 * person may have left the other.
 */
let latest: { now: Upload; ended: Promise<void> }

/** One run. */
export function createUpload() {
  const now = reactive<Upload>({ state: 'idle', total: 0, sent: 0, title: '', troubles: [], news: [] })

  const put = <T>(make: (answer: (given: T) => void) => Question, later: T): Promise<T> =>
    new Promise((resolve) => {
      if (latest.now.state !== 'running') return resolve(later)
      latest.now.question = make((given) => {
        latest.now.question = undefined
        resolve(given)
      })
    })
  /** Kinds of questions that are answered for this run. */
  const agreed = new Set<string | undefined>()
  const askYes: Ask = async (text, yes, all) => {
    if (agreed.has(all)) return true
    const given = await put<boolean | 'all'>((answer) => ({ text, yes, all, answer }), false)
    if (given === 'all') agreed.add(all)
    return !!given
  }

  /** Lays what was changed here over the server's record. */
  async function combine(
    from: UploadTable,
    row: Sending,
    theirs: Row,
    refusal: string | undefined,
    words: FieldWords,
  ): Promise<{ record: Row; differs: boolean }> {
    const { own, came = {} } = row
    const tried = (await readBeside<Row[]>(TRIED, own.GUID)) ?? []
    const merged = merge(own, came, theirs, words, tried)
    const { record, base } = merged
    // Nobody can choose between two values of what no screen shows: the server's stays.
    const clashes = merged.clashes.filter((fields) => fields.some(words.name))
    // An earlier upload may have got there without an answer, and the server may have closed the record for it.
    if (refusal && (clashes.length || changesIn(record, theirs).length)) throw new Trouble(refusal)
    if (clashes.length) {
      const choices = choicesOf(clashes, own, theirs, came, words)
      const chosen = (await readBeside<Chosen>(CHOSEN, own.GUID)) ?? {}
      const keep = (soFar: Chosen) => void database.batch([keepBeside(CHOSEN, own.GUID, soFar)])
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
    await putOver(from.table, { ...record, GUID: guid }, own, words, () => [
      ...rangesMoved(own, record),
      keepBeside(CAME, guid, base),
      keepBeside(TRIED, guid, [...tried, withUnits(changesIn(record, theirs), record, theirs, words)]),
      dropBeside(guid, CHOSEN),
    ])
    return { record, differs: changesIn(record, base).length > 0 }
  }

  async function sendRow(item: Item): Promise<void> {
    const { from, guid, changed, author } = item
    const { table } = from
    const own = await readRow(table, guid)
    const came = await readBeside<Row>(CAME, guid)
    const tell = (text: string) => void now.news.push({ title: now.title, text })
    const row: Sending = { own, came, known: await isKnown(table, guid), author, ask: askYes, tell }
    const wasHalf = await readBeside(HALF, guid)
    const refusal = wasHalf && !changed ? undefined : await from.refuses?.(row)
    if (refusal && !changed) throw new Trouble(refusal)

    let key = guid
    let keys = await readBeside<string[]>(SENT, guid)
    if (changed) {
      const words = (await from.words?.()) ?? WORDLESS
      const there = await from.find(row)
      const whole = recordOf(own)
      if (!there.record) await note(keepBeside(CAME, guid, whole))
      const { record, differs } = there.record
        ? await combine(from, row, there.record, refusal, words).catch(async (error) => {
            // The files of what was sent before go on without the new words.
            if (refusal && wasHalf) await sendRow({ ...item, changed: false })
            throw error
          })
        : { record: whole, differs: true }
      // Sent once more although the server has it: only the answer names the records that the files belong to.
      const isUnnamed = async () =>
        !row.known || (!keys && !!from.filesOf && (await localMedia(guid)).some(({ sent }) => !sent))
      const goes = !there.record || (!refusal && (differs || (await isUnnamed())))
      const read = { ...record, GUID: guid }
      const sent = goes ? await from.sends(there.key, record, row, there.record) : undefined
      if (sent) keys = sent.keys
      const saved = sent?.row ?? read
      key = saved.GUID
      await putOver(table, saved, read, words, (isChanged) => [
        dropBeside(guid, CAME, TRIED, SENT, AUTHOR, REASON),
        ...(key === guid ? [] : [keepBeside(MOVED, guid, key), filesFollow]),
        keepBeside(CAME, key, recordOf(saved)),
        ...(keys ? [keepBeside(SENT, key, keys)] : []),
        ...(from.filesOf ? [keepBeside(HALF, key, true)] : []),
        markDownloaded(table, key),
        ...(isChanged ? [authored(key)] : []),
        ...markRow(from, saved, isChanged ? '3' : '2'),
      ])
    }
    let isHalf = false
    if (from.filesOf)
      await sendFiles(key, keys ?? [from.filesOf(own)].filter(Boolean)).catch((error) => {
        if (!(error instanceof Incomplete)) throw error
        now.troubles.push({ title: now.title, reason: error.reason })
        isHalf = error.lost
      })
    await note(dropBeside(key, REASON, ...(isHalf ? [] : [HALF])))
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
      if (now.state === 'stopping' || latest.now !== now) return 'stopped'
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

  async function runAfter(before: Promise<void> | undefined): Promise<void> {
    await before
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
  }

  return {
    now,
    run(): Promise<void> {
      const before: typeof latest | undefined = latest
      now.state = 'running'
      now.question = before?.now.question
      if (before) before.now.question = undefined
      latest = { now, ended: runAfter(before?.ended) }
      return latest.ended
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
