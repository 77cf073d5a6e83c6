import { guardedRoutes } from '@/common/uncalled/guardedRoutes'
import { pages, addressAsRoute } from '@/platform/pages'
import { routePermission } from '@/static/config/routePermission'

/** Opens the sign-in page. The inherited functions check permissions, but no page uses them. */
export class routeGuard extends guardedRoutes {
  static navigateToLogin(): void {
    pages.relaunch(addressAsRoute(routePermission.loginPage))
  }
}
