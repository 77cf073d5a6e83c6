/**
 * Returns a random version 4 UUID in lower case, with hyphens.
 */
export const NewGuid = (): string => crypto.randomUUID()
