import { ref } from 'vue'
import type { Webview } from '@/platform/types'

/**
 * Shows a web page once its code has come. Until then, and when it does not come, the page around it says so in its
 * place, with <LoadState>.
 */
export function arrival(open: () => Webview, isWanted = () => true) {
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  let failed: Webview | undefined
  return {
    state,
    load(): void {
      state.value = 'loading'
      failed?.close()
      failed = undefined
      const view = open()
      view.loaded((came) => {
        state.value = came ? 'ready' : 'failed'
        if (!came) failed = view
        else if (isWanted()) view.show()
      })
    },
  }
}
