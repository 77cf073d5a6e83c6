/*
 * How every save works: it keeps what colleagues have changed since the record was opened. After a lost response it
 * does not store a record twice, unless the record is new and its store has no `find`. Stores only send the record.
 * Some of them need several requests for that: the steps (`runStep`).
 *
 * `SaveProgress` tells the next save what the server may already have. The draft contains it:
 *
 * | request         | outcome or result                       | kept in | the next save                               |
 * | --------------- | --------------------------------------- | ------- | ------------------------------------------- |
 * | new record      | `noResponse: 'sent'` or `isPartlySaved` | `tries` | first looks for the record on the server    |
 * | existing record | `noResponse: 'sent'` or `isPartlySaved` | `tries` | knows that these values are the user's own  |
 * | either          | any other failure                       | -       | sends the record again                      |
 * | step            | `undefined`: no response                | `sent`  | first looks for the result on the server    |
 * | step            | `false`: refused                        | -       | sends the step again                        |
 * | step            | any other result                        | `steps` | skips the step, unless its data has changed |
 *
 * After a successful save, the caller deletes the progress. The attempts in `tries` are also used when a draft is
 * restored (applyDraft.ts), and by the later upload if the form continues offline (`unconfirmedRecords` in store.ts).
 */
import { timeText } from '@/core/dates'
import { alreadySavedText } from '@/core/unconfirmed'
import type { Row } from '@/platform/types'
import { mergeForSave, pickFieldsWithGroups, type FieldGroups } from '../merge'
import { changedFieldValues } from './changedFields'
import {
  outdatedOutcome,
  refusedOutcome,
  stoppedOutcome,
  notSentOutcome,
  type FindSent,
  type FoundRecord,
  type OpenedForm,
  type Outcome,
  type SaveContext,
  type SaveMethod,
  type SearchResult,
  type UnconfirmedRequest,
} from './store'

/**
 * An attempt to save that may have stored the record: it got no response, or failed only after the record was stored.
 * Drafts on phones contain `SaveAttempt` and `SaveProgress`, so the names of their fields can't change.
 */
export interface SaveAttempt extends UnconfirmedRequest {
  /**
   * Fields that the user had changed, with their values. `data` contains the whole new record, and is empty for an
   * existing record.
   */
  typed: Row
  /** Values that the store sent in place of the form's own values. */
  as?: Row
  /** Names of the files that belonged to the record when it was sent. */
  files?: string[]
  /** The user has said that the current input is another record, not a change of this attempt. */
  other?: true
  /** The user knows whether this attempt has arrived. */
  told?: true
}
/** Returns the fields that an attempt may have changed on the server. */
export const fieldsChangedByAttempt = ({ typed, as }: SaveAttempt): Row => ({ ...typed, ...as })
/** Progress of a save that has not succeeded yet, over all its attempts. */
export interface SaveProgress {
  /** For each finished step: its data and its result. */
  steps: { [name: string]: { data: string; result: unknown } }
  /** For each step: its requests that got no response. */
  sent: { [name: string]: UnconfirmedRequest<never>[] }
  /** Attempts to save the record itself. */
  tries: SaveAttempt[]
}
export const emptyProgress = (): SaveProgress => ({ steps: {}, sent: {}, tries: [] })
export const hasProgress = ({ steps, sent, tries }: SaveProgress): boolean =>
  [steps, sent, tries].some((one) => Object.keys(one).length > 0)
/** Whether a save was sent, and the user does not know whether it has reached the server. */
export const isUnconfirmed = ({ sent, tries }: SaveProgress): boolean =>
  tries.some(({ told }) => !told) || Object.values(sent).flat().length > 0

export interface StoredProgress {
  progress: SaveProgress
  /**
   * Stores the progress, so that it survives when the phone closes the app. Wait for this function before each request,
   * because the phone may close the app during the request.
   */
  storeProgress(): Promise<unknown>
}
/** What every save needs, besides the record. */
export interface SaveSetup extends StoredProgress {
  method: SaveMethod
  fieldGroups: FieldGroups
  /** Arguments: `existingKey` and `at` of the context. */
  createContext(existingKey?: string, at?: string): SaveContext
}

interface ArrivedAttempt<A, Found> {
  attempt: A
  found: Found
}
/** Finds the newest attempt that has arrived at the server. */
export async function findArrivedAttempt<A, Found extends object>(
  attempts: A[],
  find: ((attempt: A) => Promise<SearchResult<Found>>) | undefined,
): Promise<SearchResult<ArrivedAttempt<A, Found>>> {
  if (!find) return 'absent'
  for (const attempt of [...attempts].reverse()) {
    const found = await find(attempt)
    if (found === 'noResponse') return 'noResponse'
    if (found !== 'absent') return { attempt, found }
  }
  return 'absent'
}

/**
 * What the `send` of a step returns. `false`: the server refused the request. `undefined`: any other failure, so the
 * request may have arrived.
 */
type StepResponse<T> = T | false | undefined
const dataAsText = (data: unknown) => JSON.stringify(data ?? null)
/** Returns the function that runs the steps of a save: see `SaveContext.runStep`. */
export function createStepRunner({ progress, storeProgress }: StoredProgress): SaveContext['runStep'] {
  /** Sends a step, and remembers the request until the server has answered it. */
  async function sendStep<T>(name: string, data: unknown, send: () => Promise<StepResponse<T>>) {
    const earlierRequests = progress.sent[name] ?? []
    progress.sent[name] = [...earlierRequests, { data, at: timeText() } as UnconfirmedRequest<never>]
    await storeProgress()
    const result = await send()
    if (result === false) {
      progress.sent[name] = earlierRequests
      void storeProgress()
    }
    return result
  }
  function finishStep<T>(name: string, dataText: string, result: T): T {
    delete progress.sent[name]
    progress.steps[name] = { data: dataText, result }
    void storeProgress()
    return result
  }

  return async <D, T>(
    name: string,
    data: D,
    send: (earlierResult: T | undefined) => Promise<StepResponse<T>>,
    find?: FindSent<D, { result: T }>,
  ) => {
    const dataText = dataAsText(data)
    const earlierRun = progress.steps[name] as { data: string; result: T } | undefined
    const unconfirmedRequests: UnconfirmedRequest<D>[] = progress.sent[name] ?? []
    if (earlierRun?.data === dataText && !unconfirmedRequests.length) return earlierRun.result
    const arrived = await findArrivedAttempt(unconfirmedRequests, find)
    if (arrived === 'noResponse') return undefined
    if (arrived !== 'absent' && dataAsText(arrived.attempt.data) === dataText)
      return finishStep(name, dataText, arrived.found.result)

    const earlierResult = arrived === 'absent' ? earlierRun?.result : arrived.found.result
    const sendData = () => send(earlierResult)
    // Without `find`, no later save could use the request.
    const result = await (find ? sendStep(name, data, sendData) : sendData())
    return result === undefined || result === false ? undefined : finishStep(name, dataText, result)
  }
}

/**
 * Adds an attempt to the progress, and then sends the record. Removes the attempt again if the server has certainly not
 * stored the record.
 */
async function sendAsAttempt(
  { progress, storeProgress }: StoredProgress,
  attempt: SaveAttempt,
  send: () => Promise<Outcome>,
): Promise<Outcome> {
  progress.tries.push(attempt)
  await storeProgress()
  const outcome = await send()
  if (!outcome.ok && outcome.noResponse !== 'sent' && !outcome.isPartlySaved) {
    progress.tries = progress.tries.filter((one) => one !== attempt)
    void storeProgress()
  }
  return outcome
}
/** If the save succeeded, adds the whole saved record to the outcome. */
const withSavedRecord = (record: Row, outcome: Outcome): Outcome =>
  outcome.ok ? { ...outcome, record: { ...record, ...outcome.record } } : outcome

export const RECORD_GONE_MESSAGE = '服务器上已经没有这条记录，可能已被他人删除。已填写的内容会保留。'

/** An existing record to save. `record` already contains the user's changes; `baseVersion` shows which they are. */
export interface RecordChange {
  record: Row
  baseVersion: Row
  /** Reads the server version. `gone`: the record was deleted since it was opened. */
  readServerVersion(): Promise<(OpenedForm & { gone?: boolean }) | undefined>
}

/**
 * Saves an existing record, and keeps what colleagues have changed since it was opened. If the user and a colleague
 * have changed the same field, the user's value is saved. Nothing is sent if the record was deleted or has become
 * read-only.
 */
export async function saveExistingRecord(
  setup: SaveSetup,
  { record, baseVersion, readServerVersion }: RecordChange,
): Promise<Outcome> {
  const { method, progress, fieldGroups } = setup
  const context = setup.createContext()
  const current = await readServerVersion()
  if (!current) return notSentOutcome
  if (current.refused) return refusedOutcome(current.refused)
  if (current.readOnlyBecause) return outdatedOutcome(current.readOnlyBecause)
  if (current.gone) return stoppedOutcome(RECORD_GONE_MESSAGE)
  const sentValues = progress.tries.map(fieldsChangedByAttempt)
  const merged = current.record ? mergeForSave(record, baseVersion, current.record, fieldGroups, sentValues) : record
  const changedFields = Object.keys(changedFieldValues(record, baseVersion))
  const typed = pickFieldsWithGroups(changedFields, record, baseVersion, fieldGroups)
  const send = () => method.save(merged, context)
  const outcome = await sendAsAttempt(setup, { data: {}, typed, at: context.at }, send)
  return withSavedRecord(merged, outcome)
}

/** A new record, with the fields that the user has typed. */
export interface RecordToAdd {
  record: Row
  typed: Row
  /** Names of the files that are uploaded after the save of the record. */
  files?: string[]
  /** Fields with photos, which are uploaded separately. */
  photoFields?: string[]
}
/** Whether the current input, apart from photos, is the same as in an earlier attempt. */
const isSameInput = ({ record, typed, photoFields = [] }: RecordToAdd, attempt: SaveAttempt) =>
  [changedFieldValues(typed, attempt.data), changedFieldValues(attempt.typed, record)]
    .flatMap(Object.keys)
    .every((field) => photoFields.includes(field))

/**
 * Returns the outcome for a record that can exist only once and that an earlier attempt has already created. If the
 * input has changed since that attempt, the message says that the change was not submitted.
 */
function alreadyCreatedOutcome(
  method: SaveMethod,
  newRecord: RecordToAdd,
  { attempt, found }: ArrivedAttempt<SaveAttempt, FoundRecord>,
): Outcome {
  const keys = [found.key]
  if (isSameInput(newRecord, attempt)) return { ok: true, keys }
  const name = method.nameOf?.(attempt.data) ?? '内容'
  const message = `${alreadySavedText(name)}。这次的修改没有提交。`
  return { ok: false, message, withoutPrefix: true, earlierKeys: keys }
}

/** Merges the input into the record that an earlier attempt has created. */
function mergeWithCreatedRecord({ progress, fieldGroups }: SaveSetup, input: Row, created: Row | undefined): Row {
  if (!created) return input
  const sentRecords = progress.tries.map(({ data, as }) => ({ ...data, ...as }))
  // Take the first attempt as the base version. Later attempts may not have arrived, so their changes are sent again.
  return mergeForSave(input, sentRecords[0]!, created, fieldGroups, sentRecords)
}

/**
 * Sends a new record as an attempt. `existingKey`: key of the record that an earlier attempt has created and that this
 * save changes. `merged`: the record with changes by colleagues.
 */
async function sendNewRecord(
  setup: SaveSetup,
  newRecord: RecordToAdd,
  existingKey = '',
  merged = newRecord.record,
): Promise<Outcome> {
  const { method, progress } = setup
  const at = timeText()
  const attempt: SaveAttempt = { data: newRecord.record, typed: newRecord.typed, files: newRecord.files, at }
  const send = () => method.save(merged, setup.createContext(existingKey, at))
  // Without `find`, no later save could use the attempt. If the response is lost, a retry may store a second record.
  if (!method.find) return withSavedRecord(merged, await send())
  const outcome = await sendAsAttempt(setup, attempt, send)
  if (outcome.ok && outcome.keys[0] === '' && newRecord.files?.length) {
    // Some servers do not return the record key. Look it up, because the files are stored under this key.
    const saved = await findArrivedAttempt([attempt], method.find)
    if (saved === 'absent' || saved === 'noResponse') return { ok: false, message: '', noResponse: 'sent' }
    outcome.keys = [saved.found.key]
  }
  const isRefused = !outcome.ok && !outcome.noResponse
  if (isRefused && method.appendOnly === 'one') {
    // Only one record can exist. The server may have refused this save because an earlier attempt has arrived in the
    // meantime. Then the record of the earlier attempt counts.
    const arrivedLate = await findArrivedAttempt(progress.tries, method.find)
    if (arrivedLate !== 'absent' && arrivedLate !== 'noResponse')
      return alreadyCreatedOutcome(method, newRecord, arrivedLate)
  }
  return withSavedRecord(merged, outcome)
}

/**
 * Makes the input a second record, and returns it. `false`: the user does not want to send a second record. The first
 * record was saved and can't be changed any more.
 */
type PrepareSecondRecord = (firstKey: string, firstAttempt: SaveAttempt) => Promise<RecordToAdd | false>

/** Sends the input as a second record, if it differs from the first record and the user wants that. */
async function saveSecondRecord(
  setup: SaveSetup,
  newRecord: RecordToAdd,
  { attempt, found }: ArrivedAttempt<SaveAttempt, FoundRecord>,
  prepareSecondRecord: PrepareSecondRecord,
): Promise<Outcome> {
  const { progress, storeProgress } = setup
  if (!attempt.other && isSameInput(newRecord, attempt)) return { ok: true, keys: [found.key] }
  const secondRecord = await prepareSecondRecord(found.key, attempt)
  if (!secondRecord) {
    for (const one of progress.tries) one.told = true
    void storeProgress()
    return stoppedOutcome('')
  }
  // Start without attempts: the earlier attempts belong to the first record.
  progress.tries = []
  return sendNewRecord(setup, secondRecord)
}

/** Saves a new record. First finds out whether an earlier attempt has already created it. */
export async function saveNewRecord(
  setup: SaveSetup,
  newRecord: RecordToAdd,
  prepareSecondRecord: PrepareSecondRecord,
): Promise<Outcome> {
  const { method, progress } = setup
  const arrived = await findArrivedAttempt(progress.tries, method.find)
  if (arrived === 'noResponse') return notSentOutcome
  if (arrived === 'absent') return sendNewRecord(setup, newRecord)
  const { key, record: created } = arrived.found
  switch (method.appendOnly) {
    case 'one':
      return alreadyCreatedOutcome(method, newRecord, arrived)
    case 'many':
      return saveSecondRecord(setup, newRecord, arrived, prepareSecondRecord)
    case undefined:
      // Change the created record, and keep changes by colleagues.
      return sendNewRecord(setup, newRecord, key, mergeWithCreatedRecord(setup, newRecord.record, created))
  }
}
