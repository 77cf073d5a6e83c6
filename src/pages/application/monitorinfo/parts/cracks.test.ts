/*
 * Runs patrol saves through the real form engine and `registerCracksBeforeSending`, against a fake
 * server that can refuse a crack, lose a request or response, or stay silent. A test usually opens
 * a form with `patrol` or `patrolWithoutList`, sets what the server does next, saves one or more
 * times, and compares `stored` with the expected readings. The form, the fake API and the tests
 * share the `server` object, so a change to it takes effect at the next call. `beforeEach` resets
 * this state, so each test starts with one known crack, `old`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { createForm } from '@/record/form/engine'
import { refusedOutcome } from '@/record/form/store'
import { fieldOfCrackCode, loadCrackFields, fieldOfCrackPosition, fieldOfCrackWidth } from './cracks'
import { registerCracksBeforeSending } from './registerCracks'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

/** Stand-in for the server: its cracks, their widths, what it does with the next new crack, and whether it responds. */
const server = vi.hoisted(() => ({ cracks: [] as Row[], widths: [] as Row[], next: 'done', isSilent: false }))
vi.mock('@/common/hazard/monitorRecordApi', () => {
  // The outer `success` means that a response arrived. A refusal is also a response: it differs
  // only in its `Result`, which has type 3 and a message.
  const reply = (Result: unknown) => ({ success: true, data: { Success: true, Result } })
  return {
    monitorRecordApi: {
      // The list of cracks arrives as JSON text inside `Result`, unlike the other replies.
      // `isSilent` affects only this call.
      GetRealtion: async () => (server.isSilent ? { success: false, data: {} } : reply(JSON.stringify(server.cracks))),
      // `of` exists only in this fake and names the crack that a width belongs to. A crack with at
      // least one width counts as a colleague's in `findUnconfirmedCracks`.
      GetLineChartData: async (_: string, { relationguids }: Row) =>
        reply(server.widths.filter(({ of }) => of === relationguids)),
      async addLF(_: string, crack: Row) {
        const outcome = server.next
        // Reset at once, so that `next` applies to a single request and a retry in the same test
        // succeeds.
        server.next = 'done'
        if (outcome === 'refused') return reply({ type: 3, message: '裂缝编号重复' })
        // The number is the count of cracks before this one is added. With only `old` on the
        // server the new crack becomes `crack 1`; if a colleague's crack was added before it,
        // `crack 2`.
        const created = { ...crack, GUID: `crack ${server.cracks.length}` }
        // 'answer lost' stores the crack and 'request lost' does not, but the form gets the same
        // failed reply for both. It has to search the server to tell them apart.
        if (outcome !== 'request lost') server.cracks.push(created)
        return outcome === 'done' ? reply({ type: 1, resultdata: created }) : { success: false, data: {} }
      },
    },
  }
})

const PLACE = '斜坡后缘'
const crack = (GUID: string, MONITORPOINTCODE: string) => ({ GUID, MONITORPOINTCODE, MONITORTYPE: PLACE })
/** Patrols of the watched point that the server has stored, each as a list of "crack: width". */
let stored: string[][] = []
const askWhoseCrack = vi.fn(async () => 'colleagues' as const)

/** Opens the form for a patrol of a watched point. The cracks that the server can't return now are missing. */
async function openForm() {
  const send = registerCracksBeforeSending(async ({ values }) => {
    // The patrol is refused as a whole if one of its cracks is unknown. An empty list passes, so a
    // patrol without widths is stored as `[]`.
    if (!values.every(({ GUID }: Row) => server.cracks.some((one) => one.GUID === GUID)))
      return refusedOutcome('裂缝不存在')
    stored.push(values.map(({ GUID, MONITORVALUE }: Row) => `${GUID}: ${MONITORVALUE}`))
    return { ok: true, keys: ['patrol'] }
  }, askWhoseCrack)
  // While the server is silent, `loadCrackFields` returns `undefined`. Spreading that adds
  // nothing, so the form opens without the field `cracks`.
  const open = async () => ({ record: { UNIFIEDCODE: '1', ...(await loadCrackFields('1')) }, isNew: true })
  const form = createForm({ sections: [], checks: [] }, { draftKey: '', open, save: send, find: async () => 'absent' })
  await form.load('id')
  return form
}
/**
 * Opens the form for a patrol of a watched point, with two cracks: a new crack with the code `code`, 3.3 mm wide, and
 * an old crack that has closed (0 mm).
 */
async function patrol(code: string) {
  const form = await openForm()
  const added = { id: 'new' }
  Object.assign(form.record, {
    [fieldOfCrackCode(added)]: code,
    [fieldOfCrackPosition(added)]: PLACE,
    [fieldOfCrackWidth(added)]: '3.3',
  })
  // A loaded crack uses its server key as row id, so this sets `width.old`. The text '0' is not
  // empty and therefore counts as a width.
  form.record[fieldOfCrackWidth({ id: 'old' })] = '0'
  form.record.cracks = [...form.record.cracks, added]
  return form
}
beforeEach(() => {
  // Changes the existing object instead of replacing it, because the mocked API holds a reference
  // to it.
  Object.assign(server, { cracks: [crack('old', 'LF01')], widths: [], next: 'done', isSilent: false })
  stored = []
  // Clears the recorded calls but keeps the answer 'colleagues'.
  askWhoseCrack.mockClear()
})

test('if the request for a new crack got no response and the user then changes the code, the next save puts the code on the server back into the form', async () => {
  const form = await patrol('LF9')
  server.next = 'answer lost'
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'unsent' })
  form.record[fieldOfCrackCode({ id: 'new' })] = 'LF09'
  // The search finds `crack 1` under the code that was sent, LF9. `setRegistered` writes this code
  // over LF09, and the save stops so that the user can check it.
  expect(await form.save()).toMatchObject({ ok: false, message: expect.stringContaining('“LF9”') })
  expect(form.record[fieldOfCrackCode({ id: 'new' })]).toBe('LF9')
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 0', 'crack 1: 3.3']])
})

// In both cases the server has `old` and `theirs` when the search runs, so the user's crack
// becomes `crack 2`. A width settles the question without asking. The initial code without a width
// does not, so the user is asked once.
test.each([
  ['with a measured width', 'LF2', [{ of: 'theirs' }], 0],
  ['with the initial code', 'LF', [], 1],
])("a colleague's crack %s is not mistaken for the crack that the user has added", async (_, code, widths, asked) => {
  const form = await patrol(code)
  server.next = 'request lost'
  await form.save()
  server.cracks.push(crack('theirs', code))
  server.widths = widths
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 0', 'crack 2: 3.3']])
  expect(askWhoseCrack).toHaveBeenCalledTimes(asked)
})

test.each([
  ['the server already has the crack', 'answer lost', [], 2, ['old: 0', 'crack 1: 3.3']],
  ["a colleague's crack has the same code", 'request lost', [{ of: 'theirs' }], 3, ['old: 0', 'crack 2: 3.3']],
])('the new crack of a restored draft is stored once, even if %s', async (_, next, widths, shownCracks, readings) => {
  const firstForm = await patrol('LF4')
  server.next = next
  await firstForm.save()
  // A row with widths is also the row in which a colleague has registered a crack with the same
  // code.
  if (widths.length) server.cracks.push(crack('theirs', 'LF4'))
  server.widths = widths
  const form = await patrol('LF4')
  await form.restore(firstForm.unsavedInput()!)
  // `unconfirmedRequestsOf` lets the loader recognise `crack 1` as the draft's own crack. Without
  // it, the crack would be listed a second time as one from elsewhere, giving three rows instead
  // of two.
  Object.assign(form.record, await loadCrackFields('1', form.record, form.unconfirmedRequestsOf))
  expect(form.record.cracks).toHaveLength(shownCracks)
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([readings])
})

test('if the phone closes the app right after a new crack was registered, the restored draft shows the crack once', async () => {
  const firstForm = await patrol('LF4')
  let draft = ''
  const storeProgress = async () => {
    // `||=` keeps the first draft that is stored after the registration, as if the app had closed
    // at that moment. This draft must already contain `key.new`, which is why `setRegistered` runs
    // inside the step.
    if (server.cracks.length === 2) draft ||= JSON.stringify(firstForm.unsavedInput())
  }
  await firstForm.save({ storeProgress })
  const form = await openForm()
  await form.restore(JSON.parse(draft))
  Object.assign(form.record, await loadCrackFields('1', form.record, form.unconfirmedRequestsOf))
  // `toMatchObject` also compares the length of an array, so a third row would fail here.
  expect(form.record.cracks).toMatchObject([{ id: 'old' }, { id: 'new' }])
})

test('the second of two new cracks with the same code and position is registered only once, even if its response was lost and the cracks were then loaded again', async () => {
  const form = await patrol('LF4')
  server.next = 'answer lost'
  await form.save()
  const second = { id: 'second' }
  Object.assign(form.record, {
    [fieldOfCrackCode(second)]: 'LF4',
    [fieldOfCrackPosition(second)]: PLACE,
    [fieldOfCrackWidth(second)]: '5',
    cracks: [...form.record.cracks, second],
  })
  // The first crack is found on the server and not sent again, so this outcome applies to the
  // second one.
  server.next = 'answer lost'
  await form.save()
  Object.assign(form.record, await loadCrackFields('1', form.record, form.unconfirmedRequestsOf))
  // The first crack already holds the key `crack 1`, which excludes it from the search for the
  // second. Only `crack 2` is left, although code and position are equal.
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 0', 'crack 1: 3.3', 'crack 2: 5']])
  expect(server.cracks).toHaveLength(3)
})

test('after the server has refused a new crack, the retry sends the crack again without searching for it on the server', async () => {
  const form = await patrol('LF2')
  server.next = 'refused'
  server.cracks.push(crack('theirs', 'LF2'))
  expect(await form.save()).toMatchObject({ ok: false, message: '裂缝编号重复' })
  // After the refusal, the form has also loaded the colleague's crack.
  expect(form.record.cracks).toHaveLength(3)
  // A refused request leaves nothing unconfirmed, so the crack is sent directly. The server has
  // two cracks by then, hence `crack 2`. The colleague's crack has no width in the form and is
  // left out.
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 0', 'crack 2: 3.3']])
})

test('if a colleague has deleted a crack, the save of the patrol stops with a message, and the next save leaves out the crack', async () => {
  server.cracks.push(crack('second', 'LF02'))
  const form = await patrol('LF3')
  Object.assign(form.record, { [fieldOfCrackWidth({ id: 'old' })]: '1', [fieldOfCrackWidth({ id: 'second' })]: '2' })
  // Deletes `old` after the form has loaded it. The new crack is still registered, as `crack 1`,
  // before the server refuses the patrol because of `old`.
  server.cracks.shift()
  expect(await form.save()).toMatchObject({ ok: false, message: expect.stringContaining('“LF01”') })
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['second: 2', 'crack 1: 3.3']])
})

test.each([
  [
    ['12.5', '0'],
    ['old: 12.5', 'crack 1: 0'],
  ],
  [['', ' '], []],
])('of the crack widths %j, a patrol sends only those that the user has filled in', async (typed, readings) => {
  const form = await patrol('LF5')
  for (const [n, id] of ['old', 'new'].entries()) form.record[fieldOfCrackWidth({ id })] = typed[n]
  expect(await form.save()).toMatchObject({ ok: true })
  // A blank counts as no width. In the second case the new crack is registered all the same, and
  // the patrol is stored with an empty list.
  expect(stored).toEqual([readings])
})

// ---- cracks that the user has added before the cracks of the point were loaded
type TypedCrack = [code: string, width: string, position?: string]
/** Opens the form while the server does not respond, and adds cracks with the ids "typed 0", "typed 1" ... */
async function patrolWithoutList(...typed: TypedCrack[]) {
  // The server stays silent after this function returns. The test decides when it responds again.
  server.isSilent = true
  const form = await openForm()
  form.record.cracks = typed.map(([code, width, position = PLACE], n) => {
    const added = { id: `typed ${n}`, mayBeKnown: true }
    form.record[fieldOfCrackCode(added)] = code
    form.record[fieldOfCrackPosition(added)] = position
    form.record[fieldOfCrackWidth(added)] = width
    return added
  })
  return form
}
const FRONT = '斜坡前缘'
/**
 * Gives the cracks in the table below their tuple type. TypeScript would otherwise infer
 * `string[]`.
 */
const typed = (...cracks: TypedCrack[]) => cracks

test.each([
  ['the code of a known crack is that crack, in any spelling', typed([' lｆ ０1', '3']), ['old: 3']],
  ['a new code is registered', typed(['LF07', '3']), ['crack 4: 3']],
  ['the initial code is registered, although another crack has this code', typed(['LF', '3']), ['crack 4: 3']],
  ['no width does not hide a second one with the same code', typed(['LF01', ''], ['LF01', '3']), ['old: 3']],
  [
    'the code of two known cracks is the one at its position',
    typed(['LF02', '3', FRONT], ['LF02', '4']),
    ['front: 3', 'back: 4'],
  ],
])('of the cracks that were added without the list, one with %s', async (_, cracks, readings) => {
  // With `old` this makes four known cracks, so a newly registered one becomes `crack 4` and
  // raises the count to five.
  server.cracks.push(crack('back', 'LF02'), { ...crack('front', 'LF02'), MONITORTYPE: FRONT }, crack('initial', 'LF'))
  const form = await patrolWithoutList(...cracks)
  expect(await form.save()).toMatchObject({ ok: false, noResponse: 'unsent' })
  server.isSilent = false
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([readings])
  expect(server.cracks).toHaveLength(readings[0]!.startsWith('crack') ? 5 : 4)
})

test('if the user has typed two widths for one known crack, the save stops, and keeps both widths in the form', async () => {
  const form = await patrolWithoutList(['LF01', '3'])
  server.isSilent = false
  Object.assign(form.record, await loadCrackFields('1', form.record), { [fieldOfCrackWidth({ id: 'old' })]: '4' })
  // `typed 0` matches `old`, which already has the width 4 in the form, so no candidate is left
  // for the width 3.
  expect(await form.save()).toMatchObject({ ok: false, message: expect.stringContaining('“LF01”') })
  expect(form.record).toMatchObject({
    cracks: [{ id: 'old' }, { id: 'typed 0' }],
    'width.old': '4',
    'width.typed 0': '3',
  })
  form.record.cracks.pop()
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 4']])
})

test('if the server refuses the patrol, a crack that was added without the list stays in the form beside the known one', async () => {
  const form = await patrolWithoutList(['LF01', '3'], ['LF08', '5'])
  server.isSilent = false
  server.next = 'refused'
  expect(await form.save()).toMatchObject({ ok: false, message: '裂缝编号重复' })
  // The match of `typed 0` with `old` existed only during the failed save. The next save repeats
  // it, and `old` is still free because its own row has no width.
  expect(form.record.cracks).toMatchObject([{ id: 'old' }, { id: 'typed 0' }, { id: 'typed 1' }])
  expect(await form.save()).toMatchObject({ ok: true })
  expect(stored).toEqual([['old: 3', 'crack 1: 5']])
})
