/** Identity of a new record. */
export const NewGuid = (): string => crypto.randomUUID()
