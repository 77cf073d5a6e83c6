/** The promise's result, or `undefined` if it takes longer than `ms`. */
export const withTimeout = <T>(ms: number, promise: Promise<T>): Promise<T | undefined> =>
  Promise.race([promise, new Promise<undefined>((expire) => setTimeout(() => expire(undefined), ms))])
