/* Converts longitudes and latitudes to numbers. Users type them in different forms, such as 103°37′12″ or 103.62. */
import type { Rec } from './store'

function degrees(written: unknown, most: number): number | null {
  const text = String(written ?? '').normalize('NFKC')
  const plain = text.replace(/^[EN东北][经纬]?|[EN]$/i, '').trim()
  const [d = NaN, m = 0, s = 0] = /[°度 ]/.test(plain) ? (plain.match(/[\d.]+/g) ?? []).map(Number) : [Number(plain)]
  const size = d + (m * 60 + s) / 3600
  return (Math.abs(size) <= most && size) || null
}

export const withNumericPosition = (row: Rec): Rec => ({
  ...row,
  LONGITUDE: degrees(row.LONGITUDE, 180),
  LATITUDE: degrees(row.LATITUDE, 90),
})
