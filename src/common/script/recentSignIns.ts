/* Stores a user immediately after a sign-in with a password, for a later offline sign-in. The phone database may
   still be downloading at that time. src/common/script/localUser.ts moves the user into its table later. */
import type { UserInfo } from '@/common/types'
import { kept } from '@/platform/kept'
import { makeQueue } from '@/platform/queue'
import type { Row } from '@/platform/types'

/**
 * Fields of a user that only the hazard side knows. They are stored, because the hazard side may be down at a later
 * sign-in.
 */
export const HAZARD_USER_FIELDS = [
  'userId',
  'RealName',
  'role',
  'xzqhcode',
  'xzqhname',
  'phone',
  'OrganizeId',
  'wkt',
  'areaExtend',
]
/** All fields that offline work needs. The hazard token is not stored, because it expires. */
const KEPT = [...HAZARD_USER_FIELDS, 'user_id', 'account', 'user_name', 'role_name', 'tenant_id']

export const pickUserFields = (from: Row, keys = KEPT): Row =>
  Object.fromEntries(keys.flatMap((key) => (from[key] ? [[key, from[key]]] : [])))

/** A sign-in as `kept` stores it. So the names of the fields can't change. */
export interface RecentSignIn {
  user: Row
  /** Hash of the password. */
  userpwd: string
  /** Account name or phone number, as the user typed it. */
  typed: string
}

const KEY_PREFIX = 'person:'
const keyOf = ({ user_id }: Row) => `${KEY_PREFIX}${user_id}`
const queue = makeQueue()

export const recentSignIns = {
  all: async () =>
    (await Promise.all((await kept.keys(KEY_PREFIX)).map((key) => kept.get<RecentSignIn>(key)))).filter(
      (signIn) => !!signIn,
    ),
  save: (user: UserInfo, userpwd: string, typed: string) =>
    queue(() => kept.set(keyOf(user), { user: pickUserFields(user), userpwd, typed } satisfies RecentSignIn)),
  /** Adds fields that arrived after the sign-in to the user's entry. */
  addFields: (user: UserInfo) =>
    queue(async () => {
      const signIn = await kept.get<RecentSignIn>(keyOf(user))
      if (signIn) await kept.set(keyOf(user), { ...signIn, user: { ...signIn.user, ...pickUserFields(user) } })
    }),
  /** Deletes the entry, unless it has changed since `signIn` was read. */
  remove: (signIn: RecentSignIn) =>
    queue(async () => {
      const current = await kept.get<RecentSignIn>(keyOf(signIn.user))
      if (JSON.stringify(current) === JSON.stringify(signIn)) await kept.remove(keyOf(signIn.user))
    }),
}
