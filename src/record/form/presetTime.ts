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
  const fields = [...stamped, ...(table.timeField ? [table.timeField] : [])]
  /** Whether the form has set the time in this field, and the user has not changed it. */
  const isPreset = (field: string) =>
    !isBlank(formRecord.unchangedRecord[field]) && formRecord.unchangedRecord[field] === record[field]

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
        const wasPreset = isPreset(field)
        while (String(record[field]).length > 10 && earlier.some((one) => one[field] === record[field]))
          record[field] = timeText(new Date(+parseLocalDate(record[field])! + 1000))
        if (wasPreset) formRecord.unchangedRecord[field] = record[field]
      }
    },
    /** Sets the current time, because the input has become another record. Times that the user has changed stay. */
    setCurrentTime(): void {
      for (const field of fields)
        if (isPreset(field))
          formRecord.presetFields({
            [field]: String(formRecord.unchangedRecord[field]).length > 10 ? timeText() : dayText(),
          })
    },
    /**
     * If a new record was started on an earlier day, returns that time, so that the user can say which day the record
     * belongs to.
     */
    startedEarlier(): string | undefined {
      const { timeField: time } = table
      const isEarlier = time && opened.value.isNew && isPreset(time) && dayText(record[time]) !== dayText()
      return isEarlier ? record[time] : undefined
    },
    /** Keeps the earlier time and counts it as input, so that the user is not asked about it again. */
    keepEarlierTime: () => void (formRecord.unchangedRecord[table.timeField!] = ''),
  }
}
