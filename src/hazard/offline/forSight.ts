/*
 * What a patrol says of a survey without a network goes up with its declaration. On the hill it is in sight in the
 * phone's row all the same, and the row waits for no upload because of it.
 */
import { textOf } from '@/common/script/db/db'
import { AUTHOR, inTurn, localRecords, planTaken } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import { changesIn } from '@/record/merge'
import type { HazardKind } from '../kinds'
import { ask, dropBeside, isKnown, keepBeside, note, readBeside, SAID } from './beside'
import { hasNews, markDownloaded, markRow } from './downloaded'
import { surveyPlace } from './phoneCopy'

interface Said {
  table: string
  /** These words, and what the row had in their place. */
  now: Row
  was: Row
}
const fieldsOf = (of: Row, fields: string[]): Row => Object.fromEntries(fields.map((field) => [field, of[field]]))

/** What is only for sight in a row that was written over another one; it may have been for sight before. */
function saidIn(table: string, row: Row, before: Row, earlier?: Said): Said {
  const { now = {}, was = {} } = earlier ?? {}
  const fields = changesIn(row, before)
  // Said once more, there is still the same beneath it.
  const beneath = fields.map((field) => [
    field,
    field in now && now[field] === before[field] ? was[field] : before[field],
  ])
  return { table, now: { ...now, ...fieldsOf(row, fields) }, was: { ...was, ...Object.fromEntries(beneath) } }
}

/**
 * `save` writes such a record into the survey of that key. `isSafe`: whether its words lie elsewhere, too; otherwise the row
 * waits as any other.
 */
export async function saveForSight<O extends { ok: boolean }>(
  kind: HazardKind,
  GUID: string,
  record: Row,
  save: () => Promise<O>,
  isSafe: () => Promise<boolean>,
): Promise<O> {
  const place = surveyPlace(kind)
  const { table } = place
  const before = await localRecords.find(table, 'GUID', GUID)
  const [known, earlier] = await Promise.all([isKnown(table, GUID), readBeside<Said>(SAID, GUID)]).catch(() => [])
  // A point that the server has never had goes up whole.
  if (!(await isSafe()) || !before || !known) return save()
  const waits = await hasNews(table, before)
  // Noted first: the phone may close the app in the middle.
  await database.batch([keepBeside(SAID, GUID, saidIn(table, record, before, earlier))])
  const outcome = await save()
  await inTurn(async () => {
    const row = await localRecords.find(table, 'GUID', GUID)
    if (!row) return
    await database.batch([
      keepBeside(SAID, GUID, saidIn(table, row, before, earlier)),
      ...(waits ? [] : [dropBeside(GUID, AUTHOR), markDownloaded(table, GUID), ...markRow(place, row, '2')]),
    ])
  })
  return outcome
}

/** The row is that of the point again, but for what was written over such words since. Without a code: all rows. */
export const outOfSight = (kind?: HazardKind, UNIFIEDCODE = ''): Promise<void> =>
  inTurn(async () => {
    for (const { guid, json } of await ask('select guid, json from local_extra where tbl = ?', [SAID])) {
      const { table, now, was }: Said = JSON.parse(json)
      const row = await localRecords.find(table, 'GUID', guid)
      if (kind && (table !== kind.localTable || row?.UNIFIEDCODE !== UNIFIEDCODE)) continue
      const fields = Object.keys(now).filter((field) => textOf(row?.[field]) === textOf(now[field]))
      await note(
        ...(row && fields.length ? planTaken(table, { ...row, ...fieldsOf(was, fields) }, row) : []),
        dropBeside(guid, SAID),
      )
    }
  })
