/* Merges a local row with the server version before its upload, and asks the user about conflicts. */
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { conflictChoicesOf, type ConflictChoice, type Decisions, type FieldRules } from '@/record/choices'
import { changedFieldNames, merge, type Merged } from '@/record/merge'
import { readMetadata, saveMetadataStatement, UNCONFIRMED_SAVES_TYPE } from './rowMetadata'
import type { RowToUpload } from './uploadRow'
import { OPEN_CONFLICT_MESSAGE, UploadError } from './uploadTable'

/**
 * Metadata type of the user's answers to some conflicts of a row, while other conflicts are still open. Phones have
 * stored this value, so it can't change.
 */
export const CONFLICT_ANSWERS_TYPE = 'chosen'

interface MergedRow extends Merged {
  /** For each earlier save that got no response, the fields that it changed. */
  unconfirmedSaves: Row[]
  /** The user has decided about conflicts. `serverVersion` may be outdated by now. */
  hasAsked: boolean
}

/** The record has changes to upload, but is read-only on the server. */
export class ReadOnlyError extends UploadError {}

/**
 * Merges the phone's changes into the server version, but stores nothing. The user decides about conflicts; if they
 * postpone the decision, the function throws an `UploadError`. `readOnlyReason`: why the record is read-only on the
 * server.
 */
export async function mergeRow(
  row: RowToUpload,
  serverVersion: Row,
  readOnlyReason: string | undefined,
  fieldRules: FieldRules,
): Promise<MergedRow> {
  const { guid, local, baseVersion = {} } = row
  const unconfirmedSaves = (await readMetadata<Row[]>(UNCONFIRMED_SAVES_TYPE, guid)) ?? []
  const merged = merge(local, baseVersion, serverVersion, fieldRules, unconfirmedSaves)
  // Ask only about fields that a screen shows. In other fields the server's value is kept.
  const conflicts = merged.clashes.filter((fields) => fields.some(fieldRules.name))
  const choices = conflictChoicesOf(conflicts, local, serverVersion, baseVersion, fieldRules)
  // Report a read-only record only if something is left to send. An earlier upload may have saved everything, although
  // it got no response.
  if (readOnlyReason && (choices.length || changedFieldNames(merged.record, serverVersion).length))
    throw new ReadOnlyError(readOnlyReason)
  if (choices.length) Object.assign(merged.record, await resolveConflicts(row, choices, serverVersion))
  return { ...merged, unconfirmedSaves, hasAsked: choices.length > 0 }
}

/** Asks the user which value to keep in each conflict. Returns the fields of all conflicts, with these values. */
async function resolveConflicts(row: RowToUpload, choices: ConflictChoice[], serverVersion: Row): Promise<Row> {
  const { guid, title, local, askAboutConflicts } = row
  const chosen = (await readMetadata<Decisions>(CONFLICT_ANSWERS_TYPE, guid)) ?? {}
  const storeChosen = (answers: Decisions) =>
    void database.batch([saveMetadataStatement(CONFLICT_ANSWERS_TYPE, guid, answers)])
  const answers = await askAboutConflicts({ title, choices, chosen, storeChosen })
  if (!answers) throw new UploadError(OPEN_CONFLICT_MESSAGE)
  const resolved: Row = {}
  choices.forEach(({ fields, combined }, index) => {
    // The user can answer 'both' only if `combined` has a value. `local` only satisfies the type checker.
    const source = { mine: local, theirs: serverVersion, both: combined ?? local }[answers[index]!]
    for (const field of fields) resolved[field] = source[field]
  })
  return resolved
}
