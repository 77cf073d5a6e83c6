/* Only one window at a time may use the phone database: the window that has the browser lock. Another window can ask
   for the lock with a message on a channel. */

const TEXTS = {
  text: '应用已在其他窗口打开',
  why: '为避免数据冲突，同一时间只能在一个窗口中使用。',
  action: '在此使用',
  waiting: '正在切换...',
  stuck: '另一窗口没有响应，请先将其关闭。',
}

interface WindowLock {
  /** Resolves when this window has the lock. Until then a notice covers the window. */
  take(): Promise<void>
  /** Releases the lock for the next window. */
  release(): void
}

/** `onRequested` is called when another window asks for the lock while this window has it. */
export function createWindowLock(name: string, onRequested: () => void): WindowLock {
  const channel = new BroadcastChannel(name)
  /** Set while this window has the lock: `releaseLock` releases it. */
  let releaseLock: (() => void) | undefined
  /** Set while this window waits for the lock. Another call puts this window at the end of the queue. */
  let requestLock: (() => void) | undefined
  // Another window asks for the lock: hand it over, or let the other window go first.
  channel.onmessage = () => (releaseLock ? onRequested() : requestLock?.())

  return {
    take: () =>
      new Promise((taken) => {
        let abortController = new AbortController()
        let notice: HTMLElement | undefined
        // Wait before showing the notice, because after a reload the previous document still holds the lock for a
        // moment.
        const noticeTimer = setTimeout(() => (notice = showNotice(() => channel.postMessage('mine'))), 800)
        requestLock = () => {
          abortController.abort()
          abortController = new AbortController()
          navigator.locks
            .request(name, { signal: abortController.signal }, () => {
              clearTimeout(noticeTimer)
              notice?.remove()
              requestLock = undefined
              const untilReleased = new Promise<void>((done) => (releaseLock = done))
              taken()
              return untilReleased
            })
            // An aborted request is no error. When another window asks for the lock, `requestLock` aborts the waiting
            // request of this window and makes a new one. The other window's request is then first in the queue.
            .catch(() => undefined)
        }
        requestLock()
      }),
    release() {
      releaseLock?.()
      releaseLock = undefined
    },
  }
}

function showNotice(useHere: () => void): HTMLElement {
  const createElement = (tag: string, style: string, text = '') => {
    const element = document.createElement(tag)
    element.style.cssText = style
    element.textContent = text
    return element
  }
  const notice = createElement(
    'div',
    'position:fixed;inset:0;z-index:2147483647;display:flex;flex-direction:column;align-items:center;' +
      'justify-content:center;gap:20px;padding:24px;background:var(--ground);color:var(--ink);text-align:center;outline:0',
  )
  notice.setAttribute('role', 'alertdialog')
  notice.setAttribute('aria-label', TEXTS.text)
  const title = createElement('p', 'margin:0;font-size:var(--text-large)', TEXTS.text)
  const reason = createElement('p', 'margin:-12px 0 8px;color:var(--ink-2)', TEXTS.why)
  const button = createElement(
    'button',
    'min-width:180px;height:var(--touch);border:0;border-radius:var(--radius-small);background:var(--brand);color:#fff',
    TEXTS.action,
  ) as HTMLButtonElement
  button.onclick = () => {
    button.disabled = true
    button.textContent = TEXTS.waiting
    useHere()
    setTimeout(() => {
      button.disabled = false
      button.textContent = TEXTS.action
      reason.textContent = TEXTS.stuck
    }, 8000)
  }
  notice.append(title, reason, button)
  document.body.append(notice)
  // Move the focus to the notice. Otherwise a field beneath it would still receive what the user types.
  notice.tabIndex = -1
  notice.focus()
  return notice
}
