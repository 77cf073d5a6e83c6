/* Who signs in with a password stands here at once, so that he can again without a network: the phone's table of people
   may still be on its way. The table takes him over (`localUser`). */
import type { UserInfo } from '@/common/types'
import { kept } from '@/platform/kept'
import { makeQueue } from '@/platform/queue'
import type { Row } from '@/platform/types'

/** What the hazard side knows of a person. It may be down at a later sign-in. */
export const HAZARD = ['userId', 'RealName', 'role', 'xzqhcode', 'xzqhname', 'phone', 'OrganizeId', 'wkt', 'areaExtend']
/** What offline work needs beside it. No token: it would be stale by then. */
const KEPT = [...HAZARD, 'user_id', 'account', 'user_name', 'role_name', 'tenant_id']

export const picked = (from: Row, keys = KEPT): Row =>
  Object.fromEntries(keys.flatMap((key) => (from[key] ? [[key, from[key]]] : [])))

export interface Newcomer {
  user: Row
  /** The password's hash. */
  userpwd: string
  /** The account as the person wrote it. */
  typed: string
}

const PLACE = 'person:'
const placeOf = ({ user_id }: Row) => `${PLACE}${user_id}`
const inTurn = makeQueue()

export const newcomers = {
  all: async () =>
    (await Promise.all((await kept.keys(PLACE)).map((key) => kept.get<Newcomer>(key)))).filter((one) => !!one),
  keep: (user: UserInfo, userpwd: string, typed: string) =>
    inTurn(() => kept.set(placeOf(user), { user: picked(user), userpwd, typed } satisfies Newcomer)),
  /** More is known of him now. */
  fillIn: (user: UserInfo) =>
    inTurn(async () => {
      const one = await kept.get<Newcomer>(placeOf(user))
      if (one) await kept.set(placeOf(user), { ...one, user: { ...one.user, ...picked(user) } })
    }),
  /** Unless more has come meanwhile. */
  drop: (one: Newcomer) =>
    inTurn(async () => {
      const now = await kept.get<Newcomer>(placeOf(one.user))
      if (JSON.stringify(now) === JSON.stringify(one)) await kept.remove(placeOf(one.user))
    }),
}
