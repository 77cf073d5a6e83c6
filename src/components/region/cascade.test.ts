/*
 * Runs the region cascade against fake division sources and checks what its levels offer and
 * choose. The first three tests hold back each response until they release it, so that they can
 * check the states in between and reorder the responses. A release function exists only once the
 * cascade has requested the children of that division, so a parent's response must be released
 * before those of its children. The later tests use sources that answer at once, and await
 * `start`.
 */
import { expect, it } from 'vitest'
import type { Division } from '@/common/types'
import { createCascade } from './cascade'

const division = (id: string): Division => ({ id, code: id, name: id, raw: {} })

/** A source in which each division has two children. The test releases the responses one by one. */
function source() {
  const respond: Record<string, (ok?: boolean) => Promise<void>> = {}
  return {
    respond,
    children: (of: string) =>
      new Promise<Division[] | undefined>((resolve) => {
        respond[of] = async (ok = true) => {
          resolve(ok ? [division(`${of}a`), division(`${of}b`)] : undefined)
          // Lets the cascade process the response and, if it chooses automatically, request the
          // next level. Without this wait, `respond.a` would not exist yet after `respond['']()`.
          await new Promise((done) => setTimeout(done))
        }
      }),
  }
}
type Cascade = ReturnType<typeof createCascade>
const chosen = (c: Cascade) => c.levels.map((l) => l.chosen?.id)
const isSettled = (c: Cascade) => c.levels.every((l) => l.state === 'idle')

it('if the user chooses another province, the region picker chooses its first city and county', async () => {
  const { respond, ...divisions } = source()
  const wheels = createCascade(() => divisions, 3, true)
  // Not awaited: with automatic choice, `start` ends only after the last level has loaded, and the
  // responses are still held back.
  wheels.start()
  await respond['']()
  await respond.a()
  expect(isSettled(wheels)).toBe(false)
  await respond.aa()
  expect([chosen(wheels), isSettled(wheels)]).toEqual([['a', 'aa', 'aaa'], true])

  wheels.choose(0, wheels.levels[0].options[1])
  expect(chosen(wheels)).toEqual(['b', undefined, undefined])
  await respond.b()
  await respond.ba()
  expect(chosen(wheels)).toEqual(['b', 'ba', 'baa'])
})

it('the region picker ignores the response to an earlier choice', async () => {
  const { respond, ...divisions } = source()
  const cascade = createCascade(() => divisions, 3)
  cascade.start()
  await respond['']()
  cascade.choose(0, division('a'))
  cascade.choose(0, division('b'))
  await respond.b()
  // The fake source ignores the abort signal, so this late response does reach the cascade, which
  // must drop it itself.
  await respond.a()
  expect(cascade.levels[1].options.map((o) => o.id)).toEqual(['ba', 'bb'])
  cascade.choose(0, undefined)
  expect(cascade.levels[1].options).toEqual([])
})

it('a retry in the region picker repeats the request of the level that could not be loaded', async () => {
  const { respond, ...divisions } = source()
  const cascade = createCascade(() => divisions, 2)
  cascade.start()
  await respond['']()
  cascade.choose(0, division('a'))
  await respond.a(false)
  expect([cascade.levels[1].state, isSettled(cascade)]).toEqual(['failed', false])
  // Requests the children of "a" again, which puts a new release function into `respond.a`.
  cascade.retry()
  await respond.a()
  expect([cascade.levels[1].options.length, isSettled(cascade)]).toEqual([2, true])
})

it("the region picker starts at the user's own region", async () => {
  const named = (code: string) => ({ ...division(code), code })
  const tree: Record<string, string[]> = {
    '': ['110000', '510000'],
    510000: ['510100', '510300'],
    510100: ['510104', '510181'],
  }
  const divisions = { children: async (of: string) => (tree[of] ?? []).map(named) }
  // Without their trailing zeros, 510000 and 510100 become 51 and 5101, and 510181 begins with
  // both. The county matches exactly, although 510104 comes first.
  const wheels = createCascade(() => divisions, 3, true, '510181')
  await wheels.start()
  expect(chosen(wheels)).toEqual(['510000', '510100', '510181'])
})

it('the region picker starts at the right town, even if the codes of two towns begin with the same digits', async () => {
  const codes = { '': ['510000'], '510000': ['510181'], '510181': ['510181100', '510181101'] } as Record<
    string,
    string[]
  >
  const children = async (of: string) => codes[of]?.map(division)
  // Without its zeros, 510181100 becomes 5101811, with which 510181101 also begins. Only because
  // an exact match takes precedence is the second town chosen.
  const wheels = createCascade(() => ({ children }), 3, true, '510181101')
  await wheels.start()
  expect(chosen(wheels)).toEqual(['510000', '510181', '510181101'])
})

it.each([
  [3, undefined],
  [4, '441900115'],
])('in a city without counties, the towns are no counties (%i levels)', async (depth, town) => {
  const codes: Record<string, string> = { '': '440000', 440000: '441900', 441900: '441900115' }
  const children = async (of: string) => (codes[of] ? [{ ...division(codes[of]), isTown: codes[of].length > 6 }] : [])
  const wheels = createCascade(() => ({ children }), depth, true)
  await wheels.start()
  // The towns arrive in response to the request for counties. With four levels they skip to the
  // last one; with three they have no level and are dropped.
  expect(chosen(wheels)).toEqual(['440000', '441900', undefined, town].slice(0, depth))
})
