/* Warnings about typed values. The form saves these values unchanged. Keep the warnings out of `inputFilters.ts`: the
   sign-in page uses that module, and would then also load the date functions. */
import { parseLocalDate } from '@/core/dates'
import { readDegrees } from '@/core/degrees'

const warnUnless = (value: unknown, isValid: (text: string) => boolean, message: string) => {
  const text = String(value ?? '').trim()
  return text && !isValid(text) ? `“${text}”${message}` : undefined
}
export const warnUnlessDate = (value: unknown) =>
  warnUnless(value, (text) => /^\d{4}/.test(text) && !!parseLocalDate(text), '不是2024-03-05这样的日期，将按原样保存')
/** `consequence`: the end of the message. It tells the user what happens to a text that is not a number. */
export const createNumberWarning = (consequence: string) => (value: unknown) =>
  warnUnless(value, (text) => !Number.isNaN(Number(text)), `不是数字，${consequence}`)
/**
 * `limit`: 180 for a longitude, 90 for a latitude. A value of 0 gets the warning too, because maps read it as "no
 * coordinate".
 */
export const createDegreesWarning = (limit: 180 | 90) => (value: unknown) =>
  warnUnless(value, (text) => !!readDegrees(text, limit), `不是${limit === 180 ? '经度' : '纬度'}，地图上不会显示此点`)
