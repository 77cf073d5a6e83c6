import { messages } from '@/platform/messages'

/** Repeats what failed until it works or the person gives it up. The page that asked may be gone by then. */
export async function untilSent(send: () => Promise<boolean>, text: string): Promise<boolean> {
  for (;;) {
    if (await send()) return true
    let answer: 'ok' | 'cancel' | 'dismissed'
    // A question that closed with its page was not answered.
    do answer = await messages.dialog({ title: '上传失败！', text, ok: '重试', cancel: '放弃' })
    while (answer === 'dismissed')
    if (answer === 'cancel') return false
  }
}
