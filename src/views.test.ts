/*
 * Tests every row of the app's view tables with a value in its field, and every view table with an empty record. View
 * tables are the exports of all folders named `views`.
 */
import { afterAll, describe, expect, test } from 'vitest'
import { hazardDictionaries } from '../backend/seed/dictionaries'
import { createServer } from '../backend/server'
import { tableDefinitions } from '@/common/script/db/tableDefinitions'
import { storeDictionaries } from '@/common/script/dictionary'
import { createViewLines, valueText } from '@/record/view/lines'
import {
  fieldsOfItem,
  fieldsOfTemplate,
  itemsOfSection,
  type Value,
  type ViewItem,
  type ViewTable,
} from '@/record/view/table'
import type { Row } from '@/platform/types'

const files = import.meta.glob<Record<string, unknown>>(['./**/views/*.ts', '!./**/*.test.ts'], { eager: true })
const isView = (value: unknown): value is ViewTable => Array.isArray((value as ViewTable | undefined)?.sections)
const tables = Object.entries(files).flatMap(([file, exported]) =>
  Object.entries(exported)
    .filter((entry): entry is [string, ViewTable] => isView(entry[1]))
    .map(([name, table]) => [`${file} ${name}`, table] as const),
)

storeDictionaries({ Result: hazardDictionaries })
const server = await createServer({})
afterAll(() => server.close())

/** Names of all fields that a record can have, in the stand-in's store or in a local table. */
const fieldNames = new Set<string>(Object.values(tableDefinitions).flatMap(({ DTO }) => Object.keys(DTO)))
const collectNames = (value: unknown): void => {
  if (typeof value !== 'object' || !value) return
  if (!Array.isArray(value)) Object.keys(value).forEach((name) => fieldNames.add(name))
  Object.values(value).forEach(collectNames)
}
collectNames(server.store.everything())

const inner = (item: ViewItem): ViewItem[] => ('rows' in item ? item.rows.flatMap(inner) : [item])

/**
 * Fills the fields of one row with a value that it can show: the first code of its list, or a text with the field's
 * name.
 */
function fillIn(value: Value, record: Row): void {
  const fields = 'field' in value ? [value.field] : fieldsOfTemplate(value.text)
  for (const field of fields) {
    const path = field.split('.')
    const last = path.pop()!
    const at = path.reduce<Row>((of, name) => (of[name] ??= {}), record)
    const from = 'from' in value ? value.from : undefined
    at[last] = !from
      ? `2024-${field}`
      : Array.isArray(from)
        ? from[0]?.key
        : Object.keys(hazardDictionaries[from.dict] ?? {})[0]
  }
}

test('the test finds the view tables of the app', () => expect(tables.length).toBeGreaterThan(0))

describe.each(tables)('%s', (_, view) => {
  const items = view.sections.flatMap(itemsOfSection)

  test('every field of a view table exists in a record', () => {
    const fields = [...items.flatMap(fieldsOfItem), ...view.sections.flatMap(({ key }) => key ?? [])]
    expect([...new Set(fields.filter((field) => !fieldNames.has(field.split('.').at(-1)!)))]).toEqual([])
  })

  test('every row of a view table shows the value of its field', () => {
    const faulty = items.flatMap(inner).flatMap((item) => {
      if (item.kind !== 'row') return []
      const failed: string[] = []
      for (let value: Value | undefined = item; value; value = value.ifEmpty) {
        const record: Row = {}
        fillIn(value, record)
        const shown = valueText({ ...value, ifEmpty: undefined }, record)
        if (!shown || /undefined|null|\[object|[{}]/.test(shown)) failed.push(`${item.label}: "${shown}"`)
      }
      return failed
    })
    expect(faulty).toEqual([])
  })

  test('a view of an empty record shows neither `undefined` nor `null`', () => {
    expect(JSON.stringify(createViewLines(items, {}))).not.toMatch(/undefined|null,|\[object/)
  })
})
