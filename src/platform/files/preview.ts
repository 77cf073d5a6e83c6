import { defineAsyncComponent, shallowRef } from 'vue'
import { addLayer } from '../stack/stack'

export const picturePreview = shallowRef<{ addresses: string[]; start: number }>()
let isLayerAdded = false

export function showPicturePreview(addresses: string[], start: number): void {
  picturePreview.value = { addresses, start }
  if (isLayerAdded) return
  isLayerAdded = true
  addLayer(defineAsyncComponent(() => import('./PreviewLayer.vue')))
}
