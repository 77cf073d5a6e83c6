/*
 * Uploads the work that was saved offline, row by row. Each file in `tables/` describes how the rows of a table are
 * sent; a new table needs only a new file there.
 *
 * The phone notes each step as soon as the server has confirmed it. Before the phone sends a record, it looks for that
 * record on the server. So an upload can stop at any point, and the next upload continues from there.
 */
import { reactive } from 'vue'
import { textOf } from '@/common/script/db/db'
import {
  AUTHOR_TYPE,
  noteAuthorStatement,
  inWriteQueue,
  localRecords,
  overwriteStatements,
  withoutNulls,
  FAILURE_TYPE,
} from '@/common/script/db/localRecords'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { readMediaRows, ensureMediaTable } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import {
  BASE_VERSION_TYPE,
  deleteMetadataStatement,
  isServerRecord,
  saveMetadataStatement,
  runStatementsOrThrow,
  notUploadedCondition,
  readMetadata,
  UNCONFIRMED_SAVES_TYPE,
} from './rowMetadata'
import {
  unchangedCondition,
  markDownloadedStatement,
  uploadStatusStatements,
  changeTrackingStatements,
} from './downloadMarks'
import { conflictChoicesOf, type Choice, type Chosen, type FieldLabels, type Stays } from '@/record/choices'
import { changedFieldNames, merge, mergeForSave, withFieldGroups, type FieldGroups } from '@/record/merge'
import { moveRangesToNewCodeStatements } from './drawnRanges'
import { uploadPendingFiles } from './sendFiles'
import {
  FilesNotUploadedError,
  UploadError,
  OPEN_CONFLICT_MESSAGE,
  type AskUser,
  type PendingRow,
  type UploadTable,
} from './uploadTable'
import { findUploadItems, type UploadItem } from './pendingUploads'

/**
 * Metadata type for the keys of all records that the last save of a row created or changed. Each of these records gets
 * the files of the row.
 */
const SAVED_KEYS_TYPE = 'sent'
/**
 * Metadata type that marks a row whose record is on the server, but perhaps not all of its files. These files are
 * uploaded even if an approval has made the record read-only meanwhile.
 */
const FILES_PENDING_TYPE = 'half'
/** Metadata type for the user's answers to some conflicts of a row, while other conflicts are still open. */
const ANSWERS_TYPE = 'chosen'

/**
 * Metadata type for the key that the server has given to an uploaded record in place of the phone's key. A form that is
 * still open may add files under the phone's key.
 */
const NEW_KEY_TYPE = 'moved'
const moveFilesToNewKeyStatement: Statement = {
  sql: `update mediaTable as m set unifiedcode = k.json ->> '$' from local_extra k
    where k.tbl = '${NEW_KEY_TYPE}' and k.guid = m.unifiedcode`,
}

/**
 * Sets the status “uploaded” for downloaded rows without changes, because a download stores them with the status of new
 * rows. Also moves files from the old key of a record to its new key.
 */
async function markUnchangedRows(): Promise<void> {
  await ensureMediaTable()
  await runStatementsOrThrow(moveFilesToNewKeyStatement)
  for (const { name, DTO } of Object.values(tableDefinitions)) {
    if (!('ISUPLOAD' in DTO)) continue
    const untouched = `update ${name} as t set ISUPLOAD = '2' where ${notUploadedCondition} and ${unchangedCondition(name)}`
    await runStatementsOrThrow(...changeTrackingStatements(name), { sql: untouched })
  }
}

// ---- Questions
export type Question =
  /** `all`: label of the button that also answers all further questions of this type. */
  | { text: string; yes: string; all?: string; answer(yes: boolean | 'all'): void }
  /**
   * A question about conflicts. `answer` gets one decision for each conflict, or `undefined` if the user decides later.
   */
  | {
      title: string
      choices: Choice[]
      /** Answers that the user has given to these conflicts in an earlier upload. */
      chosen: Chosen
      storeChosen(chosen: Chosen): void
      answer(stays: Stays[] | undefined): void
    }

const NO_FIELD_LABELS: FieldLabels = { name: () => undefined, show: (_, value) => textOf(value) }

async function readRow(table: string, guid: string): Promise<Row> {
  const row = await localRecords.find(table, 'GUID', guid)
  if (row === null) throw new UploadError('本地数据读取失败')
  if (!row) throw new UploadError('已从手机上删除')
  return row
}
/**
 * Overwrites a local row with `record`. `read`: the row as the upload has read it. Changes that the user has made since
 * then (`isChanged`) are kept, and sent with the next upload. `moreStatements` returns statements that run in the same
 * transaction.
 */
const overwriteRow = (
  table: string,
  record: Row,
  read: Row,
  together: FieldGroups,
  moreStatements: (isChanged: boolean) => Statement[],
) =>
  inWriteQueue(async () => {
    const now = await readRow(table, read.GUID)
    const isChanged = changedFieldNames(now, withoutNulls(read)).length > 0
    const merged = isChanged ? { ...mergeForSave(now, read, record, together), GUID: record.GUID } : record
    await runStatementsOrThrow(...overwriteStatements(table, merged, now), ...moreStatements(isChanged))
  })

// ---- Upload
/**
 * Whether the server responds at all. If the server responds, an error concerns only one record, and the upload
 * continues with the next record.
 */
const doesServerRespond = async () => Boolean(await user.WorkProgressCount(hazardToken()))

export interface UploadProgress {
  state: 'idle' | 'running' | 'stopping' | 'done' | 'stopped' | 'lost'
  total: number
  sent: number
  /** Name of the record that is being sent. */
  title: string
  failures: { title: string; reason: string }[]
  /** Messages about uploaded records, such as a changed code. */
  notices: { title: string; text: string }[]
  question?: Question
}

/**
 * The upload that was started last. This upload waits until the previous upload has finished its current row. This
 * upload also shows the open question of the previous upload, because the user may have closed the page with that
 * question.
 */
let latestUpload: { progress: UploadProgress; ended: Promise<void> }

/** Creates an upload for one page. `now`: the state that the page shows. */
export function createUpload() {
  const progress = reactive<UploadProgress>({ state: 'idle', total: 0, sent: 0, title: '', failures: [], notices: [] })

  const askQuestion = <T>(createQuestion: (answer: (answer: T) => void) => Question, postponed: T): Promise<T> =>
    new Promise((resolve) => {
      if (latestUpload.progress.state !== 'running') return resolve(postponed)
      latestUpload.progress.question = createQuestion((given) => {
        latestUpload.progress.question = undefined
        resolve(given)
      })
    })
  /** Types of questions that the user has answered with “all” during this upload. */
  const confirmedTypes = new Set<string | undefined>()
  const askYes: AskUser = async (text, yes, all) => {
    if (confirmedTypes.has(all)) return true
    const answer = await askQuestion<boolean | 'all'>((answer) => ({ text, yes, all, answer }), false)
    if (answer === 'all') confirmedTypes.add(all)
    return !!answer
  }

  /**
   * Merges the phone's changes into the server version, and asks the user about conflicts. `readOnlyReason`: why the record is
   * read-only on the server. `differs`: there is something to send.
   */
  async function mergeWithServer(
    from: UploadTable,
    row: PendingRow,
    serverVersion: Row,
    readOnlyReason: string | undefined,
    labels: FieldLabels,
  ): Promise<{ record: Row; differs: boolean }> {
    const { local, baseVersion = {} } = row
    const attempts = (await readMetadata<Row[]>(UNCONFIRMED_SAVES_TYPE, local.GUID)) ?? []
    const merged = merge(local, baseVersion, serverVersion, labels, attempts)
    const { record, knownServerVersion } = merged
    // Ask only about fields that a screen shows. In other fields the server's value is kept.
    const conflicts = merged.clashes.filter((fields) => fields.some(labels.name))
    // Report a read-only record only if something is left to send. An earlier upload may have saved everything,
    // although it got no response.
    if (readOnlyReason && (conflicts.length || changedFieldNames(record, serverVersion).length))
      throw new UploadError(readOnlyReason)
    if (conflicts.length) {
      const choices = conflictChoicesOf(conflicts, local, serverVersion, baseVersion, labels)
      const chosen = (await readMetadata<Chosen>(ANSWERS_TYPE, local.GUID)) ?? {}
      const storeChosen = (answers: Chosen) =>
        void database.batch([saveMetadataStatement(ANSWERS_TYPE, local.GUID, answers)])
      const question = { title: progress.title, choices, chosen, storeChosen }
      const answers = await askQuestion<Stays[] | undefined>((answer) => ({ ...question, answer }), undefined)
      if (!answers) throw new UploadError(OPEN_CONFLICT_MESSAGE)
      choices.forEach(({ fields, both = local }, at) => {
        const from = { mine: local, theirs: serverVersion, both }[answers[at]!]
        for (const field of fields) record[field] = from[field]
      })
    }
    // Store the user's answers before the save, so that the user is not asked again if the save fails.
    const guid = local.GUID
    await overwriteRow(from.table, { ...record, GUID: guid }, local, labels, () => [
      ...moveRangesToNewCodeStatements(local, record),
      saveMetadataStatement(BASE_VERSION_TYPE, guid, knownServerVersion),
      saveMetadataStatement(UNCONFIRMED_SAVES_TYPE, guid, [
        ...attempts,
        withFieldGroups(changedFieldNames(record, serverVersion), record, serverVersion, labels),
      ]),
      deleteMetadataStatement(guid, ANSWERS_TYPE),
    ])
    return { record, differs: changedFieldNames(record, knownServerVersion).length > 0 }
  }

  async function uploadRow(item: UploadItem): Promise<void> {
    const { uploadTable, guid, isRecordPending: changed, author } = item
    const { table } = uploadTable
    const local = await readRow(table, guid)
    const baseVersion = await readMetadata<Row>(BASE_VERSION_TYPE, guid)
    const addNotice = (text: string) => void progress.notices.push({ title: progress.title, text })
    const row: PendingRow = {
      local,
      baseVersion,
      wasOnServer: await isServerRecord(table, guid),
      author,
      askYesNo: askYes,
      addNotice,
    }
    const hadPendingFiles = await readMetadata(FILES_PENDING_TYPE, guid)
    const refusal = hadPendingFiles && !changed ? undefined : await uploadTable.whyReadOnly?.(row)
    if (refusal && !changed) throw new UploadError(refusal)

    let key = guid
    let keys = await readMetadata<string[]>(SAVED_KEYS_TYPE, guid)
    if (changed) {
      const labels = (await uploadTable.fieldLabels?.()) ?? NO_FIELD_LABELS
      const onServer = await uploadTable.findOnServer(row)
      const localRecord = withoutPhoneColumns(local)
      if (!onServer.serverVersion)
        await runStatementsOrThrow(saveMetadataStatement(BASE_VERSION_TYPE, guid, localRecord))
      const { record, differs } = onServer.serverVersion
        ? await mergeWithServer(uploadTable, row, onServer.serverVersion, refusal, labels).catch(async (error) => {
            // The record is read-only by now, so the new changes stay on the phone. But still upload the remaining
            // files of the earlier save.
            if (refusal && hadPendingFiles) await uploadRow({ ...item, isRecordPending: false })
            throw error
          })
        : { record: localRecord, differs: true }
      // Whether to save the record even if the server has the same values: only the response to a save contains the
      // keys that the pending files need.
      const needsKeys = async () =>
        !row.wasOnServer ||
        (!keys && !!uploadTable.recordKeyForFiles && (await readMediaRows(guid)).some(({ sent }) => !sent))
      const needsSave = !onServer.serverVersion || (!refusal && (differs || (await needsKeys())))
      const rowBefore = { ...record, GUID: guid }
      const sent = needsSave
        ? await uploadTable.saveOnServer(onServer.key, record, row, onServer.serverVersion)
        : undefined
      if (sent) keys = sent.keys
      const saved = sent?.row ?? rowBefore
      key = saved.GUID
      await overwriteRow(table, saved, rowBefore, labels, (isChanged) => [
        deleteMetadataStatement(
          guid,
          BASE_VERSION_TYPE,
          UNCONFIRMED_SAVES_TYPE,
          SAVED_KEYS_TYPE,
          AUTHOR_TYPE,
          FAILURE_TYPE,
        ),
        ...(key === guid ? [] : [saveMetadataStatement(NEW_KEY_TYPE, guid, key), moveFilesToNewKeyStatement]),
        saveMetadataStatement(BASE_VERSION_TYPE, key, withoutPhoneColumns(saved)),
        ...(keys ? [saveMetadataStatement(SAVED_KEYS_TYPE, key, keys)] : []),
        ...(uploadTable.recordKeyForFiles ? [saveMetadataStatement(FILES_PENDING_TYPE, key, true)] : []),
        markDownloadedStatement(table, key),
        ...(isChanged ? [noteAuthorStatement(key)] : []),
        ...uploadStatusStatements(uploadTable, saved, isChanged ? '3' : '2'),
      ])
    }
    let hasPendingFiles = false
    if (uploadTable.recordKeyForFiles)
      await uploadPendingFiles(key, keys ?? [uploadTable.recordKeyForFiles(local)].filter(Boolean)).catch((error) => {
        if (!(error instanceof FilesNotUploadedError)) throw error
        progress.failures.push({ title: progress.title, reason: error.reason })
        hasPendingFiles = error.canRetry
      })
    await runStatementsOrThrow(
      deleteMetadataStatement(key, FAILURE_TYPE, ...(hasPendingFiles ? [] : [FILES_PENDING_TYPE])),
    )
  }

  /**
   * Asks the user whether to upload what colleagues have saved on this phone. Returns the rows that stay on the phone.
   */
  async function findRowsToSkip(items: UploadItem[]): Promise<UploadItem[]> {
    const authors = new Map(items.flatMap(({ author }) => (author ? [[author.id, author.name] as const] : [])))
    const skipped: UploadItem[] = []
    for (const [id, name] of authors) {
      const rows = items.filter(({ author }) => author?.id === id)
      const text = `${name}在这部手机上还有 ${rows.length} 项数据没有上传。现在替他上传吗？上传后仍记在他的名下。`
      if (await askYes(text, '替他上传')) continue
      skipped.push(...rows)
      progress.failures.push({ title: name, reason: `${rows.length} 项数据留在手机上，等他自己上传` })
    }
    return skipped
  }

  async function uploadAll(all: UploadItem[]): Promise<UploadProgress['state']> {
    const skipped = await findRowsToSkip(all)
    const items = all.filter((item) => !skipped.includes(item))
    progress.total = items.length
    const groupOf = ({ uploadTable, groupKey }: UploadItem) => `${uploadTable.table} ${groupKey}`
    const failedGroups = new Set(skipped.map(groupOf))
    for (const item of items) {
      if (progress.state === 'stopping' || latestUpload.progress !== progress) return 'stopped'
      const { uploadTable, guid, groupKey, title } = item
      progress.title = title
      try {
        if (uploadTable.uploadedAfter?.some((table) => failedGroups.has(`${table} ${groupKey}`)))
          throw new UploadError('等它的调查表上传后才能上传')
        await uploadRow(item)
        progress.sent++
      } catch (error) {
        if (!(error instanceof UploadError)) throw error
        const { reason, canRetry } = error
        failedGroups.add(groupOf(item))
        progress.failures.push({ title, reason })
        if (!canRetry) await runStatementsOrThrow(saveMetadataStatement(FAILURE_TYPE, guid, reason))
        else if (!(await doesServerRespond())) return 'lost'
      }
    }
    return 'done'
  }

  async function uploadAfter(previous: Promise<void> | undefined): Promise<void> {
    await previous
    try {
      await markUnchangedRows()
      progress.state = await uploadAll(await findUploadItems())
    } catch (error) {
      // An unexpected error in one record must not hide the result of the upload.
      if (!(error instanceof UploadError)) reportError(error)
      progress.failures.push({
        title: progress.title || '本地数据',
        reason: error instanceof UploadError ? error.reason : '数据处理出错',
      })
      progress.state = 'stopped'
    }
  }

  return {
    progress,
    run(): Promise<void> {
      const previous: typeof latestUpload | undefined = latestUpload
      progress.state = 'running'
      progress.question = previous?.progress.question
      if (previous) previous.progress.question = undefined
      latestUpload = { progress, ended: uploadAfter(previous?.ended) }
      return latestUpload.ended
    },
    /** Stops the upload after the current row. The user can answer an open question in the next upload. */
    stop() {
      if (progress.state === 'running') progress.state = 'stopping'
      const { question } = progress
      if (question && 'yes' in question) question.answer(false)
      else question?.answer(undefined)
    },
  }
}

/** The record without the columns that only the phone has. */
function withoutPhoneColumns(row: Row): Row {
  const record = { ...row }
  for (const own of ['id', 'ISUPLOAD', 'DATASTATUS']) delete record[own]
  return record
}
