/* One window at a time may hold the device's database: a lock, and a word between the windows when one hands over. */

const WORDS = {
  text: '应用已在其他窗口打开',
  why: '为避免数据冲突，同一时间只能在一个窗口中使用。',
  action: '在此使用',
  waiting: '正在切换...',
  stuck: '另一窗口没有响应，请先将其关闭。',
}

interface Turn {
  /** Resolves when this window is the one; until then a notice covers it. */
  take(): Promise<void>
  /** Lets the next window go on. */
  release(): void
}

/** `asked`: another window wants to go on in place of this one. */
export function makeTurn(name: string, asked: () => void): Turn {
  const channel = new BroadcastChannel(name)
  let release: (() => void) | undefined
  let queue: (() => void) | undefined
  channel.onmessage = () => (release ? asked() : queue?.())

  return {
    take: () =>
      new Promise((taken) => {
        let place = new AbortController()
        let notice: HTMLElement | undefined
        // After a reload the former document lets go within moments: that is no other window.
        const late = setTimeout(() => (notice = cover(() => channel.postMessage('mine'))), 800)
        queue = () => {
          place.abort()
          place = new AbortController()
          navigator.locks
            .request(name, { signal: place.signal }, () => {
              clearTimeout(late)
              notice?.remove()
              queue = undefined
              const held = new Promise<void>((done) => (release = done))
              taken()
              return held
            })
            // `queue` gave up this place, so that the window that asked comes first.
            .catch(() => undefined)
        }
        queue()
      }),
    release() {
      release?.()
      release = undefined
    },
  }
}

function cover(useHere: () => void): HTMLElement {
  const make = (tag: string, style: string, text = '') => {
    const made = document.createElement(tag)
    made.style.cssText = style
    made.textContent = text
    return made
  }
  const notice = make(
    'div',
    'position:fixed;inset:0;z-index:2147483647;display:flex;flex-direction:column;align-items:center;' +
      'justify-content:center;gap:20px;padding:24px;background:var(--ground);color:var(--ink);text-align:center;outline:0',
  )
  notice.setAttribute('role', 'alertdialog')
  notice.setAttribute('aria-label', WORDS.text)
  const text = make('p', 'margin:0;font-size:var(--text-large)', WORDS.text)
  const why = make('p', 'margin:-12px 0 8px;color:var(--ink-2)', WORDS.why)
  const button = make(
    'button',
    'min-width:180px;height:var(--touch);border:0;border-radius:var(--radius-small);background:var(--brand);color:#fff',
    WORDS.action,
  ) as HTMLButtonElement
  button.onclick = () => {
    button.disabled = true
    button.textContent = WORDS.waiting
    useHere()
    setTimeout(() => {
      button.disabled = false
      button.textContent = WORDS.action
      why.textContent = WORDS.stuck
    }, 8000)
  }
  notice.append(text, why, button)
  document.body.append(notice)
  // Away from a field beneath, which would go on taking what is typed.
  notice.tabIndex = -1
  notice.focus()
  return notice
}
