import { ref, shallowRef } from 'vue'
import type { Person } from '@/common/hazard/consultationApi'
import { session } from '@/common/script/session'
import { usePage } from '@/platform/pages'
import { im, NO_MEMBER } from './messaging'

/** Who is in the group, the owner first. Without a group nobody is. */
export function useMembers(group: string) {
  const page = usePage()
  const members = shallowRef<Person[]>([])
  const owner = ref('')

  async function load() {
    if (!group) return
    const profile = await im((client) => client.groupProfile(group))
    if (!profile.ok) return page.toast(profile.lost ? profile.message : NO_MEMBER)
    const there = await im((client) => client.members(group))
    if (!there.ok) return page.toast(there.message)
    const people = there.data.map(({ userID, nick }) => ({ F_UserId: userID, F_RealName: nick }))
    const first = ({ F_UserId }: Person) => Number(F_UserId !== profile.data.ownerID)
    owner.value = profile.data.ownerID
    members.value = people.sort((a, b) => first(a) - first(b))
  }
  async function remove({ F_UserId }: Person): Promise<boolean> {
    const gone = await im((client) => client.removeMembers(group, [F_UserId], '踢你！'))
    if (gone.ok) await load()
    else page.toast(gone.message)
    return gone.ok
  }
  // Without a network the form around it says so.
  if (session.mode === 'online') void load()
  page.bus.on('sessionMode', (mode) => void (mode === 'online' && load()))
  return { members, owner, load, remove }
}
