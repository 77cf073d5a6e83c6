/* The categories that each kind of record keeps its files in. */
import { pageAddress } from '@/map/web/settings'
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

export async function loadCategories(): Promise<Module[] | undefined> {
  const reply = await http.request({
    url: pageAddress('../../js/directive/multimedia/typecode.json'),
    method: 'GET',
  })
  return reply?.statusCode === 200 && Array.isArray(reply.data) ? reply.data : undefined
}

/** Those of a module; a module that is not listed has those of the last but one, the general ones. */
export const categoriesOf = (modules: Module[], moduleId: string): Category[] =>
  (modules.find((one) => one.moduleId === moduleId) ?? modules.at(-2))?.item ?? []
