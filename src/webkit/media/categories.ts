/* Loads the categories of attached files. Each module (type of record) has its own categories. */
import { toWebFileUrl } from '@/map/web/settings'
import { http } from '@/platform/http'
import type { MediaItem } from './mediaUpload'

export interface Category {
  typecode: string
  typestr: string
  typeName: string
  children: MediaItem[]
}
interface Module {
  moduleId: string
  item: Category[]
}

export async function loadMediaModules(): Promise<Module[] | undefined> {
  const reply = await http.request({
    url: toWebFileUrl('../../js/directive/multimedia/typecode.json'),
    method: 'GET',
  })
  return reply?.statusCode === 200 && Array.isArray(reply.data) ? reply.data : undefined
}

/**
 * Returns the categories of a module. For an unknown module, returns the general categories, which are at the
 * second-to-last place of the list.
 */
export const findCategoriesOfModule = (modules: Module[], moduleId: string): Category[] =>
  (modules.find((one) => one.moduleId === moduleId) ?? modules.at(-2))?.item ?? []
