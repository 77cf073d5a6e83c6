/*
 * Uploads the work that was saved offline, row by row. `uploadRow.ts` uploads a single row, and `uploadDialog.ts` asks
 * the user the questions that come up. Each file in `tables/` describes how the rows of a table are sent; a new table
 * needs only a new file there.
 */
import { reactive } from 'vue'
import { FAILURE_ROW_TYPE } from '@/common/script/db/localRecords'
import { hazardToken } from '@/common/script/hazardToken'
import { user } from '@/common/script/user'
import { prepareUploadItems, type UploadItem } from './pendingUploads'
import { deleteMetadataStatement, runStatementsOrThrow, saveMetadataStatement } from './rowMetadata'
import { createUploadDialog, type UploadProgress } from './uploadDialog'
import { uploadRow } from './uploadRow'
import { UploadError, WaitingError } from './uploadTable'

/**
 * Whether the server responds at all. If the server responds, an error concerns only one record, and the upload
 * continues with the next record.
 */
const doesServerRespond = async () => Boolean(await user.WorkProgressCount(hazardToken()))

/** Reports an unexpected error, and replaces it by an `UploadError` with a reason for the user. */
function toUploadError(error: unknown): UploadError {
  if (error instanceof UploadError) return error
  reportError(error)
  return new UploadError('数据处理出错')
}

/** Stores why the upload of a row has failed, so that lists can show it. */
const storeFailure = (guid: string, error: UploadError) =>
  runStatementsOrThrow(
    error instanceof WaitingError
      ? deleteMetadataStatement(guid, FAILURE_ROW_TYPE)
      : saveMetadataStatement(FAILURE_ROW_TYPE, guid, error.reason),
  )

/**
 * Identifies the rows of one table for the same point, task or check. If one of them fails or is skipped, rows that must
 * be uploaded after this group stay on the phone, too.
 */
const groupOf = ({ uploadTable, groupKey }: UploadItem, table = uploadTable.table) => `${table} ${groupKey}`
const mustWaitFor = (item: UploadItem, failedGroups: Set<string>): boolean =>
  !!item.uploadTable.uploadedAfter?.some((table) => failedGroups.has(groupOf(item, table)))

// ---- One upload at a time
/** The upload that was started last. `ended` resolves when it no longer uploads any row. */
let latestUpload: { progress: UploadProgress; ended: Promise<void> } | undefined
/**
 * Starts an upload in place of the latest one. That one still finishes its current row, and `upload` has to wait for
 * `previousEnded`. If that row asks a question, the new upload shows the question.
 */
function startInPlaceOfLatest(
  progress: UploadProgress,
  upload: (previousEnded: Promise<void> | undefined) => Promise<void>,
): Promise<void> {
  const previous = latestUpload
  // The previous upload still has an open question if nobody has stopped it, because its page is still open.
  progress.question = previous?.progress.question
  if (previous) previous.progress.question = undefined
  latestUpload = { progress, ended: upload(previous?.ended) }
  return latestUpload.ended
}

/**
 * Creates an upload for one page, which shows its `progress`. `notices`: messages of the upload that it continues. The
 * user needs them at the end, too.
 */
export function createUpload(notices: UploadProgress['notices'] = []) {
  const progress = reactive<UploadProgress>({ state: 'idle', total: 0, sent: 0, title: '', failures: [], notices })
  const dialog = createUploadDialog(progress, () => latestUpload!.progress)

  /**
   * Asks the user whether to upload what colleagues have saved on this phone. Returns the rows that stay on the phone.
   */
  async function findRowsToSkip(items: UploadItem[]): Promise<UploadItem[]> {
    const authors = new Map(items.flatMap(({ author }) => (author ? [[author.id, author.name] as const] : [])))
    const skipped: UploadItem[] = []
    for (const [id, name] of authors) {
      const ofAuthor = items.filter(({ author }) => author?.id === id)
      const own = ofAuthor.some(({ isEditedByUser }) => isEditedByUser) ? '其中有您的修改。' : ''
      const text = `${name}在这部手机上还有 ${ofAuthor.length} 项数据没有上传。${own}现在替他上传吗？上传后仍记在他的名下。`
      if (await dialog.askYesNo(text, '替他上传')) continue
      skipped.push(...ofAuthor)
      progress.failures.push({ title: name, reason: `${ofAuthor.length} 项数据留在手机上，等他自己上传` })
    }
    return skipped
  }

  /** Uploads all rows, one after the other. Returns the state in which the upload ends. */
  async function uploadAll(pendingItems: UploadItem[]): Promise<UploadProgress['state']> {
    const skipped = await findRowsToSkip(pendingItems)
    const items = pendingItems.filter((item) => !skipped.includes(item))
    progress.total = items.length
    const failedGroups = new Set(skipped.map((item) => groupOf(item)))
    for (const item of items) {
      if (progress.state === 'stopping' || latestUpload?.progress !== progress) return 'stopped'
      Object.assign(progress, { title: item.title, guid: item.guid })
      const error = mustWaitFor(item, failedGroups)
        ? new WaitingError('等它的调查表上传后才能上传')
        : await uploadRow(item, dialog).then(() => undefined, toUploadError)
      if (!error) {
        progress.sent++
        continue
      }
      failedGroups.add(groupOf(item))
      progress.failures.push({ title: item.title, reason: error.reason })
      if (!error.isNoResponse) await storeFailure(item.guid, error)
      else if (!(await doesServerRespond())) return 'noResponse'
    }
    return 'done'
  }

  async function uploadAfter(previousUpload: Promise<void> | undefined): Promise<void> {
    await previousUpload
    try {
      progress.state = await uploadAll(await prepareUploadItems())
    } catch (error) {
      // An unexpected error must not hide the result of the upload.
      progress.failures.push({ title: progress.title || '本地数据', reason: toUploadError(error).reason })
      progress.state = 'stopped'
    }
  }

  return {
    progress,
    run(): Promise<void> {
      progress.state = 'running'
      return startInPlaceOfLatest(progress, uploadAfter)
    },
    /** Stops the upload after the current row. An open question counts as postponed: the next upload asks it again. */
    stop() {
      if (progress.state === 'running') progress.state = 'stopping'
      const { question } = progress
      if (question?.type === 'yesNo') question.answer(false)
      else question?.answer(undefined)
    },
  }
}
