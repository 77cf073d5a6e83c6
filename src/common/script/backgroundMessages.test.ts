/*
 * Checks with fake timers that `toastWhenFree` holds back a message while another one is visible.
 */
import { expect, test, vi } from 'vitest'
import { toastWhenFree } from './backgroundMessages'

const screen = vi.hoisted(() => ({ visibleToast: { value: undefined as string | undefined } }))
vi.mock('@/platform/messages', () => ({
  ...screen,
  messages: {
    toast(text: string) {
      screen.visibleToast.value = text
      setTimeout(() => (screen.visibleToast.value = undefined), 2000)
    },
  },
}))

test('messages of background work appear one after the other, when the visible message has disappeared', async () => {
  vi.useFakeTimers()
  const texts = ['保存成功！', '上传失败！', '文件过大']
  texts.forEach((text) => toastWhenFree(text))
  const shown: (string | undefined)[] = []
  // The stub shows a text for 2 seconds, so the texts start at 0, 2 and 4 seconds. The samples at
  // 0 to 6 seconds see each text twice, then none.
  for (let seconds = 0; seconds < 7; seconds++) {
    shown.push(screen.visibleToast.value)
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect(shown.filter((text, index) => text && text !== shown[index - 1])).toEqual(texts)
  expect(screen.visibleToast.value).toBeUndefined()
  vi.useRealTimers()
})
