/* Reads the user's menu of the hazard side, and decides whether the app shows the hub to this user. */
import { shallowReactive } from 'vue'
import { session } from '@/common/script/session'
import { userLogin } from '@/common/script/userLogin'
import { storage } from '@/platform/storage'
import { applicList, menuOff, tilesForMenu, type Tile } from './tiles'

export interface HubMenu {
  tiles: Tile[]
  state: 'loading' | 'ready' | 'failed'
}

/** Storage key for the last known value of `hubState.shown` for this user. */
const storageKey = () => `hub:${session.userId()}`
export const hubState = shallowReactive({ shown: false })
/**
 * Whether the app shows the hub to this user. Returns the last known value of `hubState.shown`. If no value is known,
 * returns `false` until the menu has been read. If the menu can't be read now (`isMenuUnavailable`), returns whether
 * the user has an area on the hazard side.
 */
export function hasHub(isMenuUnavailable = session.mode !== 'online'): boolean {
  const known = storage.get<boolean>(storageKey())
  return known === '' ? isMenuUnavailable && Boolean(session.user().xzqhcode) : known
}

/**
 * Reads the menu and updates `hubState.shown`. The main page also calls this function, because its menu bar has a tab
 * for the hub only if the user has tiles.
 */
export async function readMenu(): Promise<HubMenu> {
  hubState.shown = hasHub()
  if (session.mode !== 'online') return { tiles: menuOff, state: 'ready' }
  const startKey = storageKey()
  await session.waitForHazardUser()
  const { userId, token } = session.user()
  const menu = userId === 'System' ? undefined : token ? await userLogin.GetBusinessMenu() : null
  // If another user has signed in meanwhile, or if there was no valid response, use the last known value.
  if (startKey !== storageKey() || menu === null || (userId !== 'System' && !Array.isArray(menu?.data))) {
    hubState.shown = hasHub(true)
    return { tiles: [], state: 'failed' }
  }
  const tiles = menu ? tilesForMenu(menu.data as { F_FullName: string }[]) : applicList
  hubState.shown = tiles.length > 0
  storage.set(storageKey(), hubState.shown)
  return { tiles, state: 'ready' }
}
