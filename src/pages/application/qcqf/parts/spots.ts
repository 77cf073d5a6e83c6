/* Monitoring spots of a hazard point, where people measure something. The first letters of a spot's code show what is
   measured. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import type { Row } from '@/platform/types'

export interface SpotKind {
  /** First letters of the spot's code. */
  prefix: string
  name: string
  description: string
  /** Label of the measured value in forms and views. */
  label: string
  field: string
  /** Message for an empty value. */
  missingMessage: string
  /** Label and field for the clarity of water: 1 is clear, 0 is not. */
  clarity?: { label: string; field: string }
}

export const spotKinds: readonly SpotKind[] = [
  {
    prefix: 'DG',
    name: '地鼓',
    description: '地面上鼓高度',
    label: '地鼓高度(mm)',
    field: 'TODRUMHEIGH',
    missingMessage: '请输入地鼓高度！',
  },
  {
    prefix: 'DL',
    name: '地裂',
    description: '地面裂缝（缝宽间距）',
    label: '地缝缝宽（标间距）(mm)',
    field: 'SLITWIDTH',
    missingMessage: '请输入地缝缝宽！',
  },
  {
    prefix: 'QL',
    name: '墙裂',
    description: '墙壁裂缝（缝宽间距）',
    label: '墙缝缝宽（标间距）(mm)',
    field: 'SLITWIDTH',
    missingMessage: '请输入墙缝缝宽！',
  },
  {
    prefix: 'JS',
    name: '井水',
    description: '井水水量、清浊度情况',
    label: '井水水量(mm)',
    field: 'WELLLEVEL',
    missingMessage: '请输入井水水量！',
    clarity: { label: '井水清浊度', field: 'WELLVOICING' },
  },
  {
    prefix: 'QS',
    name: '泉水',
    description: '泉水水量、清浊度情况',
    label: '泉水水量(mm)',
    field: 'SPRINGAMOUNT',
    missingMessage: '请输入泉水水量！',
    clarity: { label: '泉水清浊度', field: 'SPRINGVOICING' },
  },
]
export const findSpotKindByName = (name: unknown) => spotKinds.find((kind) => kind.name === name)

/** Replaces the first letters of the code by the name of what is measured. An unknown code becomes ''. */
export function replaceCodePrefixByKindName(spot: Row): Row {
  const code = String(spot.MONITORPOINTCODE ?? '')
  const kind = spotKinds.find(({ prefix }) => code.startsWith(prefix))
  return kind
    ? { ...spot, MONITORPOINTTYPE: kind.name, MONITORPOINTCODE: kind.name + code.slice(2) }
    : { ...spot, MONITORPOINTCODE: '' }
}

/** Reads the monitoring spots of a point. `undefined`: the spots could not be read. */
export async function readSpots(UNIFIEDCODE: string): Promise<Row[] | undefined> {
  const reply = await qcqfApi.getqcqfCollection(hazardToken(), UNIFIEDCODE)
  return reply?.Success ? (reply.Result ?? []).map(replaceCodePrefixByKindName) : undefined
}

/** Signs of movement that the user looks for on a macro patrol (宏观巡查), which is a walk over the whole hazard point. */
export const macroPatrolSigns: readonly [label: string, field: string][] = [
  ['新裂缝', 'NEWSLIT'],
  ['新地鼓', 'NEWTODRUM'],
  ['地面塌陷', 'NEWSUBSIDE'],
  ['小型崩塌', 'SMALLCOLLAPSES'],
  ['房屋变形', 'HOUSEDEFORMATION'],
  ['新泉水及湿地', 'NEWSPRING'],
  ['井塘漏水', 'WELLLEAK'],
  ['树形歪斜', 'TREESSKEW'],
  ['地声', 'UNDEDERVOICE'],
  ['动物异常', 'ANIMALSABNORMAL'],
]
