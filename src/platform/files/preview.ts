import { defineAsyncComponent, shallowRef } from 'vue'
import { addLayerOverPages } from '../stack/stack'

export const picturePreview = shallowRef<{ addresses: string[]; start: number }>()
let isLayerAdded = false

export function showPicturePreview(addresses: string[], start: number): void {
  picturePreview.value = { addresses, start }
  if (isLayerAdded) return
  isLayerAdded = true
  addLayerOverPages(defineAsyncComponent(() => import('./PreviewLayer.vue')))
}
