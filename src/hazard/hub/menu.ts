/* What the signed-in person may do on the hazard side. */
import { shallowReactive } from 'vue'
import { session } from '@/common/script/session'
import { userLogin } from '@/common/script/userLogin'
import { storage } from '@/platform/storage'
import { applicList, menuOff, tilesOf, type Tile } from './tiles'

export interface HubMenu {
  tiles: Tile[]
  state: 'loading' | 'ready' | 'failed'
}

/** Whether the person has the hub at all, as it was when it was last known. */
const key = () => `hub:${session.userId()}`
export const hub = shallowReactive({ shown: false })
/** `unanswered`: no menu comes now. Where none has ever come, whoever has an area on that side has work there. */
export function hasHub(unanswered = session.mode !== 'online'): boolean {
  const known = storage.get<boolean>(key())
  return known === '' ? unanswered && Boolean(session.user().xzqhcode) : known
}

/** Chosen once, when the hub opens or a tab host does. */
export async function readMenu(): Promise<HubMenu> {
  hub.shown = hasHub()
  if (session.mode !== 'online') return { tiles: menuOff, state: 'ready' }
  const mine = key()
  await session.hazardKnown()
  const { userId, token } = session.user()
  const menu = userId === 'System' ? undefined : token ? await userLogin.GetBusinessMenu() : null
  // Another person has signed in meanwhile, or nothing is known: the entry stays as it was.
  if (mine !== key() || menu === null || (userId !== 'System' && !Array.isArray(menu?.data))) {
    hub.shown = hasHub(true)
    return { tiles: [], state: 'failed' }
  }
  const tiles = menu ? tilesOf(menu.data as { F_FullName: string }[]) : applicList
  hub.shown = tiles.length > 0
  storage.set(key(), hub.shown)
  return { tiles, state: 'ready' }
}
