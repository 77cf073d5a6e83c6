/* Signs of movement that a patrol of a watched point (群测群防巡查) looks for. "A": seen, "B": not seen. */

export type Signs = [label: string, field: string][]

export const slopeSigns = {
  crack: [
    ['斜坡后缘', 'SLOPEPOSTERIOR'],
    ['斜坡中部', 'SLOPEMIDDLE'],
    ['斜坡前缘', 'SLOPEFRONT'],
  ],
  surface: [
    ['斜坡上部下挫', 'FALLOFUPPER'],
    ['斜坡中部洼地', 'MIDDLEDEPRESSION'],
    ['斜坡坡脚上隆', 'TOEUPLIFT'],
    ['其他变形', 'OTHERDEFORMATION'],
    ['表皮坠落、掉块、溜滑', 'SLOPESUEFACE'],
  ],
  exposed: [
    ['墙体歪斜', 'WALLASKEW'],
    ['地板裂缝', 'FLOORCRACKS'],
    ['房屋垮塌', 'HOUSECOLLAPSE'],
    ['路面下沉', 'ROADSUBSIDENCE'],
    ['树木歪斜', 'TREESASKEW'],
    ['其他承灾体变形', 'OTHERBODIES'],
  ],
  before: [
    ['干泉复活', 'DRYSPRING'],
    ['泉水干涸、浑浊', 'DRYANDTURBID'],
    ['动物惊慌异常', 'ANIMALSABNORMAL'],
    ['树木枯萎', 'WITHEROFTREES'],
  ],
} satisfies Record<string, Signs>

export const flowSigns = {
  exposed: [
    ['房屋被淹', 'HOUSEFLOOD'],
    ['农田淹没', 'FARMLANDINUNDATION'],
    ['道路冲毁', 'ROADDESTRUCTION'],
  ],
  before: [
    ['沟谷内有轰鸣声', 'GULLYBOOM'],
    ['沟谷上游昏暗，并有震动感', 'GULLYDIM'],
    ['主河流水突然上涨并夹杂草、树枝', 'RIVERRISE'],
    ['主河流水突然中断', 'RIVERINTERRUPT'],
    ['动物惊慌异常', 'ANIMALSABNORMAL'],
  ],
} satisfies Record<string, Signs>

/** Returns the fields of all signs with the value "B", which means that no sign was seen. */
export const fieldsForNoSigns = (signs: Record<string, Signs>): Record<string, string> =>
  Object.fromEntries(
    Object.values(signs)
      .flat()
      .map(([, field]) => [field, 'B']),
  )

/** Hazard kinds for which a patrol of a watched point (群测群防巡查) measures cracks. */
export const SLOPE_KINDS = ['滑坡', '崩塌', '斜坡']
