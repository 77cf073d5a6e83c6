import { messages } from '@/platform/messages'

export const retryAttachmentsQuestion = () => ({ text: '有附件还没有保存到服务器，请检查网络后重试。', cancel: '放弃' })

/** The open questions, by their text. Uploads that fail together share a question, such as those of a save's records. */
const openQuestions = new Map<string, ReturnType<typeof messages.dialog>>()
function ask(question: { text: string; cancel: string }) {
  const { text } = question
  const answer =
    openQuestions.get(text) ??
    messages.dialog({ title: '上传失败！', ok: '重试', ...question }).finally(() => openQuestions.delete(text))
  openQuestions.set(text, answer)
  return answer
}

/**
 * Repeats `send` until it succeeds or the user gives up. The loading indicator and the question appear on any open
 * page, because the page that started the upload may be closed by then.
 */
export async function retryUntilSent(
  send: () => Promise<boolean>,
  asks: () => { text: string; cancel: string },
): Promise<boolean> {
  for (;;) {
    const release = messages.loading('上传中...')
    const sent = await send().finally(release)
    if (sent) return true
    if ((await ask(asks())) !== 'ok') return false
  }
}
