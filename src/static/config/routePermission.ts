/**
 * Pages that `guardedRoutes` may open, and the required role: "user" is a signed-in user, "*" anyone. No page of this
 * app depends on this list: src/common/script/publicRoutes.ts decides which pages open without a sign-in.
 */
export const routePermission: {
  readonly loginPage: string
  readonly entryPage: string
  readonly whiteList: readonly string[]
  readonly permissions: readonly { path: string; role: string }[]
} = {
  loginPage: 'pages/login/login',
  entryPage: 'pages/main/main',
  whiteList: [],
  permissions: [
    { path: 'pages/main/main', role: 'user' },
    { path: 'pages/user/user', role: 'user' },
  ],
}
