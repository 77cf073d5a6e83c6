/* Survey projects. The last lists seen are kept, so that points can be collected without a network. */
import { screenApi, type ProjectNode } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalIn } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { Listed } from '@/common/types'
import { kept } from '@/platform/kept'

export interface ProjectQuery {
  PROJECTTYPE: string
  PROJECTNAME: string
}
/** A person's own: others have other projects. */
const keyOf = (type: string) => `projects:${session.userId()}:${type}`

const whole = (rows: ProjectNode[]) => ({ rows, total: rows.length })
/** Roots only head their lists. */
const withoutRoots = (nodes: ProjectNode[]) => nodes.filter(({ parentId }) => parentId && String(parentId) !== '0')

export async function findProjects(query: ProjectQuery): Promise<Listed<ProjectNode> | undefined> {
  const { PROJECTTYPE, PROJECTNAME } = query
  if (session.mode !== 'online') {
    const known = (await kept.get<ProjectNode[]>(keyOf(PROJECTTYPE))) ?? []
    return whole(known.filter(({ text }) => text.includes(PROJECTNAME.trim())))
  }
  const reply = await screenApi.GetProjectTree(hazardToken(), { ISYGJY: '0', ...query })
  if (!reply?.Success) return refusalIn(reply)
  const projects = withoutRoots(reply.Result?.resultdata?.TreeNodes ?? [])
  if (!PROJECTNAME) void kept.set(keyOf(PROJECTTYPE), projects)
  return whole(projects)
}
