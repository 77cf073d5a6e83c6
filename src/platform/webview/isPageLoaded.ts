/**
 * Whether a frame has loaded its page, and the page's script has run. Offline, the page or the script may be missing.
 */
export function isPageLoaded(frame: HTMLIFrameElement): boolean {
  // `contentDocument` is `null` if the frame shows an error page of the browser.
  const appRoot = frame.contentDocument?.querySelector('#app')
  return Boolean(frame.contentDocument) && (!appRoot || appRoot.hasChildNodes())
}
export const LOAD_FAILED_TEXT = '页面加载失败，请检查网络后重试'
