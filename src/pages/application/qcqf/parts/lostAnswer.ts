import type { Saving } from '@/record/form/store'

/**
 * These records get their keys from the server, so a save without an answer may have made one that nobody here knows.
 * What was sent is noted until an answer comes; the next try looks for it first.
 */
export async function noting<T, S>(saving: Saving, sent: S, send: () => Promise<T | undefined>) {
  await saving.note('unanswered', sent)
  const reply = await send()
  if (reply) void saving.note('unanswered', undefined)
  return reply
}
export const unanswered = <S>(saving: Saving) => saving.noted<S>('unanswered')
