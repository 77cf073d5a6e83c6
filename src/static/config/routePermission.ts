/**
 * Pages that `guardedRoutes` opens, and for whom: "user" is a signed-in user, "*" anyone. No page of this app goes by it:
 * `common/script/outside.ts` lets pages through without a sign-in.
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
