import { parseLocalDate } from '@/core/dates'

/** Age in full years. `undefined`: the birthday is invalid or in the future. */
export function ageFromBirthday(birthday: unknown, today = new Date()): number | undefined {
  const born = parseLocalDate(birthday)
  if (!born || born > today) return undefined
  const isBeforeBirthday =
    today.getMonth() < born.getMonth() || (today.getMonth() === born.getMonth() && today.getDate() < born.getDate())
  return today.getFullYear() - born.getFullYear() - (isBeforeBirthday ? 1 : 0)
}

/**
 * Reads gender (0 = 男, 1 = 女), birthday and age from an identity number. `undefined`: the number doesn't have 18
 * characters.
 */
export function readIdentityNumber(
  number: string,
  today = new Date(),
): { gender: 0 | 1; birthday: string; age: number | undefined } | undefined {
  if (number.length !== 18) return undefined
  const birthday = `${number.slice(6, 10)}-${number.slice(10, 12)}-${number.slice(12, 14)}`
  return { gender: Number(number[16]) % 2 ? 0 : 1, birthday, age: ageFromBirthday(birthday, today) }
}
