import { expect, test, vi } from 'vitest'
import { retryAttachmentsQuestion, retryUntilSent } from './retryUntilSent'

const dialog = vi.hoisted(() => vi.fn())
vi.mock('@/platform/messages', () => ({ messages: { dialog, loading: () => () => {} } }))

test('if the files of several records fail together, the user is asked only once each time', async () => {
  // The user reads each question for a moment.
  const answer = (choice: string) => () => new Promise((done) => setTimeout(done, 10, choice))
  dialog.mockImplementationOnce(answer('ok')).mockImplementation(answer('cancel'))
  const send = vi.fn(async () => false)
  const uploads = [1, 2].map(() => retryUntilSent(send, retryAttachmentsQuestion))
  expect(await Promise.all(uploads)).toEqual([false, false])
  expect([dialog, send].map((one) => one.mock.calls.length)).toEqual([2, 4])
})
