/* Where the region pickers find divisions: files that lie beside the web pages, or the region service. */
import type { Division, Divisions } from '@/common/types'
import type { Option } from '@/core/options'
import { http } from '@/platform/http'
import type { Row } from '@/platform/types'
import { cfGetApiData } from '@/map/web/requests'
import { pageAddress } from '@/map/web/settings'
import { ask, regionUrl } from '../host'

export interface DistrictNode {
  code: string
  name: string
  children?: DistrictNode[]
}

export const COUNTRY = '000000'
export const provinceOf = (code: string) => `${code.slice(0, 2)}0000`
export const cityOf = (code: string) => `${code.slice(0, 4)}00`
export const countyOf = (code: string) => code.slice(0, 6)
/** How many levels lie from the top down to this division: 0 the country, 3 a county. */
export function levelOf(code: string): 0 | 1 | 2 | 3 {
  if (code === COUNTRY) return 0
  return code.endsWith('0000') ? 1 : code.endsWith('00') ? 2 : 3
}

/** `district` and `custom` hold trees, a county's code its towns. Undefined: it could not be read. */
export async function loadDistrictsJson(key: string): Promise<DistrictNode[] | undefined> {
  const url = pageAddress(`../../js/directive/outnumber/json/${encodeURIComponent(key)}.json`)
  const reply = await http.request({ url, method: 'GET' })
  if (reply?.statusCode === 200 && Array.isArray(reply.data)) return reply.data
  console.error(`No divisions in ${key}.json`, reply?.statusCode)
  return undefined
}

export const division = (raw: DistrictNode): Division => ({ id: raw.code, code: raw.code, name: raw.name, raw })

/** A tree of divisions, and below its counties, where `towns` are asked for, their town files. */
export function treeDivisions(
  roots: () => Promise<DistrictNode[] | undefined>,
  { cut = (nodes) => nodes, towns }: { cut?: (nodes: DistrictNode[]) => DistrictNode[]; towns?: boolean } = {},
): Divisions {
  const known = new Map<string, DistrictNode>()
  return {
    async children(of) {
      const node = known.get(of)
      const below = node ? (node.children ?? (towns ? await loadDistrictsJson(of) : [])) : await roots()
      const kept = node && below ? cut(below) : below
      kept?.forEach((one) => known.set(one.code, one))
      return kept?.map(division)
    },
  }
}

/** Divisions directly below one, as the region service lists them; undefined after a failed call. */
export async function areasBelow(parent: string): Promise<Division[] | undefined> {
  const reply = await ask({
    url: regionUrl('/api/AdministrativeApi/GetAllByParentCodesExtWithAuth'),
    method: 'POST',
    data: [parent === COUNTRY ? 0 : parent],
  })
  const areas = cfGetApiData(reply)
  if (!Array.isArray(areas)) return undefined
  return areas.map((raw: Row) => ({ id: raw.F_AreaCode, code: raw.F_AreaCode, name: raw.F_AreaName, raw }))
}

/**
 * The region service for somebody whose rights begin at a level (`code`) and who belongs to a division (`user`): the
 * levels above hold that division alone.
 */
export function ownDivisions(code: string, user: string): Divisions {
  const fixed = levelOf(code)
  const own = [provinceOf(user), cityOf(user), countyOf(user)]
  return {
    async children(of) {
      const level = of ? levelOf(of) : 0
      const all = await areasBelow(of || COUNTRY)
      return level < fixed ? all?.filter((area) => area.code === own[level]) : all
    },
  }
}

/** Whether a division lies within a district, given by its leading digits. */
export function inDistrict(code: string, district: string): boolean {
  const level = levelOf(code)
  if (level === 3) return code.slice(0, district.length) === district
  return code.slice(0, level * 2) === district.slice(0, level * 2)
}

export const tiles = (divisions: readonly Division[]): Option[] =>
  divisions.map(({ code, name }) => ({ key: code, value: name }))
