import { ref, shallowRef } from 'vue'
import type { Person } from '@/common/hazard/consultationApi'
import { session } from '@/common/script/session'
import { usePage } from '@/platform/pages'
import { callMessagingService, NOT_A_MEMBER_MESSAGE } from './messaging'

/** The members of a group, the owner first. `group` may be '': there are no members yet. */
export function useMembers(group: string) {
  const page = usePage()
  const members = shallowRef<Person[]>([])
  const owner = ref('')

  async function load() {
    if (!group) return
    const profile = await callMessagingService((client) => client.groupProfile(group))
    if (!profile.ok) return page.toast(profile.noResponse ? profile.message : NOT_A_MEMBER_MESSAGE)
    const found = await callMessagingService((client) => client.members(group))
    if (!found.ok) return page.toast(found.message)
    const people = found.data.map(({ userID, nick }) => ({ F_UserId: userID, F_RealName: nick }))
    const first = ({ F_UserId }: Person) => Number(F_UserId !== profile.data.ownerID)
    owner.value = profile.data.ownerID
    members.value = people.sort((a, b) => first(a) - first(b))
  }
  async function remove({ F_UserId }: Person): Promise<boolean> {
    const removed = await callMessagingService((client) => client.removeMembers(group, [F_UserId], '踢你！'))
    if (removed.ok) await load()
    else page.toast(removed.message)
    return removed.ok
  }
  // Offline, load nothing: the form around the members then shows a message.
  if (session.mode === 'online') void load()
  page.bus.on('sessionMode', (mode) => void (mode === 'online' && load()))
  return { members, owner, load, remove }
}
