import { beforeEach, expect, test, vi } from 'vitest'
import { routeGuard } from './routeGuard'
import { userLog } from './userLog'

beforeEach(() => routeGuard.initRoute())

const login = '/pages/login/login?__redirectUrl='
test.each([
  ['/pages/login/login', '', '/pages/login/login'],
  ['/pages/main/main?a=1', 'user', '/pages/main/main?a=1'],
  ['/pages/main/main?a=1', '', `${login}%2Fpages%2Fmain%2Fmain%3Fa%3D1`],
  ['pages/user/user', 'kpy', `${login}pages%2Fuser%2Fuser`],
  ['/pages/index', 'user', undefined],
])('opening the page %s with the role "%s" leads to %s', (url, role, opened) => {
  userLog.setUserInfo({ role })
  const open = vi.fn()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  routeGuard.hookRoute({ url }, open)
  expect(open.mock.calls.map(([options]) => options.url)).toEqual(opened ? [opened] : [])
})
