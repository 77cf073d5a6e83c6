import { ref } from 'vue'
import type { Webview } from '@/platform/types'

/**
 * Returns the function `load`, which opens a local web page and shows it as soon as its code is loaded. Until then, and
 * after a failure, the host page shows `state` with `<LoadState>`. `isWanted`: called when the code is loaded. If it
 * returns `false`, the page is not shown.
 */
export function createWebPageLoader(open: () => Webview, isWanted = () => true) {
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  let failed: Webview | undefined
  return {
    state,
    load(): void {
      state.value = 'loading'
      failed?.close()
      failed = undefined
      const view = open()
      view.onLoaded((isLoaded) => {
        state.value = isLoaded ? 'ready' : 'failed'
        if (!isLoaded) failed = view
        else if (isWanted()) view.show()
      })
    },
  }
}
