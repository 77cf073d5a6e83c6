/* The types of records that the user can search for around a disaster report. */
import { dictionary } from '@/common/script/dictionary'
import type { NearbyType } from '@/common/script/mapview'
import type { CardLine } from '@/components/list/RowCard.vue'
import type { Row } from '@/platform/types'

export interface NearbyKind {
  kind: NearbyType
  label: string
  /** Name of an icon of the UI library. */
  sign: string
  name: string
  lines: (r: Row) => CardLine[]
  /** Marker icon, a file in the folder of the map icons. */
  marker: string
}

const line = (label: string, text: unknown): CardLine => ({ label: `${label}：`, text: text ?? '' })

export const nearbyKinds: NearbyKind[] = [
  {
    kind: 1,
    label: '隐患点',
    sign: 'warning-o',
    name: 'DISASTERNAME',
    lines: (r) => [
      line('灾害等级', dictionary.names('DISASTERLEVEL', r.DISASTERLEVEL)),
      line('险情等级', dictionary.names('DANGERLEVEL', r.DANGERLEVEL)),
      line('威胁人口(人)', r.THREATENPEOPLE),
      line('威胁财产(万元)', r.THREATENASSETS),
    ],
    marker: 'disaster/fw_zh1.png',
  },
  {
    kind: 3,
    label: '救援队伍',
    sign: 'friends-o',
    name: 'JYDWMC',
    lines: (r) => [line('负责人', `${r.FZR ?? ''}\u00a0${r.FZRDH ?? ''}`), line('存放地址', r.ADDRESS)],
    marker: 'disaster/fw_jy1.png',
  },
  {
    kind: 4,
    label: '专家库',
    sign: 'manager-o',
    name: 'EXPERTNAME',
    lines: (r) => [line('联系电话', r.MOBILE), line('工作单位', r.ORGANIZENAME)],
    marker: 'disaster/fw_zj1.png',
  },
  {
    kind: 5,
    label: '应急物资',
    sign: 'logistics',
    name: 'WZMC',
    lines: (r) => [line('物资数量', r.WZSL), line('存放地址', r.CFDZ)],
    marker: 'disaster/fw_wz1.png',
  },
]

/** Search radii in metres, the largest first. */
export const SEARCH_RADII = [100_000, 50_000, 10_000]
/** Metres in a degree. The server expects the radius in degrees. */
export const METRES_PER_DEGREE = 111_000
