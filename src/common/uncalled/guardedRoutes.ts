/* Navigation with a permission check, which opens only pages of the permission table. No page of this app uses it:
   pages navigate with `usePage()`, and src/platform/stack/ decides which pages an address may open. */
import { pages, addressAsRoute } from '@/platform/pages'
import { routePermission } from '@/static/config/routePermission'
import { userLog } from '@/common/script/userLog'
import { printError } from '@/common/script/print'

export interface NavigationOptions {
  /** Address with an optional query. */
  url: string
  complete?: (opened: boolean) => void
}
type Operation = (options: NavigationOptions) => void

const by =
  (open: (url: string) => unknown): Operation =>
  ({ url, complete }) => {
    const opened = Boolean(open(url))
    complete?.(opened)
  }
const push = by((url) => pages.push(addressAsRoute(url)))
const replace = by((url) => pages.replace(addressAsRoute(url)))
const relaunch = by((url) => pages.relaunch(addressAsRoute(url)))

export class guardedRoutes {
  static pages: { path: string; role: string }[] = []

  static initRoute(): void {
    const { loginPage, whiteList, permissions } = routePermission
    const open = [loginPage, ...whiteList].map((path) => ({ path, role: '*' }))
    this.pages = [...open, ...permissions.map((entry) => ({ ...entry }))]
  }

  static getPageFromPath(url: string): string {
    return url.replace(/^\//, '').replace(/\?.*$/s, '')
  }
  static getNavPathFromPath(path: string): string {
    return path.startsWith('/') ? path : `/${path}`
  }
  static checkPathExsist(url: string): boolean {
    const path = this.getPageFromPath(url)
    if (this.pages.some((page) => page.path === path)) return true
    printError('导航路径未配置权限路由，请在/static/config/routePermission中配置')
    return false
  }

  static hookRoute(options: NavigationOptions, operation: Operation): void {
    if (!this.checkPathExsist(options.url)) return
    this.beforeEach(options, (checked) =>
      operation({
        ...checked,
        complete: (opened) => {
          options.complete?.(opened)
          this.afterEach(options, opened)
        },
      }),
    )
  }
  /** Redirects a user without the required role to the sign-in page, with the requested address attached. */
  static beforeEach(options: NavigationOptions, next: Operation): void {
    const path = this.getPageFromPath(options.url)
    const role = this.pages.find((page) => page.path === path)?.role || '*'
    if (role === '*' || userLog.userInfo.role === role) return next(options)
    const login = this.getNavPathFromPath(routePermission.loginPage)
    next({ ...options, url: `${login}?__redirectUrl=${encodeURIComponent(options.url)}` })
  }
  static afterEach(_options: NavigationOptions, _opened: boolean): void {}

  static navigateTo(options: NavigationOptions): void {
    this.hookRoute(options, push)
  }
  static redirectTo(options: NavigationOptions): void {
    this.hookRoute(options, replace)
  }
  static reLaunch(options: NavigationOptions): void {
    this.hookRoute(options, relaunch)
  }
  /** All tabs are in one page, so switching to a tab closes the other pages. */
  static switchTab(options: NavigationOptions): void {
    this.hookRoute(options, relaunch)
  }
  static navigateToEx(options: NavigationOptions): void {
    if (this.getPageFromPath(options.url) === routePermission.entryPage) this.switchTab(options)
    else this.navigateTo(options)
  }
  static redirectToEx(options: NavigationOptions): void {
    if (this.getPageFromPath(options.url) === routePermission.entryPage) this.switchTab(options)
    else this.redirectTo(options)
  }

  static navigateToEntry(): void {
    this.switchTab({ url: this.getNavPathFromPath(routePermission.entryPage) })
  }
  static navigateBack(options: { delta?: number } = {}): void {
    pages.back(options.delta)
  }
  /** Goes back to the nearest open page with this path. Does nothing if there is none. */
  static navigateBackEx(path: string): void {
    const routes = pages.stack.map((page) => page.route)
    const at = routes.lastIndexOf(this.getPageFromPath(path))
    if (at >= 0 && at < routes.length - 1) this.navigateBack({ delta: routes.length - 1 - at })
  }
}
