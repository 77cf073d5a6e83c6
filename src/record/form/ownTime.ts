/* The time that a form sets by itself in a new record: that of its first opening, unless it becomes another record. */
import { dayText, localDate, timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { isBlank, type Filling } from './filling'
import { allRows, type FormTable } from './table'

export function ownTimeOf(table: FormTable, filling: Filling) {
  const { record, opened } = filling
  const stamped = allRows(table).flatMap((row) => (row.kind === 'date' && row.stamp === 'now' ? [row.field] : []))
  const fields = [...stamped, ...(table.time ? [table.time] : [])]
  /** Nobody has written it. */
  const isOwn = (field: string) => !isBlank(filling.base[field]) && filling.base[field] === record[field]

  return {
    /** What of a record is such a time. */
    in: (of: Row): Row =>
      Object.fromEntries(fields.flatMap((field) => (isBlank(of[field]) ? [] : [[field, of[field]]]))),
    /** Of two records in the same second, the one that is begun later gets the next: they are told apart by it. */
    comeAfter(earlier: Row[]): void {
      for (const field of fields) {
        const sets = isOwn(field)
        while (String(record[field]).length > 10 && earlier.some((one) => one[field] === record[field]))
          record[field] = timeText(new Date(+localDate(record[field])! + 1000))
        if (sets) filling.base[field] = record[field]
      }
    },
    /** It is another record from here on, of this moment. */
    renew(): void {
      for (const field of fields)
        if (isOwn(field)) filling.setBack({ [field]: String(filling.base[field]).length > 10 ? timeText() : dayText() })
    },
    /** When a new record was begun that may be of today as well. */
    begunEarlier(): string | undefined {
      const { time } = table
      const asks = time && opened.value.isNew && isOwn(time) && dayText(record[time]) !== dayText()
      return asks ? record[time] : undefined
    },
    /** Said once: it counts as typed. */
    stands: () => void (filling.base[table.time!] = ''),
  }
}
