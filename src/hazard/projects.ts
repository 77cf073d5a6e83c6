/* Reads lists of survey projects. The phone stores the latest lists, so that users can survey points offline. */
import { screenApi, type ProjectNode } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { toRefusedList } from '@/common/script/request'
import { session } from '@/common/script/session'
import type { ListResult } from '@/common/types'
import { kept } from '@/platform/kept'

export interface ProjectQuery {
  PROJECTTYPE: string
  PROJECTNAME: string
}
/** Storage key of a list. Each user has their own projects. */
const storageKeyOf = (type: string) => `projects:${session.userId()}:${type}`

const asList = (rows: ProjectNode[]) => ({ rows, total: rows.length })
/** Removes the roots of the project tree, which are only headings. */
const withoutRoots = (nodes: ProjectNode[]) => nodes.filter(({ parentId }) => parentId && String(parentId) !== '0')

export async function findProjects(query: ProjectQuery): Promise<ListResult<ProjectNode> | undefined> {
  const { PROJECTTYPE, PROJECTNAME } = query
  if (session.mode !== 'online') {
    const known = (await kept.get<ProjectNode[]>(storageKeyOf(PROJECTTYPE))) ?? []
    return asList(known.filter(({ text }) => text.includes(PROJECTNAME.trim())))
  }
  const reply = await screenApi.GetProjectTree(hazardToken(), { ISYGJY: '0', ...query })
  if (!reply?.Success) return toRefusedList(reply)
  const projects = withoutRoots(reply.Result?.resultdata?.TreeNodes ?? [])
  if (!PROJECTNAME) void kept.set(storageKeyOf(PROJECTTYPE), projects)
  return asList(projects)
}
