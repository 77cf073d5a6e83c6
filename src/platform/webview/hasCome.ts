/** Whether a loaded frame holds its page: without a network there is none, and its script may have stayed away. */
export function hasCome(frame: HTMLIFrameElement): boolean {
  // An error page of the browser cannot be looked into.
  const place = frame.contentDocument?.querySelector('#app')
  return Boolean(frame.contentDocument) && (!place || place.hasChildNodes())
}
export const NOT_COME = '页面加载失败，请检查网络后重试'
