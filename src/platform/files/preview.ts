import { shallowRef } from 'vue'
import { messages } from '../messages'
import { addLayerOverPages, stack } from '../stack/stack'
import { reloadIfScriptsMissing } from '../update'

export const picturePreview = shallowRef<{ addresses: string[]; start: number }>()

let viewer: Promise<void> | undefined
/** Loads the viewer, which the first picture needs. If that fails, the next tap on a picture tries again. */
async function addViewer(): Promise<void> {
  const page = stack.at(-1)
  try {
    addLayerOverPages((await import('./PreviewLayer.vue')).default)
  } catch {
    viewer = undefined
    if (await reloadIfScriptsMissing(() => page === stack.at(-1))) return
    messages.toast('照片打开失败，请检查网络后重试')
  }
}
export function showPicturePreview(addresses: string[], start: number): void {
  picturePreview.value = { addresses, start }
  viewer ??= addViewer()
}
