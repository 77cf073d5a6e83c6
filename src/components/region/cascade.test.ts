import { expect, it } from 'vitest'
import type { Division } from '@/common/types'
import { createCascade } from './cascade'

const division = (id: string): Division => ({ id, code: id, name: id, raw: {} })

/** Two children for everybody; replies wait until they are let go. */
function source() {
  const asked: Record<string, (ok?: boolean) => Promise<void>> = {}
  return {
    asked,
    children: (of: string) =>
      new Promise<Division[] | undefined>((resolve) => {
        asked[of] = async (ok = true) => {
          resolve(ok ? [division(`${of}a`), division(`${of}b`)] : undefined)
          await new Promise((done) => setTimeout(done))
        }
      }),
  }
}
const chosen = (c: ReturnType<typeof createCascade>) => c.levels.map((l) => l.chosen?.id)

it('goes down along the first entries, and from a new province to its own first city', async () => {
  const { asked, ...divisions } = source()
  const wheels = createCascade(() => divisions, 3, true)
  wheels.start()
  await asked['']()
  await asked.a()
  expect(wheels.settled).toBe(false)
  await asked.aa()
  expect([chosen(wheels), wheels.settled]).toEqual([['a', 'aa', 'aaa'], true])

  wheels.choose(0, wheels.levels[0].options[1])
  expect(chosen(wheels)).toEqual(['b', undefined, undefined])
  await asked.b()
  await asked.ba()
  expect(chosen(wheels)).toEqual(['b', 'ba', 'baa'])
})

it('drops the reply to an earlier choice', async () => {
  const { asked, ...divisions } = source()
  const cascade = createCascade(() => divisions, 3)
  cascade.start()
  await asked['']()
  cascade.choose(0, division('a'))
  cascade.choose(0, division('b'))
  await asked.b()
  await asked.a()
  expect(cascade.levels[1].options.map((o) => o.id)).toEqual(['ba', 'bb'])
  cascade.choose(0, undefined)
  expect(cascade.levels[1].options).toEqual([])
})

it('asks again where a level failed', async () => {
  const { asked, ...divisions } = source()
  const cascade = createCascade(() => divisions, 2)
  cascade.start()
  await asked['']()
  cascade.choose(0, division('a'))
  await asked.a(false)
  expect([cascade.levels[1].state, cascade.settled]).toEqual(['failed', false])
  cascade.retry()
  await asked.a()
  expect([cascade.levels[1].options.length, cascade.settled]).toEqual([2, true])
})

it('begins where the person belongs', async () => {
  const named = (code: string) => ({ ...division(code), code })
  const tree: Record<string, string[]> = {
    '': ['110000', '510000'],
    510000: ['510100', '510300'],
    510100: ['510104', '510181'],
  }
  const divisions = { children: async (of: string) => (tree[of] ?? []).map(named) }
  const wheels = createCascade(() => divisions, 3, true, '510181')
  await wheels.start()
  expect(chosen(wheels)).toEqual(['510000', '510100', '510181'])
})

it('opens at a town, though the code of another begins like its own', async () => {
  const codes = { '': ['510000'], '510000': ['510181'], '510181': ['510181100', '510181101'] } as Record<
    string,
    string[]
  >
  const children = async (of: string) => codes[of]?.map(division)
  const wheels = createCascade(() => ({ children }), 3, true, '510181101')
  await wheels.start()
  expect(chosen(wheels)).toEqual(['510000', '510181', '510181101'])
})
