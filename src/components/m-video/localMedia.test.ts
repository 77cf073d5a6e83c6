import { expect, test, vi } from 'vitest'
import { assignFilesToRecord, readMediaRows } from './localMedia'

vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))

test('if two forms add the photos of a draft to the same record at the same time, the record has each photo once', async () => {
  const photo = (name: string) => ({ node: '', name, ext: 'jpg', kept: `_doc/${name}` })
  const add = () => assignFilesToRecord([], [photo('a'), photo('b')], 'record')
  await Promise.all([add(), add()])
  await assignFilesToRecord([], [photo('a')], 'another record')
  expect((await readMediaRows('record')).map(({ fileName }) => fileName)).toEqual(['a', 'b'])
  expect(await readMediaRows('another record')).toHaveLength(1)
})
