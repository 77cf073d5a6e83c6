/** Resolves with the promise's result, or with `undefined` if the promise takes longer than `ms`. */
export const withTimeout = <T>(ms: number, promise: Promise<T>): Promise<T | undefined> =>
  Promise.race([promise, new Promise<undefined>((expire) => setTimeout(() => expire(undefined), ms))])
