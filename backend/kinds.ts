/**
 * The seven hazard kinds. `name` is stored in records. `code` is the 7th and 8th character of a hazard point's code.
 * `table` is the name of the kind in table names, such as DCXM_LANDSLIP.
 */
export const hazardKinds = [
  { name: '滑坡', code: '01', table: 'LANDSLIP' },
  { name: '崩塌', code: '02', table: 'AVALANCHE' },
  { name: '泥石流', code: '03', table: 'DEBRISFLOW' },
  { name: '地面塌陷', code: '04', table: 'COLLAPSE' },
  { name: '地面沉降', code: '05', table: 'LANDSETTLEMENT' },
  { name: '地裂缝', code: '06', table: 'LANDCRACK' },
  { name: '斜坡', code: '07', table: 'SLOPE' },
]
