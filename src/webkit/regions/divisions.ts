/* Loads administrative divisions for the region pickers, from JSON files of the app or from the region service. */
import type { Division, DivisionSource } from '@/common/types'
import type { Option } from '@/core/options'
import { http } from '@/platform/http'
import type { Row } from '@/platform/types'
import { cfGetApiData } from '@/map/web/requests'
import { toWebFileUrl } from '@/map/web/settings'
import { sendRequest, toRegionUrl } from '../host'

export interface DistrictNode {
  code: string
  name: string
  children?: DistrictNode[]
}

export const COUNTRY_CODE = '000000'
export const provinceCodeOf = (code: string) => `${code.slice(0, 2)}0000`
export const cityCodeOf = (code: string) => `${code.slice(0, 4)}00`
export const countyCodeOf = (code: string) => code.slice(0, 6)
/** Returns the level of a division: 0 country, 1 province, 2 city, 3 county. */
export function levelOf(code: string): 0 | 1 | 2 | 3 {
  if (code === COUNTRY_CODE) return 0
  if (code.endsWith('0000')) return 1
  return code.endsWith('00') ? 2 : 3
}

/**
 * Loads a JSON file with divisions. `key` is "district" or "custom" for a tree of all divisions, or the code of a
 * county for its towns. `undefined`: the file could not be loaded.
 */
export async function loadDistrictsJson(key: string): Promise<DistrictNode[] | undefined> {
  const url = toWebFileUrl(`../../js/directive/outnumber/json/${encodeURIComponent(key)}.json`)
  const reply = await http.request({ url, method: 'GET' })
  if (reply?.statusCode === 200 && Array.isArray(reply.data)) return reply.data
  console.error(`No divisions in ${key}.json`, reply?.statusCode)
  return undefined
}

export const toDivision = (raw: DistrictNode): Division => ({ id: raw.code, code: raw.code, name: raw.name, raw })

/**
 * Returns the divisions of a tree, level by level. `cut` filters the divisions below the top level. With `towns`, the
 * towns of a county are loaded from a separate file.
 */
export function createTreeSource(
  roots: () => Promise<DistrictNode[] | undefined>,
  { cut = (nodes) => nodes, towns }: { cut?: (nodes: DistrictNode[]) => DistrictNode[]; towns?: boolean } = {},
): DivisionSource {
  const nodesByCode = new Map<string, DistrictNode>()
  return {
    async children(of) {
      const node = nodesByCode.get(of)
      const childNodes = node ? (node.children ?? (towns ? await loadDistrictsJson(of) : [])) : await roots()
      const visibleNodes = node && childNodes ? cut(childNodes) : childNodes
      visibleNodes?.forEach((one) => nodesByCode.set(one.code, one))
      return visibleNodes?.map(toDivision)
    },
  }
}

/** Loads the divisions directly below `parent` from the region service. `undefined`: the request failed. */
export async function loadDivisionsBelow(parent: string): Promise<Division[] | undefined> {
  const reply = await sendRequest({
    url: toRegionUrl('/api/AdministrativeApi/GetAllByParentCodesExtWithAuth'),
    method: 'POST',
    data: [parent === COUNTRY_CODE ? 0 : parent],
  })
  const areas = cfGetApiData(reply)
  if (!Array.isArray(areas)) return undefined
  return areas.map((raw: Row) => ({ id: raw.F_AreaCode, code: raw.F_AreaCode, name: raw.F_AreaName, raw }))
}

/**
 * Returns the divisions that a user may choose, from the region service. `code` is the highest division that the user
 * may see, `user` the code of their own division. At the level of `code` and above, only the user's own division is
 * offered.
 */
export function createUserDivisionSource(code: string, user: string): DivisionSource {
  const fixedLevels = levelOf(code)
  const userCodes = [provinceCodeOf(user), cityCodeOf(user), countyCodeOf(user)]
  return {
    async children(of) {
      const level = of ? levelOf(of) : 0
      const all = await loadDivisionsBelow(of || COUNTRY_CODE)
      return level < fixedLevels ? all?.filter((area) => area.code === userCodes[level]) : all
    },
  }
}

/**
 * Whether a division is in a district or contains it. Exception: a city is not in the district of a province, but its
 * counties are. `district` contains only the leading digits of a code, without the zeros at its end.
 */
export function isInDistrict(code: string, district: string): boolean {
  const level = levelOf(code)
  if (level === 3) return code.slice(0, district.length) === district
  return code.slice(0, level * 2) === district.slice(0, level * 2)
}

export const toOptions = (divisions: readonly Division[]): Option[] =>
  divisions.map(({ code, name }) => ({ key: code, value: name }))
