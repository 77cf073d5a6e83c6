import { expect, test } from 'vitest'
import type { Row } from '@/platform/types'
import { addOnce } from './once'
import { refused, type Outcome } from './store'

test('after a lost answer a record is looked for, and sent again only when it is not there or was changed', async () => {
  const notes: Row = {}
  const saving = {
    note: async (name: string, value: unknown) => void (notes[name] = value),
    noted: (name: string) => notes[name],
  }
  const server: Row[] = []
  let reachable = true
  const add = (record: Row, answer: 'lost' | 'refused' | 'done'): Promise<Outcome> =>
    addOnce(
      saving,
      record,
      async (at) => (reachable ? (server.find((row) => row.at === at)?.key ?? false) : undefined),
      async (at) => {
        if (answer === 'refused') return refused('没有权限')
        server.push({ ...record, at, key: `k${server.length}` })
        return answer === 'lost' ? refused() : { ok: true, added: true, keys: [server.at(-1)!.key] }
      },
    )

  expect(await add({ name: 'a' }, 'lost')).toEqual(refused())
  reachable = false
  expect(await add({ name: 'a' }, 'done')).toEqual(refused())
  reachable = true
  expect(await add({ name: 'a' }, 'done')).toMatchObject({ ok: true, keys: ['k0'] })
  expect(server).toHaveLength(1)

  expect(await add({ name: 'ab' }, 'done')).toMatchObject({ ok: true, keys: ['k1'] })
  // An answered refusal is no reason to look.
  expect(await add({ name: 'c' }, 'refused')).toEqual(refused('没有权限'))
  expect(await add({ name: 'c' }, 'done')).toMatchObject({ ok: true, keys: ['k2'] })
  expect(server.map(({ name }) => name)).toEqual(['a', 'ab', 'c'])
})
