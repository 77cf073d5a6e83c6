import { guardedRoutes } from '@/common/uncalled/guardedRoutes'
import { pages, addressAsRoute } from '@/platform/pages'
import { routePermission } from '@/static/config/routePermission'

export class routeGuard extends guardedRoutes {
  static navigateToLogin(): void {
    pages.relaunch(addressAsRoute(routePermission.loginPage))
  }
}
