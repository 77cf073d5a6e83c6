/** What comes in that time; nothing: it is still on its way. */
export const within = <T>(ms: number, coming: Promise<T>): Promise<T | undefined> =>
  Promise.race([coming, new Promise<undefined>((over) => setTimeout(() => over(undefined), ms))])
