/*
 * The code of a hazard point: six characters for the county, two for the kind, four for the serial within that county
 * and kind. The serial may contain letters.
 */
const SERIAL = 4
const CODE = 6 + 2 + SERIAL

/** Pads a typed serial with zeros at the start. */
export const padSerial = (typed: unknown): string =>
  String(typed ?? '')
    .trim()
    .padStart(SERIAL, '0')

export const isCompleteCode = (code: string, county: string): boolean =>
  county !== '' && code.startsWith(county) && code.length === county.length + 2 + SERIAL

/**
 * Returns the serial after the highest serial in `codes`. Ignores serials with letters, and old codes of another length,
 * which can contain a year. If the highest possible serial is taken, returns the lowest free serial. `undefined`: no
 * serial is free.
 */
export function findNextFreeSerial(codes: string[]): string | undefined {
  const taken = new Set(codes.filter(({ length }) => length === CODE).map((code) => Number(code.slice(-SERIAL))))
  const highest = 10 ** SERIAL - 1
  let next = Math.max(0, ...[...taken].filter((serial) => serial <= highest)) + 1
  if (next > highest) for (next = 1; taken.has(next);) next++
  return next > highest ? undefined : padSerial(next)
}
