/* What is said of a text that stays as it was written. It needs the calendar, which the sign-in does without. */
import { localDate } from '@/core/dates'
import { readDegrees } from '@/core/degrees'

const quoted = (value: unknown, fits: (text: string) => boolean, words: string) => {
  const text = String(value ?? '').trim()
  return text && !fits(text) ? `“${text}”${words}` : undefined
}
export const noDate = (value: unknown) =>
  quoted(value, (text) => /^\d{4}/.test(text) && !!localDate(text), '不是2024-03-05这样的日期，将按原样保存')
/** `then`: what becomes of it. */
export const noNumber = (then: string) => (value: unknown) =>
  quoted(value, (text) => !Number.isNaN(Number(text)), `不是数字，${then}`)
/** `most`: 180 for a longitude, 90 for a latitude. To the maps 0 is none. */
export const noDegrees = (most: 180 | 90) => (value: unknown) =>
  quoted(value, (text) => !!readDegrees(text, most), `不是${most === 180 ? '经度' : '纬度'}，地图上不会显示此点`)
