/* Survey projects. The last lists seen are kept, so that points can be collected without a network. */
import { screenApi, type ProjectNode } from '@/common/script/screenApi'
import { session } from '@/common/script/session'
import { storage } from '@/platform/storage'

export interface ProjectQuery {
  PROJECTTYPE: string
  PROJECTNAME: string
}
const KEY = 'projects'
type Kept = { [type: string]: ProjectNode[] }

/** Roots only head their lists. */
const withoutRoots = (nodes: ProjectNode[]) => nodes.filter(({ parentId }) => parentId && String(parentId) !== '0')

export async function findProjects(query: ProjectQuery): Promise<ProjectNode[] | undefined> {
  const { PROJECTTYPE, PROJECTNAME } = query
  if (session.mode !== 'online') {
    const kept: Kept = storage.get(KEY) || {}
    return (kept[PROJECTTYPE] ?? []).filter(({ text }) => text.includes(PROJECTNAME.trim()))
  }
  const reply = await screenApi.GetProjectTree(session.hazard().token ?? '', { ISYGJY: '0', ...query })
  if (!reply?.Success) return undefined
  const projects = withoutRoots(reply.Result?.resultdata?.TreeNodes ?? [])
  if (!PROJECTNAME) storage.set(KEY, { ...(storage.get<Kept>(KEY) || {}), [PROJECTTYPE]: projects })
  return projects
}
