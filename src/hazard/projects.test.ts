import 'fake-indexeddb/auto'
import { expect, it, vi } from 'vitest'
import { screenApi } from '@/common/hazard/screenApi'
import { kept } from '@/platform/kept'
import { findProjects } from './projects'

const session = vi.hoisted(() => ({ mode: 'offline', userId: () => 'a', hazard: () => ({}) }))
vi.mock('@/common/script/session', () => ({ session }))
vi.mock('@/common/hazard/screenApi', () => ({ screenApi: { GetProjectTree: vi.fn() } }))

it('knows without a network what an earlier build has kept, until the list was seen anew', async () => {
  const all = { PROJECTTYPE: '1', PROJECTNAME: '' }
  const node = (text: string) => ({ text, parentId: '1' })
  await kept.set('projects:1', [node('before')])
  expect((await findProjects(all))?.rows).toEqual([node('before')])

  session.mode = 'online'
  const reply = { Success: true, Result: { resultdata: { TreeNodes: [node('now')] } } }
  vi.mocked(screenApi.GetProjectTree).mockResolvedValue(reply as never)
  await findProjects(all)
  session.mode = 'offline'
  await vi.waitFor(async () => expect((await findProjects(all))?.rows).toEqual([node('now')]))
  await vi.waitFor(async () => expect(await kept.keys('projects:')).toEqual(['projects:a:1']))
})
