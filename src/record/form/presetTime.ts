/*
 * Handles the time fields that a form sets itself in a new record: they keep the time at which the user started the
 * record.
 */
import { dayText, parseLocalDate, timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { isBlank, type FormRecord } from './formRecord'
import { allRows, type FormTable } from './table'

export function createPresetTime(table: FormTable, formRecord: FormRecord) {
  const { record, opened } = formRecord
  const stamped = allRows(table).flatMap((row) => (row.kind === 'date' && row.stamp === 'now' ? [row.field] : []))
  const fields = [...stamped, ...(table.time ? [table.time] : [])]
  /** Whether the form has set this time, and the user has not changed it. */
  const isOwn = (field: string) => !isBlank(formRecord.base[field]) && formRecord.base[field] === record[field]

  return {
    /** Returns the filled time fields of a record. */
    timesIn: (of: Row): Row =>
      Object.fromEntries(fields.flatMap((field) => (isBlank(of[field]) ? [] : [[field, of[field]]]))),
    /**
     * Adds seconds to the time until none of the given records has the same time: some records are identified by their
     * time.
     */
    setLaterThan(earlier: Row[]): void {
      for (const field of fields) {
        const sets = isOwn(field)
        while (String(record[field]).length > 10 && earlier.some((one) => one[field] === record[field]))
          record[field] = timeText(new Date(+parseLocalDate(record[field])! + 1000))
        if (sets) formRecord.base[field] = record[field]
      }
    },
    /** Sets the current time, because the input has become another record. Times that the user has changed stay. */
    renew(): void {
      for (const field of fields)
        if (isOwn(field))
          formRecord.setBack({ [field]: String(formRecord.base[field]).length > 10 ? timeText() : dayText() })
    },
    /**
     * If a new record was started on an earlier day, returns that time, so that the user can say which day the record
     * belongs to.
     */
    startedEarlier(): string | undefined {
      const { time } = table
      const asks = time && opened.value.isNew && isOwn(time) && dayText(record[time]) !== dayText()
      return asks ? record[time] : undefined
    },
    /** Keeps the earlier time and counts it as input, so that the user is not asked about it again. */
    keepEarlierTime: () => void (formRecord.base[table.time!] = ''),
  }
}
