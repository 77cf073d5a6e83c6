import { getCurrentScope, onScopeDispose, watch, type Ref } from 'vue'

const open: (() => void)[] = []

/** What lies open over a page is closed by the next back press, the newest first. Returns what to call when it has closed. */
export function overlay(close: () => void): () => void {
  open.push(close)
  return () => {
    const at = open.lastIndexOf(close)
    if (at >= 0) open.splice(at, 1)
  }
}

/** For popups and drawers of pages: back sets `shown` to false. */
export function closeOnBack(shown: Ref<boolean>) {
  let gone: (() => void) | undefined
  const follow = (is: boolean) => {
    gone?.()
    gone = is ? overlay(() => (shown.value = false)) : undefined
  }
  watch(shown, follow, { immediate: true, flush: 'sync' })
  if (getCurrentScope()) onScopeDispose(() => gone?.())
}

/** True when there was one to close. */
export function closeTopOverlay(): boolean {
  const close = open.pop()
  close?.()
  return Boolean(close)
}
