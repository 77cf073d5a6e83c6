/**
 * Whether a division of the hazard side is a town. Only towns have digits other than 0 after the sixth. Don't compare the
 * first six digits with the code of the city: the codes of the towns of 嘉峪关 (620200) begin with 620201.
 */
export const isTownCode = (code: unknown): boolean => Number(String(code ?? '').slice(6)) > 0

/** Level of the towns in a choice of regions. The levels 0 to 2 are the province, the city and the county. */
export const TOWN_LEVEL = 3
