/** Metres; from there on a position is not where a person would take it to be. */
const EXACT = 100

/** By how much a position may be off, for whoever relies on it; '' for an exact one. */
export function offText(metres: number): string {
  if (!(metres >= EXACT)) return ''
  return `定位不准，可能偏差 ${metres < 950 ? `${Math.round(metres / 10) * 10} 米` : `${Number((metres / 1000).toFixed(1))} 公里`}`
}
