import { defineAsyncComponent, shallowRef } from 'vue'
import { addLayer } from '../stack/stack'

export const preview = shallowRef<{ addresses: string[]; start: number }>()
let isLayerAdded = false

export function showPreview(addresses: string[], start: number): void {
  preview.value = { addresses, start }
  if (isLayerAdded) return
  isLayerAdded = true
  addLayer(defineAsyncComponent(() => import('./PreviewLayer.vue')))
}
