import { messages } from '@/platform/messages'

/** Repeats what failed until it works or the person gives it up. The page that asked may be gone by then. */
export async function untilSent(send: () => Promise<boolean>, text: string): Promise<boolean> {
  for (;;) {
    const release = messages.loading('上传中...')
    const sent = await send().finally(release)
    if (sent) return true
    if ((await messages.dialog({ title: '上传失败！', text, ok: '重试', cancel: '放弃' })) !== 'ok') return false
  }
}
