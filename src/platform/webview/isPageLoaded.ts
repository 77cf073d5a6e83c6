/**
 * Whether a frame has loaded its page, and the page's script has run. Offline, the page or the script may be missing.
 */
export function isPageLoaded(frame: HTMLIFrameElement): boolean {
  // The document of a browser's error page is not accessible.
  const appRoot = frame.contentDocument?.querySelector('#app')
  return Boolean(frame.contentDocument) && (!appRoot || appRoot.hasChildNodes())
}
export const LOAD_FAILED_TEXT = '页面加载失败，请检查网络后重试'
