import { localDate } from '@/core/dates'

/** Full years; undefined for an unreadable or future birthday. */
export function ageOf(birthday: unknown, today = new Date()): number | undefined {
  const born = localDate(birthday)
  if (!born || born > today) return undefined
  const before =
    today.getMonth() < born.getMonth() || (today.getMonth() === born.getMonth() && today.getDate() < born.getDate())
  return today.getFullYear() - born.getFullYear() - (before ? 1 : 0)
}

/** What an 18-character identity number tells: 0 = 男, 1 = 女. Any other length tells nothing. */
export function identityFacts(
  number: string,
  today = new Date(),
): { gender: 0 | 1; birthday: string; age: number | undefined } | undefined {
  if (number.length !== 18) return undefined
  const birthday = `${number.slice(6, 10)}-${number.slice(10, 12)}-${number.slice(12, 14)}`
  return { gender: Number(number[16]) % 2 ? 0 : 1, birthday, age: ageOf(birthday, today) }
}
