/** A position whose possible error is at least this large gets a warning. */
const INACCURATE_FROM_METRES = 100

/** Returns a warning with the possible error of a position; '' for an accurate position. */
export function inaccuracyWarning(metres: number): string {
  if (!(metres >= INACCURATE_FROM_METRES)) return ''
  return `定位不准，可能偏差 ${metres < 950 ? `${Math.round(metres / 10) * 10} 米` : `${Number((metres / 1000).toFixed(1))} 公里`}`
}
