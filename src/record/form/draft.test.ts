import { expect, test, vi } from 'vitest'
import { draftStorageKey, findDraftKey, hasDraftKey, replaceDraftKey } from './draft'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/components/m-video/localMedia', () => ({}))

// The names of these forms and their draft keys contain colons, too.
const existing = draftStorageKey('survey:LANDSLIP', 'history:task1')
const added = draftStorageKey('survey:LANDSLIP', 'history:task1', 'record1')

test.each([
  [existing, 'history:task1', true],
  [existing, 'task1', true],
  [existing, 'history:task', false],
  [existing, 'history', false],
  [added, 'history:task1', true],
  [added, 'history:task', false],
])('%s has the draft key %s: %s', (storageKey, draftKey, expected) => {
  expect(hasDraftKey(storageKey, draftKey)).toBe(expected)
})

test.each([
  [existing, 'history:', 'history:task1'],
  [existing, 'task', 'task1'],
  [existing, 'ask', undefined],
  [added, 'history:', 'history:task1'],
  [added, 'task1', 'task1'],
])('in %s, the draft key that begins with %s is %s', (storageKey, prefix, expected) => {
  expect(findDraftKey(storageKey, prefix)).toBe(expected)
})

test('a draft of a new record keeps its record key if it gets another draft key', () => {
  const moved = draftStorageKey('survey:LANDSLIP', 'history:task2', 'record1')
  expect(replaceDraftKey(added, 'history:task1', 'history:task2')).toBe(moved)
})
