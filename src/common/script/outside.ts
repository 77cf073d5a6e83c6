/** Pages for people who are not signed in; every other one belongs to somebody. */
export const isOutside = (route = ''): boolean => /^\/?pages\/(login|register)\//.test(route)
