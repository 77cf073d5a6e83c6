/** Splits a text with names of fields or columns. Long lists are easier to read as a text. */
export const splitNames = (text: string): string[] => text.trim().split(/\s+/)
