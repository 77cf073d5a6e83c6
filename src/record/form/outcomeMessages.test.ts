import { expect, test, vi } from 'vitest'
import type { Page } from '@/platform/types'
import { failureTextAfterLeaving, offerToReopen, type Failure, type InputFate } from './outcomeMessages'
import { RECORD_GONE_MESSAGE } from './saving'
import { outcomeOf, outdatedOutcome, refusedOutcome, stoppedOutcome, notSentOutcome } from './store'

test.each([
  ['a colleague has saved first', outdatedOutcome('唐敏已经填写了这条任务。'), '保存失败！唐敏已经填写了这条任务。'],
  ['the save was stopped without a message', stoppedOutcome(''), '保存失败！'],
  ['the server refused the record', refusedOutcome('项目已关闭'), '保存失败！项目已关闭。'],
  ['the server did not respond', notSentOutcome, '保存失败！'],
] as const)('if %s, a user who has left the page reads why the record was not saved', (_, outcome, told) => {
  expect(failureTextAfterLeaving('甲坡', outcome as Parameters<typeof failureTextAfterLeaving>[1])).toContain(
    `“甲坡”${told}`,
  )
})

test.each([
  ['the server refused the record', refusedOutcome('项目已关闭')],
  ['the record is gone', stoppedOutcome(RECORD_GONE_MESSAGE)],
  ['the outcome is unknown', outcomeOf(undefined)],
])('if %s, a user who has left the page reads whether the phone had room for the input', (_, outcome) => {
  const read = (inputFate: InputFate) => failureTextAfterLeaving('甲坡', outcome as Failure, {}, inputFate)
  expect(read('kept')).toMatch(/已填写的内容会保留。$/)
  expect(read('notStored')).toMatch(/手机存储空间不足，已填写的内容无法保留。$/)
  // Without the stored attempt, a later save can't find out whether the record has arrived.
  expect(read('notStored')).not.toMatch(/会保留|不会重复提交/)
})

test.each([
  ['opens, whatever the user answers', 'has', 'dismissed', 1],
  ['opens only if the user agrees to lose their input', 'has no', 'cancel', 0],
  ['opens only if the user agrees to lose their input', 'has no', 'ok', 1],
])(
  "a colleague's record %s, if the phone %s room for the input and the answer is %s",
  async (_, room, answer, opened) => {
    const replace = vi.fn()
    const page = { ref: { route: 'x' }, dialog: async () => answer, replace } as unknown as Page
    await offerToReopen(page, '唐敏已经填写了。', room === 'has no', { UNIFIEDCODE: '1' })
    expect(replace).toHaveBeenCalledTimes(opened)
  },
)
